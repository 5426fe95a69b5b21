import { appendFileSync, closeSync, fstatSync, openSync, readSync, truncateSync } from "node:fs";
import { errorMessage } from "../../shared/text/error-message.ts";
import { asArray, asNumber, asString } from "../../shared/text/json-values.ts";
import { log } from "../diagnostics/log.ts";

/** Who works on a session says so again within this time. */
const WORK_LASTS_MS = 150_000;
/** Beyond it the file is begun anew when the list is written, which holds the times then. */
const MAX_FILE_BYTES = 65_536;

export interface Activity {
  usedAt: number;
  /** The program that works on the session: its process, and a name of its own. */
  worker?: string;
}

/**
 * When sessions were used last, and by whom. Each turn changes this, so it stands in a file beside the list, to which
 * every program on this machine adds lines; the list is written only when something of it changes.
 */
export class SessionActivity {
  readonly #file: () => string;
  #known = { file: "", inode: 0, size: 0, sessions: new Map<string, Activity>() };

  constructor(file: () => string) {
    this.#file = file;
  }

  note(sessionId: string, { usedAt, worker = "" }: Activity): boolean {
    try {
      appendFileSync(this.#file(), `${JSON.stringify([sessionId, usedAt, worker])}\n`, { mode: 0o600 });
      return true;
    } catch (error) {
      log("sessions", "could not note the use of a session:", errorMessage(error));
      return false;
    }
  }

  /** Answers the same map as long as nobody has noted anything. */
  read(): ReadonlyMap<string, Activity> {
    const file = this.#file();
    let descriptor: number;
    try {
      descriptor = openSync(file, "r");
    } catch {
      if (this.#known.size > 0 || this.#known.file !== file) this.#forget(file, 0);
      return this.#known.sessions;
    }
    try {
      const { size, ino } = fstatSync(descriptor);
      if (this.#known.file !== file || this.#known.inode !== ino || size < this.#known.size) {
        this.#forget(file, ino);
      }
      if (size > this.#known.size) this.#readOn(descriptor, size);
    } finally {
      closeSync(descriptor);
    }
    return this.#known.sessions;
  }

  /** The list holds all times now. */
  trim(): void {
    if (this.read().size === 0 || this.#known.size < MAX_FILE_BYTES) return;
    try {
      truncateSync(this.#file());
    } catch (error) {
      log("sessions", "could not shorten", this.#file(), errorMessage(error));
    }
  }

  #forget(file: string, inode: number): void {
    this.#known = { file, inode, size: 0, sessions: new Map() };
  }

  #readOn(descriptor: number, size: number): void {
    const bytes = Buffer.alloc(size - this.#known.size);
    readSync(descriptor, bytes, 0, bytes.length, this.#known.size);
    // Somebody may be in the middle of a line.
    const end = bytes.lastIndexOf("\n") + 1;
    const sessions = new Map(this.#known.sessions);
    for (const line of bytes.toString("utf8", 0, end).split("\n")) {
      const noted = readLine(line);
      if (noted) sessions.set(noted.sessionId, noted);
    }
    this.#known = { ...this.#known, size: this.#known.size + end, sessions };
  }
}

function readLine(line: string): (Activity & { sessionId: string }) | undefined {
  try {
    const [id, at, worker] = asArray(JSON.parse(line)) ?? [];
    const [sessionId, usedAt, name] = [asString(id), asNumber(at), asString(worker)];
    return sessionId && usedAt !== null ? { sessionId, usedAt, ...(name && { worker: name }) } : undefined;
  } catch {
    return undefined;
  }
}

/** Whether somebody else than `self` still works on the session. */
export function isWorkedOn({ usedAt, worker }: Activity, self: string, now: number): boolean {
  if (!worker || worker === self || now - usedAt > WORK_LASTS_MS) return false;
  const processId = Number.parseInt(worker, 10);
  try {
    return process.kill(processId, 0);
  } catch (error) {
    // It exists, but belongs to somebody else.
    return (error as NodeJS.ErrnoException).code === "EPERM";
  }
}
