import { goalPrompt } from "../../harness/prompts/goal.ts";
import { sessionReferencePrompt } from "../../harness/prompts/session-reference.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";

/** The text for the child: the person's message and what the host adds about the session. */
export function composePrompt(
  { registry }: Engine,
  session: LiveSession,
  prompt: string,
  options: { explainReferences: boolean },
): string {
  const explained = options.explainReferences ? sessionReferencePrompt(prompt) : prompt;
  return goalPrompt(registry.getEntry(session.id)?.goal, explained);
}
