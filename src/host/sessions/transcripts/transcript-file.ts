import { existsSync } from "node:fs";
import { join } from "node:path";
import { asRecord, asString } from "../../../shared/text/json-values.ts";
import { storeRoot } from "../../state/state-directory.ts";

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

/** A conversation that can be searched. */
export interface TranscriptSource {
  sessionId: string;
  title: string;
  /** "" for a chat. */
  cwd: string;
  file: string;
  updatedAt: number;
  /** Whether a message of the file is still part of the conversation; without it all of them are. */
  holds?(messageId: string): boolean;
}
