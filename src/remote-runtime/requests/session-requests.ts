/*
 * Maps the name of a remote method to one call on the session runner, after checking the
 * parameters that this method takes. Bad parameters throw before the runner is called. Methods
 * that a runner may lack are looked up first and refused in words when absent, except for the list
 * of subagent runs, which is then empty.
 */
import type { SessionRunner } from "../../host/runners/session-runner.ts";
import { asString, type JsonRecord } from "../../shared/text/json-values.ts";
import { readKnownEntries } from "../../shared/timeline/known-entries.ts";
import { readTimelinePart } from "../../shared/timeline/timeline-part.ts";
import {
  agentMode,
  MAX_PROMPT,
  optionalTurnIndex,
  permissionMode,
  permissionReply,
  questionAnswers,
  requiredText,
  requiredTurnIndex,
} from "./params.ts";

/** Answers a desktop's request about a session, which was checked to belong to this folder. */
export async function sessionRequest(
  engine: SessionRunner,
  method: string,
  id: string,
  params: JsonRecord,
): Promise<unknown> {
  // A function, so that a missing identity is an error only in the methods that ask for one.
  const requestId = () => requiredText(params.requestId, "request identity");
  const runId = () => requiredText(params.runId, "subagent identity");
  // Hands back the method detached from its runner, so callers have to use .call(engine, ...) to
  // keep `this`.
  const offered = <Step>(step: Step | undefined, what: string): Step => {
    if (step) return step;
    throw new Error(`The remote runtime does not support ${what}.`);
  };
  switch (method) {
    case "agent/steer":
      // Prompts get their own limit, far above the 4096 characters of other texts. The literal key
      // is left out altogether unless it is exactly true.
      return engine.steer(id, requiredText(params.prompt, "prompt", MAX_PROMPT), {
        mode: agentMode(params.mode),
        permissionMode: permissionMode(params.permissionMode),
        turnIndex: optionalTurnIndex(params.turnIndex),
        ...(params.literal === true && { literal: true }),
      });
    case "agent/branch":
      // Only a real true keeps the source; "true" or 1 counts as false.
      return engine.branch(id, requiredTurnIndex(params.turnIndex), params.keepSource === true);
    case "agent/timeline":
      return engine.timeline(id, readTimelinePart(params.part));
    case "agent/cancel":
      return engine.cancel(id);
    case "agent/compact":
      return offered(engine.compact, "compaction").call(engine, id);
    case "agent/changedFiles":
      return offered(engine.changedFiles, "lists of changed files").call(engine, id);
    case "agent/planTurnRestore":
      return offered(engine.planTurnRestore, "file restore previews").call(
        engine,
        id,
        requiredTurnIndex(params.turnIndex),
      );
    case "agent/restoreTurn":
      return offered(engine.restoreTurn, "file restores").call(
        engine,
        id,
        requiredTurnIndex(params.turnIndex),
        asString(params.asOf) ?? undefined,
      );
    case "agent/rewindTurn":
      // The choice about files has to be given as a boolean, since a default would decide silently
      // whether files change.
      if (!engine.rewindTurn || typeof params.restoreFiles !== "boolean") {
        throw new Error("Invalid remote rewind request.");
      }
      return engine.rewindTurn(
        id,
        requiredTurnIndex(params.turnIndex),
        params.restoreFiles,
        asString(params.asOf) ?? undefined,
      );
    case "agent/replyQuestion":
      return engine.replyQuestion(id, requestId(), questionAnswers(params.answers));
    case "agent/rejectQuestion":
      return engine.rejectQuestion(id, requestId());
    case "agent/replyPermission":
      return engine.replyPermission(id, requestId(), permissionReply(params.reply));
    case "agent/rejectPermission":
      return engine.rejectPermission(id, requestId());
    case "agent/setModel":
      // "" is the default model.
      return engine.setModel(id, params.model === "" ? "" : requiredText(params.model, "model"));
    case "agent/setModes":
      // Missing modes become "build" and "auto" here, whereas agent/steer passes them on as
      // undefined.
      return offered(engine.setModes, "session modes").call(engine, id, {
        mode: agentMode(params.mode) ?? "build",
        permissionMode: permissionMode(params.permissionMode) ?? "auto",
      });
    case "agent/listSubagentRuns":
      return engine.listSubagentRuns?.(id) ?? [];
    case "agent/subagentDetails":
      return offered(engine.subagentDetails, "subagent details").call(
        engine,
        id,
        runId(),
        readKnownEntries(params.known),
      );
    case "agent/cancelSubagent":
      return offered(engine.cancelSubagent, "subagent cancellation").call(engine, id, runId());
    default:
      throw new Error("Unsupported remote method.");
  }
}
