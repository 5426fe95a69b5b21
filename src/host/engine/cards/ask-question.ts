import { randomUUID } from "node:crypto";
import type { QuestionAnswers } from "../../../shared/interactions/interaction-requests.ts";
import type { HostToolResult } from "../../tools/host-tool-definition.ts";
import { questionFromTool, questionToolResult } from "../../tools/question.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import { isLive, type TurnRun } from "../state/turns/turn-run.ts";
import { declineQuestion, showQuestion } from "./open-cards.ts";

interface AskedQuestion {
  args: unknown;
  signal: AbortSignal;
  toolCallId: string | undefined;
}

/**
 * Asks the person for the agent, through a tool of the host. Settles with the answers, or with a note that the person
 * refused.
 */
export function askUserQuestion(
  engine: Engine,
  session: LiveSession,
  run: TurnRun,
  { args, signal, toolCallId }: AskedQuestion,
): Promise<HostToolResult> {
  return new Promise((resolve) => {
    if (!isLive(session, run) || signal.aborted) throw new Error("The question was cancelled.");
    if (session.cards.full) throw new Error("Too many pending questions and permissions.");
    const identity = { id: randomUUID(), sessionID: session.id, ...(toolCallId && { toolCallId }) };
    const request = questionFromTool(args, identity);
    const decline = () => void declineQuestion(engine, session, request.id);
    const respond = (answers?: QuestionAnswers) => {
      // Throws when the answers don't fit the question: the card stays open.
      const result = answers ? questionToolResult(request, answers) : { rejected: true };
      signal.removeEventListener("abort", decline);
      resolve({ content: [{ type: "text", text: JSON.stringify(result) }] });
    };
    signal.addEventListener("abort", decline, { once: true });
    showQuestion(engine, session, run, { method: "host", request, turnId: run.turnId, respond });
  });
}
