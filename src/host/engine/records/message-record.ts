import { withoutSkillText } from "../../../shared/prompts/prompt-text.ts";
import type { UnsentRequest } from "../../../shared/protocol/agent-events.ts";
import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";
import { typedPrompt } from "../../harness/history/timeline.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import type { TurnRun } from "../state/turns/turn-run.ts";
import { beforeTurn, recordedTurn, shownTurn, type TurnRecords } from "./turn-records.ts";

/** A longer prompt is shown as it was sent. */
const MAX_DISPLAY_PROMPT_BYTES = 16 * 1024;

interface Message {
  prompt: string;
  mode: AgentMode;
  /** As the page counts. Absent: the message follows the last known turn. */
  shownTurn: number | undefined;
  /** False for what the host sends by itself, which nobody misses. */
  fromPerson: boolean;
}

/**
 * Records a message before the agent has it, so that its text survives the host. Answers its `recordedTurn`; undefined
 * when the session's turns are not known.
 */
export function recordMessage(engine: Engine, sessionId: string, message: Message): number | undefined {
  const { turns } = engine;
  const { prompt, mode, fromPerson } = message;
  const records = turns.read(sessionId);
  const turn = recordedTurn(records, message.shownTurn);
  if (turn === undefined) return undefined;
  // The page has read a conversation that is shorter than what is on record of it.
  if (records.has(turn)) turns.replace(sessionId, beforeTurn(records, turn));
  const display = displayOf(engine, prompt);
  const isNoted = turns.begin(sessionId, turn, {
    mode,
    ...(display !== undefined && { display }),
    unsent: fromPerson && display !== null ? prompt : "",
    startedAt: Date.now(),
  });
  return isNoted ? turn : undefined;
}

/** The number of the session's last message. */
export const lastRecorded = ({ turns }: Engine, sessionId: string) =>
  [...turns.read(sessionId).keys()].at(-1);

/** The agent begins a new conversation, with no message but those that it is still to get. */
export function forgetConversation({ turns }: Engine, sessionId: string): void {
  const records = [...turns.read(sessionId).values()];
  const unsent = records.filter((record) => record.unsent !== undefined);
  if (records.length > 0) turns.replace(sessionId, new Map(unsent.entries()));
}

/**
 * The prompt of a turn that ended before it went out, and what was sent into the turn without being taken up. When the
 * host ends, no page hears of it any more: then they stay on record for the next start.
 */
export function takeBackUnsent(engine: Engine, session: LiveSession, run: TurnRun): void {
  if (engine.authority.disposed) return;
  const steered = run.steering.flatMap((message) => message.recordedTurn ?? []);
  const own = run.sent || run.recordedTurn === undefined ? [] : [run.recordedTurn];
  const requests = withdraw(engine, session.id, [...own, ...steered]);
  for (const request of requests) {
    engine.emit(session.id, { type: "request-returned", request }, run.turnId);
  }
}

/**
 * What a host that ended left unsent, each text once. `messages` is how many the conversation holds: the agent may
 * have got one that the host had no time to note.
 */
export function takeBackLeftBehind(engine: Engine, sessionId: string, messages: number): UnsentRequest[] {
  const { turns } = engine;
  const unsent = unsentTurns(turns.read(sessionId));
  for (const turn of unsent) if (turn < messages) turns.sent(sessionId, turn);
  return withdraw(
    engine,
    sessionId,
    unsent.filter((turn) => turn >= messages),
  );
}

const unsentTurns = (records: TurnRecords) =>
  [...records].flatMap(([turn, { unsent }]) => (unsent === undefined ? [] : [turn]));

/** Takes the records back, and answers the texts that somebody wrote. */
function withdraw({ turns }: Engine, sessionId: string, withdrawn: readonly number[]): UnsentRequest[] {
  const records = turns.read(sessionId);
  const requests = withdrawn.flatMap((turn): UnsentRequest[] => {
    const prompt = records.get(turn)?.unsent;
    if (!prompt) return [];
    const { text, attachments } = typedPrompt(prompt);
    return [{ text, turnIndex: shownTurn(records, turn), ...(attachments && { attachments }) }];
  });
  // From the last on, since those behind one move up.
  for (const turn of withdrawn.toSorted((left, right) => right - left)) turns.withdraw(sessionId, turn);
  return requests;
}

/**
 * What the timeline shows for a prompt when the text that is sent can't be taken back to what was typed: the results
 * of subagents are added to it, or it is one. Every other addition comes off again by itself.
 */
function displayOf({ deliveries, mentions }: Engine, prompt: string): string | null | undefined {
  if (deliveries.trusted(prompt)) return null;
  if (!mentions?.mayBeIn(prompt)) return undefined;
  const shown = withoutSkillText(prompt);
  return Buffer.byteLength(shown) <= MAX_DISPLAY_PROMPT_BYTES ? shown : undefined;
}
