import { sniffImageMime } from "../../../src/host/sessions/attachments/content-sniffer.ts";
import { imageSize } from "../../../src/host/sessions/attachments/image-size.ts";
import {
  type AssistantMessage,
  type AssistantPart,
  failureMarked,
  type Message,
  type ResultPart,
  type ToolCallPart,
  type ToolResultMessage,
  textOf,
} from "../conversation/records.ts";
import type { Model } from "../start/config-files.ts";
import { picturesFor, pictureWeight } from "./limits.ts";
import { writtenCall } from "./spoken-text.ts";
import { offeredName } from "./tool-schemas.ts";

/** The ids that two of the protocols accept for calls. Servers of the third may use others. */
const PLAIN_ID = /^[\w-]{1,64}$/;
const MAX_PICTURE_CHARACTERS = 5_000_000;
const MAX_PICTURE_SIDE = 8000;
/** The part of a picture that contains its size, also after an embedded preview or color profile. */
const PICTURE_HEAD = 200_000;

/** Which answers a server doesn't accept as they were given: those up to a time. */
export interface HistoryForm {
  /** What was new to the model when it refused these is left out. */
  refusedUntil?: number;
  /** These are sent like another model's, without the data that their server had added. */
  foreignUntil?: number;
  /** The calls of these are told as texts. */
  toldUntil?: number;
}

/**
 * The forms of a conversation to try one after the other when a server refuses it and names nothing that can be changed.
 * Only if none helps does the conversation have to be summarised, which loses most of it.
 */
export function milderForms(messages: readonly Message[], model: Model): HistoryForm[] {
  const parts = messages.flatMap((message) => (message.role === "assistant" ? message.content : []));
  const now = Date.now();
  // Some refusals pass by themselves.
  const forms: HistoryForm[] = [{}];
  // What the person has just asked is not left out: they are told that it was refused.
  const newest = messages.findLastIndex(({ role }) => role !== "assistant");
  const earlier = messages[newest]?.role === "user" ? messages.slice(0, newest) : messages;
  if (refusals(earlier, model).some((message) => !isUntil(model.refusedUntil, message)))
    forms.push({ refusedUntil: now });
  if (parts.some(({ seal }) => seal)) forms.push({ foreignUntil: now });
  if (parts.some(({ type }) => type === "toolCall")) forms.push({ foreignUntil: now, toldUntil: now });
  return forms;
}

/**
 * Converts the conversation for the model's server. Each request contains all of it, so a single part that the server
 * refuses would make the conversation unusable. Earlier parts must stay the same, since the server would otherwise
 * have to read everything again.
 */
export function sendable(stored: readonly Message[], model: Model): Message[] {
  const messages = told(stored, model);
  const sent: Message[] = [];
  const ids = new Set<string>();
  /** The calls of the last answer and their results so far, by recorded id. */
  const open = new Map<string, ToolCallPart>();
  const results = new Map<string, ToolResultMessage>();
  const rename = (call: ToolCallPart, isOwn: boolean): ToolCallPart => {
    const isTaken = model.api === "openai-completions" ? false : !PLAIN_ID.test(call.id) || ids.has(call.id);
    // Every server accepts nine letters and digits.
    const id = isOwn && !isTaken ? call.id : `call${String(ids.size).padStart(5, "0")}`;
    const renamed = { ...call, id, name: offeredName(call.name) };
    ids.add(renamed.id);
    open.set(call.id, renamed);
    return renamed;
  };
  // Adds the results in the order of their calls. Some are missing if a process was killed.
  const closeCalls = () => {
    for (const [id, call] of open) sent.push(results.get(id) ?? interrupted(call));
    open.clear();
    results.clear();
  };
  const showPart = pictureFilter(messages, model);
  for (const message of messages) {
    if (message.role === "toolResult") {
      const call = open.get(message.toolCallId);
      const content = withoutBlanks(message.content).map(showPart);
      if (call) results.set(message.toolCallId, { ...message, toolCallId: call.id, content });
      continue;
    }
    closeCalls();
    if (message.role === "user") {
      sent.push(message);
      continue;
    }
    const isOwn =
      isWhole(message) &&
      message.model === model.id &&
      message.provider === model.provider &&
      !isUntil(model.foreignUntil, message);
    const content = answered(message).flatMap((part): AssistantPart[] => {
      if (part.type === "thinking") return isOwn ? [part] : [];
      if (isBlank(part)) return [];
      const { seal, ...plain } = part.type === "text" ? part : rename(part, isOwn);
      return [isOwn && seal ? { ...plain, seal } : plain];
    });
    if (content.length === 0) continue;
    dropUnfinished(sent);
    sent.push({ ...message, content });
  }
  closeCalls();
  dropUnfinished(sent);
  return model.toldUntil ? withToldCalls(sent, model.toldUntil) : sent;
}

const isUntil = (time = -1, { timestamp }: Message) => timestamp <= time;
/** Whether the model had accepted all that came before. The person may have stopped it before it did. */
export const isAnswer = (message: Message): message is AssistantMessage =>
  message.role === "assistant" && message.stopReason !== "error" && message.content.length > 0;

/**
 * The refusals that may still stand in this model's way. If it has answered since and saw everything, there was
 * another reason, such as a wrong key.
 */
function refusals(messages: readonly Message[], { id, provider }: Model): Message[] {
  return messages.filter((message, index) => {
    if (message.role !== "assistant" || !message.refused) return false;
    return !messages.slice(index).some((later) => {
      const isOwn = isAnswer(later) && later.model === id && later.provider === provider;
      return isOwn && isWhole(later) && !isUntil(later.spared, message);
    });
  });
}

/**
 * The conversation as the model is told it: without what it has refused, and with notes where the person stopped it and
 * where they went on another day. Otherwise it would tell all of a long conversation as the work of today.
 */
export function told(messages: readonly Message[], model: Model): Message[] {
  let lastDay: string | undefined;
  return withoutRefused(messages, model).flatMap((message): Message[] => {
    const { role, timestamp } = message;
    const note = (content: string): Message => ({ role: "user", content, timestamp });
    if (role === "user") {
      // A summary has no time, and may be of any day.
      const day = timestamp === 0 ? "" : dayOf(timestamp);
      const isOther = day !== "" && lastDay !== undefined && day !== lastDay;
      lastDay = day;
      return isOther ? [note(`[The person went on here on ${day}.]`), message] : [message];
    }
    if (role === "toolResult") return [message];
    if (message.stopReason === "aborted") return [message, note(STOPPED)];
    const isWritten = message.stopReason === "error" && writtenCall(textOf(message.content)) !== null;
    return isWritten ? [message, note(WRITTEN_CALL)] : [message];
  });
}

export const dayOf = (time: number) => new Date(time).toLocaleDateString("sv");

/** Without this, the model would do what it was stopped at together with the next request. */
const STOPPED =
  "[The person stopped you here. Go on with what you were at only if what they write next asks for it.]";

/** What the model had said stays before this, since its call may have been an example at the end of a whole answer. */
export const WRITTEN_CALL =
  "[You wrote a call as text, so it was not carried out: make it as a tool call. If it was only an example, say so after it.]";

/**
 * Leaves out what was new to the model each time that it refused to answer. As long as this stands in the conversation,
 * it would refuse all that follows too.
 */
function withoutRefused(messages: readonly Message[], model: Model): Message[] {
  const kept = [...messages];
  for (const message of refusals(messages, model)) {
    if (!isUntil(model.refusedUntil, message)) continue;
    for (let place = messages.indexOf(message); ; place--) {
      const one = messages[place];
      // A summary has no time. It only contains what the model has answered to.
      if (!one || one.timestamp === 0 || isAnswer(one)) break;
      if (one.role === "user") kept[place] = { ...one, content: REFUSED };
      else
        kept[place] = { ...one, content: one.role === "toolResult" ? [{ type: "text", text: REFUSED }] : [] };
    }
  }
  return kept;
}

export const REFUSED = "[Left out, since it was refused. Go on without it.]";

/** The person's side tells these calls, so that the model doesn't learn to write calls as texts. */
function withToldCalls(sent: readonly Message[], until: number): Message[] {
  const told = new Map<string, ToolCallPart>();
  return sent.flatMap((message): Message[] => {
    if (message.role === "toolResult") {
      const call = told.get(message.toolCallId);
      if (!call) return [message];
      const result = failureMarked(message).map((part) =>
        part.type === "text" ? part.text : REFUSED_PICTURE,
      );
      const content = `You called ${call.name} with ${JSON.stringify(call.arguments)}. The result:\n${result.join("\n")}`;
      return [{ role: "user", content, timestamp: message.timestamp }];
    }
    if (message.role === "user" || !isUntil(until, message)) return [message];
    for (const part of message.content) if (part.type === "toolCall") told.set(part.id, part);
    const content = message.content.filter(({ type }) => type === "text");
    return textOf(content).trim() === "" ? [] : [{ ...message, content }];
  });
}

const REFUSED_PICTURE = "[A picture, left out since the model's server refused the conversation with it.]";

/** Removes an incomplete answer at the end, since servers don't continue one. The model answers again. */
function dropUnfinished(sent: Message[]): void {
  if (sent.at(-1)?.role === "assistant") sent.pop();
}

function isWhole({ stopReason }: AssistantMessage): boolean {
  return stopReason === "toolUse" || stopReason === "stop";
}

/** Servers only accept thoughts together with the text or call that follows them, so the last ones are removed. */
function answered({ content }: AssistantMessage): AssistantPart[] {
  const last = content.findLastIndex(
    (part) => part.type === "toolCall" || (part.type === "text" && !isBlank(part)),
  );
  return content.slice(0, last + 1);
}

/** Corrects the type of a picture, or replaces it with a text if the model can't use it. */
function pictureFilter(messages: readonly Message[], model: Model): (part: ResultPart) => ResultPart {
  const most = picturesFor(model);
  const results = messages.flatMap((message) => (message.role === "toolResult" ? message.content : []));
  const weights = results.map(pictureWeight).filter((weight) => weight > 0);
  let [old, total] = [0, 0];
  for (const weight of weights) {
    total += weight;
    if (total <= most) continue;
    // Remove half of the pictures at once, since after each removal the server must read everything after it again. The
    // model has not yet seen the newest one.
    while (total > most / 2 && old < weights.length - 1) total -= weights[old++] ?? total;
  }
  const words = (text: string) => ({ type: "text" as const, text });
  return (part) => {
    if (part.type !== "image") return part;
    if (old-- > 0) return words("[An older picture, left out here.]");
    const head = Buffer.from(part.data.slice(0, PICTURE_HEAD), "base64");
    const mimeType = sniffImageMime(head);
    if (!mimeType) return words("[No picture: its content is of no known kind.]");
    const { width, height } = imageSize(head, mimeType) ?? { width: 0, height: 0 };
    if (Math.max(width, height) > MAX_PICTURE_SIDE) {
      return words(`[A picture of ${width}×${height} pixels, which is too large: look at parts of it.]`);
    }
    if (part.data.length > MAX_PICTURE_CHARACTERS) return words("[A picture that is too large to be shown.]");
    return model.input.includes("image") ? { ...part, mimeType } : words("[A picture, which you can't see.]");
  };
}

/** Many servers refuse blank texts. */
const isBlank = (part: ResultPart | AssistantPart) => part.type === "text" && part.text.trim() === "";

/** Reading an empty file gives nothing but a blank text. */
function withoutBlanks(content: readonly ResultPart[]): ResultPart[] {
  const parts = content.filter((part) => !isBlank(part));
  return parts.length > 0 ? parts : [{ type: "text", text: "(empty)" }];
}

function interrupted({ id, name }: ToolCallPart): ToolResultMessage {
  const content = [{ type: "text" as const, text: "The call was interrupted; its effect is unknown." }];
  return { role: "toolResult", toolCallId: id, toolName: name, content, isError: true, timestamp: 0 };
}
