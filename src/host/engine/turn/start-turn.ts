/*
 * Checks and settles the options of a requested turn, then hands it to one of two starters:
 * without a session id a new session begins, with one the stored session goes on. What the
 * starters throw is traced and passed on; options refused before that leave no trace.
 */
import { INTERACTION_LIMITS } from "../../../shared/interactions/interaction-requests.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { normalizePermissionMode } from "../../../shared/settings/permission-modes.ts";
import { boundedSessionId } from "../../../shared/text/session-text.ts";
import type { AgentStartOptions, AgentStartResult } from "../../harness/agent-harness.ts";
import { parseSessionGoal } from "../../sessions/session-goal.ts";
import { emptyMessage, subagentsBelongToParent } from "../messages.ts";
import type { RegistryAccess } from "../state/registry-access.ts";
import type { FollowUpRequest } from "./follow-up.ts";
import type { NewSessionRequest } from "./start-session.ts";

export interface StartNeeds {
  registry: Pick<RegistryAccess, "getEntry">;
  startSession(request: NewSessionRequest): Promise<AgentStartResult>;
  startFollowUp(sessionId: string, request: FollowUpRequest): Promise<AgentStartResult>;
  /** Leaves a trace of a turn that never came to be. */
  traceFailure(options: AgentStartOptions, startedAt: number): void;
}

/** A new session with its first turn, or one more turn of a stored session. */
export async function startTurn(needs: StartNeeds, options: AgentStartOptions): Promise<AgentStartResult> {
  // A monotonic clock, good for measuring how long the attempt took but not a date.
  const startedAt = performance.now();
  const goal = parseSessionGoal(options.goal);
  // A goal that was given but can't be parsed is refused, rather than dropped in silence; no goal
  // at all is fine.
  if (options.goal && !goal) throw new Error(t("Objetivo de sessão inválido.", "Invalid session goal."));
  const prompt = options.prompt.trim();
  if (prompt === "") throw new Error(emptyMessage());
  const mode = options.mode ?? "build";
  const permissionMode = normalizePermissionMode(options.permissionMode);
  try {
    // Only undefined means a new session; an empty id goes on to `checkedSession`.
    if (options.sessionId === undefined) {
      return await needs.startSession({ ...options, goal, prompt, mode, permissionMode });
    }
    // The `await` matters here and above: without it a rejected start would skip the `catch` and
    // leave no trace.
    return await needs.startFollowUp(checkedSession(needs, options.sessionId), {
      prompt,
      mode,
      permissionMode,
      model: options.model,
      turnId: options.turnId,
      turnIndex: options.turnIndex,
      scheduledRunId: options.scheduledRunId,
      literal: options.literal === true,
    });
  } catch (error) {
    needs.traceFailure(options, startedAt);
    throw error;
  }
}

/**
 * Bounds the id before it is looked up, and refuses sessions that belong to a subagent. An id
 * without an entry passes; finding that out is left to the follow-up.
 */
function checkedSession({ registry }: StartNeeds, sessionId: string): string {
  if (boundedSessionId(sessionId, INTERACTION_LIMITS.identityBytes) === null) {
    throw new Error(t("Identificador de sessão inválido.", "Invalid session identifier."));
  }
  if (registry.getEntry(sessionId)?.subagent) throw new Error(subagentsBelongToParent());
  return sessionId;
}
