/*
 * Turns each event of the agent into small changes to the session's signals. Text events find
 * their item through session.parts by part id, tool events through session.shown.calls by call id,
 * and a new item goes through arrive to the last turn. The history may be read while events are
 * still on their way, so finished texts and subagents' runs are compared with what is shown
 * already.
 */
import type { AgentEvent } from "../../../shared/protocol/agent-events.ts";
import type { SubagentRun } from "../../../shared/subagents/subagent-run.ts";
import { noteOfEvent } from "../../../shared/timeline/note-of-event.ts";
import { askedTool, closeCard, openCard } from "./cards.ts";
import { arrive, finishText, hasStep, lastTurn, note, sameness, takeAnswer } from "./items.ts";
import type { Session } from "./session.ts";
import { newRun, newText, newTool, type TextItem, type ToolItem } from "./turn.ts";
import { beginRun, endAnswer, endRun } from "./turn-run.ts";

/** A command tells one address, or a few if it starts several servers. */
const MOST_PREVIEWS = 50;

/** Applies an event of the agent to the session, and changes only what the event is about. */
export function applyAgentEvent(session: Session, event: AgentEvent, now: number): void {
  switch (event.type) {
    case "status":
      if (event.status === "running") beginRun(session, event.since ?? now);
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
    case "answered":
      endAnswer(session);
      break;
    case "tool-start":
      startTool(session, event, now);
      break;
    case "tool-end": {
      // A call whose start never came gets its item here, with empty arguments, so that the result
      // has a place.
      const tool = startTool(session, { ...event, args: {} }, now);
      const { output, isError, detail, app } = event;
      tool.endedAt = now;
      // Of equal calls, another one may have been refused.
      tool.isRefused.value = isError && (event.refused === true || tool.isRefused.peek());
      // The result is set through takeAnswer, since a call that started a subagent is counted
      // under its task before the answer and under what the answer tells after it.
      takeAnswer(session, tool, { output, isError, ...(detail && { detail }), ...(app && { app }) });
      break;
    }
    case "preview-url": {
      const command = session.shown.calls.get(event.callId);
      const previews = new Set([...(command?.previews.peek() ?? []), event.url]);
      // The set drops a repeated address, and the end of the list is kept: with 51 different ones,
      // the first falls out.
      if (command) command.previews.value = [...previews].slice(-MOST_PREVIEWS);
      break;
    }
    case "plan":
      session.plan.value = event.steps;
      break;
    case "usage":
    case "usage-snapshot":
      // Usage is replaced as a whole, but an earlier totalTokens stays if the event has none: 900
      // stays 900 when only inputTokens comes.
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
    case "permission-resolved": {
      // This comes before closeCard, because the tool is found through the open card.
      const tool = askedTool(session, event.requestID);
      // An allowed call counts its time from now, without the wait for the reply; toolOf also
      // sorts the waiting calls by it.
      if (tool && event.reply !== "reject") tool.startedAt = now;
      else if (tool && !event.withdrawn) tool.isRefused.value = true;
      closeCard(session, event.requestID);
      break;
    }
    case "question-resolved":
      closeCard(session, event.requestID);
      break;
    case "subagent-run":
      showRun(session, event.run);
      break;
    case "error":
      // Without turns the message goes to the session itself, since note would make an empty turn
      // for it.
      if (session.turns.peek().length > 0) note(session, { type: "error", message: event.message });
      else session.problem.value = event.message;
      break;
    // "done" only repeats the status before it; the other events are handled by the caller.
    case "done":
    case "request-returned":
    case "timeline-invalidated":
      break;
    default:
      event satisfies never;
  }
}

function growText(session: Session, kind: TextItem["kind"], partId: string, text: string, now: number): void {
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
  const known = partId === undefined ? undefined : session.parts.get(partId);
  const item = known ?? newText(kind, text, false, partId === undefined);
  // After "Hello world" has come in pieces, a whole text of "Hello" changes nothing, while "Help"
  // replaces it.
  if (known) {
    // The host cuts very long texts: the text received in pieces is kept.
    if (!known.text.peek().startsWith(text)) known.text.value = text;
    if (known.kind !== kind) {
      // Some servers only tell at their end that a model's words were thoughts.
      known.kind = kind;
      // The kind is a plain field, not a signal, so readers of the list only learn of the change
      // through renew.
      lastTurn(session).items.renew();
    }
    finishText(known, now);
  } else {
    item.endedAt = now;
    if (partId !== undefined) session.parts.set(partId, item);
    if (text.trim() !== "") arrive(session, item);
  }
  if (partId !== undefined) dropIfRead(session, item);
}

/** Removes an item whose event arrived after the history that already contains it. */
function dropIfRead(session: Session, item: TextItem): void {
  // This needs the whole text, since sameness compares the kind and the trimmed text: a text
  // received in part would not match.
  if (!session.shown.texts.has(sameness(item))) return;
  const { items } = lastTurn(session);
  // Objects are compared here, not texts, so the copy from the history stays.
  items.value = items.peek().filter((other) => other !== item);
}

function startTool(
  session: Session,
  call: { callId: string; name: string; args: Record<string, unknown> },
  now: number,
): ToolItem {
  const known = session.shown.calls.get(call.callId);
  if (known) return known;
  const tool = newTool(call);
  tool.startedAt = now;
  arrive(session, tool);
  return tool;
}

function compaction(session: Session, event: AgentEvent & { type: "compaction" }): void {
  session.compacting.value = event.phase === "started";
  if (event.phase === "completed") {
    const { tokensAfter } = event;
    const usage = session.usage.peek();
    if (usage && tokensAfter !== undefined) session.usage.value = { ...usage, inputTokens: tokensAfter };
  }
  const told = noteOfEvent(event);
  if (told) note(session, told);
}

function showRun(session: Session, run: SubagentRun): void {
  session.runs.add(run);
  // The step of the workflow shows this run.
  if (run.workflow) return;
  // Later events about the same run find its step and add no second one; a tool call that tells of
  // the run counts as a step too.
  if (!hasStep(session, run)) arrive(session, newRun(run.id));
}

function totalOf(session: Session) {
  const total = session.usage.peek()?.totalTokens;
  return total === undefined ? {} : { totalTokens: total };
}
