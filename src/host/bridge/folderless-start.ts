/*
 * Replaces the empty cwd of a start without a session by a directory below the store root, named
 * after a hash of the draft id, so that repeating a draft leads to the same one.
 */
import { createHash } from "node:crypto";
import { join } from "node:path";
import { PROJECTLESS_DIRECTORY } from "../../shared/sessions/projectless-folder.ts";
import type { JsonRecord } from "../../shared/text/json-values.ts";
import { ensureDir, storeRoot } from "../state/state-directory.ts";

const MAX_DRAFT_ID_CHARACTERS = 512;

/** Gives a start without a folder a private one; other parameters stay unchanged. */
export function prepareProjectlessStart(params: JsonRecord): JsonRecord {
  if (params.cwd !== "" || params.sessionId !== undefined) return params;
  // Leaves git out of rest, so a requested worktree does not reach the result.
  const { draftId, prompt, git: _, ...rest } = params;
  if (typeof draftId !== "string" || !draftId.trim() || draftId.length > MAX_DRAFT_ID_CHARACTERS) {
    throw new Error("Invalid draft identifier.");
  }
  if (typeof prompt !== "string" || !prompt.trim()) throw new Error("Empty message.");
  // The digest has 64 hex characters whatever the id holds, so slashes or dots in an id cannot
  // alter the path.
  const cwd = join(
    storeRoot(),
    PROJECTLESS_DIRECTORY,
    createHash("sha256").update(draftId, "utf8").digest("hex"),
  );
  ensureDir(cwd);
  return { ...rest, draftId, prompt, cwd };
}
