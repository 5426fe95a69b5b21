const MAX_BUSY_ANSWERS = 30;
const RETRY_MS = 250;

export interface BufferedTraceWriterOptions {
  /**
   * Stores some lines. False when the storage is busy and they should be offered again. An error means that they
   * can't be stored at all.
   */
  append(text: string, entries: number): boolean;
  /** For the writer's whole life. */
  maxEntries: number;
  maxEntryBytes?: number;
  maxPendingBytes?: number;
  flushEntries?: number;
  flushAfterMs?: number;
  /** Called when an entry was refused because of a limit. */
  onDrop?(): void;
  /** Called when the writer has stopped because of an error. */
  onError?(error: unknown): void;
}

/** Collects entries and stores them in batches, as lines of JSON. Never fails and never waits. */
export class BufferedTraceWriter {
  readonly #options: BufferedTraceWriterOptions;
  readonly #maxPendingBytes: number;
  #lines: string[] = [];
  #pendingBytes = 0;
  #accepted = 0;
  #busyAnswers = 0;
  #state: "open" | "closing" | "closed" = "open";
  #timer: NodeJS.Timeout | undefined;

  constructor(options: BufferedTraceWriterOptions) {
    this.#options = options;
    this.#maxPendingBytes = options.maxPendingBytes ?? 256 * 1024;
  }

  write(entry: unknown): void {
    if (this.#state !== "open") return;
    const { flushEntries = 64, flushAfterMs, onDrop } = this.#options;
    const line = jsonLine(entry);
    if (line === undefined) return;
    const size = Buffer.byteLength(line) + 1;
    if (!this.#makeRoomFor(size)) {
      if (!this.#isClosed()) onDrop?.();
      return;
    }
    this.#lines.push(line);
    this.#pendingBytes += size;
    this.#accepted += 1;
    if (this.#lines.length >= flushEntries) this.flush();
    else if (flushAfterMs !== undefined) this.#flushIn(flushAfterMs);
  }

  flush(): void {
    // A busy storage is only tried again when the timer fires.
    if (this.#busyAnswers > 0 && this.#timer) return;
    this.#disarm();
    if (this.#isClosed() || this.#lines.length === 0) return;
    const { append, flushAfterMs = RETRY_MS } = this.#options;
    try {
      if (append(`${this.#lines.join("\n")}\n`, this.#lines.length)) {
        this.#lines = [];
        this.#pendingBytes = 0;
        this.#busyAnswers = 0;
        if (this.#state === "closing") this.discard();
        return;
      }
      this.#busyAnswers += 1;
      if (this.#busyAnswers >= MAX_BUSY_ANSWERS) throw new Error("Trace writer contention timeout");
      this.#flushIn(flushAfterMs);
    } catch (error) {
      this.discard();
      this.#options.onError?.(error);
    }
  }

  /** Accepts no more entries; those collected so far are still written. */
  close(): void {
    if (this.#state === "open") this.#state = "closing";
    this.flush();
    if (this.#lines.length === 0) this.discard();
  }

  discard(): void {
    this.#state = "closed";
    this.#lines = [];
    this.#pendingBytes = 0;
    this.#disarm();
  }

  #isClosed(): boolean {
    return this.#state === "closed";
  }

  #makeRoomFor(size: number): boolean {
    const { maxEntries, maxEntryBytes = 128 * 1024 } = this.#options;
    if (this.#accepted >= maxEntries || size > maxEntryBytes || size > this.#maxPendingBytes) return false;
    const fits = () => this.#pendingBytes + size <= this.#maxPendingBytes;
    if (!fits()) this.flush();
    return !this.#isClosed() && fits();
  }

  #flushIn(delay: number): void {
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined;
      this.flush();
    }, delay).unref();
  }

  #disarm(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }
}

function jsonLine(value: unknown): string | undefined {
  try {
    return JSON.stringify(value);
  } catch {
    return undefined;
  }
}
