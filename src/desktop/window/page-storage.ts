import { randomUUID } from "node:crypto";
import { readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { log } from "../../host/diagnostics/log.ts";
import { appendLines } from "../../host/files/log-file.ts";
import { writePrivateFile } from "../../host/files/private-file.ts";
import { claim } from "../../host/state/claim.ts";
import { isRunning } from "../../host/state/running-process.ts";
import { ensureDir, storeRoot, writeFailure } from "../../host/state/state-directory.ts";
import { t } from "../../shared/language/ui-language.ts";
import { LEFT_BY_ANOTHER } from "../../shared/protocol/ipc-protocol.ts";
import type { Requests } from "../../shared/protocol/requests.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { asArray, asString, type JsonRecord, parseJson } from "../../shared/text/json-values.ts";

const OWNED = /^(\d+)-[0-9a-f-]{36}\.jsonl$/;
/** When so much of the file consists of replaced lines, it is rewritten. */
const MAX_WASTE_BYTES = 4_194_304;

/**
 * The page's own data by name: unsent texts, and the arrangement of the window. Each running workbench has its own
 * file, and starts with what ended ones have left.
 */
export class PageStorage {
  readonly #file: string;
  readonly #letGo: () => void;
  /** The files of ended workbenches, until what they had is in our own. */
  #left: readonly LeftFile[];
  readonly #entries = new Map<string, string>();
  /** The size at which the file is rewritten. */
  #limit = MAX_WASTE_BYTES;
  /** Data could not be written because the disk was full. */
  #isBehind = false;

  static async open(): Promise<PageStorage> {
    const folder = ensureDir(join(storeRoot(), "windows"));
    const file = join(folder, `${process.pid}-${randomUUID()}.jsonl`);
    const release = await claim(file);
    const left = await claimLeft(folder);
    return new PageStorage(file, left, release ?? (() => {}));
  }

  private constructor(file: string, left: readonly LeftFile[], letGo: () => void) {
    this.#file = file;
    this.#letGo = letGo;
    this.#left = left;
    for (const [index, { file }] of left.entries()) this.#takeOver(readEntries(file), index);
    if (left.length > 0) this.#isBehind = !this.#rewrite();
  }

  /** Leaves the file to the next workbench. The end of the process does so too. */
  release(): void {
    // The next one begins as the last closed one was. The disk may also have room again since.
    this.#rewrite();
    for (const { letGo } of this.#left) letGo();
    this.#letGo();
  }

  entries(): Record<string, string> {
    return Object.fromEntries(this.#entries);
  }

  /** Stores a value; null deletes it. False while the disk refuses it: the next call stores all that is missing. */
  keep(name: string, value: string | null): boolean {
    if (value === null) this.#entries.delete(name);
    else this.#entries.set(name, value);
    if (this.#isBehind || !this.#append(lineOf(name, value))) this.#isBehind = !this.#rewrite();
    return !this.#isBehind;
  }

  /** False when the whole file has to be written again. */
  #append(line: string): boolean {
    try {
      return appendLines(this.#file, line).after.size <= this.#limit;
    } catch {
      return false;
    }
  }

  /** Takes over another workbench's data. If both have a value for the same name, the page combines them. */
  #takeOver(entries: ReadonlyMap<string, string>, index: number): void {
    for (const [name, value] of entries) {
      const known = this.#entries.get(name);
      if (known === undefined) this.#entries.set(name, value);
      else if (known !== value) this.#entries.set(`${LEFT_BY_ANOTHER}${index} ${name}`, value);
    }
  }

  #rewrite(): boolean {
    try {
      const text = [...this.#entries].map(([name, value]) => lineOf(name, value)).join("");
      writePrivateFile(this.#file, text);
      this.#limit = Buffer.byteLength(text) + MAX_WASTE_BYTES;
      for (const { file, letGo } of this.#left) {
        rmSync(file, { force: true });
        letGo();
      }
      this.#left = [];
      return true;
    } catch (error) {
      log("window", "could not write", this.#file, errorMessage(error));
      return false;
    }
  }
}

export function pageStorageRequests(storage: PageStorage) {
  return {
    "app/window/keep": ({ name, value }: JsonRecord) => {
      if (typeof name !== "string" || storage.keep(name, asString(value))) return {};
      throw writeFailure(t("Não foi possível salvar textos.", "Texts could not be saved."));
    },
  } satisfies Requests;
}

interface LeftFile {
  file: string;
  usedAt: number;
  letGo: () => void;
}

/** Claims the files of ended workbenches, the last used first. */
async function claimLeft(folder: string): Promise<LeftFile[]> {
  const left: LeftFile[] = [];
  for (const name of readdirSync(folder)) {
    const owner = Number(OWNED.exec(name)?.[1] ?? 0);
    if (owner === 0) continue;
    const file = join(folder, name);
    // Some systems only have ports for claims, which any program may have taken.
    const letGo = (await claim(file)) ?? (isRunning(owner) ? undefined : () => {});
    const { mtimeMs: usedAt } = statSync(file, { throwIfNoEntry: false }) ?? {};
    if (letGo && usedAt !== undefined) left.push({ file, usedAt, letGo });
    else letGo?.();
  }
  return left.sort((left, right) => right.usedAt - left.usedAt);
}

function readEntries(file: string): Map<string, string> {
  const entries = new Map<string, string>();
  for (const line of readFileSync(file, "utf8").split("\n")) {
    const [name, value] = asArray(parseJson(line)) ?? [];
    if (typeof name !== "string") continue;
    // Deleted first, so that the entry written last comes last.
    entries.delete(name);
    if (typeof value === "string") entries.set(name, value);
  }
  return entries;
}

const lineOf = (name: string, value: string | null) => `${JSON.stringify([name, value])}\n`;
