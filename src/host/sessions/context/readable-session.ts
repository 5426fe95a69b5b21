/*
 * Decides whether one session may read the context of another: both have to pass the same check of
 * their registry entry and of the disk.
 */
import { statSync } from "node:fs";
import { isAbsolute } from "node:path";
import { isDirectory } from "../../files/is-directory.ts";
import type { SessionRegistryEntry } from "../registry-entry.ts";
import { transcriptOf } from "../transcripts/transcript-file.ts";

/** Whether the session ran on this machine and its folder and conversation still exist. */
export function isLocalSessionContextEntry(entry: SessionRegistryEntry | undefined): boolean {
  if (!entry || entry.subagent || entry.harness) return false;
  const transcript = transcriptOf(entry.raw);
  // A relative path would be looked up from this process's own folder, not the session's.
  if (!transcript || !isAbsolute(transcript) || !isAbsolute(entry.cwd)) return false;
  try {
    // A missing transcript makes statSync throw, which counts as not readable.
    return isDirectory(entry.cwd) && statSync(transcript).isFile();
  } catch {
    return false;
  }
}

export function authorizeSessionContext(
  caller: SessionRegistryEntry | undefined,
  target: SessionRegistryEntry | undefined,
): boolean {
  return isLocalSessionContextEntry(caller) && isLocalSessionContextEntry(target);
}
