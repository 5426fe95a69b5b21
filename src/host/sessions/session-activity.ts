import { appendFileSync, closeSync, openSync, readSync, statSync, truncateSync } from "node:fs";
import { errorMessage } from "../../shared/text/error-message.ts";
import { asArray, asNumber, asString } from "../../shared/text/json-values.ts";
import { log } from "../diagnostics/log.ts";
import { isRunning } from "../state/running-process.ts";

/** Who works on a session says so again within this time. */
const WORK_LASTS_MS = 150_000;
/** Beyond it the file is begun anew when the list is written, which holds the times then. */
const MAX_FILE_BYTES = 65_536;

export interface Activity {
  usedAt: number;
  /** The program that works on the session: its process, and a name of its own. */
  worker?: string;
  /** The last one that did, whether it still does or not. */
  lastWorker?: string;
}

/**
 * When sessions were used last, and by whom. Each turn changes this, so it stands in a file beside the list, to which
 * every program on this machine adds lines; the list is written only when something of it changes.
 */
export class SessionActivity {
  readonly #file: () => string;
  #known = { file: "", inode: 0, size: 0, sessions: new Map<string, Activity>() };
  /** A full disk takes half a line, which must not spoil the next one. */
  #mayBeCut = false;

  constructor(file: () => string) {
    this.#file = file;
  }

  note(sessionId: string, { usedAt, worker = "" }: Activity): boolean {
    const line = `${JSON.stringify([sessionId, usedAt, worker])}\n`;
    try {
      appendFileSync(this.#file(), this.#mayBeCut ? `\n${line}` : line, { mode: 0o600 });
      this.#mayBeCut = false;
      return true;
    } catch (error) {
      this.#mayBeCut = true;
      log("sessions", "could not note the use of a session:", errorMessage(error));
      return false;
    }
  }

  /** Answers the same map as long as nobody has noted anything. */
  read(): ReadonlyMap<string, Activity> {
    const file = this.#file();
    const { size, ino } = statSync(file, { throwIfNoEntry: false }) ?? { size: 0, ino: 0 };
    const known = this.#known;
    if (known.file !== file || known.inode !== ino || size < known.size) {
      this.#known = { file, inode: ino, size: 0, sessions: new Map() };
    }
    if (size > this.#known.size) this.#readOn(file, size);
    return this.#known.sessions;
  }

  /** The list holds all times now. */
  trim(): void {
    const sessions = this.read();
    if (this.#known.size < MAX_FILE_BYTES) return;
    try {
      truncateSync(this.#file());
      for (const [id, activity] of sessions) if (activity.worker) this.note(id, activity);
    } catch (error) {
      log("sessions", "could not shorten", this.#file(), errorMessage(error));
    }
  }

  #readOn(file: string, size: number): void {
    const bytes = Buffer.alloc(size - this.#known.size);
    const descriptor = openSync(file, "r");
    try {
      readSync(descriptor, bytes, 0, bytes.length, this.#known.size);
    } finally {
      closeSync(descriptor);
    }
    // Somebody may be in the middle of a line.
    const end = bytes.lastIndexOf("\n") + 1;
    const sessions = new Map(this.#known.sessions);
    for (const line of bytes.toString("utf8", 0, end).split("\n")) {
      const noted = readLine(line);
      if (!noted) continue;
      const lastWorker = noted.worker ?? sessions.get(noted.sessionId)?.lastWorker;
      sessions.set(noted.sessionId, { ...noted, ...(lastWorker && { lastWorker }) });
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
  return isRunning(Number.parseInt(worker, 10));
}
