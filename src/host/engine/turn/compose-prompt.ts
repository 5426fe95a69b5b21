import { goalPrompt } from "../../harness/prompts/goal.ts";
import { sessionReferencePrompt } from "../../harness/prompts/session-reference.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/live-session.ts";
import type { DisplayRecord } from "../turn-records.ts";

/** A longer prompt is shown as it was sent: the list of all sessions has to stay small. */
const MAX_DISPLAY_PROMPT_BYTES = 16 * 1024;

/** The text for the child: the person's message with what the host knows of the session. */
export function composePrompt(
  { registry }: Engine,
  session: LiveSession,
  prompt: string,
  options: { explainReferences: boolean },
): string {
  const explained = options.explainReferences ? sessionReferencePrompt(prompt) : prompt;
  return goalPrompt(registry.getEntry(session.id)?.goal, explained);
}

/**
 * What the timeline shows for a prompt when the text that is sent can't be taken back to what was typed: the results
 * of subagents are added to it, or it is one. Every other addition comes off again by itself.
 */
export function displayRecord({ deliveries, mentions }: Engine, prompt: string): DisplayRecord | undefined {
  if (deliveries.trusted(prompt)) return null;
  return mentions?.mayBeIn(prompt) && Buffer.byteLength(prompt) <= MAX_DISPLAY_PROMPT_BYTES
    ? prompt
    : undefined;
}
