import { createHash } from "node:crypto";
import { readFileSync, rmSync, statSync, utimes } from "node:fs";
import { join } from "node:path";
import { errorMessage } from "../../../shared/text/error-message.ts";
import {
  asArray,
  asNumber,
  asRecord,
  asString,
  type JsonRecord,
  parseJson,
  str,
} from "../../../shared/text/json-values.ts";
import { log } from "../../diagnostics/log.ts";
import { appendLines } from "../../files/log-file.ts";
import { writePrivateFile } from "../../files/private-file.ts";
import type { Told, TurnEnd } from "../../harness/history/turn-past.ts";
import { ensureDir, storeRoot } from "../../state/state-directory.ts";
import { type TurnRecord, type TurnRecords, withNews, withoutTurn } from "./turn-records.ts";

/** More sessions than a person lets work at once, since each of those needs its records all the time. */
const KEPT_IN_MEMORY = 64;
/** When a file has this many bytes of outdated lines, the next read writes it anew. */
const MAX_WASTE_BYTES = 262_144;

/** A session's records as they were read, and the file that they are up to date with. */
interface Known {
  size: number;
  inode: number;
  records: Map<number, TurnRecord>;
}

/**
 * The records of turns, in one file for each session. Each line adds something about a turn or removes a turn;
 * earlier lines are not rewritten. Only the process that runs a session writes its file.
 */
export class TurnLog {
  readonly #folder: () => string;
  readonly #known = new Map<string, Known>();
  /**
   * Lines that could not be written to a full disk. They are written with the next one, since later turns would
   * otherwise get their numbers.
   */
  readonly #refused = new Map<string, string>();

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

  /** Puts a turn on record. */
  begin(sessionId: string, turn: number, record: TurnRecord): void {
    this.#append(sessionId, { turn, ...record }, (records) =>
      records.set(turn, withNews(records.get(turn), record)),
    );
  }

  /** Adds to a turn's record; ignored when the session was deleted or has gone back to before the turn. */
  add(sessionId: string, turn: number, record: TurnRecord): void {
    if (this.read(sessionId).has(turn)) this.begin(sessionId, turn, record);
  }

  /** Notes that the agent has the prompt. */
  sent(sessionId: string, turn: number): void {
    const { unsent, ...record } = this.read(sessionId).get(turn) ?? {};
    if (unsent === undefined) return;
    this.#append(sessionId, { turn, unsent: null }, (records) => records.set(turn, record));
  }

  /** Removes a turn whose message never reached the agent; the numbers after it move up. */
  withdraw(sessionId: string, turn: number): void {
    if (!this.read(sessionId).has(turn)) return;
    this.#append(sessionId, { withdrawn: turn }, (records) =>
      replaceAll(records, withoutTurn(records, turn)),
    );
  }

  /** When a turn last ran in the session, or its records were last changed. */
  workedAt(sessionId: string): number {
    return statSync(this.#file(sessionId), { throwIfNoEntry: false })?.mtimeMs ?? 0;
  }

  /** Notes by the file's time that a turn is running, so that the time is known even if the host is killed. */
  worksNow(sessionId: string): void {
    const now = new Date();
    utimes(this.#file(sessionId), now, now, () => {});
  }

  /** Replaces all records. Throws when that fails. */
  replace(sessionId: string, records: TurnRecords): void {
    const lines = [...records].map(([turn, record]) => `${JSON.stringify({ turn, ...record })}\n`);
    ensureDir(this.#folder());
    writePrivateFile(this.#file(sessionId), lines.join(""));
    this.#known.delete(sessionId);
    this.#refused.delete(sessionId);
  }

  remove(sessionId: string): void {
    this.#known.delete(sessionId);
    this.#refused.delete(sessionId);
    rmSync(this.#file(sessionId), { force: true });
  }

  #append(sessionId: string, line: JsonRecord, change: (records: Map<number, TurnRecord>) => unknown): void {
    const text = `${this.#refused.get(sessionId) ?? ""}${JSON.stringify(line)}\n`;
    try {
      const known = this.#load(sessionId);
      if (!known) ensureDir(this.#folder());
      const { before, after } = appendLines(this.#file(sessionId), text);
      this.#refused.delete(sessionId);
      if (!known) return;
      if (known.size === before.size) known.size = after.size;
      change(known.records);
    } catch (error) {
      log("turns", "could not record a turn:", errorMessage(error));
      this.#refused.set(sessionId, text);
      this.#known.delete(sessionId);
    }
  }

  #load(sessionId: string): Known | undefined {
    const file = this.#file(sessionId);
    const stats = statSync(file, { throwIfNoEntry: false });
    const refused = this.#refused.get(sessionId) ?? "";
    if (!stats) return refused === "" ? undefined : { size: 0, inode: 0, records: readLines(refused) };
    const known = this.#known.get(sessionId);
    if (known?.size === stats.size && known.inode === stats.ino) return known;
    const text = readFileSync(file, "utf8");
    const records = readLines(`${text}\n${refused}`);
    const fresh = { size: Buffer.byteLength(text), inode: stats.ino, records };
    this.#remember(sessionId, fresh);
    if (fresh.size > MAX_WASTE_BYTES && fresh.size > 2 * JSON.stringify([...records]).length) {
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

/** The records of this host's turns. */
export const storedTurns = () => new TurnLog(() => join(storeRoot(), "turns"));

function readLines(text: string): Map<number, TurnRecord> {
  const records = new Map<number, TurnRecord>();
  for (const line of text.split("\n")) {
    const { turn, withdrawn, ...stored } = asRecord(parseJson(line)) ?? {};
    if (isTurn(withdrawn)) replaceAll(records, withoutTurn(records, withdrawn));
    if (!isTurn(turn)) continue;
    const record = withNews(records.get(turn), readTurnRecord(stored));
    if (stored.unsent === null) delete record.unsent;
    records.set(turn, record);
  }
  return new Map([...records].sort(([left], [right]) => left - right));
}

const isTurn = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0;

/** The readable parts of a stored record. */
export function readTurnRecord(stored: JsonRecord): TurnRecord {
  const { mode, display } = stored;
  const mainGitDir = asString(stored.mainGitDir);
  const [commit, endCommit] = [commitOf(stored.commit), commitOf(stored.endCommit)];
  const between = pairsOf(stored.between);
  const earlier = (asArray(stored.earlier) ?? []).flatMap((record) => {
    const done = asRecord(record);
    return done ? [readTurnRecord(done)] : [];
  });
  const [startedAt, endedAt] = [asNumber(stored.startedAt), asNumber(stored.endedAt)];
  const told = (asArray(stored.told) ?? []).filter(isTold);
  const over = endOf(stored.over);
  const writing = asRecord(stored.writing);
  return {
    ...((mode === "plan" || mode === "build") && { mode }),
    ...((display === null || typeof display === "string") && { display }),
    ...(typeof stored.unsent === "string" && { unsent: stored.unsent }),
    ...(commit && { commit }),
    ...(mainGitDir && { mainGitDir }),
    ...(endCommit && { endCommit }),
    ...(between.length > 0 && { between }),
    ...Object.fromEntries(
      LISTS.flatMap((name) => {
        const paths = pathsOf(stored[name]);
        return paths.length > 0 ? [[name, paths]] : [];
      }),
    ),
    ...(startedAt !== null && { startedAt }),
    ...(endedAt !== null && { endedAt }),
    ...(told.length > 0 && { told }),
    ...(over && { over }),
    ...(writing && {
      writing: { message: str(writing.message), texts: (asArray(writing.texts) ?? []).map(str) },
    }),
    ...Object.fromEntries(FLAGS.flatMap((name) => (stored[name] === true ? [[name, true]] : []))),
    ...(earlier.length > 0 && { earlier }),
  };
}

const LISTS = [
  "refused",
  "leftOut",
  "paths",
  "others",
  "mayBeOthers",
  "besideCommand",
  "movedIn",
  "replacedPaths",
  "keptPaths",
  "inUse",
] as const;
const FLAGS = ["undone", "partlyUndone", "begun", "timed", "waiting"] as const;

const isTold = (value: unknown): value is Told => {
  const { at, item } = asRecord(value) ?? {};
  return asNumber(at) !== null && asString(asRecord(item)?.kind) !== null;
};

function endOf(value: unknown): TurnEnd | undefined {
  const { at, since, outcome, message, thoughts } = asRecord(value) ?? {};
  if (typeof at !== "number") return undefined;
  const spans = (asArray(thoughts) ?? []).filter((span): span is [number, number] => Array.isArray(span));
  return {
    at,
    ...(typeof since === "number" && { since }),
    ...((outcome === "done" || outcome === "error" || outcome === "cancelled") && { outcome }),
    ...(typeof message === "string" && { message }),
    ...(spans.length > 0 && { thoughts: spans }),
  };
}

const pathsOf = (value: unknown) => (asArray(value) ?? []).flatMap((path) => asString(path) || []);

/** Only a commit's id is accepted, since it becomes part of commands. */
const commitOf = (value: unknown) =>
  typeof value === "string" && /^[0-9a-f]{7,64}$/.test(value) ? value : undefined;

const pairsOf = (value: unknown) =>
  (asArray(value) ?? []).flatMap((pair): [string, string][] => {
    const [before, after] = (asArray(pair) ?? []).map(commitOf);
    return before && after ? [[before, after]] : [];
  });

function replaceAll(records: Map<number, TurnRecord>, changed: TurnRecords): void {
  records.clear();
  for (const [turn, record] of changed) records.set(turn, record);
}
