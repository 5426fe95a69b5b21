/*
 * Turns the events of one child into changes of its run and into events of the parent's
 * conversation. Everything enters through receiveEvent: answer text collects in the live entry,
 * usage and errors are noted on the run, questions and approvals are passed on under new ids, and
 * an end goes to finishRun. The set of open interactions decides together about the child's clock,
 * its status and its place in the scheduler.
 */
import { createHash } from "node:crypto";
import type { TokenUsage } from "../../../../shared/models/token-usage.ts";
import type { AgentEvent } from "../../../../shared/protocol/agent-events.ts";
import { boundedUtf8Size } from "../../../../shared/text/utf8-size.ts";
import type { ChildInteraction, LiveSubagentRun, ManagerState } from "../manager-state.ts";
import { withChildUsage } from "../run-queries.ts";
import { hostScheduler } from "./child-scheduler.ts";
import { finishRun, noteProgress } from "./run-end.ts";

const MAX_STEP_RESULT_BYTES = 262_144;
const ANSWER = "answer";

/** Updates the run from an event of its child, and passes on what the parent shows. */
export function receiveEvent(manager: ManagerState, live: LiveSubagentRun, event: AgentEvent): void {
  // A late event must not change a finished run. A question, for example, would set its status
  // back to needs-input.
  if (live.settled) return;
  const { run } = live;
  switch (event.type) {
    case "assistant-delta":
      live.answer.grow(event.partId, event.text);
      return;
    // Deltas append to a part, while the whole message replaces it, so the text isn't doubled.
    // Messages without a part id share one key: a later one replaces the earlier, and together
    // they count as one turn.
    case "assistant-message":
      receiveMessage(live, event.partId ?? ANSWER, event.text);
      return;
    case "usage":
    case "usage-snapshot":
      receiveUsage(manager, live, event);
      return;
    case "question-asked":
    case "permission-asked":
      ask(manager, live, event);
      return;
    case "question-resolved":
    case "permission-resolved":
      resolve(manager, live, event);
      return;
    // An error doesn't end the run by itself. It is remembered, and makes the later "done" count
    // as failed instead of completed.
    case "error":
      noteProgress(manager, live, { error: event.message });
      return;
    case "status":
      if (event.status === "cancelled") finishRun(manager, live, "cancelled");
      return;
    case "done":
      finishRun(manager, live, run.error === undefined ? "completed" : "failed", run.error);
      return;
    case "tool-start":
    case "tool-end":
      live.steps.tell();
      return;
  }
}

function receiveMessage(live: LiveSubagentRun, part: string, text: string): void {
  live.answer.keep(part, text);
  if (live.run.workflow) {
    // The limit is in UTF-8 bytes, not characters. A result above it is dropped whole and marked,
    // not cut, and the latest message replaces the result of the one before.
    const tooLarge = boundedUtf8Size(text, MAX_STEP_RESULT_BYTES) === null;
    live.finalResponse = { text: tooLarge ? "" : text, tooLarge };
  }
  // The same part can arrive again with newer text. The text is replaced each time, but the turn
  // is counted once.
  if (live.countedParts.has(part)) return;
  live.countedParts.add(part);
  const change = { turnCount: live.run.turnCount + 1 };
  live.run = { ...live.run, ...change };
  live.unstored = { ...live.unstored, ...change };
  live.steps.tell();
}

function receiveUsage(
  manager: ManagerState,
  live: LiveSubagentRun,
  { type, usage }: Extract<AgentEvent, { type: "usage" | "usage-snapshot" }>,
): void {
  const known = live.run.usage?.totalTokens;
  // A "usage" event adds to the known total: 1000 known, 200 in and 50 out give 1250. A snapshot
  // without a total keeps the 1000. A total in the event itself wins over both.
  const counted = type === "usage" ? (known ?? 0) + usage.inputTokens + usage.outputTokens : known;
  const totalTokens = usage.totalTokens ?? counted;
  const current: TokenUsage = { ...usage, ...(totalTokens !== undefined && { totalTokens }) };
  noteProgress(manager, live, { usage: current });
  const { parentSessionId, parentTurnId } = live.run;
  const ofParent = manager.options.getParentUsage?.(parentSessionId);
  // The child's own usage is already noted at this point; only the parent's combined figure is
  // skipped.
  if (!ofParent) return;
  const total = withChildUsage(manager, parentSessionId, ofParent);
  manager.options.onEvent(parentSessionId, { type: "usage-snapshot", usage: total }, parentTurnId);
}

/** Shows a child's question or approval in the parent's conversation, with the subagent's name. */
function ask(
  manager: ManagerState,
  live: LiveSubagentRun,
  event: Extract<AgentEvent, { type: "question-asked" | "permission-asked" }>,
): void {
  const { id: runId, definition, parentSessionId: sessionID, parentTurnId } = live.run;
  const childRequestId = event.request.id;
  const id = shownId(live, childRequestId);
  const shown = { id, sessionID, subagent: { runId, name: definition.name } };
  let interaction: ChildInteraction;
  let told: AgentEvent;
  if (event.type === "question-asked") {
    const request = { ...event.request, ...shown };
    interaction = { childRequestId, kind: "question", request };
    told = { ...event, request };
  } else {
    const request = { ...event.request, ...shown };
    interaction = { childRequestId, kind: "permission", request };
    told = { ...event, request };
  }
  // Registered before the parent is told, so that an answer given at once finds its request. The
  // entry keeps the child's own request id beside the shown one.
  live.interactions.set(id, interaction);
  followCards(manager, live);
  manager.options.onEvent(sessionID, told, parentTurnId);
}

function resolve(
  manager: ManagerState,
  live: LiveSubagentRun,
  event: Extract<AgentEvent, { type: "question-resolved" | "permission-resolved" }>,
): void {
  // Hashing the same child id gives the same shown id as in ask, so no table of ids is needed.
  const requestID = shownId(live, event.requestID);
  live.interactions.delete(requestID);
  followCards(manager, live);
  manager.options.onEvent(live.run.parentSessionId, { ...event, requestID }, live.run.parentTurnId);
}

/** While a subagent waits for the person, its clock is paused and another one may start in its place. */
function followCards(manager: ManagerState, live: LiveSubagentRun): void {
  // With two cards open, answering one leaves the clock paused. Once the last is answered the
  // child counts as working again, which can put more than four at work if another took its place;
  // none is stopped for that.
  const isWaiting = live.interactions.size > 0;
  if (isWaiting) live.time?.pause();
  else live.time?.resume();
  noteProgress(manager, live, { status: isWaiting ? "needs-input" : "running" });
  hostScheduler.pump();
}

/** The id under which the parent shows a request; two children may use the same id. */
const shownId = ({ run }: LiveSubagentRun, childRequestId: string) =>
  `subagent:${run.id}:${createHash("sha256").update(childRequestId).digest("hex")}`;
