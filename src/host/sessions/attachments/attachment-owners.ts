import { existsSync, lstatSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asArray, asRecord, asString } from "../../../shared/text/json-values.ts";
import { log } from "../../diagnostics/log.ts";
import { readJsonResult, withJsonFileLock, writeJson } from "../../state/json-file.ts";
import { storeRoot } from "../../state/state-directory.ts";
import type { SessionKeeper } from "../kept/session-keeper.ts";
import { storedSessions } from "../registry-store.ts";

const OWNERS_FILE = ".owners.json";
const SWEEP_AFTER_MS = 30 * 24 * 60 * 60 * 1000;

/**
 * By folder: the sessions that show its files, each named by its own folder. Without an entry a folder belongs to the
 * draft or the session that it is named after.
 */
type Owners = Map<string, string[]>;

export const attachmentRoot = () => join(storeRoot(), "attachments");

/** Where the files of a conversation lie. The key is a draft's or a session's id. */
export const attachmentDir = (key: string) => join(attachmentRoot(), segmentOf(key));

/** Every folder with files that this conversation shows. */
export const attachmentFolders = (key: string) =>
  foldersOf(readOwners() ?? new Map(), segmentOf(key)).map(([folder]) => join(attachmentRoot(), folder));

/** Gives the files of a draft to the session it became, or those of a session to its new id. */
export const claimAttachments = (previousKey: string, sessionId: string) =>
  handOn(previousKey, sessionId, (owner) => [owner]);

/** Both sessions show the files from now on. */
export const shareAttachments = (sourceKey: string, sessionId: string) =>
  handOn(sourceKey, sessionId, (owner, source) => [source, owner]);

function handOn(
  from: string,
  to: string,
  ownersFor: (owner: string, source: string) => readonly string[],
): void {
  const [source, owner] = [segmentOf(from), segmentOf(to)];
  if (from === "" || to === "" || source === owner) return;
  changeOwners((owners) => {
    for (const [folder, shownBy] of foldersOf(owners, source)) {
      const others = shownBy.filter((other) => other !== source);
      owners.set(folder, [...new Set([...others, ...ownersFor(owner, source)])]);
    }
  });
}

/** Removes what only this session shows. */
export function removeAttachments(key: string): void {
  const owner = segmentOf(key);
  changeOwners((owners) => {
    for (const [folder, shownBy] of foldersOf(owners, owner)) {
      const others = shownBy.filter((other) => other !== owner);
      if (others.length > 0) owners.set(folder, others);
      else {
        rmSync(join(attachmentRoot(), folder), { recursive: true, force: true });
        owners.delete(folder);
      }
    }
  });
}

/** The folders that the owner shows, its own included. */
function foldersOf(owners: Owners, owner: string): [string, string[]][] {
  const shown = [...owners].filter(([, shownBy]) => shownBy.includes(owner));
  return owners.has(owner) ? shown : [...shown, [owner, [owner]]];
}

/**
 * Removes what has belonged to no session for long, and answers how many folders. Sessions that can't be read keep
 * their files, and while the whole registry or the owners can't be read everything stays.
 */
export function sweepAttachments(now = Date.now(), maximumAge = SWEEP_AFTER_MS): number {
  const root = attachmentRoot();
  const names = existsSync(root) ? readdirSync(root) : [];
  const sessions = storedSessions();
  const owners = readOwners();
  if (names.length === 0 || !sessions || !owners) return 0;
  const live = new Set(Object.keys(sessions).map(segmentOf));

  let removed = 0;
  for (const name of names) {
    if (name === OWNERS_FILE || (owners.get(name) ?? [name]).some((owner) => live.has(owner))) continue;
    const entry = join(root, name);
    try {
      if (now - lstatSync(entry).mtimeMs <= maximumAge) continue;
      rmSync(entry, { recursive: true, force: true });
      removed++;
    } catch {
      // The next sweep tries it again.
    }
  }
  changeOwners((current) => {
    for (const folder of current.keys()) if (!existsSync(join(root, folder))) current.delete(folder);
  });
  return removed;
}

/** A folder name that can't lead out of the root. */
function segmentOf(key: string): string {
  const name = key
    .replace(/[^A-Za-z0-9._-]/gu, "-")
    .replace(/\.{2,}/g, "-")
    .replace(/^\./, "-");
  return name.slice(0, 128) || "unkeyed";
}

function changeOwners(change: (owners: Owners) => void): void {
  const file = join(attachmentRoot(), OWNERS_FILE);
  try {
    withJsonFileLock(file, () => {
      const owners = readOwners();
      if (!owners) throw new Error(`${OWNERS_FILE} can't be read`);
      const before = JSON.stringify([...owners]);
      change(owners);
      if (JSON.stringify([...owners]) === before) return;
      // One owner is written as a text, as earlier versions read it.
      const stored = [...owners].map(([folder, shownBy]) => [
        folder,
        shownBy.length > 1 ? shownBy : shownBy[0],
      ]);
      writeJson(file, Object.fromEntries(stored));
    });
  } catch (error) {
    log("attachments", "could not record attachment ownership:", errorMessage(error));
  }
}

/** Null when the file can't be read: to take that for "no owners" would remove what sessions show. */
function readOwners(): Owners | null {
  const read = readJsonResult(join(attachmentRoot(), OWNERS_FILE));
  const stored = read.status === "ok" ? asRecord(read.value) : null;
  if (!stored && read.status !== "missing") return null;
  const owners: Owners = new Map();
  for (const [folder, value] of Object.entries(stored ?? {})) {
    const shownBy = (asArray(value) ?? [value]).flatMap((owner) => asString(owner) || []);
    if (shownBy.length > 0) owners.set(folder, shownBy);
  }
  return owners;
}

export const attachmentKeeper: SessionKeeper = {
  forget: removeAttachments,
  prepare: shareAttachments,
  move: claimAttachments,
  copy: shareAttachments,
};
