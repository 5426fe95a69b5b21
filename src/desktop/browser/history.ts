import { randomUUID } from "node:crypto";
import { MAX_JSON_FILE_BYTES, readJsonResult, writeJson } from "../../host/state/json-file.ts";
import { writeFailure } from "../../host/state/state-directory.ts";
import type { BrowserHistoryEntry } from "../../shared/browser/browser-state.ts";
import { t } from "../../shared/language/ui-language.ts";
import { cutText } from "../../shared/text/cut-text.ts";
import { asArray, asNumber, asRecord, asString, str } from "../../shared/text/json-values.ts";
import { MAX_LISTED_LENGTH } from "./address.ts";

const VERSION = 1;
const MAX_ENTRIES = 5000;
const MAX_TITLE = 512;
const MAX_ID = 128;
const LATEST_TIME = 8.64e15;
const FLUSH_DELAY_MS = 250;
/**
 * How much is written in the long run. Each change writes the whole file, and some pages change their title or address
 * all day.
 */
const BYTES_PER_MS = 128;
/** What a write costs beside its bytes, since it flushes the disk. */
const FLUSH_BYTES = 524_288;
/** The estimated size of an entry without its texts, and the limit for the whole file. */
const OVERHEAD_BYTES = 128;
const MAX_ESTIMATE = MAX_JSON_FILE_BYTES - 4096;

/** The pages visited in the browser, newest first. No other process writes this file. */
export class BrowserHistory {
  readonly #file: string;
  #entries: BrowserHistoryEntry[] = [];
  /** Updated with each visit, so that the list need not be encoded to know its size. */
  #estimate = OVERHEAD_BYTES;
  /** Why the file could not be read; it is not changed until the person clears the history. */
  #readError: string | null = null;
  #timer: NodeJS.Timeout | undefined;
  #lastFlush = Number.NEGATIVE_INFINITY;

  constructor(file: string) {
    this.#file = file;
    const read = readJsonResult(file);
    if (read.status === "missing") return;
    const stored = read.status === "ok" ? asRecord(read.value) : null;
    const entries = stored?.version === VERSION ? asArray(stored.entries) : null;
    if (entries) {
      this.#entries = entries.slice(0, MAX_ENTRIES).flatMap((entry) => readEntry(entry) ?? []);
      this.#entries.sort((one, other) => other.visitedAt - one.visitedAt);
      this.#estimate = this.#entries.reduce((size, entry) => size + sizeOf(entry), OVERHEAD_BYTES);
      this.#trim();
    } else this.#readError = read.status === "corrupt" ? read.error : invalidFormatText();
  }

  /** Adds a visit and answers its id, for adding the title later; null when it was not stored. */
  record(url: string, title: string, visitedAt = Date.now()): string | null {
    const entry = this.#readError === null && readEntry({ id: randomUUID(), url, title, visitedAt });
    if (!entry) return null;
    this.#entries.unshift(entry);
    this.#estimate += sizeOf(entry);
    this.#changed();
    return entry.id;
  }

  title(id: string | null, title: string): void {
    const entry = this.#entries.find((one) => one.id === id);
    const cleaned = cleanTitle(title);
    if (!entry || entry.title === cleaned) return;
    this.#estimate -= sizeOf(entry);
    entry.title = cleaned;
    this.#estimate += sizeOf(entry);
    this.#changed();
  }

  list(): BrowserHistoryEntry[] {
    this.#requireReadable();
    return this.#entries.map((entry) => ({ ...entry }));
  }

  remove(id: string): boolean {
    this.#requireReadable();
    const place = this.#entries.findIndex((entry) => entry.id === id);
    const [removed] = place < 0 ? [] : this.#entries.splice(place, 1);
    if (!removed) return false;
    this.#estimate -= sizeOf(removed);
    this.#flushOrThrow();
    return true;
  }

  clear(): void {
    this.#entries = [];
    this.#estimate = OVERHEAD_BYTES;
    this.#readError = null;
    this.#flushOrThrow();
  }

  /** Writes pending changes. */
  dispose(): void {
    if (this.#timer) this.#flush();
  }

  #requireReadable(): void {
    if (this.#readError === null) return;
    throw new Error(
      t(
        `Não foi possível ler o histórico de navegação: ${this.#readError}`,
        `Couldn't read browsing history: ${this.#readError}`,
      ),
    );
  }

  #changed(): void {
    this.#trim();
    const rest = this.#lastFlush + (FLUSH_BYTES + this.#estimate) / BYTES_PER_MS - performance.now();
    this.#timer ??= setTimeout(
      () => {
        if (!this.#flush()) console.error("[browser] could not save browsing history");
      },
      Math.max(FLUSH_DELAY_MS, rest),
    ).unref();
  }

  #trim(): void {
    while (this.#entries.length > MAX_ENTRIES || this.#estimate > MAX_ESTIMATE) {
      const oldest = this.#entries.pop();
      if (!oldest) return;
      this.#estimate -= sizeOf(oldest);
    }
  }

  #flushOrThrow(): void {
    if (this.#flush()) return;
    throw writeFailure(
      t("Não foi possível salvar o histórico de navegação.", "Couldn't save browsing history."),
    );
  }

  #flush(): boolean {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#lastFlush = performance.now();
    // The estimate does not include line breaks and indentation.
    const content = () => ({ version: VERSION, entries: this.#entries });
    while (
      this.#entries.length > 0 &&
      Buffer.byteLength(`${JSON.stringify(content(), null, 2)}\n`) > MAX_JSON_FILE_BYTES
    ) {
      const oldest = this.#entries.splice(-Math.ceil(this.#entries.length / 20));
      this.#estimate -= oldest.reduce((size, entry) => size + sizeOf(entry), 0);
    }
    return writeJson(this.#file, content());
  }
}

const sizeOf = (entry: BrowserHistoryEntry) => Buffer.byteLength(JSON.stringify(entry)) + OVERHEAD_BYTES;

function readEntry(value: unknown): BrowserHistoryEntry | null {
  const entry = asRecord(value);
  const id = asString(entry?.id);
  const url = visitedUrl(str(entry?.url));
  const visitedAt = Math.trunc(asNumber(entry?.visitedAt) ?? -1);
  if (!entry || !id || id.length > MAX_ID || !url || typeof entry.title !== "string") return null;
  if (visitedAt < 0 || visitedAt > LATEST_TIME) return null;
  return { id, url, title: cleanTitle(entry.title), visitedAt };
}

function visitedUrl(raw: string): string | null {
  const text = raw.trim();
  if (text.length > MAX_LISTED_LENGTH || !URL.canParse(text)) return null;
  const { protocol, hostname, username, password, href } = new URL(text);
  const isWeb = protocol === "http:" || protocol === "https:";
  return isWeb && hostname !== "" && username === "" && password === "" ? href : null;
}

const cleanTitle = (title: string) => cutText(title.replace(/[\0-\x1f\x7f]/g, " ").trim(), MAX_TITLE);

const invalidFormatText = () =>
  t(
    "O arquivo de histórico de navegação tem um formato inválido.",
    "The browsing history file has an invalid format.",
  );
