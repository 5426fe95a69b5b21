/*
 * Turns the frames that a session's child sends by itself into events, trace entries and records
 * of work. `handleFrame` first applies the memory guard and settles host tool calls, then
 * translates the rest for the running turn; after a stop it only notes what the agent still took
 * up or wrote. Messages and tools leave their state on the run and the session, such as the last
 * failure, the count of answers and the active tools, and the end of the run is judged by it.
 * Nothing here is awaited, so each frame finds the state that the one before it left.
 */
import { productName } from "../../../shared/brand/brand-record.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { localPreviewUrlFromChunks } from "../../../shared/terminal-output/local-preview-url.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import {
  asArray,
  asNumber,
  asRecord,
  asString,
  type JsonRecord,
  str,
} from "../../../shared/text/json-values.ts";
import { planFromTodoOutput } from "../../../shared/todo-plan/todo-plan.ts";
import { log } from "../../diagnostics/log.ts";
import type { HarnessEventFrame } from "../../harness/child/harness-child.ts";
import { productHarnessError } from "../../harness/child/harness-names.ts";
import { uiCancel } from "../../harness/child/question-frames.ts";
import { toolDiffDetail, toolOutput } from "../../harness/history/tool-result.ts";
import { readMessageUsage } from "../../harness/history/usage.ts";
import type { ToolCall } from "../../permissions/command-approval.ts";
import { handleUiRequest } from "../cards/child-requests.ts";
import { stopChild } from "../children/child-exit.ts";
import { admitsFrame, assertCurrentMemory } from "../memory/project-memory-guard.ts";
import { cutShortNote, excessiveActiveToolState } from "../messages.ts";
import { recordTakenUp } from "../records/message-record.ts";
import { wasRefused } from "../records/told.ts";
import type { Engine } from "../state/engine.ts";
import { contextWindow, type LiveSession } from "../state/sessions/live-session.ts";
import type { ActiveTool } from "../state/turns/active-tools.ts";
import { isLive, noteOutput, type TurnRun } from "../state/turns/turn-run.ts";
import type { TraceOutcome } from "../state/turns/turn-trace.ts";
import { finishTurn } from "../turn/finish-turn.ts";
import { touchedPaths } from "../turn/tool-paths.ts";
import { toolBegins, toolEnds } from "../turn/turn-checkpoint.ts";
import { reportAutomaticCompaction } from "./compaction-events.ts";
import { publishOpenParts, streamUpdate } from "./message-parts.ts";
import { previewEligible, previewToolOutput } from "./preview-command.ts";
import { publishUsage } from "./session-usage.ts";
import { settleSteering } from "./settle-steering.ts";

/** Frames with which the child acts: for these the person's preferences are checked at once. */
const ACTING_FRAMES = new Set([
  "host_tool_call",
  "tool_execution_start",
  "extension_ui_request",
  "turn_start",
]);

/** A subagent is told that it has this many answers left: one answer earlier, since it may hear it one later. */
const LAST_ANSWERS = 3;

/** Handles each frame that a session's child sends by itself. Never waits, so frames are handled in order. */
export function handleFrame(engine: Engine, session: LiveSession, frame: HarnessEventFrame): void {
  const { type } = frame;
  // Comes before everything else, so a frame that is not admitted changes nothing here and gets no
  // answer from here, not even a host tool call.
  if (!admitsFrame(engine, session)) return;
  // A text delta passes without this check; a tool start is dropped when the check fails.
  if (ACTING_FRAMES.has(type) && !isMemoryCurrent(engine, session)) return;
  const { run } = session;
  if (type === "host_tool_call" || type === "host_tool_cancel") {
    // A run that is completing gives neither frame an answer. Otherwise the run's own host tools
    // come first, and a call is refused only when they don't take it or there is no run. A cancel
    // needs no reply.
    if (run?.completing || run?.hostTools.route(frame)) return;
    if (type === "host_tool_call") session.child.send(refusedHostTool(frame));
    return;
  }
  // A run that is completing counts as over: its frames are no longer translated, but a question
  // is still cancelled.
  if (run && !run.completing) translate(engine, session, run, frame);
  // No turn is left that could ask the person, and the child would not take another prompt before it has an answer.
  else if (type === "extension_ui_request") session.child.send(uiCancel(str(frame.id)));
  else if (session.stopped) noteLastSteps(engine, session, session.stopped, frame);
}

/** What an agent takes up and writes before it hears that it has to stop is still its turn's work. */
function noteLastSteps(engine: Engine, session: LiveSession, run: TurnRun, frame: HarnessEventFrame): void {
  const message = frame.type === "message_start" ? asRecord(frame.message) : null;
  // The message may have reached the agent just before the stop did. It is then part of the
  // conversation and has to be recorded as taken up.
  if (isSteering(message)) recordTakenUp(engine, session, run, messageText(message?.content));
  const callId = asString(frame.toolCallId);
  if (callId === null) return;
  const name = str(frame.toolName);
  if (frame.type === "tool_execution_start") {
    toolBegins(engine, session, run, {
      callId,
      name,
      args: asRecord(frame.args) ?? {},
      previewEligible: false,
    });
  } else if (frame.type === "tool_execution_end") {
    // The start was not entered in `session.tools` on this path, so no arguments are known here
    // and the paths can only come from the tool's name and result.
    const paths = touchedPaths(name, undefined, frame.result);
    toolEnds(engine, session, run, callId, { isError: frame.isError === true, paths, result: frame.result });
  }
}

/**
 * Turns the check's exception into a plain answer, so that it doesn't leave `handleFrame`.
 */
function isMemoryCurrent(engine: Engine, session: LiveSession): boolean {
  try {
    assertCurrentMemory(engine, session);
    return true;
  } catch {
    return false;
  }
}

function translate(engine: Engine, session: LiveSession, run: TurnRun, frame: HarnessEventFrame): void {
  const report = (message: string) => engine.emit(session.id, { type: "error", message }, run.turnId);
  switch (frame.type) {
    case "message_update": {
      const event = asRecord(frame.assistantMessageEvent);
      if (event) streamUpdate(engine.emit, session, run, event);
      break;
    }
    case "message_start":
      messageStarted(engine, session, run, asRecord(frame.message) ?? {});
      break;
    case "message_end":
      messageEnded(engine, session, run, asRecord(frame.message) ?? {});
      break;
    case "tool_execution_start":
      toolStarted(engine, session, run, frame);
      break;
    case "tool_execution_update":
      // Looks at the output while the tool still runs, since a development server may never end by
      // itself. A call that is not active gives no tool, and so no event.
      announcePreview(engine, session, run, session.tools.get(str(frame.toolCallId)), frame.partialResult);
      break;
    case "tool_execution_end":
      toolEnded(engine, session, run, frame);
      break;
    case "auto_compaction_start":
      engine.emit(session.id, { type: "compaction", phase: "started", trigger: "auto" }, run.turnId);
      break;
    case "auto_compaction_end":
      // Happens for failed and skipped compactions too, before the outcome is looked at.
      run.followed.forget();
      reportAutomaticCompaction(engine.emit, session, run, frame);
      break;
    // A frame without `isTerminal` counts as the end; only an explicit false lets the run go on.
    case "agent_end":
      // Before the prompt was sent, this can only be the end of an earlier run.
      if (frame.isTerminal !== false && run.dispatched.isRaised) runEnded(engine, session, run);
      break;
    case "extension_ui_request":
      handleUiRequest(engine, session, run, frame);
      break;
    case "extension_error":
      report(productHarnessError(asString(frame.error) ?? componentFailed()));
      break;
    // Only errors reach the page. Other notices go to the log, cut to 200 characters, and empty
    // ones are dropped.
    case "notice": {
      const message = str(frame.message);
      if (message === "") break;
      if (frame.level === "error") report(productHarnessError(message));
      else log("omp", "aviso:", message.slice(0, 200));
    }
  }
}

function messageStarted(engine: Engine, session: LiveSession, run: TurnRun, message: JsonRecord): void {
  // From the first answer on, the conversation certainly has the request.
  if (message.role === "user" || run.modelTurns === 0) run.followed.forget();
  if (isSteering(message)) {
    takeUpSteering(engine, session, run, messageText(message.content));
  }
  if (message.role !== "assistant") return;
  // `assistantSeq` belongs to the session and, with its generation, identifies the message in the
  // trace. `modelTurns` belongs to this run, and the subagent's limit is measured by it.
  session.assistantSeq += 1;
  run.modelTurns += 1;
  run.trace.messageStarted(`${session.generation}:${session.assistantSeq}`, run.modelTurns);
  const maxTurns = session.subagentChild?.maxTurns;
  // `messageEnded` lets an answer that ended with "stop" through even at the limit. If the run
  // goes on after it, for instance with steering, the next answer is ended here: with a limit of
  // 5, as the sixth begins.
  if (maxTurns !== undefined && run.modelTurns > maxTurns) stopAtTurnLimit(engine, session);
}

const isSteering = (message: JsonRecord | null) => message?.role === "user" && message.steering === true;

function takeUpSteering(engine: Engine, session: LiveSession, run: TurnRun, text: string): void {
  const { turns } = engine;
  const { id, lastToolCalls } = session;
  // The child gives back only the text, so that is what is matched. Of two equal messages the
  // earlier one is taken, and the filter below compares objects, so the other stays waiting.
  const taken = run.steering.find((message) => message.text === text);
  if (!taken) return;
  // If the last message called no tool, the agent had given its answer before this message
  // arrived. With tool calls it was only a remark on the way, and nothing is announced.
  if (run.modelTurns > 0 && lastToolCalls.length === 0) engine.emit(id, { type: "answered" }, run.turnId);
  taken.consumed = true;
  if (taken.recordedTurn !== undefined) turns.sent(id, taken.recordedTurn);
  run.steering = run.steering.filter((message) => message !== taken);
}

/**
 * Content is either a string or a list of parts. Parts without text, such as pictures, add
 * nothing.
 */
function messageText(content: unknown): string {
  if (typeof content === "string") return content;
  return (asArray(content) ?? []).map((part) => str(asRecord(part)?.text)).join("");
}

function messageEnded(engine: Engine, session: LiveSession, run: TurnRun, message: JsonRecord): void {
  if (message.role !== "assistant") return;
  const { stopReason } = message;
  // Without a timestamp the earlier value stays.
  run.askedAt = asNumber(message.timestamp) ?? run.askedAt;
  // Kept until the next answer ends, since `takeUpSteering` tells an answer from a remark by it.
  session.lastToolCalls = (asArray(message.content) ?? []).flatMap(toolCall);
  // Closes the open parts first, so that the note about a cut answer follows the text it speaks
  // of.
  publishOpenParts(engine.emit, session, run);
  run.said = [];
  run.followed.addMessage(message);
  const usage = readMessageUsage(message, session.model, contextWindow(session));
  if (usage) publishUsage(engine, session, run, usage);
  run.trace.messageEnded(traceOutcome(stopReason));
  // A subagent's answer goes to its parent unchanged, so no note is added.
  if (stopReason === "length" && !session.subagentChild) {
    engine.emit(session.id, { type: "assistant-message", text: cutShortNote(), synthetic: true }, run.turnId);
  }
  // The failure is only remembered here. A later answer that ends with "stop" or "length" clears
  // it, other reasons leave it, and `runEnded` reports what is still there.
  if (stopReason === "error") run.failure = modelCallFailed(str(message.errorMessage).trim());
  else if (stopReason === "stop" || stopReason === "length") run.failure = undefined;
  const maxTurns = session.subagentChild?.maxTurns;
  // An answer that ended with "stop" is a finished one, so the limit doesn't turn it into an
  // error.
  if (maxTurns === undefined || stopReason === "stop" || !isLive(session, run)) return;
  // With a limit of 10, the notice goes out after answer 6: four are left, and if the seventh is
  // already under way when it arrives, three remain as it says. With a limit of 4 or less the
  // number is never reached once an answer has started, so there is no notice.
  if (run.modelTurns >= maxTurns) stopAtTurnLimit(engine, session);
  else if (run.modelTurns === maxTurns - LAST_ANSWERS - 1) announceTurnLimit(session);
}

/**
 * Gives a list of one or none, so that `flatMap` drops text blocks and calls without a name or
 * arguments.
 */
function toolCall(block: unknown): ToolCall[] {
  const { type, name, arguments: given } = asRecord(block) ?? {};
  const args = asRecord(given);
  return type === "toolCall" && typeof name === "string" && name !== "" && args ? [{ name, args }] : [];
}

/**
 * A message that was cut at the limit or that calls a tool is still a success of the model call. A
 * missing or unfamiliar reason is "unknown".
 */
function traceOutcome(stopReason: unknown): TraceOutcome {
  if (stopReason === "error") return "error";
  if (stopReason === "aborted") return "cancelled";
  return stopReason === "stop" || stopReason === "toolUse" || stopReason === "length" ? "success" : "unknown";
}

function toolStarted(engine: Engine, session: LiveSession, run: TurnRun, frame: HarnessEventFrame): void {
  const callId = asString(frame.toolCallId);
  if (callId === null) return;
  const name = str(frame.toolName);
  const args = asRecord(frame.args) ?? {};
  const tool: ActiveTool = { callId, name, args, previewEligible: previewEligible(name, args) };
  // Registered before anything is announced. If the registry does not take the tool, the turn ends
  // with an error and the child is stopped, as it would otherwise go on with a tool that is not
  // tracked.
  if (!session.tools.start(tool)) {
    session.parts.clear();
    finishTurn(engine, session, "error", excessiveActiveToolState());
    stopChild(engine, session.child);
    return;
  }
  toolBegins(engine, session, run, tool);
  run.trace.toolStarted(tool);
  noteOutput(run, "tool");
  // Text streamed before the call is published whole first, so the page gets it ahead of the tool.
  publishOpenParts(engine.emit, session, run);
  engine.emit(session.id, { type: "tool-start", callId, name, args }, run.turnId);
}

function toolEnded(engine: Engine, session: LiveSession, run: TurnRun, frame: HarnessEventFrame): void {
  const callId = asString(frame.toolCallId);
  if (callId === null) return;
  // Read before `end` below removes it: the preview and the touched paths still need the tool and
  // its arguments.
  const active = session.tools.get(callId);
  // An end whose start was never seen still gets its name from the frame.
  const name = active?.name || str(frame.toolName);
  const isError = frame.isError === true;
  const output = toolOutput(frame.result);
  const detail = isError ? null : toolDiffDetail(name, frame.result);
  const app = engine.apps.of(session.id).get(callId);
  // A refusal reaches the child as a failed call, so only errors are looked up.
  const refused = isError && wasRefused(engine, session.id, callId);
  const more = { ...(refused && { refused }), ...(detail && { detail }), ...(app && { app }) };
  run.trace.toolEnded(callId, isError, output);
  if (!isError) announcePreview(engine, session, run, active, frame.result);
  session.tools.end(callId);
  run.followed.addResult(resultRecord(callId, isError, asRecord(frame.result)));
  engine.emit(session.id, { type: "tool-end", callId, name, output, isError, ...more }, run.turnId);
  const paths = touchedPaths(name, active?.args, frame.result);
  toolEnds(engine, session, run, callId, { isError, paths, result: frame.result });
  if (isError) return;
  // A subagent's list is its own, and must not replace the plan that is shown for the session.
  const steps = name === "todo" && !session.subagentChild ? planFromTodoOutput(output) : null;
  if (steps) engine.emit(session.id, { type: "plan", steps }, run.turnId);
}

/** As the agent stores it, without pictures: those are not shown. */
function resultRecord(toolCallId: string, isError: boolean, result: JsonRecord | null): JsonRecord {
  const content = asArray(result?.content)?.filter((part) => asRecord(part)?.type === "text");
  return {
    role: "toolResult",
    toolCallId,
    content,
    isError,
    details: result?.details,
    timestamp: Date.now(),
  };
}

function announcePreview(
  engine: Engine,
  session: LiveSession,
  run: TurnRun,
  tool: ActiveTool | undefined,
  result: unknown,
): void {
  if (!tool?.previewEligible) return;
  const url = localPreviewUrlFromChunks(previewToolOutput(result));
  // Updates may repeat an address. The last one is kept on the tool, so it is announced once, and
  // again only when it changes.
  if (!url || url === tool.previewUrl) return;
  tool.previewUrl = url;
  engine.emit(session.id, { type: "preview-url", callId: tool.callId, url }, run.turnId);
}

function runEnded(engine: Engine, session: LiveSession, run: TurnRun): void {
  // A failure comes first: steering that is still waiting does not keep a failed run alive.
  if (run.failure !== undefined) finishTurn(engine, session, "error", run.failure);
  else if (run.steering.length > 0) settleSteering(engine, session, run);
  else finishTurn(engine, session, "done");
}

/** A subagent can't know how many answers it has. Without this, one with much work would end without its result. */
function announceTurnLimit({ child }: LiveSession): void {
  const message = t(
    `Você só tem mais ${LAST_ANSWERS} respostas. Na última, no máximo, dê o resultado completo na forma pedida e diga o que ficou por fazer.`,
    `You only have ${LAST_ANSWERS} answers left. In the last one at the latest, give your whole result in the form that was asked for, and say what is left to do.`,
  );
  // Not awaited. If the child doesn't take the notice, the run goes on and the limit itself still
  // holds.
  child
    .request("steer", { message })
    .catch((error) => log("subagents", "Could not announce the turn limit:", errorMessage(error)));
}

function stopAtTurnLimit(engine: Engine, session: LiveSession): void {
  const message = t("O subagente atingiu o limite de turnos.", "The subagent reached its turn limit.");
  // The turn gets its outcome before the child is stopped, so this message doesn't depend on how
  // the child exits.
  finishTurn(engine, session, "error", message);
  stopChild(engine, session.child);
}

/**
 * The child matches the answer to its call by the id. The text is for the agent and not for the
 * page, so it is not translated.
 */
function refusedHostTool({ id }: HarnessEventFrame): JsonRecord {
  const text = "Subagent delegation is unavailable for this session.";
  return { type: "host_tool_result", id, isError: true, result: { content: [{ type: "text", text }] } };
}

const modelCallFailed = (detail: string) =>
  detail === ""
    ? t("A chamada ao modelo falhou sem detalhes.", "The model call failed without details.")
    : t("A chamada ao modelo falhou: ", "The model call failed: ") + productHarnessError(detail);

/**
 * A function, so that the language and the product's name are those of the moment when it is
 * shown.
 */
const componentFailed = () =>
  t(`Um componente do agente do ${productName()} falhou.`, `A ${productName()} agent component failed.`);
