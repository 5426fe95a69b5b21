import type { JsonRecord } from "../../../src/shared/text/json-values.ts";
import { type ModelUsage, NO_USAGE, type StopReason, type ToolDefinition } from "../conversation/records.ts";
import { askModel } from "../models/ask-model.ts";
import { MessageDraft } from "../models/draft.ts";
import { offerable } from "../models/tool-schemas.ts";
import { sendFrame } from "../output.ts";
import { type Session, thinkingLevel } from "../session.ts";
import { NATIVE_TOOLS } from "../tools/native-tools.ts";
import { carryOutAll } from "./calls.ts";

/** A person's message enters the conversation, then is announced. */
export function takeUserMessage(session: Session, content: string, steering: boolean): void {
  session.conversation.append({ role: "user", content, timestamp: Date.now() });
  sendFrame({ type: "message_start", message: { role: "user", content, ...(steering ? { steering } : {}) } });
}

/** Begins an assistant message; messages that were sent meanwhile come before it. */
export function openMessage(session: Session): MessageDraft {
  for (const steer of session.steers.splice(0)) takeUserMessage(session, steer, true);
  sendFrame({ type: "turn_start" });
  sendFrame({ type: "message_start", message: { role: "assistant", content: [] } });
  return new MessageDraft((assistantMessageEvent) => {
    sendFrame({ type: "message_update", assistantMessageEvent });
  });
}

export function closeMessage(
  session: Session,
  draft: MessageDraft,
  stopReason: StopReason,
  usage: ModelUsage = NO_USAGE,
  errorMessage?: string,
): void {
  draft.closeAll();
  // A message that broke off runs none of its calls, so it keeps none.
  const content =
    stopReason === "toolUse" ? draft.content : draft.content.filter((part) => part.type !== "toolCall");
  const message = {
    role: "assistant" as const,
    content,
    usage,
    model: session.model.id,
    provider: session.model.provider,
    stopReason,
    ...(errorMessage ? { errorMessage } : {}),
    timestamp: Date.now(),
  };
  session.conversation.append(message);
  const { id: model, provider } = session.model;
  session.journal.write("answer", { provider, model, stopReason });
  sendFrame({ type: "message_end", message });
}

/** One answer of the model with the calls it asks for; tells how it ended. */
export async function modelRound(
  session: Session,
  signal: AbortSignal,
  body?: JsonRecord,
): Promise<StopReason> {
  const draft = openMessage(session);
  const level = thinkingLevel(session);
  let cut: boolean;
  try {
    const outcome = await askModel(
      {
        model: session.model,
        key: session.start.keyOf(session.model),
        effort: level === "off" ? undefined : level,
        instructions: instructions(session),
        messages: session.conversation.modelMessages(),
        tools: offeredTools(session),
        ...(body ? { body } : {}),
      },
      draft,
      signal,
    );
    cut = outcome.cut;
    const stopReason = cut ? "length" : draft.calls().length > 0 ? "toolUse" : "stop";
    closeMessage(session, draft, stopReason, outcome.usage);
  } catch (error) {
    const reason = signal.aborted ? "aborted" : "error";
    const message = error instanceof Error ? error.message : String(error);
    closeMessage(session, draft, reason, NO_USAGE, signal.aborted ? undefined : message);
    return reason;
  }
  if (cut) return "length";
  const calls = draft.calls();
  await carryOutAll(session, calls, draft.faults, signal);
  return calls.length > 0 ? "toolUse" : "stop";
}

function offeredTools({ start, hostTools }: Session): ToolDefinition[] {
  const native = NATIVE_TOOLS.filter(
    ({ name }) => start.tools.includes(name) && !start.config.switchedOff.has(name),
  );
  return [...native, ...hostTools].map(({ name, description, parameters }) =>
    offerable({ name, description, parameters }),
  );
}

/** Without the time: the beginning of every request must stay the same for the servers' caches. */
function today(): string {
  return new Date().toLocaleDateString("sv");
}

function instructions({ start }: Session): string {
  const own = [
    `You are a coding agent. You work in the folder ${start.cwd} (${process.platform}) with the tools you are given; paths are relative to it. Today is ${today()}.`,
    "Find out before you assume: read what you are about to change. Make the change that was asked for, in the manner of the code around it, and check it where a command can.",
    "When the work is done, say in a few plain sentences what you did and what you saw. Never claim what no tool has shown. Answer in the language of the person.",
  ].join("\n");
  return start.instructions ? `${own}\n\n${start.instructions}` : own;
}
