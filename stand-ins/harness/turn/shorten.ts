import { estimatedTokens } from "../conversation/conversation.ts";
import type { AssistantPart, Message, ResultPart } from "../conversation/records.ts";
import { textOf } from "../conversation/records.ts";
import { askModel } from "../models/ask-model.ts";
import { MessageDraft } from "../models/draft.ts";
import { sendFrame } from "../output.ts";
import type { Session } from "../session.ts";
import { contextTokens, questionOf } from "./rounds.ts";

const FULL = 0.85;
/**
 * The number of characters of the person's own messages that are kept, the newest first, since they define the task.
 */
const MAX_REQUESTS = 24_000;
const MAX_KEPT_RESULT = 1000;

const WISH = `This conversation will be shortened now: all before this message is replaced by what you write. Write down everything that is needed to go on without it: what was asked for and what was agreed, what is done and how it was checked, what was found out (paths, names, values, commands that work), what failed, and what comes next. Call no tool. Write it between <summary> and </summary>.`;

/** Whether the next request would leave the model too little room for its answer, and shortening would help. */
export function isNearlyFull(session: Session): boolean {
  const { conversation, model } = session;
  const room = Math.max(model.contextWindow / 2, model.contextWindow - model.maxTokens);
  const isFull = contextTokens(session) > Math.min(FULL * model.contextWindow, room);
  // With a small context size, the instructions and tools alone may take half of it.
  return isFull && estimatedTokens(conversation.modelMessages()) > model.contextWindow / 4;
}

/** Whether the last request failed because it was too long. Servers word this differently. */
export function wasTooLong({ conversation }: Session): boolean {
  const message = conversation.entries.at(-1)?.message;
  const reason = (message?.role === "assistant" && message.errorMessage) || "";
  return /context.{0,12}(?:length|window|size)|(?:prompt|input|request).{0,30}too (?:long|large)|maximum.{0,30}tokens|\b413:/i.test(
    reason,
  );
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

/** Replaces the conversation by the model's own summary; returns the number of tokens before. */
export async function shorten(session: Session, signal: AbortSignal): Promise<number> {
  const { conversation } = session;
  const tokensBefore = contextTokens(session);
  const messages = conversation.modelMessages();
  const summary =
    (await summaryOf(session, messages, signal)) ??
    (await summaryOf(session, messages.map(lighter), signal)) ??
    messages.flatMap(lineOf).join("\n");
  if (signal.aborted) throw new Error("Stopped.");
  const requests = conversation.userMessages().map(({ message }) => message.content);
  const kept: string[] = [];
  for (
    let text = requests.pop(), room = Math.min(MAX_REQUESTS, session.model.contextWindow);
    text !== undefined && room > 0;
    text = requests.pop()
  ) {
    kept.unshift(text.slice(0, room));
    room -= text.length;
  }
  conversation.compact(
    `This conversation was shortened. What the person wrote, in order:\n\n${kept.join("\n\n")}\n\nWhat you noted down about the work so far:\n\n${summary}\n\nIf nothing follows, go on with what is still to be done.`,
  );
  return tokensBefore;
}

async function summaryOf(
  session: Session,
  messages: readonly Message[],
  signal: AbortSignal,
): Promise<string | undefined> {
  const draft = new MessageDraft(() => {});
  const wish: Message = { role: "user", content: WISH, timestamp: 0 };
  try {
    await askModel({ ...questionOf(session), messages: [...messages, wish] }, draft, signal);
  } catch {
    return undefined;
  }
  return /<summary>([\s\S]*?)(?:<\/summary>|$)/.exec(textOf(draft.content))?.[1]?.trim() || undefined;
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
  if (message.role === "toolResult") return [];
  const text = message.role === "user" ? message.content : textOf(message.content);
  return text.trim() === "" ? [] : [`${message.role}: ${text.trim().slice(0, 2000)}`];
}
