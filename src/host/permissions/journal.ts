import { closeSync, fstatSync, openSync, readSync } from "node:fs";
import { appendFile, chmod, mkdir, rename, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { asRecord, parseJson, str } from "../../shared/text/json-values.ts";
import { storeRoot } from "../state/state-directory.ts";

const MAX_JOURNAL_BYTES = 2 * 1024 * 1024;
const MAX_JOURNAL_READ_BYTES = 512 * 1024;
const MAX_RECORD_CHARS = 4096;
const MAX_JOURNAL_RECORDS = 20_000;

/** One answer to a request. */
export interface PermissionJournalRecord {
  /** ISO 8601. */
  ts: string;
  sessionId: string;
  tool: string;
  repoRoot: string;
  normalizedPattern: string;
  decision: "allow" | "deny";
  /** Only answers of the person count for the offer of a rule. */
  origin: "human" | "rule" | "cli-cleanup";
}

/** Logs answers in the background. If one is lost, a rule is merely offered later. */
export class PermissionJournal {
  readonly #path: () => string;
  #queue: Promise<void> = Promise.resolve();
  #known = { file: "", size: 0 };

  constructor(path = () => join(storeRoot(), "permission-journal.jsonl")) {
    this.#path = path;
  }

  append(record: PermissionJournalRecord): void {
    const line = `${JSON.stringify(normalizeJournalRecord(record))}\n`;
    if (line.length > MAX_RECORD_CHARS) return;
    this.#queue = this.#queue.then(() => this.#write(line)).catch(() => {});
  }

  /** The newest answers, oldest first, without those still being written. */
  read(): PermissionJournalRecord[] {
    try {
      return readPermissionJournal(this.#path());
    } catch {
      return [];
    }
  }

  /** Resolves when everything appended so far has reached the file. */
  written(): Promise<void> {
    return this.#queue;
  }

  async #write(line: string): Promise<void> {
    const file = this.#path();
    const bytes = Buffer.byteLength(line);
    let size = this.#known.file === file ? this.#known.size : await prepareFile(file);
    if (size + bytes > MAX_JOURNAL_BYTES) {
      await rename(file, `${file}.1`).catch(() => {});
      size = 0;
    }
    await appendFile(file, line, { mode: 0o600 });
    if (size === 0) await chmod(file, 0o600).catch(() => {});
    this.#known = { file, size: size + bytes };
  }
}

/** Creates the folder and answers the file's size. */
async function prepareFile(file: string): Promise<number> {
  await mkdir(dirname(file), { recursive: true, mode: 0o700 }).catch(() => {});
  return stat(file).then(
    ({ size }) => size,
    () => 0,
  );
}

function normalizeJournalRecord(record: PermissionJournalRecord): PermissionJournalRecord {
  return {
    ts: record.ts.slice(0, 40),
    sessionId: record.sessionId.slice(0, 200),
    tool: record.tool.slice(0, 64),
    repoRoot: record.repoRoot.slice(0, 1024),
    normalizedPattern: record.normalizedPattern.slice(0, 1024),
    decision: record.decision,
    origin: record.origin,
  };
}

function readPermissionJournal(file: string): PermissionJournalRecord[] {
  const descriptor = openSync(file, "r");
  try {
    const { size } = fstatSync(descriptor);
    const start = Math.max(0, size - MAX_JOURNAL_READ_BYTES);
    const tail = Buffer.alloc(size - start);
    const read = readSync(descriptor, tail, 0, tail.length, start);
    const lines = tail.toString("utf8", 0, read).split("\n");
    // When reading begins in the middle of the file, the first line is probably incomplete.
    const records = lines.slice(start > 0 ? 1 : 0).map(validRecord);
    return records.filter((record) => record !== null).slice(-MAX_JOURNAL_RECORDS);
  } finally {
    closeSync(descriptor);
  }
}

function validRecord(line: string): PermissionJournalRecord | null {
  const record = asRecord(parseJson(line));
  const { decision, normalizedPattern, repoRoot } = record ?? {};
  if (decision !== "allow" && decision !== "deny") return null;
  if (typeof normalizedPattern !== "string" || normalizedPattern === "" || typeof repoRoot !== "string") {
    return null;
  }
  return {
    ts: str(record?.ts),
    sessionId: str(record?.sessionId),
    tool: str(record?.tool),
    repoRoot,
    normalizedPattern,
    decision,
    origin: originOf(record?.origin, record?.auto),
  };
}

function originOf(origin: unknown, auto: unknown): PermissionJournalRecord["origin"] {
  if (origin === "human" || origin === "rule" || origin === "cli-cleanup") return origin;
  // Older records have this information in another field.
  return auto === "allow-rule" || auto === "deny-rule" ? "rule" : "cli-cleanup";
}
