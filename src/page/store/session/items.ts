import type { SubagentRun } from "../../../shared/subagents/subagent-run.ts";
import type { TimelineNote } from "../../../shared/timeline/timeline-item.ts";
import type { Session } from "./session.ts";
import {
  type Item,
  isText,
  namesOf,
  newNote,
  newTurn,
  runToldBy,
  type TextItem,
  type ToolItem,
  type ToolResult,
  type Turn,
} from "./turn.ts";

/** What a conversation shows, so that an event need not be compared with all of it. */
export interface Shown {
  /** The newest tool call with each id. Earlier turns count too: a new request may arrive while a tool still runs. */
  readonly calls: Map<string, ToolItem>;
  /** How many steps tell of a subagent's run, by one of its `namesOf`: several calls may have the same task. */
  readonly runs: Map<string, number>;
  /**
   * The last turn's texts that only its history has told so far, by `sameness`: an event may still be on its way. What
   * stands before a final answer is over.
   */
  readonly texts: Set<unknown>;
}

export const nothingShown = (): Shown => ({ calls: new Map(), runs: new Map(), texts: new Set() });

export function arrive(session: Session, item: Item): void {
  lastTurn(session).items.add(item);
  noteShown(session, item);
  if (session.status.peek() === "running") session.arrived.push({ item });
}

export function noteShown(session: Session, item: Item): void {
  if (item.kind === "tool") session.shown.calls.set(item.callId, item);
  countRun(session, item, 1);
}

function countRun({ shown }: Session, item: Item, change: 1 | -1): void {
  const run = runToldBy(item);
  if (run !== undefined) shown.runs.set(run, (shown.runs.get(run) ?? 0) + change);
}

/** Whether the conversation has a step for this run. */
export const hasStep = ({ shown }: Session, run: SubagentRun): boolean =>
  namesOf(run).some((name) => shown.runs.get(name));

/** Takes a call's answer. Before it, the call only told the task of the run that it had started. */
export function takeAnswer(session: Session, call: ToolItem, result: ToolResult): void {
  countRun(session, call, -1);
  call.result.value = result;
  countRun(session, call, 1);
}

/** Takes turns away, with all that they showed: some servers use the ids of their calls again. */
export function dropTurns(session: Session, isGone: (turn: Turn) => boolean): void {
  session.turns.value = session.turns.peek().filter((turn) => !isGone(turn));
  noteAllShown(session);
}

/** Notes a whole conversation, after its history was read or turns were taken away. */
export function noteAllShown(session: Session): void {
  const { shown, turns } = session;
  shown.calls.clear();
  shown.runs.clear();
  for (const turn of turns.peek()) for (const item of turn.items.peek()) noteShown(session, item);
  noteReadTexts(session);
}

export function noteReadTexts({ parts, shown, turns }: Session): void {
  shown.texts.clear();
  const items = turns.peek().at(-1)?.items.peek() ?? [];
  // The agent may say the same in a later run, such as about the next subagent's result.
  const ofThisRun = items.slice(items.findLastIndex((item) => isText(item) && item.isFinal) + 1);
  const live = new Set<Item>(parts.values());
  for (const item of ofThisRun) if (isText(item) && !live.has(item)) shown.texts.add(sameness(item));
}

export function note(session: Session, content: TimelineNote): void {
  arrive(session, newNote(content));
}

export function lastTurn(session: Session): Turn {
  const last = session.turns.peek().at(-1);
  if (last) return last;
  const first = newTurn(null);
  session.turns.value = [first];
  return first;
}

/** Equal for two items if one comes from an event and the other is what the history has of it. */
export function sameness(item: Item): unknown {
  if (item.kind === "note") return `note ${JSON.stringify(item.note)}`;
  if (isText(item)) return `${item.kind} ${item.text.peek().trim()}`;
  return item.kind === "tool" && item.callId !== "" ? `tool ${item.callId}` : item;
}

export function finishText(item: TextItem, now: number): void {
  if (!item.growing.peek()) return;
  item.growing.value = false;
  item.endedAt = now;
}
