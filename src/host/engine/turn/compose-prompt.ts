import { goalPrompt } from "../../harness/prompts/goal.ts";
import { sessionReferencePrompt } from "../../harness/prompts/session-reference.ts";
import { undoneChangesPrompt } from "../../harness/prompts/undone-changes.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";

interface Additions {
  explainReferences: boolean;
  /** The person has undone the agent's last changes since it got its last request. */
  isAfterUndo?: boolean;
}

/** The text for the child: the person's message and what the host adds about the session. */
export function composePrompt(
  { registry }: Engine,
  session: LiveSession,
  prompt: string,
  { explainReferences, isAfterUndo = false }: Additions,
): string {
  const explained = explainReferences ? sessionReferencePrompt(prompt) : prompt;
  const request = isAfterUndo ? undoneChangesPrompt(explained) : explained;
  return goalPrompt(registry.getEntry(session.id)?.goal, request);
}
