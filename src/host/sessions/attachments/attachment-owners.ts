import { existsSync, lstatSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asArray, asRecord, asString, parseJson } from "../../../shared/text/json-values.ts";
import { log } from "../../diagnostics/log.ts";
import { readJsonResult, withJsonFileLock, writeJson } from "../../state/json-file.ts";
import { storeRoot } from "../../state/state-directory.ts";
import type { SessionKeeper } from "../kept/session-keeper.ts";
import { storedSessions } from "../registry-store.ts";
import { FileLineReader } from "../transcripts/line-reader.ts";
import { transcriptOf } from "../transcripts/transcript-file.ts";

const OWNERS_FILE = ".owners.json";
const SWEEP_AFTER_MS = 30 * 24 * 60 * 60 * 1000;

/**
 * For each folder, the sessions that show its files, named by their own folders. A folder without an entry belongs to
 * the draft or session after which it is named.
 */
type Owners = Map<string, string[]>;

export const attachmentRoot = () => join(storeRoot(), "attachments");

/** The folder for a conversation's files. The key is the id of a draft or session. */
export const attachmentDir = (key: string) => join(attachmentRoot(), segmentOf(key));

/** All folders with files that this conversation shows. */
export const attachmentFolders = (key: string) =>
  foldersOf(readOwners() ?? new Map(), segmentOf(key)).map(([folder]) => join(attachmentRoot(), folder));

/** Gives the files of a draft to the session it became, or those of a session to its new id. */
export const claimAttachments = (previousKey: string, sessionId: string) =>
  handOn(previousKey, sessionId, (owner) => [owner]);

/** Lets a second session show the same files. */
export const shareAttachments = (sourceKey: string, sessionId: string) =>
  handOn(sourceKey, sessionId, (owner, source) => [source, owner]);

/** Lets a session show the files that its request names, whichever draft or session they were stored for. */
export function shareAttached(files: readonly { path: string }[], sessionId: string): void {
  const named = files.flatMap(({ path }) => /attachments[\\/]([\w.-]+)[\\/][^\\/]+$/.exec(path)?.[1] ?? []);
  const folders = named.filter((folder) => existsSync(join(attachmentRoot(), folder)));
  if (folders.length === 0) return;
  const owner = segmentOf(sessionId);
  changeOwners((owners) => {
    for (const folder of folders) {
      const shownBy = owners.get(folder) ?? [folder];
      if (!shownBy.includes(owner)) owners.set(folder, [...shownBy, owner]);
    }
  });
}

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

/** Removes the files that only this session shows. */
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

/** The folders whose files the owner shows, including its own. */
function foldersOf(owners: Owners, owner: string): [string, string[]][] {
  const shown = [...owners].filter(([, shownBy]) => shownBy.includes(owner));
  return owners.has(owner) ? shown : [...shown, [owner, [owner]]];
}

/**
 * Removes folders that have belonged to no session for a long time; answers how many. Unreadable sessions keep their
 * files, and nothing is removed while the registry or the list of owners can't be read.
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
      // If this fails, the next sweep tries again.
    }
  }
  changeOwners((current) => {
    for (const folder of current.keys()) if (!existsSync(join(root, folder))) current.delete(folder);
  });
  return removed;
}

/** Lets `restoreAttachmentOwners` rebuild the list of owners, which a backup may have brought back too. */
export const forgetAttachmentOwners = () => rmSync(join(attachmentRoot(), OWNERS_FILE), { force: true });

/**
 * Rebuilds the lost list of owners from the requests in the conversations, which name the files. Folders that no
 * request names may belong to sessions whose conversation is elsewhere.
 */
export async function restoreAttachmentOwners(): Promise<void> {
  const root = attachmentRoot();
  const folders = existsSync(root) ? readdirSync(root) : [];
  const sessions = storedSessions();
  if (folders.length === 0 || folders.includes(OWNERS_FILE) || !sessions) return;
  const shownBy = new Map(folders.map((folder) => [folder, new Set<string>()]));
  const unread: string[] = [];
  const reader = new FileLineReader();
  for (const [id, stored] of Object.entries(sessions)) {
    const owner = segmentOf(id);
    shownBy.get(owner)?.add(owner);
    try {
      await reader.read(transcriptOf(stored) ?? "", (bytes, start, end) => {
        for (const folder of namedFolders(bytes.toString("latin1", start, end))) {
          shownBy.get(folder)?.add(owner);
        }
        return true;
      });
    } catch {
      unread.push(owner);
    }
  }
  const owners = [...shownBy].flatMap(([folder, found]) => {
    const known = found.size > 0 ? [...found] : unread;
    return known.length > 0 ? [[folder, known]] : [];
  });
  writeJson(join(root, OWNERS_FILE), Object.fromEntries(owners), null);
}

/** The folders of the files attached to a request. */
function namedFolders(line: string): string[] {
  const named = [...line.matchAll(/attachments[\\/]+([\w.-]+)[\\/]/g)].map(([, folder = ""]) => folder);
  const isRequest = named.length > 0 && asRecord(asRecord(parseJson(line))?.message)?.role === "user";
  return isRequest ? named : [];
}

/** The key as a folder name that can't lead out of the root. */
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
      // A single owner is stored as a text, which older programs can read.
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

/** Null when the file can't be read. That must not count as "no owners", or files in use would be removed. */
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
