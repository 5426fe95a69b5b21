import { existsSync, rmSync } from "node:fs";
import { join } from "node:path";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asRecord, asString } from "../../../shared/text/json-values.ts";
import { log } from "../../diagnostics/log.ts";
import { storeRoot } from "../../state/state-directory.ts";
import type { SessionRegistryEntry } from "../registry-entry.ts";
import { forgetPrompts } from "./prompt-index.ts";

/** The key of a session's stored entry that names its conversation file. */
export const SESSION_FILE_KEY = "ompSessionFile";

/** Where the harness keeps the conversations of this host. */
export const transcriptFolder = () => join(storeRoot(), "harness", "sessions");

/** The conversation file that a stored entry names, or null. */
export function transcriptOf(stored: unknown): string | null {
  const file = asString(asRecord(stored)?.[SESSION_FILE_KEY]);
  if (!file || existsSync(file)) return file;
  // The state folder may have moved, to another machine or with a renamed home.
  const [, inside] = /[\\/]harness[\\/]sessions[\\/](.+)$/.exec(file) ?? [];
  const moved = inside && join(transcriptFolder(), inside);
  return moved && existsSync(moved) ? moved : file;
}

/** Deletes the conversation that the entry names, with what the search keeps of it. */
export function removeConversation({ raw }: SessionRegistryEntry): void {
  const file = transcriptOf(raw);
  if (!file) return;
  try {
    rmSync(file, { force: true });
  } catch (error) {
    log("transcripts", "could not remove", file, errorMessage(error));
  }
  forgetPrompts(file);
}
