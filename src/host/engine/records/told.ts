import { callAskedFor } from "../../../shared/activity-texts/tool-texts.ts";
import type { PermissionRequest } from "../../../shared/interactions/interaction-requests.ts";
import type { AgentEvent } from "../../../shared/protocol/agent-events.ts";
import { asString } from "../../../shared/text/json-values.ts";
import { noteOfEvent } from "../../../shared/timeline/note-of-event.ts";
import type { TimelineItem } from "../../../shared/timeline/timeline-item.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import type { TurnOutcome, TurnRun } from "../state/turns/turn-run.ts";
import type { TurnRecord } from "./turn-records.ts";

// The harness's conversation only contains messages and tool calls. The other events of a turn that pages show are
// stored in the turn's record, for pages that open the conversation later.

const MAX_TOLD = 100;
const MAX_TOLD_CHARACTERS = 65_536;

/**
 * The `recordedTurn` of the message on which the agent works. Messages that it has not taken up yet follow it; their
 * records go when they are given back.
 */
function turnAtWork({ turns, table }: Engine, sessionId: string, run = table.current(sessionId)?.run) {
  const records = [...turns.read(sessionId)];
  const isAtWork = ([turn, { unsent }]: [number, TurnRecord]) =>
    !run || unsent === undefined || turn === run.recordedTurn;
  return records.findLast(isAtWork)?.[0];
}

/** Stores an event in the turn's record if the conversation won't contain it. */
export function keepEvent(engine: Engine, sessionId: string, event: AgentEvent): void {
  // The error that ends a turn is stored with the turn's end.
  if (event.type === "error" && !engine.table.current(sessionId)?.run) return;
  const note = noteOfEvent(event);
  if (note) keepItem(engine, sessionId, (partId) => ({ kind: "note", note, partId }));
  if (event.type !== "assistant-message" || !event.synthetic) return;
  const { text } = event;
  keepItem(engine, sessionId, (partId) => ({ kind: "assistant", text, synthetic: true, partId }));
}

export function keepItem(engine: Engine, sessionId: string, itemOf: (partId: string) => TimelineItem): void {
  const { turns, histories, childOnly } = engine;
  const turn = turnAtWork(engine, sessionId);
  if (turn === undefined || childOnly) return;
  const { told = [] } = turns.read(sessionId).get(turn) ?? {};
  const at = Date.now();
  const item = itemOf(`told:${turn}:${told.length}`);
  if (told.length >= MAX_TOLD || JSON.stringify(item).length > MAX_TOLD_CHARACTERS) return;
  turns.add(sessionId, turn, { told: [{ at, item }] });
  histories.forget(sessionId);
}

/** Notes what the agent has written so far in the message that it is writing, for the case that the host is killed. */
export function noteWriting(engine: Engine, session: LiveSession): void {
  const { turns } = engine;
  const { id, run, parts, generation, assistantSeq } = session;
  if (!run) return;
  const turn = turnAtWork(engine, id, run);
  if (turn === undefined) return;
  const open = parts.get("text")?.text() ?? "";
  const texts = [
    ...run.said.flatMap(({ text }) => asString(text) ?? []),
    ...(open.trim() === "" ? [] : [open]),
  ];
  const message = `${generation}:${assistantSeq}`;
  const { writing } = turns.read(id).get(turn) ?? {};
  const known = writing?.message === message ? writing.texts : [];
  const news = texts.map((text, index) => text.slice(known[index]?.length));
  if (news.some((text) => text !== "")) turns.add(id, turn, { writing: { message, texts: news } });
}

/** Forgets what was noted, since the turn has ended and the texts are stored elsewhere. */
export function forgetWriting({ turns }: Engine, sessionId: string): void {
  for (const [turn, { writing }] of [...turns.read(sessionId)]) {
    if (writing && writing.texts.length > 0) turns.add(sessionId, turn, { writing: NOTHING });
  }
}

/** Keeps what the agent was writing when the last host was killed, as if the agent had been cut off. */
export function keepNotedWriting({ turns }: Engine, sessionId: string, at: number): void {
  for (const [turn, { writing, told = [] }] of [...turns.read(sessionId)]) {
    if (!writing || writing.texts.length === 0) continue;
    const cutOff = writing.texts.map((text, index) => ({
      at,
      item: {
        kind: "assistant" as const,
        text,
        partId: `told:${turn}:${told.length + index}`,
        cutOff: true as const,
      },
    }));
    turns.add(sessionId, turn, { told: cutOff, writing: NOTHING });
  }
}

const NOTHING = { message: "", texts: [] };

/** Stores which call the person or a rule refused, since the conversation only says that the call failed. */
export function keepRefusal(engine: Engine, { id, tools }: LiveSession, request: PermissionRequest): void {
  const call = tools.get(request.call?.callID ?? "") ?? callAskedFor(tools.all(), request);
  const turn = turnAtWork(engine, id);
  if (!call || turn === undefined) return;
  const { refused = [] } = engine.turns.read(id).get(turn) ?? {};
  engine.turns.add(id, turn, { refused: [...refused, call.callId] });
}

export const wasRefused = ({ turns }: Engine, sessionId: string, callId: string): boolean =>
  [...turns.read(sessionId).values()].some(({ refused }) => refused?.includes(callId));

export function keepEnd(
  engine: Engine,
  { id }: LiveSession,
  run: TurnRun,
  outcome: TurnOutcome,
  message?: string,
): void {
  const turn = turnAtWork(engine, id, run);
  // A request that never reached the agent is removed from the conversation.
  const hasRequest = run.sent || (run.cancelled && run.delegated);
  if (turn === undefined || !hasRequest) return;
  const { thoughts, requestedAt } = run;
  const since = turn === run.recordedTurn && requestedAt;
  // The end of a subagent's conversation is shown from its run.
  const told = engine.authority.disposed || engine.childOnly ? {} : { outcome, ...(message && { message }) };
  engine.turns.add(id, turn, {
    over: { at: Date.now(), ...(since && { since }), ...told, ...(thoughts.length > 0 && { thoughts }) },
  });
  engine.histories.forget(id);
}
