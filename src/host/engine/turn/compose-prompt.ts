import { goalPrompt } from "../../harness/prompts/goal.ts";
import { sessionReferencePrompt } from "../../harness/prompts/session-reference.ts";
import { undoneChangesPrompt } from "../../harness/prompts/undone-changes.ts";
import { followsUndo } from "../records/turn-records.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";

interface Additions {
  explainReferences: boolean;
  /** Absent for a message into a running turn. */
  recordedTurn?: number | undefined;
}

/** The text for the child: the person's message and what the host adds about the session. */
export function composePrompt(
  { registry, turns }: Engine,
  session: LiveSession,
  prompt: string,
  { explainReferences, recordedTurn }: Additions,
): string {
  const explained = explainReferences ? sessionReferencePrompt(prompt) : prompt;
  const request = followsUndo(turns.read(session.id), recordedTurn)
    ? undoneChangesPrompt(explained)
    : explained;
  return goalPrompt(registry.getEntry(session.id)?.goal, request);
}
