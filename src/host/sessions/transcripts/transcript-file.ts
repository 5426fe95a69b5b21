import { closeSync, existsSync, openSync, readSync } from "node:fs";
import { join } from "node:path";
import { asRecord, asString } from "../../../shared/text/json-values.ts";
import { movedWithState, storeRoot } from "../../state/state-directory.ts";

/** The key of a session's stored entry that names its conversation file. */
export const SESSION_FILE_KEY = "ompSessionFile";
/** The key that marks a session as named automatically, which happens only once. */
export const NAMED_KEY = "vorqAutoTitled";

/** Where the harness keeps the conversations of this host. */
export const transcriptFolder = () => join(storeRoot(), "harness", "sessions");

/** The conversation file that a stored entry names, or null. */
export function transcriptOf(stored: unknown): string | null {
  const file = asString(asRecord(stored)?.[SESSION_FILE_KEY]);
  return file && movedWithState(file, "harness/sessions");
}

/**
 * Whether the file contains text. False for an empty file or one of zeros, which a power failure may leave of a new
 * conversation.
 */
export function hasText(file: string): boolean {
  if (!existsSync(file)) return false;
  const start = Buffer.alloc(1);
  const descriptor = openSync(file, "r");
  try {
    readSync(descriptor, start);
  } finally {
    closeSync(descriptor);
  }
  return start[0] !== 0;
}

/** A conversation that can be searched. */
export interface TranscriptSource {
  sessionId: string;
  title: string;
  /** "" for a conversation in chat mode. */
  cwd: string;
  file: string;
  updatedAt: number;
  /** Whether a message in the file is still part of the conversation; absent when all are. */
  holds?(messageId: string): boolean;
}
