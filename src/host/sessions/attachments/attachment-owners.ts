import { existsSync, lstatSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asRecord, asString } from "../../../shared/text/json-values.ts";
import { log } from "../../diagnostics/log.ts";
import { readJson, withJsonFileLock, writeJson } from "../../state/json-file.ts";
import { storeRoot } from "../../state/state-directory.ts";
import { storedSessions } from "../registry-store.ts";
import type { SessionKeeper } from "../session-keeper.ts";

const OWNERS_FILE = ".owners.json";
const SWEEP_AFTER_MS = 30 * 24 * 60 * 60 * 1000;

/** By the folder of a draft, or of a session that took another id: the folder of the session that owns its files. */
type Owners = Map<string, string>;

export const attachmentRoot = () => join(storeRoot(), "attachments");

/** Where the files of a conversation lie. The key is a draft's or a session's id. */
export const attachmentDir = (key: string) => join(attachmentRoot(), segmentOf(key));

/** Gives the files of a draft to the session it became, or those of a session to its new id. */
export function claimAttachments(previousKey: string, sessionId: string): void {
  const [previous, owner] = [segmentOf(previousKey), segmentOf(sessionId)];
  if (previousKey === "" || sessionId === "" || previous === owner) return;
  changeOwners((owners) => {
    for (const [folder, earlier] of owners) if (earlier === previous) owners.set(folder, owner);
    owners.set(previous, owner);
  });
}

export function removeAttachments(key: string): void {
  try {
    rmSync(attachmentDir(key), { recursive: true, force: true });
  } catch (error) {
    log("attachments", "could not remove attachments:", errorMessage(error));
  }
}

/**
 * Removes what has belonged to no session for long, and answers how many folders. Sessions that can't be read keep
 * their files, and while the whole registry can't be read everything stays.
 */
export function sweepAttachments(now = Date.now(), maximumAge = SWEEP_AFTER_MS): number {
  const root = attachmentRoot();
  const names = existsSync(root) ? readdirSync(root) : [];
  const sessions = storedSessions();
  if (names.length === 0 || !sessions) return 0;
  const live = new Set(Object.keys(sessions).map(segmentOf));
  const owners = readOwners();

  let removed = 0;
  for (const name of names) {
    if (name === OWNERS_FILE || live.has(name) || live.has(owners.get(name) ?? "")) continue;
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
      const before = JSON.stringify([...owners]);
      change(owners);
      if (JSON.stringify([...owners]) !== before) writeJson(file, Object.fromEntries(owners));
    });
  } catch (error) {
    log("attachments", "could not record attachment ownership:", errorMessage(error));
  }
}

function readOwners(): Owners {
  const stored = asRecord(readJson(join(attachmentRoot(), OWNERS_FILE))) ?? {};
  return new Map(
    Object.entries(stored).filter((pair): pair is [string, string] => asString(pair[1]) !== null),
  );
}

export const attachmentKeeper: SessionKeeper = { forget: removeAttachments, move: claimAttachments };
