import { rmSync } from "node:fs";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import type { SessionRegistryEntry } from "../registry-entry.ts";
import { forgetPrompts } from "./prompt-index.ts";
import { transcriptOf } from "./transcript-file.ts";

/** Deletes the conversation that the entry names, and its texts in the search index. */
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
