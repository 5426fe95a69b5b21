/*
 * Turns the agent's events into changes of a session's signals: its turns and their items, cards,
 * plan, usage and subagent runs. New items go to the end of the last turn, while later events find
 * their item again by part id, call id or run id and change it in place. A run is framed by
 * beginRun and endRun, which also reset the part ids and the list of what arrived during the run.
 * Signals are read with peek, so applying an event subscribes nobody to them, and arrays and maps
 * are replaced rather than mutated, since a signal only notifies when its value is another.
 */
import type { PermissionRequest } from "../../shared/interactions/interaction-requests.ts";
import type { AgentEvent, TurnStatus } from "../../shared/protocol/agent-events.ts";
import { toolCommand, toolFamily } from "../../shared/shell-texts/tool-texts.ts";
import type { SubagentRun } from "../../shared/subagents/subagent-run.ts";
import type { Card, Session } from "./session.ts";
import {
  type Item,
  isText,
  type Note,
  newNote,
  newRun,
  newText,
  newTool,
  newTurn,
  startedRun,
  type TextItem,
  type ToolItem,
  type Turn,
  type TurnRequest,
} from "./turn.ts";

/** Carries one event of the agent into the session. Touches only what the event is about. */
export function applyAgentEvent(session: Session, event: AgentEvent, now: number): void {
  switch (event.type) {
    case "status":
      if (event.status === "running") beginRun(session, now);
      else endRun(session, event.status, now);
      break;
    case "assistant-delta":
      growText(session, "answer", event.partId, event.text, now);
      break;
    case "reasoning-delta":
      growText(session, "thought", event.partId, event.text, now);
      break;
    case "assistant-message":
      wholeText(session, "answer", event.partId, event.text, now);
      break;
    case "reasoning-message":
      wholeText(session, "thought", event.partId, event.text, now);
      break;
    case "tool-start":
      startTool(session, event, now);
      break;
    case "tool-end": {
      // An end whose start was never seen still gets an item, with empty arguments.
      const tool = findTool(session, event.callId) ?? startTool(session, { ...event, args: {} }, now);
      const { output, isError, detail, app } = event;
      tool.endedAt = now;
      // A result other than null also marks the call as no longer waiting, which toolOf relies on.
      tool.result.value = { output, isError, ...(detail && { detail }), ...(app && { app }) };
      break;
    }
    case "preview-url": {
      // The event names no call, so the address goes to the newest shell command, and is dropped
      // when there is none. The set keeps an address that is reported twice from being listed
      // twice.
      const isCommand = (item: Item) => item.kind === "tool" && toolFamily(item.name) === "shell";
      const command = findItem(session, isCommand);
      if (command?.kind === "tool")
        command.previews.value = [...new Set([...command.previews.peek(), event.url])];
      break;
    }
    case "plan":
      session.plan.value = event.steps;
      break;
    case "usage":
    case "usage-snapshot":
      // The new usage replaces the old except for the total, which survives an event that has
      // none: a known total of 900 and an event with only 50 input tokens give both numbers.
      session.usage.value = { ...totalOf(session), ...event.usage };
      break;
    case "compaction":
      compaction(session, event);
      break;
    case "permission-asked":
      openCard(session, {
        kind: "permission",
        request: event.request,
        ...(event.offer && { offer: event.offer }),
      });
      break;
    case "question-asked":
      openCard(session, { kind: "question", request: event.request });
      break;
    case "permission-resolved":
      // Must come before the card is closed, because the refused call is found through the card.
      if (event.reply === "reject") refuseTool(session, event.requestID);
      closeCard(session, event.requestID);
      break;
    case "question-resolved":
      closeCard(session, event.requestID);
      break;
    case "subagent-run":
      showRun(session, event.run);
      break;
    case "error":
      // A note would create a turn in an empty session, so there the error is kept on the session
      // itself.
      if (session.turns.peek().length > 0) note(session, { type: "error", message: event.message });
      else session.problem.value = event.message;
      break;
    // "done" only repeats what the status before it said; the caller sees to the others.
    case "done":
    case "request-returned":
    case "timeline-invalidated":
      break;
  }
}

/** The person's own request, shown at once; the host does not send it back. */
export function showRequest(session: Session, request: TurnRequest, now: number): Turn {
  const turn = newTurn(request);
  // A request written into a running session starts its turn at once. The turn before gets its end
  // time here but stays marked as running until endRun, which handles them together.
  if (session.status.peek() === "running") {
    const before = session.turns.peek().at(-1);
    if (before) before.endedAt = now;
    turn.startedAt = now;
    turn.running.value = true;
  }
  session.turns.value = [...session.turns.peek(), turn];
  session.arrived.push({ turn });
  return turn;
}

export function beginRun(session: Session, now: number): void {
  // A repeated "running" status must not clear the plan or the part ids in the middle of a run; it
  // only makes sure that the last turn is marked as running.
  if (session.status.peek() !== "running") {
    session.status.value = "running";
    session.startedAt.value = now;
    session.plan.value = [];
    session.parts.clear();
    // The request that started this run was shown just before it.
    session.arrived = session.arrived.filter((arrival) => "turn" in arrival).slice(-1);
  }
  const turn = lastTurn(session);
  if (turn.running.peek()) return;
  turn.running.value = true;
  // A start time that is already set is kept. The old end time has to go when a finished turn is
  // taken up again, since endRun only fills in a missing one.
  turn.startedAt ??= now;
  delete turn.endedAt;
}

function endRun(session: Session, status: Exclude<TurnStatus, "running">, now: number): void {
  const wasRunning = session.status.peek() === "running";
  session.status.value = status;
  session.compacting.value = false;
  // A second end, or one without a beginning, adds no notes and changes no turn.
  if (!wasRunning) return;
  // More than one when the person wrote into the running turn; none when the agent never got the request.
  const turns = session.turns.peek().filter((candidate) => candidate.running.peek());
  const last = turns.at(-1);
  if (last && status === "cancelled") note(session, { type: "cancelled" });
  if (last && status === "error") noteFailure(session, last);
  // The result of a subagent may set the agent to work again, below what it has told.
  const told = last?.items.peek().findLast((item) => item.kind === "answer");
  if (told?.kind === "answer") told.isFinal = true;
  for (const running of turns) {
    for (const item of running.items.peek()) if (isText(item)) finishText(item, now);
    running.running.value = false;
    // Keeps the earlier end of a turn that was followed by another request during the run.
    running.endedAt ??= now;
  }
  session.arrived = [];
  session.parts.clear();
}

/** The error that came just before the end is why it ended. */
function noteFailure(session: Session, turn: Turn): void {
  // Moves the message from the error note into the failure note, so that it isn't shown twice. If
  // the last item is anything else, the failure has an empty message.
  const items = turn.items.peek();
  const last = items.at(-1);
  const message = last?.kind === "note" && last.note.type === "error" ? last.note.message : "";
  if (message) turn.items.value = items.slice(0, -1);
  note(session, { type: "failed", message });
}

function growText(session: Session, kind: TextItem["kind"], partId: string, text: string, now: number): void {
  // The first piece creates the item and later ones extend it: "Hel" and then "lo" with the same
  // part id give one text "Hello". It is found by id, so it keeps growing in its own turn even if
  // a newer request was shown meanwhile.
  const known = session.parts.get(partId);
  if (known) {
    known.text.value += text;
    return;
  }
  const item = newText(kind, text, true);
  item.startedAt = now;
  session.parts.set(partId, item);
  arrive(session, item);
}

function wholeText(
  session: Session,
  kind: TextItem["kind"],
  partId: string | undefined,
  text: string,
  now: number,
): void {
  // The complete text of a part that was streamed closes that item instead of adding a second one.
  // With "abcdef" on screen, a whole text "abc" changes nothing, but "abX" replaces it.
  const known = partId === undefined ? undefined : session.parts.get(partId);
  const item = known ?? newText(kind, text, false, partId === undefined);
  if (known) {
    // The host cuts what is very long; what was seen streaming stays.
    if (!known.text.peek().startsWith(text)) known.text.value = text;
    finishText(known, now);
  } else {
    item.endedAt = now;
    if (partId !== undefined) session.parts.set(partId, item);
    // A blank text that was never streamed is not shown.
    if (text.trim() !== "") arrive(session, item);
  }
  if (partId !== undefined) dropIfRead(session, item);
}

/** An event can be slower than the history that already holds its text. */
function dropIfRead(session: Session, item: TextItem): void {
  // Parts of the current run are left out of the comparison. Otherwise the item would match itself
  // and vanish, and two streamed parts with equal text would remove each other.
  const live = new Set(session.parts.values());
  const turn = lastTurn(session);
  const items = turn.items.peek();
  const isRead = items.some(
    (other) =>
      isText(other) &&
      !live.has(other) &&
      other.kind === item.kind &&
      other.text.peek().trim() === item.text.peek().trim(),
  );
  if (isRead) turn.items.value = items.filter((other) => other !== item);
}

function finishText(item: TextItem, now: number): void {
  // Text that has already ended keeps its first end time.
  if (!item.growing.peek()) return;
  item.growing.value = false;
  item.endedAt = now;
}

function startTool(
  session: Session,
  call: { callId: string; name: string; args: Record<string, unknown> },
  now: number,
): ToolItem {
  // A repeated start returns the existing item, so a call is listed once and keeps its first
  // arguments.
  const known = findTool(session, call.callId);
  if (known) return known;
  const tool = newTool(call);
  tool.startedAt = now;
  arrive(session, tool);
  return tool;
}

function findTool(session: Session, callId: string): ToolItem | undefined {
  const found = findItem(session, (item) => item.kind === "tool" && item.callId === callId);
  return found?.kind === "tool" ? found : undefined;
}

/** The newest item that matches; earlier turns count too, since a request can come while a tool still runs. */
function findItem(session: Session, matches: (item: Item) => boolean): Item | undefined {
  const turns = session.turns.peek();
  for (let index = turns.length - 1; index >= 0; index--) {
    const found = turns[index]?.items.peek().findLast(matches);
    if (found) return found;
  }
  return undefined;
}

function compaction(session: Session, event: AgentEvent & { type: "compaction" }): void {
  // Each phase other than the start takes the sign away again.
  session.compacting.value = event.phase === "started";
  if (event.phase === "completed") {
    const { tokensBefore: before, tokensAfter: after } = event;
    const usage = session.usage.peek();
    // The input now counts what is left: 180000 tokens compacted to 40000 show as 40000. Unknown
    // usage stays unknown.
    if (usage && after !== undefined) session.usage.value = { ...usage, inputTokens: after };
    note(session, {
      type: "compacted",
      ...(before !== undefined && { before }),
      ...(after !== undefined && { after }),
    });
  }
  if (event.phase === "failed") note(session, { type: "compaction-failed", message: event.message ?? "" });
}

function openCard(session: Session, card: Card): void {
  // A request that is asked again replaces its card and moves to the end.
  const others = session.cards.peek().filter(({ request }) => request.id !== card.request.id);
  session.cards.value = [...others, card];
}

function closeCard(session: Session, requestId: string): void {
  session.cards.value = session.cards.peek().filter(({ request }) => request.id !== requestId);
}

function refuseTool(session: Session, requestId: string): void {
  const card = session.cards.peek().find(({ request }) => request.id === requestId);
  const tool = card?.kind === "permission" ? toolOf(session, card.request) : undefined;
  if (tool) tool.isRefused.value = true;
}

/** The call that a card is about. Not every card names it; then it is the waiting one that does the same. */
export function toolOf(
  session: Session,
  { call, tool, description }: PermissionRequest,
): ToolItem | undefined {
  // A card that names its call never falls back to a guess, even if that call is not found.
  if (call?.callID) return findTool(session, call.callID);
  const waits = (item: Item) => item.kind === "tool" && item.name === tool && item.result.peek() === null;
  const isIt = (item: Item) => waits(item) && item.kind === "tool" && toolCommand(item.args) === description;
  // The same command is preferred, then the newest waiting call of that tool. Calls with a result
  // are passed over, so an identical command that ran earlier isn't taken for this one.
  const found = findItem(session, isIt) ?? findItem(session, waits);
  return found?.kind === "tool" ? found : undefined;
}

function showRun(session: Session, run: SubagentRun): void {
  // The run is stored even if it gets no item here. An item holds only the run's id, so later news
  // of the same run replaces this entry and adds nothing to the turn.
  session.runs.value = new Map(session.runs.peek()).set(run.id, run);
  // The step of its workflow shows it.
  if (run.workflow) return;
  const isShown = (item: Item) => (item.kind === "run" ? item.runId === run.id : startedRun(item, run));
  if (!findItem(session, isShown)) arrive(session, newRun(run.id));
}

/** The files of this request, and of those after it, are as they were before. */
export function noteUndone(session: Session, turnIndex: number, files: number): void {
  for (const turn of session.turns.peek()) {
    // Turns without an index count as -1 and stay untouched: undoing from 2 marks the turns 2 and
    // 3, but neither 1 nor one without a request.
    if ((turn.request?.turnIndex ?? -1) >= turnIndex) turn.isUndone.value = true;
  }
  note(session, { type: "undone", files });
}

function note(session: Session, content: Note): void {
  arrive(session, newNote(content));
}

function arrive(session: Session, item: Item): void {
  const turn = lastTurn(session);
  turn.items.value = [...turn.items.peek(), item];
  // Outside a run the item is shown but not recorded as arrived.
  if (session.status.peek() === "running") session.arrived.push({ item });
}

function lastTurn(session: Session): Turn {
  const last = session.turns.peek().at(-1);
  if (last) return last;
  // Events can come before any request is shown; they get a turn without one, so callers can rely
  // on a turn being there.
  const first = newTurn(null);
  session.turns.value = [first];
  return first;
}

function totalOf(session: Session) {
  const total = session.usage.peek()?.totalTokens;
  return total === undefined ? {} : { totalTokens: total };
}
