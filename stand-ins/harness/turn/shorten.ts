import { unwrapGoalPrompt } from "../../../src/host/harness/prompts/goal.ts";
import { ASK_USER_QUESTION_HOST_TOOL } from "../../../src/host/tools/question.ts";
import { withoutSkillText } from "../../../src/shared/prompts/prompt-text.ts";
import {
  REQUESTED_RESULT_START,
  RESULT_MESSAGE_START,
} from "../../../src/shared/prompts/subagent-results.ts";
import { asRecord, parseJson } from "../../../src/shared/text/json-values.ts";
import { truncate } from "../../../src/shared/text/output-caps.ts";
import { estimatedTokens } from "../conversation/conversation.ts";
import type { AssistantPart, Message, ResultPart } from "../conversation/records.ts";
import { textOf } from "../conversation/records.ts";
import { MessageDraft } from "../models/draft.ts";
import { ModelFailure } from "../models/event-stream.ts";
import { isAnswer, REFUSED, sendable, told, WRITTEN_CALL } from "../models/history.ts";
import { fullAt, shortAt } from "../models/limits.ts";
import { isTooLong } from "../models/refusals.ts";
import { sendFrame } from "../output.ts";
import type { Session } from "../session.ts";
import type { Model } from "../start/config-files.ts";
import { sum } from "./results.ts";
import { askChosenModel, contextTokens, questionOf } from "./rounds.ts";

/** This much of each of the person's own messages is kept while there is any room. */
const MIN_REQUEST = 200;
const MAX_KEPT_RESULT = 1000;
/** The same for a call or a result in short notes. */
const MAX_NOTED_RESULT = 400;

const WISH = `This conversation will be shortened now: all before this message is replaced by what you write. Write down everything that is needed to go on without it: what was asked for and what was agreed, what is done and how it was checked, what was found out (paths, names, values, commands that work), what failed, and what comes next. Call no tool. Write it between <summary> and </summary>.`;

/** Whether the next request would leave the model too little room for its answer, and shortening would help. */
export function isNearlyFull(session: Session): boolean {
  const { conversation, model } = session;
  // With a small context size, the instructions and tools alone may take half of it.
  const isLong = () => estimatedTokens(conversation.modelMessages()) > shortAt(model);
  return contextTokens(session) > fullAt(model) && isLong();
}

/** Shortens the conversation during a run, and reports it to the host. */
export async function shortenAloud(session: Session, signal: AbortSignal): Promise<void> {
  sendFrame({ type: "auto_compaction_start" });
  try {
    const tokensBefore = await shorten(session, signal);
    sendFrame({ type: "auto_compaction_end", result: { tokensBefore } });
  } catch (error) {
    const errorMessage = error instanceof Error ? error.message : String(error);
    sendFrame({ type: "auto_compaction_end", ...(signal.aborted ? { aborted: true } : { errorMessage }) });
  }
}

/**
 * Prepares another attempt after the server has refused the conversation in every form. Returns false if none would
 * help; the conversation then stays as it is.
 */
export async function prepareRetry(session: Session, signal: AbortSignal): Promise<boolean> {
  const { conversation, model } = session;
  const messages = conversation.entries.map(({ message }) => message);
  const last = messages.at(-1);
  const refusal = last?.role === "assistant" ? last.errorMessage : undefined;
  if (!refusal || !conversation.modelMessages().some(isAnswer)) return false;
  // Only what is new can be at fault. New results are left out by the next attempt. If it is the person's request, they
  // are told.
  if (hasAccepted(model, messages) && !isTooLong(refusal))
    return messages.findLast(({ role }) => role !== "assistant")?.role === "toolResult";
  try {
    const tokensBefore = await shorten(session, signal, refusal);
    sendFrame({ type: "auto_compaction_start" });
    sendFrame({ type: "auto_compaction_end", result: { tokensBefore } });
    return true;
  } catch {
    return false;
  }
}

/** Whether the last answer is this model's, so that it has accepted all before. */
function hasAccepted({ id, provider }: Model, messages: readonly Message[]): boolean {
  const answer = messages.findLast(isAnswer);
  return answer?.model === id && answer.provider === provider;
}

/**
 * Replaces the conversation by the model's own summary; returns the number of tokens before. What the model hasn't read
 * yet is kept, unless the server has refused it.
 */
export async function shorten(session: Session, signal: AbortSignal, refusal?: string): Promise<number> {
  const { conversation } = session;
  const tokensBefore = contextTokens(session);
  const { entries } = conversation;
  const unread = conversation.unread();
  const hasAnswers = conversation.modelMessages(unread).some(isAnswer);
  // The last message is the refusal itself.
  const from = refusal ? entries.length - 1 : hasAnswers ? unread : entries.length;
  const summary = await summaryOf(session, conversation.modelMessages(from), refusal !== undefined, signal);
  const read = entries.slice(0, from).map(({ message }) => message);
  // A summary can't be changed later, so it contains nothing that the model has just refused to summarise.
  const spared = Math.max(session.model.refusedUntil ?? 0, conversation.spared);
  // The person's own messages define the task. With this many characters, they take an eighth of the context.
  const requests = requestsIn(
    told(read, { ...session.model, refusedUntil: spared }),
    session.model.contextWindow / 2,
  );
  const reason = refusal
    ? `\n\nThe last request was refused, so don't repeat your last calls as they were: ${refusal}`
    : "";
  const plan = truncate(openPlanIn(read), Math.ceil(session.model.contextWindow / 16));
  const steps = plan ? `\n\nYour last plan:\n\n${plan}` : "";
  conversation.compact(
    `This conversation was shortened. What the person wrote, in order:\n\n${requests.join("\n\n")}\n\nWhat you noted down about the work so far:\n\n${summary}${steps}${reason}\n\nIf nothing follows, go on with what is still to be done.`,
    from,
    spared,
  );
  return tokensBefore;
}

/**
 * The last plan for the present request, which the person sees beside the conversation, unless all of it is done. An
 * earlier request's may have been given up.
 */
function openPlanIn(messages: readonly Message[]): string {
  // What the person adds while the agent works comes after a result.
  const request = messages.findLastIndex(
    ({ role, content }, place) =>
      role === "user" && !RESULT.test(content) && messages[place - 1]?.role !== "toolResult",
  );
  const plans = messages.slice(request + 1).flatMap((message) => {
    const isPlan = message.role === "toolResult" && message.toolName === "todo" && !message.isError;
    return isPlan ? [textOf(message.content)] : [];
  });
  const last = plans.at(-1) ?? "";
  return last.includes("- [ ]") ? last : "";
}

/**
 * What the person wrote, also as an answer to a question, as far as there is room. What subagents answered only gets
 * what is left of it.
 */
function requestsIn(messages: readonly Message[], room: number): string[] {
  const texts = messages.flatMap((message) => {
    if (message.role === "user" && !NOT_ASKED.has(message.content))
      return message.content.split(BEFORE_RESULTS);
    if (message.role !== "toolResult" || message.toolName !== ASK_USER_QUESTION_HOST_TOOL.name) return [];
    const result = textOf(message.content);
    return asRecord(parseJson(result))?.answers ? result : [];
  });
  const parts = texts.map((text) => ({ text, isResult: RESULT.test(text), kept: "" }));
  // The workbench adds the goal to each request, and to some a skill's instructions: the last ones are enough.
  const last = parts.findLast(({ text }) => withoutAdditions(text) !== text);
  for (const part of parts) if (part !== last) part.text = withoutAdditions(part.text);
  const [own = [], results = []] = [false, true].map((kind) =>
    parts.filter(({ isResult }) => isResult === kind),
  );
  keepFitting(results, keepFitting(own, room));
  return parts.flatMap(({ kept }) => kept.trim() || []);
}

/**
 * Shortens texts that don't fit together, the newest last, and returns the room that is left. A pasted log must not
 * displace what was asked for before it: the older ones keep an equal share, and newer ones get half of the rest.
 */
function keepFitting(parts: readonly { text: string; kept: string }[], room: number): number {
  const share = Math.max(MIN_REQUEST, Math.floor(room / parts.length));
  let left = room;
  for (const [index, part] of [...parts.entries()].reverse()) {
    if (left <= 0) break;
    const older = parts.slice(0, index).map(({ text }) => text.length);
    const rest = left - sum(older.map((length) => Math.min(length, share)));
    // If all older ones fit whole, there is no need to leave anything.
    const max = Math.max(share, Math.ceil(rest / 2), left - sum(older));
    part.kept = truncate(part.text, max);
    left -= Math.min(part.text.length, max);
  }
  return left;
}

const withoutAdditions = (request: string) => withoutSkillText(unwrapGoalPrompt(request));

const NOT_ASKED = new Set([REFUSED, WRITTEN_CALL]);
const RESULT = new RegExp(`^(?:${RESULT_MESSAGE_START}|${REQUESTED_RESULT_START})`);
const BEFORE_RESULTS = new RegExp(`(?=${REQUESTED_RESULT_START})`);

/**
 * Asks for a summary of the messages, and of shorter versions of them while the server refuses them or the model writes
 * none. If it never does, what the server has accepted is noted down in short.
 */
async function summaryOf(
  session: Session,
  messages: readonly Message[],
  isRefused: boolean,
  signal: AbortSignal,
): Promise<string> {
  // Longer ones would soon have to be shortened again.
  const short = (text: string) => truncate(text, Math.ceil(session.model.contextWindow / 2));
  const notes = (noted: readonly Message[]) => short(told(noted, session.model).flatMap(lineOf).join("\n"));
  const said = messages.flatMap((message): Message[] => {
    if (message.role !== "assistant") return message.role === "user" ? [message] : [];
    return [{ ...message, content: message.content.filter(({ type }) => type === "text") }];
  });
  const shortest = [userMessage(notes(said))];
  const longer = [messages, messages.map(lighter)].slice(isRefused ? 1 : 0);
  // After a model with a larger context, some servers would silently leave out the beginning.
  const mayFit = (version: readonly Message[]) =>
    hasAccepted(session.model, messages) || requestTokens(session, version) < session.model.contextWindow;
  const versions = [...longer.filter(mayFit), shortest];
  let accepted: readonly Message[] | undefined;
  for (const version of versions) {
    const draft = new MessageDraft();
    try {
      await askChosenModel(session, [...version, userMessage(WISH)], draft, signal);
    } catch (error) {
      const isRefusal = error instanceof ModelFailure && error.refused === "conversation";
      const isLast = version === versions.at(-1) && !accepted;
      if (signal.aborted || !isRefusal || isLast) throw error;
      continue;
    }
    const summary = summaryIn(draft);
    if (summary) return short(summary);
    accepted ??= version;
  }
  return notes(accepted ?? said);
}

function requestTokens(session: Session, messages: readonly Message[]): number {
  const { instructions, tools, model } = questionOf(session);
  return estimatedTokens([instructions, ...tools, ...sendable(messages, model)]);
}

const userMessage = (content: string): Message => ({ role: "user", content, timestamp: 0 });

/**
 * Some models leave out the tags, or also name them before they write the summary. Others go on with the work: what they
 * say before a call is no summary.
 */
function summaryIn(draft: MessageDraft): string | undefined {
  const text = textOf(draft.content);
  const [tagged] = [...text.matchAll(/<summary>([\s\S]*?)(?:<\/summary>|$)/gi)]
    .map(([, between = ""]) => between.trim())
    .sort((one, other) => other.length - one.length);
  return tagged || (draft.calls().length === 0 ? text.trim() : undefined);
}

/** Shortens the results of tools and the texts written into files, which make up most of a conversation. */
function lighter(message: Message): Message {
  if (message.role === "user") return message;
  const short = (text: string) =>
    text.length > MAX_KEPT_RESULT ? `${text.slice(0, MAX_KEPT_RESULT)}[… left out]` : text;
  if (message.role === "toolResult") {
    const content = message.content.map(
      (part): ResultPart => ({ type: "text", text: part.type === "text" ? short(part.text) : "[a picture]" }),
    );
    return { ...message, content };
  }
  const content = message.content.flatMap((part): AssistantPart[] => {
    if (part.type === "thinking") return [];
    if (part.type === "text") return [part];
    const fields = Object.entries(part.arguments).map(([name, value]) => {
      return [name, typeof value === "string" ? short(value) : value];
    });
    return [{ ...part, arguments: Object.fromEntries(fields) }];
  });
  return { ...message, content };
}

function lineOf(message: Message): string[] {
  const text = (message.role === "user" ? message.content : textOf(message.content)).trim();
  if (message.role === "toolResult") return [`result: ${truncate(text, MAX_NOTED_RESULT)}`];
  const calls = message.role === "user" ? [] : message.content.filter((part) => part.type === "toolCall");
  return [
    // An earlier summary is a message of the person.
    ...(text === "" ? [] : [`${message.role}: ${truncate(text, message.role === "user" ? 16_000 : 2000)}`]),
    ...calls.map(({ name, arguments: args }) => {
      return `called ${name}: ${truncate(JSON.stringify(args), MAX_NOTED_RESULT)}`;
    }),
  ];
}
