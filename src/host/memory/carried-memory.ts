/*
 * Moves each memory file whose endpoint changes when normalized to the name that follows from the
 * normalized account. Contents are joined first, then sessions are pointed to the new ids, and
 * only then the old files are removed. A run that stops in between can be repeated, because
 * entries are compared by id and not added twice.
 */
import { existsSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { asArray, asNumber, asRecord, asString, type JsonRecord } from "../../shared/text/json-values.ts";
import { moveMemoryScopes } from "../sessions/registry-store.ts";
import { readJson, withJsonFileLock, writeJson } from "../state/json-file.ts";
import { storeRoot } from "../state/state-directory.ts";
import { validEntries } from "./memory-entries.ts";
import { defaultsId, normalizeAccount, scopeId } from "./memory-scope.ts";

/**
 * The practice gateway has another port each day, and old files contain memories and sessions under those ports.
 * Brings them together under one account.
 */
export function carryOverPracticeMemory(): void {
  const folder = join(storeRoot(), "project-memory");
  const moved = new Map<string, string>();
  const carried: string[] = [];
  for (const name of existsSync(folder) ? readdirSync(folder) : []) {
    const file = join(folder, name);
    const stored = asRecord(readJson(file));
    const owner = asRecord(stored?.scope ?? stored?.account);
    const account = normalizeAccount(owner);
    // Files that already have the normalized endpoint are left alone, among them the results of
    // earlier runs.
    if (!stored || !owner || !account || account.endpoint === owner.endpoint) continue;
    const workspace = asString(asRecord(stored.scope)?.workspace);
    const id = workspace ? scopeId(workspace, account) : defaultsId(account);
    const next = workspace ? { ...stored, scope: { ...owner, ...account, id } } : { ...stored, account, id };
    if (workspace) moved.set(String(owner.id), id);
    if (isJoined(join(folder, `${workspace ? "" : "defaults-"}${id}.json`), next)) carried.push(file);
  }
  // If the sessions can't be changed they still name the old ids, so the old files stay.
  if (moved.size > 0 && !moveMemoryScopes(moved)) return;
  for (const file of carried) rmSync(file, { force: true });
}

/** Adds the stored entries that the file lacks; answers whether it has them all now. */
function isJoined(file: string, stored: JsonRecord): boolean {
  return withJsonFileLock(file, () => {
    const known = asRecord(readJson(file));
    if (!known) return writeJson(file, stored, null);
    const entries = asArray(known.entries) ?? [];
    const ids = new Set(entries.map((entry) => asRecord(entry)?.id));
    const missing = (asArray(stored.entries) ?? []).filter((entry) => !ids.has(asRecord(entry)?.id));
    // Also the way for defaults, which have no entries: the file already there wins.
    if (missing.length === 0) return true;
    const all = [...entries, ...missing];
    // Higher than both: revisions 3 and 5 give 6.
    const revision = Math.max(asNumber(known.revision) ?? 1, asNumber(stored.revision) ?? 1) + 1;
    // If the joined list is not valid, nothing is written and the old file is kept.
    return validEntries(all) && writeJson(file, { ...known, entries: all, revision });
  });
}
