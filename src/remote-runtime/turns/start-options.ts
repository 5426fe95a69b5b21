/*
 * Turns the untyped parameters of a start request into options for the engine. Each field is
 * checked by a helper that throws on bad input, so a request is accepted whole or refused. Nothing
 * is started or stored here; the caller does that with the result.
 */
import type { AgentStartOptions } from "../../host/runners/session-runner.ts";
import { parseSessionGoal } from "../../host/sessions/session-goal.ts";
import type { GitPrep } from "../../shared/git/repo-info.ts";
import { asRecord, type JsonRecord } from "../../shared/text/json-values.ts";
import { workspaceFolder } from "../requests/inside.ts";
import {
  agentMode,
  MAX_IDENTITY,
  MAX_PROMPT,
  optionalText,
  optionalTurnIndex,
  permissionMode,
  requiredText,
} from "../requests/params.ts";

/** Reads and checks a desktop's request for a turn. `ownSession` answers its session's id, or refuses it. */
export async function readStartOptions(
  params: JsonRecord,
  root: string,
  ownSession: (params: JsonRecord) => string,
): Promise<AgentStartOptions> {
  const draftId = requiredText(params.draftId, "draft identity", MAX_IDENTITY);
  const turnId = requiredText(params.turnId, "turn identity", MAX_IDENTITY);
  const cwd = await workspaceFolder(root, params.cwd);
  const prompt = requiredText(params.prompt, "prompt", MAX_PROMPT);
  const model = optionalText(params.model, "model");
  const mode = agentMode(params.mode);
  const permissions = permissionMode(params.permissionMode);
  const turnIndex = optionalTurnIndex(params.turnIndex);
  // No session id means a new session. Any other value must pass `ownSession`, which throws for a
  // session that this folder doesn't own.
  const sessionId = params.sessionId === undefined ? undefined : ownSession(params);
  const goal = params.goal === undefined ? undefined : parseSessionGoal(params.goal);
  if (params.goal !== undefined && !goal) throw new Error("Invalid session goal.");
  const git = params.git === undefined ? undefined : gitPreparation(asRecord(params.git));
  // Fields that were not sent are left out instead of being set to undefined. The comparison with
  // undefined keeps a `turnIndex` of 0, which a plain truth test would drop.
  return {
    ...{ draftId, turnId, cwd, prompt },
    ...(sessionId !== undefined && { sessionId }),
    ...(model !== undefined && { model }),
    ...(mode && { mode }),
    ...(permissions && { permissionMode: permissions }),
    ...(turnIndex !== undefined && { turnIndex }),
    ...(params.literal === true && { literal: true }),
    ...(goal && { goal }),
    ...(git && { git }),
  };
}

function gitPreparation(git: JsonRecord | null): GitPrep {
  // A `git` value that is no record arrives as null and fails here too, since its `worktree` is
  // then undefined.
  if (typeof git?.worktree !== "boolean") throw new Error("Invalid Git preparation.");
  if (git.worktree) {
    throw new Error("Create the remote worktree first, then attach its folder as a remote workspace.");
  }
  const branch = optionalText(git.branch, "branch");
  const baseBranch = optionalText(git.baseBranch, "base branch");
  return {
    worktree: false,
    ...(branch !== undefined && { branch }),
    ...(baseBranch !== undefined && { baseBranch }),
  };
}
