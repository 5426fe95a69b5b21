import { attachmentBlock } from "../../../shared/prompts/attachment-block.ts";
import { withoutSkillText } from "../../../shared/prompts/prompt-text.ts";
import type { UnsentRequest, WaitingMessage } from "../../../shared/protocol/agent-events.ts";
import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";
import { typedPrompt } from "../../harness/history/timeline.ts";
import { shareAttached } from "../../sessions/attachments/attachment-owners.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import type { TurnRun } from "../state/turns/turn-run.ts";
import { beforeTurn, recordedTurn, shownTurn, type TurnRecords } from "./turn-records.ts";

/** A longer prompt is shown in the form in which it was sent. */
const MAX_DISPLAY_PROMPT_BYTES = 16 * 1024;

/** Until a page's copy of a text has surely reached the disk, the host keeps what it gives back. */
const TAKING_MS = 30_000;

interface Message {
  prompt: string;
  mode: AgentMode;
  /** The place that the page expects for it. Absent: the message follows the last known turn. */
  shownTurn: number | undefined;
  /** False for a message of the host itself, which need not be given back when it is not sent. */
  fromPerson: boolean;
}

/**
 * Records a message before the agent has it, so that its text survives the host. Answers its `recordedTurn`; undefined
 * when the session's turns are not known.
 */
export function recordMessage(engine: Engine, sessionId: string, message: Message): number | undefined {
  const { turns } = engine;
  engine.leftBehind.get(sessionId)?.();
  const { prompt, mode, fromPerson } = message;
  // Only a page that has read the conversation knows what came back.
  if (message.shownTurn !== undefined) engine.returned.delete(sessionId);
  if (fromPerson) {
    // Texts of several drafts may have become one request.
    shareAttached(typedPrompt(prompt).attachments ?? [], sessionId);
  }
  const records = turns.read(sessionId);
  const turn = recordedTurn(records, message.shownTurn);
  if (turn === undefined) return undefined;
  // The conversation that the page shows is shorter than the records, so those from here on are out of date.
  const known = records.get(turn);
  if (known && !known.waiting) turns.replace(sessionId, beforeTurn(records, turn));
  const display = displayOf(engine, prompt);
  turns.begin(sessionId, turn, {
    mode,
    ...(display !== undefined && { display }),
    unsent: fromPerson && display !== null ? prompt : "",
    startedAt: Date.now(),
  });
  return turn;
}

/** The `recordedTurn` of the session's last message. */
export const lastRecorded = ({ turns }: Engine, sessionId: string) =>
  [...turns.read(sessionId).keys()].at(-1);

/** The agent has begun a new conversation: drops all records except those of messages that it has yet to get. */
export function forgetConversation({ turns }: Engine, sessionId: string): void {
  const records = [...turns.read(sessionId).values()];
  const unsent = records.filter((record) => record.unsent !== undefined);
  if (records.length > 0) turns.replace(sessionId, new Map(unsent.entries()));
}

/**
 * Gives back the messages that the agent never took up: the prompt of a turn that ended before it was sent, and
 * messages added to the turn. When the host ends, no page can take them, so they stay on record for the next start.
 */
export function takeBackUnsent(engine: Engine, { id }: LiveSession, run: TurnRun): void {
  const { authority, returned, emit, childOnly, turns } = engine;
  if (authority.disposed) return;
  for (const message of run.steering) message.withdrawn = turns.read(id).get(message.recordedTurn ?? -1);
  const steered = run.steering.flatMap((message) => message.recordedTurn ?? []);
  const own = run.sent || run.recordedTurn === undefined ? [] : [run.recordedTurn];
  const requests = withdraw(engine, id, [...own, ...steered]);
  if (requests.length > 0 && !childOnly) returned.set(id, [...(returned.get(id) ?? []), ...requests]);
  // Pages put each before what stands in the console, so the last one goes first.
  for (const request of requests.toReversed()) emit(id, { type: "request-returned", request }, run.turnId);
}

/**
 * The agent had taken up a message before it heard that it has to stop, and the host hears of it only now. The message
 * stands in the conversation: without a record, all later turns would have the number of the one before.
 */
export function recordTakenUp(engine: Engine, { id, mode }: LiveSession, run: TurnRun, text: string): void {
  const { turns, authority, childOnly } = engine;
  const turn = recordedTurn(turns.read(id), undefined);
  // Messages to subagents are never on record.
  if (authority.disposed || childOnly || turn === undefined) return;
  const { withdrawn = { mode } } = run.steering.find((message) => message.text === text) ?? {};
  const { unsent: _, ...record } = withdrawn;
  turns.begin(id, turn, record);
}

/**
 * The messages that were given back, for pages that did not hear of it: the window may be closed, or the line to this
 * host broken. They are answered until a page has surely stored them, or the next message is recorded.
 */
export function returnedRequests({ returned }: Engine, sessionId: string): UnsentRequest[] {
  const requests = returned.get(sessionId) ?? [];
  const forget = () => {
    if (returned.get(sessionId) === requests) returned.delete(sessionId);
  };
  if (requests.length > 0) setTimeout(forget, TAKING_MS).unref();
  return requests;
}

/** Leaves what no page has stored yet on record for the next start. */
export function keepReturned({ returned, registry, turns }: Engine): void {
  for (const [sessionId, requests] of returned) {
    if (!registry.getEntry(sessionId)) continue;
    for (const { text, attachments = [], mode = "build" } of requests) {
      const turn = recordedTurn(turns.read(sessionId), undefined) ?? 0;
      const unsent = text + attachmentBlock(attachments);
      turns.begin(sessionId, turn, { mode, unsent, startedAt: Date.now() });
    }
  }
}

/**
 * Gives back the messages that were still unsent when an earlier run of the host ended. `messages` is the number in
 * the conversation: the agent may have got one that the host had no time to note. They are answered again until the
 * page has surely stored them, or the next message is recorded.
 */
export function takeBackLeftBehind(engine: Engine, sessionId: string, messages: number): UnsentRequest[] {
  const { turns } = engine;
  const unsent = unsentTurns(turns.read(sessionId));
  for (const turn of unsent) if (turn < messages) turns.sent(sessionId, turn);
  const left = unsent.filter((turn) => turn >= messages);
  const requests = writtenTexts(turns.read(sessionId), left);
  const timeOf = (turn: number) => turns.read(sessionId).get(turn)?.startedAt;
  const times = new Map(left.map((turn) => [turn, timeOf(turn)]));
  const forget = () => {
    clearTimeout(timer);
    engine.leftBehind.delete(sessionId);
    if (engine.authority.disposed) return;
    // Another workbench may have given them back too, and recorded new messages in their place.
    const isSame = (turn: number) => timeOf(turn) === times.get(turn);
    const still = unsentTurns(turns.read(sessionId)).filter((turn) => times.has(turn) && isSame(turn));
    withdraw(engine, sessionId, still);
    const next = recordedTurn(turns.read(sessionId), undefined) ?? messages;
    // The records have fewer turns than the conversation, for instance after a full disk: the next turn must not get
    // the number of an earlier one.
    if (next < messages) turns.begin(sessionId, messages - 1, {});
  };
  const timer = engine.leftBehind.has(sessionId) ? undefined : setTimeout(forget, TAKING_MS).unref();
  if (requests.length === 0) forget();
  else if (timer) engine.leftBehind.set(sessionId, forget);
  return requests;
}

/** Whether an agent or a host has ended with messages that nobody has looked for in the conversation since. */
export const mayLackMessages = ({ leftBehind, turns }: Engine, sessionId: string): boolean =>
  !leftBehind.has(sessionId) && unsentTurns(turns.read(sessionId)).length > 0;

/** The person's messages from this turn on that the agent has not taken up. */
export const waitingMessages = (records: TurnRecords, from: number): WaitingMessage[] =>
  unsentTurns(records).flatMap((turn) => {
    if (turn < from) return [];
    const at = records.get(turn)?.startedAt;
    return writtenTexts(records, [turn]).map((message) => ({ ...message, ...(at && { at }) }));
  });

const unsentTurns = (records: TurnRecords) =>
  [...records].flatMap(([turn, { unsent }]) => (unsent === undefined ? [] : [turn]));

/** The texts among the unsent messages that a person wrote. */
const writtenTexts = (records: TurnRecords, unsent: readonly number[]) =>
  unsent.flatMap((turn): UnsentRequest[] => {
    const { mode, unsent: prompt } = records.get(turn) ?? {};
    if (!prompt) return [];
    const { text, attachments } = typedPrompt(prompt);
    const more = { ...(attachments && { attachments }), ...(mode && { mode }) };
    return [{ text, turnIndex: shownTurn(records, turn), ...more }];
  });

/** Removes the records and answers the texts among them that a person wrote. */
function withdraw({ turns }: Engine, sessionId: string, withdrawn: readonly number[]): UnsentRequest[] {
  const requests = writtenTexts(turns.read(sessionId), withdrawn);
  // Backwards, since removing a turn lowers the numbers after it.
  for (const turn of withdrawn.toSorted((left, right) => right - left)) turns.withdraw(sessionId, turn);
  return requests;
}

/**
 * What the timeline shows for a prompt: null hides a subagent's result, and a text replaces a prompt to which such
 * results were added. All other additions can be removed again without a record.
 */
function displayOf({ deliveries, mentions }: Engine, prompt: string): string | null | undefined {
  if (deliveries.trusted(prompt)) return null;
  if (!mentions?.mayBeIn(prompt)) return undefined;
  const shown = withoutSkillText(prompt);
  return Buffer.byteLength(shown) <= MAX_DISPLAY_PROMPT_BYTES ? shown : undefined;
}
