import { createHash } from "node:crypto";
import { appendFileSync, readFileSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { errorMessage } from "../../../shared/text/error-message.ts";
import {
  asArray,
  asNumber,
  asRecord,
  asString,
  type JsonRecord,
  parseJson,
} from "../../../shared/text/json-values.ts";
import { log } from "../../diagnostics/log.ts";
import { flushFile, writePrivateFile } from "../../files/private-file.ts";
import { ensureDir } from "../../state/state-directory.ts";
import { type TurnRecord, type TurnRecords, withoutTurn } from "./turn-records.ts";

const KEPT_IN_MEMORY = 16;
/** What is said twice or taken back stays in a file until it is read with this much of it, in bytes. */
const MAX_WASTE_BYTES = 262_144;

/** A session's records as they were read, and the file that they are up to date with. */
interface Known {
  size: number;
  inode: number;
  records: Map<number, TurnRecord>;
}

/**
 * The records of turns, in a file for each session. A turn adds lines to it and writes nothing of the others again:
 * each line is what became known of a turn, or takes one back. Only the process that runs a session writes.
 */
export class TurnLog {
  readonly #folder: () => string;
  readonly #known = new Map<string, Known>();

  constructor(folder: () => string) {
    this.#folder = folder;
  }

  read(sessionId: string): TurnRecords {
    return this.#load(sessionId)?.records ?? new Map();
  }

  /** Whether anything is on record of the session. */
  has(sessionId: string): boolean {
    return this.#load(sessionId) !== undefined;
  }

  /** Puts a turn on record. False after a logged failure. */
  begin(sessionId: string, turn: number, record: TurnRecord): boolean {
    return this.#append(sessionId, { turn, ...record }, (records) => records.set(turn, record));
  }

  /** Adds what became known of a turn, unless its session was deleted or has gone back to before it. */
  add(sessionId: string, turn: number, record: TurnRecord): void {
    const known = this.read(sessionId).get(turn);
    if (!known) return;
    this.#append(sessionId, { turn, ...record }, (records) => records.set(turn, { ...known, ...record }));
  }

  /** The agent has the prompt now. */
  sent(sessionId: string, turn: number): void {
    const { unsent, ...record } = this.read(sessionId).get(turn) ?? {};
    if (unsent === undefined) return;
    this.#append(sessionId, { turn, unsent: null }, (records) => records.set(turn, record));
  }

  /** The turn's message never reached the agent: those behind it move up. */
  withdraw(sessionId: string, turn: number): void {
    if (!this.read(sessionId).has(turn)) return;
    this.#append(sessionId, { withdrawn: turn }, (records) =>
      replaceAll(records, withoutTurn(records, turn)),
    );
  }

  /** Puts these records in place of all. Throws when that fails. */
  replace(sessionId: string, records: TurnRecords): void {
    const lines = [...records].map(([turn, record]) => `${JSON.stringify({ turn, ...record })}\n`);
    ensureDir(this.#folder());
    writePrivateFile(this.#file(sessionId), lines.join(""));
    this.#known.delete(sessionId);
  }

  remove(sessionId: string): void {
    this.#known.delete(sessionId);
    rmSync(this.#file(sessionId), { force: true });
  }

  #append(
    sessionId: string,
    line: JsonRecord,
    change: (records: Map<number, TurnRecord>) => unknown,
  ): boolean {
    try {
      const known = this.#load(sessionId);
      const text = `${JSON.stringify(line)}\n`;
      if (!known) {
        ensureDir(this.#folder());
        writePrivateFile(this.#file(sessionId), text);
        return true;
      }
      appendFileSync(this.#file(sessionId), text);
      flushFile(this.#file(sessionId));
      known.size += Buffer.byteLength(text);
      change(known.records);
      return true;
    } catch (error) {
      log("turns", "could not record a turn:", errorMessage(error));
      this.#known.delete(sessionId);
      return false;
    }
  }

  #load(sessionId: string): Known | undefined {
    const file = this.#file(sessionId);
    const stats = statSync(file, { throwIfNoEntry: false });
    if (!stats) return undefined;
    const known = this.#known.get(sessionId);
    if (known?.size === stats.size && known.inode === stats.ino) return known;
    const text = readFileSync(file, "utf8");
    const records = readLines(text);
    const fresh = { size: Buffer.byteLength(text), inode: stats.ino, records };
    this.#remember(sessionId, fresh);
    // A host that was killed while it wrote leaves half a line, which the next one must not go on with.
    const isCut = text !== "" && !text.endsWith("\n");
    if (isCut || (fresh.size > MAX_WASTE_BYTES && fresh.size > 2 * JSON.stringify([...records]).length)) {
      this.replace(sessionId, records);
      return this.#load(sessionId);
    }
    return fresh;
  }

  #remember(sessionId: string, known: Known): void {
    this.#known.delete(sessionId);
    this.#known.set(sessionId, known);
    const [oldest = sessionId] = this.#known.keys();
    if (this.#known.size > KEPT_IN_MEMORY) this.#known.delete(oldest);
  }

  #file(sessionId: string): string {
    const isName = /^[a-z0-9-]{1,100}$/.test(sessionId);
    const name = isName ? sessionId : createHash("sha256").update(sessionId).digest("hex");
    return join(this.#folder(), `${name}.jsonl`);
  }
}

function readLines(text: string): Map<number, TurnRecord> {
  const records = new Map<number, TurnRecord>();
  for (const line of text.split("\n")) {
    const { turn, withdrawn, ...stored } = asRecord(parseJson(line)) ?? {};
    if (isTurn(withdrawn)) replaceAll(records, withoutTurn(records, withdrawn));
    if (!isTurn(turn)) continue;
    const record = { ...records.get(turn), ...readTurnRecord(stored) };
    if (stored.unsent === null) delete record.unsent;
    records.set(turn, record);
  }
  return new Map([...records].sort(([left], [right]) => left - right));
}

const isTurn = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0;

/** What is stored of a turn, without what can't be read. */
export function readTurnRecord(stored: JsonRecord): TurnRecord {
  const { mode, display } = stored;
  const mainGitDir = asString(stored.mainGitDir);
  const [commit, endCommit] = [commitOf(stored.commit), commitOf(stored.endCommit)];
  const [paths, replacedPaths] = [pathsOf(stored.paths), pathsOf(stored.replacedPaths)];
  const leftOut = pathsOf(stored.leftOut);
  const [startedAt, endedAt] = [asNumber(stored.startedAt), asNumber(stored.endedAt)];
  return {
    ...((mode === "plan" || mode === "build") && { mode }),
    ...((display === null || typeof display === "string") && { display }),
    ...(typeof stored.unsent === "string" && { unsent: stored.unsent }),
    ...(commit && { commit }),
    ...(leftOut.length > 0 && { leftOut }),
    ...(mainGitDir && { mainGitDir }),
    ...(endCommit && { endCommit }),
    ...(paths.length > 0 && { paths }),
    ...(replacedPaths.length > 0 && { replacedPaths }),
    ...(startedAt !== null && { startedAt }),
    ...(endedAt !== null && { endedAt }),
    ...(stored.undone === true && { undone: true }),
  };
}

const pathsOf = (value: unknown) => (asArray(value) ?? []).flatMap((path) => asString(path) || []);

/** Nothing else may get into a command. */
const commitOf = (value: unknown) =>
  typeof value === "string" && /^[0-9a-f]{7,64}$/.test(value) ? value : undefined;

function replaceAll(records: Map<number, TurnRecord>, changed: TurnRecords): void {
  records.clear();
  for (const [turn, record] of changed) records.set(turn, record);
}
