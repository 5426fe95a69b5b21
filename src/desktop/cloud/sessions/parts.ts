import { asRecord, asString, type JsonRecord, parseJson, str } from "../../../shared/text/json-values.ts";
import type { TimelineTool } from "../../../shared/timeline/timeline-item.ts";
import type { CloudSession } from "./session-state.ts";

/** An agent writes one text after the other. Telling thousands at a turn's end that they are whole would take seconds. */
const MOST_OPEN = 50;

/** A piece of a message as the agent has just changed it: its text comes whole each time. */
export function showPart(session: CloudSession, part: JsonRecord): void {
  if (part.type === "tool") {
    showCall(session, part);
    return;
  }
  const { view } = session;
  const [id, messageId] = [asString(part.id), asString(part.messageID)];
  const text = spokenText(part);
  if (!id || !messageId || !text || view.requests.has(messageId)) return;
  const shown = view.texts.get(id) ?? "";
  if (text === shown) return;
  view.texts.set(id, text);
  if (text.startsWith(shown)) {
    view.open.add(id);
    session.emit({ type: "assistant-delta", partId: id, text: text.slice(shown.length) });
    const [oldest = id] = view.open;
    if (view.open.size > MOST_OPEN) seal(session, oldest);
  } else {
    view.open.delete(id);
    session.emit({ type: "assistant-message", partId: id, text });
  }
}

/** What a text part says; nothing for the agent's own notes and for parts of other kinds. */
export const spokenText = ({ type, text, synthetic, ignored }: JsonRecord): string =>
  type === "text" && synthetic !== true && ignored !== true ? str(text) : "";

/** A call as the timeline shows it; what can't be told from others is none. */
export function callOf(part: JsonRecord): TimelineTool | undefined {
  const state = asRecord(part.state);
  const callId = asString(part.callID);
  const status = asString(state?.status);
  if (part.type !== "tool" || !callId || !status) return undefined;
  const call = { callId, name: str(part.tool), args: argumentsOf(state?.input) };
  const isEnded = status === "completed" || status === "error";
  return { ...call, ...(isEnded && { output: str(state?.output), isError: status === "error" }) };
}

function argumentsOf(input: unknown): JsonRecord {
  const json = asString(input);
  return json ? (asRecord(parseJson(json)) ?? { input: json }) : {};
}

function showCall(session: CloudSession, part: JsonRecord): void {
  const call = callOf(part);
  if (!call) return;
  const { callId, name, args, output, isError = false } = call;
  const { isStartNew, isEndNew } = noteCall(session, call);
  if (isStartNew) session.emit({ type: "tool-start", callId, name, args });
  if (isEndNew) session.emit({ type: "tool-end", callId, name, output: output ?? "", isError });
}

/** The agent reports each call many times; only its first beginning and its first end are new. */
export function noteCall({ view }: CloudSession, { callId, output }: TimelineTool) {
  const isStartNew = !view.callsStarted.has(callId);
  const isEndNew = output !== undefined && !view.callsEnded.has(callId);
  view.callsStarted.add(callId);
  if (isEndNew) view.callsEnded.add(callId);
  return { isStartNew, isEndNew };
}

/** Texts that grew until now are whole; answers which they are. */
export function sealTexts(session: CloudSession): string[] {
  const sealed = [...session.view.open];
  for (const partId of sealed) seal(session, partId);
  return sealed;
}

function seal(session: CloudSession, partId: string): void {
  const { open, texts } = session.view;
  open.delete(partId);
  const text = texts.get(partId);
  if (text) session.emit({ type: "assistant-message", partId, text });
}

/** Shows what the stream has missed of a part that is read again at the end of its turn. */
export function completePart(session: CloudSession, part: unknown, sealed: readonly string[]): void {
  const record = asRecord(part);
  if (record?.type === "tool") showCall(session, record);
  else if (record) completeText(session, record, sealed);
}

function completeText(session: CloudSession, part: JsonRecord, sealed: readonly string[]): void {
  const { view } = session;
  const id = asString(part.id);
  const text = spokenText(part);
  if (!id || text.trim() === "" || view.texts.get(id) === text) return;
  const isShownElsewhere = !view.texts.has(id) && [...view.texts.values()].includes(text);
  if (isShownElsewhere) return;
  const partId = view.texts.has(id) ? id : (begunAs(view.texts, text, [...sealed, ...view.open]) ?? id);
  view.texts.set(partId, text);
  session.emit({ type: "assistant-message", partId, text });
}

/** The part that already shows the most of this text: the agent may have given it another id since. */
function begunAs(
  texts: ReadonlyMap<string, string>,
  text: string,
  candidates: readonly string[],
): string | undefined {
  let best: string | undefined;
  for (const id of candidates) {
    const shown = texts.get(id) ?? "";
    if (text.startsWith(shown) && shown.length > (texts.get(best ?? "")?.length ?? 0)) best = id;
  }
  return best;
}
