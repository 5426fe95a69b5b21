import { t } from "../../../src/shared/language/ui-language.ts";
import type { JsonRecord } from "../../../src/shared/text/json-values.ts";
import { type Conversation, estimatedTokens } from "../conversation/conversation.ts";
import {
  type Message,
  type ModelUsage,
  NO_USAGE,
  type StopReason,
  type ToolDefinition,
  type ToolResultMessage,
  textOf,
} from "../conversation/records.ts";
import { askModel, type Outcome, pauseAloud, type Question } from "../models/ask-model.ts";
import { MessageDraft } from "../models/draft.ts";
import { ModelFailure } from "../models/event-stream.ts";
import { dayOf } from "../models/history.ts";
import { writtenCall } from "../models/spoken-text.ts";
import { offeredName } from "../models/tool-schemas.ts";
import { sendFrame } from "../output.ts";
import { type Session, thinkingLevel } from "../session.ts";
import { NATIVE_TOOLS } from "../tools/native-tools.ts";
import { carryOutAll, READING_TOOLS } from "./calls.ts";
import { offeredTools } from "./offered-tools.ts";

/** Adds the person's message to the conversation, and then announces it. */
export function takeUserMessage(session: Session, content: string, steering: boolean): void {
  session.conversation.append({ role: "user", content, timestamp: Date.now() });
  sendFrame({ type: "message_start", message: { role: "user", content, ...(steering ? { steering } : {}) } });
}

/** Begins an assistant message, after adding the person's messages that arrived meanwhile. */
export function openMessage(session: Session): MessageDraft {
  for (const steer of session.steers.splice(0)) takeUserMessage(session, steer, true);
  sendFrame({ type: "turn_start" });
  sendFrame({ type: "message_start", message: { role: "assistant", content: [] } });
  const report = (assistantMessageEvent: JsonRecord) => {
    sendFrame({ type: "message_update", assistantMessageEvent });
  };
  return new MessageDraft(report, session.conversation.callIds);
}

export function closeMessage(
  session: Session,
  draft: MessageDraft,
  stopReason: StopReason,
  usage: ModelUsage = NO_USAGE,
  errorMessage?: string,
): void {
  draft.closeAll();
  // The calls of an incomplete message are not carried out, so they are removed.
  const content =
    stopReason === "toolUse" ? draft.content : draft.content.filter((part) => part.type !== "toolCall");
  const { id: model, provider, refusedUntil = 0 } = draft.model ?? session.model;
  const message = {
    role: "assistant" as const,
    content,
    usage,
    model,
    provider,
    stopReason,
    ...(errorMessage ? { errorMessage } : {}),
    ...(draft.isRefused ? { refused: true } : {}),
    spared: Math.max(refusedUntil, session.conversation.spared),
    timestamp: Date.now(),
  };
  session.conversation.append(message);
  session.journal.write("answer", { provider, model, stopReason });
  sendFrame({ type: "message_end", message });
}

/**
 * The pauses after answers within which the server failed: more than a quarter of an hour in total, since nobody may be
 * there to go on with the work. They are few, since the person pays for what was said.
 */
const BREAK_PAUSES = [0, 1, 5, 30, 120, 300, 600].map((seconds) => seconds * 1000);
/** What is the model's fault, or that of the conversation, rarely passes by waiting. */
const SHORT_PAUSES = BREAK_PAUSES.slice(0, 3);

/** Waits until the model may be asked again after a failed answer. Returns false if too many have failed in a row. */
async function mayTryAgain(
  { conversation: { entries }, modelReplaced }: Session,
  draft: MessageDraft,
  reason: string,
  pauses: readonly number[],
  signal: AbortSignal,
): Promise<boolean> {
  const isFailed = (message: Message) => message.role === "assistant" && message.stopReason === "error";
  const failed = entries.length - 1 - entries.findLastIndex(({ message }) => !isFailed(message));
  const pause = pauses[failed];
  if (pause === undefined) return false;
  draft.closeAll();
  // A stop ends the pause and then the run, another model is asked at once.
  await pauseAloud(draft, reason, pause, AbortSignal.any([signal, modelReplaced.signal])).catch(() => {});
  return true;
}

/**
 * Gets one answer from the model and carries out its calls. Returns how it ended: "broken" when it is to be asked again,
 * "refused" when the server doesn't accept what the conversation contains.
 */
export async function modelRound(
  session: Session,
  signal: AbortSignal,
  body?: JsonRecord,
): Promise<StopReason | "broken" | "refused"> {
  const draft = openMessage(session);
  let stopReason: StopReason;
  try {
    const { entries } = session.conversation;
    const messages = [...session.conversation.modelMessages(), ...encouragement(entries)];
    const outcome = await askChosenModel(session, messages, draft, signal, body);
    const tools = [...session.hostTools, ...NATIVE_TOOLS];
    for (const call of draft.calls()) {
      const meant =
        tools.find(({ name }) => offeredName(name) === call.name) ??
        // Some models write "Read" for "read".
        tools.find(({ name }) => name === call.name.toLowerCase());
      call.name = meant?.name ?? call.name;
    }
    const lastCall = draft.calls().at(-1);
    stopReason = lastCall ? "toolUse" : "stop";
    const fault = lastCall ? undefined : faultOf(textOf(draft.content), outcome.cut, tools);
    if (outcome.cut && lastCall && !isCutAgain(session)) draft.faults.set(lastCall.id, CUT);
    else if (fault) {
      const goesOn = await mayTryAgain(session, draft, fault, SHORT_PAUSES, signal);
      closeMessage(session, draft, "error", outcome.usage, fault);
      return goesOn ? "broken" : "error";
    } else if (outcome.cut) stopReason = "length";
    closeMessage(session, draft, stopReason, outcome.usage);
  } catch (error) {
    const isBroken = error instanceof ModelFailure && error.passes && draft.content.length > 0;
    const pauses = isBroken && !error.refused ? BREAK_PAUSES : SHORT_PAUSES;
    const goesOn = isBroken && (await mayTryAgain(session, draft, error.message, pauses, signal));
    const reason = signal.aborted ? "aborted" : "error";
    const message = error instanceof Error ? error.message : String(error);
    const refused = error instanceof ModelFailure ? error.refused : undefined;
    draft.isRefused = refused === "conversation" || refused === "answer";
    closeMessage(session, draft, reason, NO_USAGE, signal.aborted ? undefined : message);
    if (signal.aborted || !(error instanceof ModelFailure)) return reason;
    if (goesOn) return "broken";
    return refused === "conversation" ? "refused" : reason;
  }
  if (stopReason === "toolUse") await carryOutAll(session, draft.calls(), draft.faults, signal);
  return stopReason;
}

/**
 * Asks the session's model, and if the person chooses another one while it is busy, that one. A model whose server has
 * just told that its context is smaller is asked again, since fewer tools may fit.
 */
export async function askChosenModel(
  session: Session,
  messages: readonly Message[],
  draft: MessageDraft,
  signal: AbortSignal,
  body: JsonRecord = {},
): Promise<Outcome> {
  for (;;) {
    const question = { ...questionOf(session), messages, body };
    try {
      return await askModel(question, draft, signal);
    } catch (error) {
      const hasOthers = offeredTools(session).tools.length < question.tools.length;
      if (signal.aborted || draft.content.length > 0 || !(question.replaced.aborted || hasOthers))
        throw error;
    }
  }
}

const answeredNothing = () => t("O modelo não respondeu nada.", "The model answered nothing.");
const onlyThought = () =>
  t("O modelo gastou a resposta inteira pensando.", "The model used up its whole answer for thinking.");

const wroteCall = () =>
  t(
    "O modelo escreveu a chamada de uma ferramenta como texto, e ela não foi feita. Talvez ele não saiba usar ferramentas, ou falte uma configuração para elas no servidor dele.",
    "The model wrote a tool call as text, so it was not carried out. Perhaps it can't use tools, or its server lacks a setting for them.",
  );

/** Why an answer without calls doesn't end the work. */
function faultOf(said: string, isCut: boolean, tools: readonly ToolDefinition[]): string | undefined {
  if (said.trim() === "") return isCut ? onlyThought() : answeredNothing();
  const called = writtenCall(said);
  return tools.some(({ name }) => offeredName(name) === called) ? wroteCall() : undefined;
}

/** Some models say nothing in the middle of their work. The same request would often end so again. */
function encouragement(entries: Conversation["entries"]): Message[] {
  const silenceOf = ({ message }: { message: Message }) => {
    const said = message.role === "assistant" ? message.errorMessage : undefined;
    return [answeredNothing(), onlyThought()].find((silence) => silence === said);
  };
  const last = entries.at(-1);
  const silence = last && silenceOf(last);
  const say = (content: string): Message[] => [{ role: "user", content, timestamp: 0 }];
  if (repeatedAnswers(entries) >= MANY_REPEATED)
    return say(
      "You have made the same call several times in a row, with the same result. Do something else, or say what stands in the way. If you are waiting for something, wait within a command.",
    );
  if (silence === onlyThought())
    return say("Your thoughts took up your whole last answer. Think less, and go on in smaller steps.");
  const heard = entries.findLast((entry) => !silenceOf(entry));
  if (!silence || heard?.message.role !== "toolResult") return [];
  return say("Go on with the work. If it is done, say what you did.");
}

/** After this many equal answers, the model is told. */
const MANY_REPEATED = 3;
/** Who waits within a call, such as for a build, may make it again and again. */
const WAITED_MS = 2000;

/**
 * How often the model has just made the same calls with the same results, one answer after the other. Only those count
 * that have changed nothing: to press a key again may be right.
 */
export function repeatedAnswers(entries: Conversation["entries"]): number {
  let newest: string | undefined;
  let results: ToolResultMessage[] = [];
  for (let place = entries.length - 1, count = 0; ; place--) {
    const message = entries[place]?.message;
    if (message?.role === "toolResult" && (message.isError || READING_TOOLS.has(message.toolName))) {
      results.push(message);
      continue;
    }
    const [end] = results;
    if (message?.role !== "assistant" || !end || end.timestamp - message.timestamp > WAITED_MS) return count;
    const calls = message.content.flatMap((part) =>
      part.type === "toolCall" ? [part.name, part.arguments] : [],
    );
    const done = JSON.stringify([calls, results.map(({ content }) => content)]);
    newest ??= done;
    if (done !== newest) return count;
    count++;
    results = [];
  }
}

const CUT =
  "Your answer reached its limit within this call, so it was not carried out. Write less at once: a long file in several parts.";

function isCutAgain({ conversation }: Session): boolean {
  const results = conversation.entries.flatMap(({ message }) =>
    message.role === "toolResult" ? [message] : [],
  );
  return results.length >= 2 && results.slice(-2).every(({ content }) => textOf(content) === CUT);
}

/** Everything that a request to the model contains. */
export function questionOf(session: Session): Question {
  const level = thinkingLevel(session);
  const { tools, missing } = offeredTools(session);
  return {
    model: session.model,
    key: session.start.keyOf(session.model),
    effort: level === "off" ? undefined : level,
    instructions: instructions(session) + missing,
    messages: session.conversation.modelMessages(),
    tools,
    replaced: session.modelReplaced.signal,
  };
}

/** The size of the next request in tokens, as far as known. */
export function contextTokens(session: Session): number {
  const { conversation } = session;
  const told = conversation.entries.length === 0 ? 0 : conversation.toldTokens();
  if (told !== undefined) return told;
  const { instructions, messages, tools } = questionOf(session);
  return estimatedTokens([instructions, ...messages, ...tools]);
}

function instructions({ start }: Session): string {
  // Who plans or only reviews would otherwise be told to do what their own instructions forbid.
  const [mayEdit, mayRun] = ["edit", "bash"].map((tool) => start.tools.includes(tool));
  const change = mayEdit
    ? " Make the change that was asked for, in the manner of the code around it, and check it where a command can."
    : "";
  const commands = mayRun
    ? "Each command runs in a new shell without a terminal: `cd` and variables don't last, and what should go on running belongs into the background, with its output in a file. Commit, push and delete only what you were asked to."
    : "You can't run commands here, also if you read below that you may.";
  const own = [
    // The date without the time, since servers can only cache requests that begin alike.
    `You are a coding agent. You work in the folder ${start.cwd} (${process.platform}) with the tools you are given; paths are relative to it. Today is ${dayOf(Date.now())}.`,
    `Find out before you assume: read what you are about to change.${change}`,
    `Calls that don't need each other's results belong into one answer. ${commands}`,
    "Files that the person attached are listed at the end of their message: look at them with `read`.",
    "When the work is done, say in a few plain sentences what you did and what you saw. Never claim what no tool has shown. Answer in the language of the person.",
  ].join("\n");
  return start.instructions ? `${own}\n\n${start.instructions}` : own;
}
