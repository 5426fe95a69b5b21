/*
 * Checks and normalizes the options of a start, then hands them to startSession or startFollowUp,
 * depending on whether a session id was given. Bad goals and empty prompts fail before the try and
 * leave no trace; later failures are traced and thrown on unchanged.
 */
import { INTERACTION_LIMITS } from "../../../../shared/interactions/interaction-requests.ts";
import { t } from "../../../../shared/language/ui-language.ts";
import { normalizePermissionMode } from "../../../../shared/settings/permission-modes.ts";
import { boundedSessionId } from "../../../../shared/text/session-text.ts";
import type { AgentStartOptions, AgentStartResult } from "../../../runners/session-runner.ts";
import { parseSessionGoal } from "../../../sessions/session-goal.ts";
import { emptyMessage, subagentsBelongToParent } from "../../messages.ts";
import type { Engine } from "../../state/engine.ts";
import { traceStartFailure } from "../execution-trace.ts";
import { startFollowUp } from "./follow-up.ts";
import { startSession } from "./start-session.ts";

/** A new session with its first turn, or one more turn of a stored session. */
export async function startTurn(engine: Engine, options: AgentStartOptions): Promise<AgentStartResult> {
  // The monotonic clock is for the failure trace; the wall clock below travels with the request.
  const startedAt = performance.now();
  const requestedAt = Date.now();
  const goal = parseSessionGoal(options.goal);
  if (options.goal && !goal) throw new Error(t("Objetivo de sessão inválido.", "Invalid session goal."));
  const prompt = options.prompt.trim();
  if (prompt === "") throw new Error(emptyMessage());
  const mode = options.mode ?? "build";
  const permissionMode = normalizePermissionMode(options.permissionMode);
  try {
    // Only undefined asks for a new session. An empty id goes to the follow-up path and its check,
    // so it can't create one by mistake.
    if (options.sessionId === undefined) {
      // The await matters: without it a rejection would leave this function past the catch,
      // untraced.
      return await startSession(engine, { ...options, goal, prompt, mode, permissionMode, requestedAt });
    }
    return await startFollowUp(engine, checkedSession(engine, options.sessionId), {
      prompt,
      mode,
      permissionMode,
      model: options.model,
      turnId: options.turnId,
      shownTurn: options.turnIndex,
      scheduledRunId: options.scheduledRunId,
      literal: options.literal === true,
      requestedAt,
    });
  } catch (error) {
    traceStartFailure(engine, options, startedAt);
    throw error;
  }
}

function checkedSession(engine: Engine, sessionId: string): string {
  const { registry } = engine;
  if (boundedSessionId(sessionId, INTERACTION_LIMITS.identityBytes) === null) {
    throw new Error(t("Identificador de sessão inválido.", "Invalid session identifier."));
  }
  // An id without an entry passes here; only a stored subagent is refused.
  if (registry.getEntry(sessionId)?.subagent) throw new Error(subagentsBelongToParent());
  return sessionId;
}
