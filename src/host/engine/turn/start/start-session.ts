/*
 * Brings a new session from a checked request to its first running turn. The start is registered
 * as an opening, the workspace is prepared and checked, and a child is spawned and identified.
 * Then the session is entered in the registry, published to the live table and given its turn. One
 * abort controller, made with the opening, runs through all waits, so a cancelled draft can stop
 * the start. Failures end as events on the draft and as a rejected promise.
 */
import { t } from "../../../../shared/language/ui-language.ts";
import { sessionTitle } from "../../../../shared/prompts/prompt-text.ts";
import type { PermissionMode } from "../../../../shared/settings/settings.ts";
import { errorMessage } from "../../../../shared/text/error-message.ts";
import type { AgentMode } from "../../../../shared/timeline/timeline-item.ts";
import { productHarnessError } from "../../../harness/child/harness-names.ts";
import type { AgentStartOptions, AgentStartResult } from "../../../runners/session-runner.ts";
import { InactiveTurnError } from "../../../runners/turn-errors.ts";
import { COPY_OF_KEY, type SessionRegistryEntry } from "../../../sessions/registry-entry.ts";
import type { SessionGoal } from "../../../sessions/session-goal.ts";
import { SESSION_FILE_KEY } from "../../../sessions/transcripts/transcript-file.ts";
import { withSkillOfCopy } from "../../../skills/skill-prompt.ts";
import { writeFailure } from "../../../state/state-directory.ts";
import { unlessAborted } from "../../../waiting/unless-aborted.ts";
import { grantsOf } from "../../cards/session-grants.ts";
import { stopChild } from "../../children/child-exit.ts";
import { type ChildIdentity, identifyChild, selectPreparedModel } from "../../children/child-identity.ts";
import { claimIdentity, publishSession } from "../../children/open-session.ts";
import type { SpawnedChild } from "../../children/spawn-child.ts";
import { spawnChild } from "../../children/spawn-child.ts";
import { accountSettled, mayGoOn, readMemory } from "../../memory/project-memory-guard.ts";
import { projectMemoryChangedMessage } from "../../messages.ts";
import { recordMessage } from "../../records/message-record.ts";
import { MODE_KEY, PERMISSION_MODE_KEY } from "../../records/stored-modes.ts";
import type { Engine } from "../../state/engine.ts";
import { type LiveSession, newLiveSession } from "../../state/sessions/live-session.ts";
import { launchTurn } from "../launch-turn.ts";
import { assertNotLedOut } from "./led-out.ts";
import { prepareWorkspace } from "./prepare-workspace.ts";
import { assertBranchIsFree } from "./shared-branch.ts";

/** The checked options of a new session. */
interface NewSessionRequest extends Omit<AgentStartOptions, "goal"> {
  mode: AgentMode;
  permissionMode: PermissionMode;
  /**
   * Omitted from the base type and declared anew, so that a caller must pass a parsed goal, or
   * undefined, and can't hand on the raw one.
   */
  goal: SessionGoal | undefined;
  requestedAt: number;
}

/** Creates a session and starts its first turn. Until the session exists, events go to the draft's id. */
export async function startSession(engine: Engine, request: NewSessionRequest): Promise<AgentStartResult> {
  const { emit } = engine;
  const { draftId, turnId } = request;
  const folder = request.cwd;
  if (folder.trim() === "") {
    throw new Error(
      t(
        "Selecione um diretório de trabalho para iniciar a sessão.",
        "Select a working directory to start the session.",
      ),
    );
  }
  // Scheduled runs don't count: one night of them would replace all projects that the person works in.
  if (request.scheduledRunId === undefined) engine.recordRecentDir(folder);
  emit(draftId, { type: "status", status: "running" }, turnId);
  // A worktree start doesn't name the folder, as its agent will work in the copy. Other starts do,
  // and assertBranchIsFree reads these folders to find agents that are about to work.
  const { startup, done } = engine.openings.newDraft(draftId, request.git?.worktree ? "" : folder);
  try {
    return await createSession(engine, request, folder, startup);
  } catch (error) {
    // The abort reason decides, not the caught error: a cancellation may surface as whatever the
    // interrupted step threw, such as the failure of a child that was stopped. An abort for
    // another reason is told as an error.
    const { reason } = startup.signal;
    if (reason instanceof InactiveTurnError) {
      emit(draftId, { type: "status", status: "cancelled" }, turnId);
      emit(draftId, { type: "done" }, turnId);
      throw reason;
    }
    const message = productHarnessError(errorMessage(error));
    emit(draftId, { type: "error", message }, turnId);
    emit(draftId, { type: "status", status: "error" }, turnId);
    emit(draftId, { type: "done" }, turnId);
    // Only the message survives, the same as in the event. The class of the first error is lost to
    // callers, unlike that of InactiveTurnError above.
    throw new Error(message);
  } finally {
    done();
  }
}

async function createSession(
  engine: Engine,
  written: NewSessionRequest,
  folder: string,
  startup: AbortController,
): Promise<AgentStartResult> {
  const { authority } = engine;
  const { git, model, mode, permissionMode, subagentChild: policy } = written;
  await unlessAborted(accountSettled(engine), startup.signal);
  // Must come before the workspace is prepared, since that step may already switch the branch.
  if (git) await assertBranchIsFree(engine, folder, git, startup);
  const cwd = git ? await prepareWorkspace(folder, git, startup.signal) : folder;
  // Checked on the final folder and after the switch, because the checkout itself may have put the
  // link there.
  await assertNotLedOut(cwd);
  // In a copy, a skill named in the prompt has to be that of the copy, or the agent would be sent
  // back to the original folder.
  const prompt = cwd === folder ? written.prompt : withSkillOfCopy(written.prompt, folder, cwd);
  const request = { ...written, prompt };
  // Not awaited, so the checkpoint is prepared while the child starts. The catch turns a failure
  // into true, which also avoids an unhandled rejection if the start fails before launchTurn
  // receives the promise. Plan mode and subagents get none.
  const prepared = mode === "plan" || policy ? undefined : engine.prepareCheckpoint(cwd).catch(() => true);
  const spawned = await spawnChild(engine, { cwd, model, mode, permissionMode, policy, startup });
  const { child } = spawned.record;
  let session: LiveSession;
  let recordedTurn: number | undefined;
  // The child already runs here, so a failure up to the recorded message has to stop it, or it
  // would outlive the failed start.
  try {
    await selectPreparedModel(child, spawned.record.prepared);
    const identity = await identifyChild(child);
    // The host may have begun to shut down, or the draft been cancelled, during the waits above.
    // No wait follows until the message is recorded, so these checks still hold when the session
    // is published.
    authority.ensureRunning();
    startup.signal.throwIfAborted();
    session = newSession(engine, request, cwd, spawned, identity);
    recordedTurn = recordMessage(engine, session.id, {
      ...{ prompt, mode, shownTurn: 0 },
      fromPerson: !policy && request.scheduledRunId === undefined,
    });
  } catch (error) {
    stopChild(engine, child);
    throw error;
  }
  // The receiver may throw to refuse the session: then it stays without a turn, and the start fails.
  engine.sink.adopted(request.draftId, session.id, request.turnId);
  launchTurn(engine, session, {
    prompt,
    turnId: request.turnId,
    draftId: request.draftId,
    recordedTurn,
    scheduledRunId: request.scheduledRunId,
    literal: request.literal === true,
    requestedAt: request.requestedAt,
    prepared,
  });
  engine.sessionsChanged();
  return { sessionId: session.id, model: session.model };
}

/** Not async: between reserving the id and publishing the session there must be no wait. */
function newSession(
  engine: Engine,
  request: NewSessionRequest,
  cwd: string,
  { record }: SpawnedChild,
  identity: ChildIdentity,
): LiveSession {
  const { table } = engine;
  const { child, prepared, memory } = record;
  const { mode, permissionMode, subagentChild } = request;
  // The project memory is read again, as it may have changed since the child was spawned with it.
  // This throws before the id is reserved, so there is nothing to release.
  if (!mayGoOn(memory, readMemory(engine, cwd, undefined, subagentChild))) {
    throw new Error(projectMemoryChangedMessage());
  }
  // Reserves the id that the child reported, and throws if another owner has it. The finally below
  // ends the reservation on success and failure alike.
  claimIdentity(engine, identity.id);
  try {
    const draftId = subagentChild || request.scheduledRunId ? undefined : request.draftId;
    const entry = newEntry(request, cwd, record, identity);
    // The registry comes before the live table: if the entry can't be written, no session is
    // published that the registry doesn't know.
    if (!engine.registry.claimRegistryEntry(identity.id, entry, draftId)) {
      throw writeFailure(
        t(
          "Não foi possível persistir a sessão no registro.",
          "Could not persist the session in the registry.",
        ),
      );
    }
    const session = newLiveSession({
      id: identity.id,
      cwd,
      model: prepared.modelId,
      child,
      mode,
      permissionMode,
      generation: table.nextGeneration(),
      grants: grantsOf(engine, identity.id, subagentChild),
      projectMemory: memory,
      prepared,
      subagentChild,
      reading: undefined,
      totalKnown: true,
      seedSkipped: false,
    });
    publishSession(table, record, session);
    return session;
  } finally {
    engine.openings.release(identity.id);
  }
}

function newEntry(
  request: NewSessionRequest,
  cwd: string,
  { memory, prepared }: SpawnedChild["record"],
  identity: ChildIdentity,
): SessionRegistryEntry {
  const { prompt, mode, permissionMode, subagentChild, scheduledRunId } = request;
  const now = Date.now();
  // Nobody answers a scheduled run, so it may need more rights than whoever goes on with its conversation has given that.
  // Subagents are only resumed with the rights that they had.
  const isForRunOnly =
    scheduledRunId !== undefined && !subagentChild && ["accept-files", "bypass"].includes(permissionMode);
  // Optional keys are spread in only when there is a value. A model of “  ” trims to an empty
  // string and adds no key; a real one is stored as the prepared id, not as it was typed.
  return {
    cwd,
    title: sessionTitle(prompt),
    createdAt: now,
    updatedAt: now,
    ...(request.model?.trim() && { model: prepared.modelId }),
    ...(request.goal && { goal: request.goal }),
    ...(memory?.prompt && { projectMemoryScopeId: memory.scopeId }),
    ...(subagentChild && {
      subagent: {
        runId: subagentChild.runId,
        parentSessionId: subagentChild.parentSessionId,
        parentTurnId: subagentChild.parentTurnId,
      },
    }),
    raw: {
      [SESSION_FILE_KEY]: identity.file,
      [MODE_KEY]: mode,
      ...(!isForRunOnly && { [PERMISSION_MODE_KEY]: permissionMode }),
      ...(cwd !== request.cwd && { [COPY_OF_KEY]: request.cwd }),
    },
  };
}
