import { readdirSync, rmSync, statSync } from "node:fs";
import { dirname, isAbsolute, join } from "node:path";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asRecord, asString } from "../../../shared/text/json-values.ts";
import { log } from "../../diagnostics/log.ts";
import { isInsideProject } from "../../files/path-containment.ts";
import { storeRoot } from "../../state/state-directory.ts";
import { getEntry, storedSessions } from "../registry-store.ts";

/** The key of a session's stored entry that names its conversation file. */
export const SESSION_FILE_KEY = "ompSessionFile";
const TRANSCRIPT_SUFFIX = ".jsonl";
/** A younger file may belong to a session whose entry is not written yet. */
const ORPHAN_GRACE_MS = 60 * 60 * 1000;

/** Where the harness keeps the conversations of this host. */
export const transcriptFolder = () => join(storeRoot(), "harness", "sessions");

/** The conversation file that a stored entry names, or null. */
export function transcriptOf(stored: unknown): string | null {
  return asString(asRecord(stored)?.[SESSION_FILE_KEY]);
}

/** Removes a session's conversation file and answers its path, or null when the session has none. */
export function removeTranscript(sessionId: string): string | null {
  const file = transcriptOf(getEntry(sessionId)?.raw);
  if (file) removeFile(file);
  return file;
}

/**
 * Removes conversation files that no session names any more from the folder of `where`, or of the first named file,
 * and answers how many. Only the harness's own conversations are touched, and nothing while the registry can't be
 * read: then every file would look forgotten.
 */
export function sweepOrphanTranscripts(where = "", now = Date.now()): number {
  const referenced = referencedTranscripts();
  const folder = dirname(where || (referenced?.values().next().value ?? ""));
  if (!referenced || !isAbsolute(folder) || !isInsideProject(folder, transcriptFolder())) return 0;
  const orphans = orphanTranscripts(folder, referenced, now);
  return orphans.filter(removeFile).length;
}

/** The conversation files of all sessions, those of entries that can't be read included; null without a registry. */
export function referencedTranscripts(): Set<string> | null {
  const sessions = storedSessions();
  return sessions && new Set(Object.values(sessions).flatMap((stored) => transcriptOf(stored) ?? []));
}

export function orphanTranscripts(folder: string, referenced: ReadonlySet<string>, now: number): string[] {
  // Compared as files, not as texts: one may be named through a link and listed without it.
  const live = new Set([...referenced].map(identityOf));
  return listFolder(folder)
    .filter((name) => name.endsWith(TRANSCRIPT_SUFFIX))
    .map((name) => join(folder, name))
    .filter((file) => {
      const modifiedAt = statSync(file, { throwIfNoEntry: false })?.mtimeMs;
      return modifiedAt !== undefined && now - modifiedAt >= ORPHAN_GRACE_MS && !live.has(identityOf(file));
    });
}

function identityOf(file: string): string {
  try {
    const { dev, ino } = statSync(file, { bigint: true });
    return `${dev}:${ino}`;
  } catch {
    return file;
  }
}

function removeFile(file: string): boolean {
  try {
    rmSync(file, { force: true });
    return true;
  } catch (error) {
    log("transcripts", "could not remove", file, errorMessage(error));
    return false;
  }
}

function listFolder(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
