import { closeSync, openSync, readSync, statSync, truncateSync } from "node:fs";
import { errorMessage } from "../../shared/text/error-message.ts";
import { asArray, asNumber, asString } from "../../shared/text/json-values.ts";
import { log } from "../diagnostics/log.ts";
import { appendLines } from "../files/log-file.ts";
import { isRunning } from "../state/running-process.ts";

/** A program that works on a session confirms that within this time. */
const WORK_LASTS_MS = 150_000;
const IDLE_AGENTS_LAST_MS = 3_600_000;
/** A larger file is shortened when the list is written, since that then contains the times. */
const MAX_FILE_BYTES = 65_536;

export interface Activity {
  usedAt: number;
  /** The program that works on the session: its process id and a unique name. */
  worker?: string;
  /** The last program that worked on the session, even if it has stopped. */
  lastWorker?: string;
}

/**
 * Records when sessions were last used, and by which program. This changes with each turn, so it is in a file beside
 * the list, to which every program on this machine adds lines; the list itself is only written when something else
 * changes.
 */
export class SessionActivity {
  readonly #file: () => string;
  #known = { file: "", inode: 0, size: 0, sessions: new Map<string, Activity>() };

  constructor(file: () => string) {
    this.#file = file;
  }

  note(sessionId: string, { usedAt, worker = "" }: Activity): boolean {
    try {
      appendLines(this.#file(), `${JSON.stringify([sessionId, usedAt, worker])}\n`);
      return true;
    } catch (error) {
      log("sessions", "could not note the use of a session:", errorMessage(error));
      return false;
    }
  }

  /** Answers the same map while the file is unchanged. */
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

  /**
   * Shortens the file. The list has all times now, but not the last program that worked on a session, which idle
   * agents of others still need to know.
   */
  trim(now: number): void {
    const sessions = this.read();
    if (this.#known.size < MAX_FILE_BYTES) return;
    try {
      truncateSync(this.#file());
      for (const [id, { usedAt, worker, lastWorker }] of sessions) {
        const isRecent = now - usedAt <= IDLE_AGENTS_LAST_MS;
        const name = worker ?? (isRecent ? lastWorker : undefined);
        if (name) this.note(id, { usedAt, worker: name });
        if (name && !worker) this.note(id, { usedAt });
      }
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
    // The last line may be incomplete.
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

/**
 * Whether a program other than `self` still works on the session. After a crash another one may have its process id, and
 * the clock may have been set back.
 */
export function isWorkedOn({ usedAt, worker }: Activity, self: string, now: number): boolean {
  if (!worker || worker === self || Math.abs(now - usedAt) > WORK_LASTS_MS) return false;
  return isRunning(Number.parseInt(worker, 10));
}
