import { errorMessage } from "../../shared/text/error-message.ts";
import { log } from "../diagnostics/log.ts";

/** The number of messages that may be on their way to the windows before their source has to wait. */
const MOST_UNTAKEN = 32;
/** The same for their length in characters. */
const LONGEST_UNTAKEN = 4_000_000;

/** Makes a source of messages wait while the windows can't keep up. */
export class Pace {
  #untaken = 0;
  #length = 0;
  #room: Promise<void> | undefined;
  #goOn = () => {};

  /** `taken` is the result of sending a message of that length: a promise settles once every window has taken it. */
  note(taken: unknown, length: number): void {
    if (!(taken instanceof Promise)) return;
    this.#untaken += 1;
    this.#length += length;
    const settled = () => {
      this.#untaken -= 1;
      this.#length -= length;
      if (this.#isFull) return;
      this.#room = undefined;
      this.#goOn();
    };
    taken.then(settled, settled);
  }

  /** Settles when the source may go on; undefined when it need not wait. */
  room(): Promise<void> | undefined {
    if (!this.#isFull) return undefined;
    this.#room ??= new Promise((goOn) => {
      this.#goOn = goOn;
    });
    return this.#room;
  }

  get #isFull(): boolean {
    return this.#untaken >= MOST_UNTAKEN || this.#length >= LONGEST_UNTAKEN;
  }
}

/** How often the pages are told of something that changes constantly. */
const TELL_EVERY_MS = 100;

/** Reports the first change at once, and those that follow soon after in a single later report. */
export class CalmNews {
  readonly #tell: () => void;
  #pause: NodeJS.Timeout | undefined;
  #hasMore = false;

  constructor(tell: () => void) {
    this.#tell = tell;
  }

  tell(): void {
    this.#hasMore = this.#pause !== undefined;
    if (this.#hasMore) return;
    this.#pause = setTimeout(() => this.#tellMore(), TELL_EVERY_MS).unref();
    this.#tell();
  }

  end(): void {
    clearTimeout(this.#pause);
  }

  #tellMore(): void {
    this.#pause = undefined;
    if (!this.#hasMore) return;
    try {
      this.tell();
    } catch (error) {
      log("bridge", "the pages could not be told:", errorMessage(error));
    }
  }
}
