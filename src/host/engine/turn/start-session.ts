/*
 * Turns a checked request into a running session: it prepares the folder, spawns a child, learns
 * the child's identity, stores and publishes the session under that id, and launches the first
 * turn. Events go to the draft's id until then, and each failed start ends with a final status and
 * `done` there. A child that has been spawned but belongs to no session yet is stopped when a step
 * fails. The last checks, the claim of the id and the publishing run without a wait between them,
 * so that no cancel or second opener can slip in.
 */
import { t } from "../../../shared/language/ui-language.ts";
import { sessionTitle } from "../../../shared/prompts/prompt-text.ts";
import type { PermissionMode } from "../../../shared/settings/settings.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";
import { InactiveTurnError } from "../../environment/harness-errors.ts";
import type { AgentSink, AgentStartOptions, AgentStartResult } from "../../harness/agent-harness.ts";
import { productHarnessError } from "../../harness/child/harness-names.ts";
import type { SessionRegistryEntry } from "../../sessions/registry-entry.ts";
import type { SessionGoal } from "../../sessions/session-goal.ts";
import { type ChildIdentity, identifyChild, selectPreparedModel } from "../children/child-identity.ts";
import { publishSession, type SessionOpener } from "../children/open-session.ts";
import type { SpawnedChild, SpawnRequest } from "../children/spawn-child.ts";
import { type MemoryGuard, sameProjectMemory } from "../memory/project-memory-guard.ts";
import { projectMemoryChangedMessage } from "../messages.ts";
import type { AttachmentFiles } from "../state/attachment-files.ts";
import type { DeliveryLedger } from "../state/delivery-ledger.ts";
import { type LiveSession, newLiveSession } from "../state/live-session.ts";
import type { RegistryAccess } from "../state/registry-access.ts";
import type { SessionAuthority } from "../state/session-authority.ts";
import type { SessionTable } from "../state/session-table.ts";
import type { AgentMentions } from "../state/subagent-access.ts";
import type { TurnControl } from "../state/turn-control.ts";
import type { Emit } from "../stream/emit.ts";
import { MODE_KEY, PERMISSION_MODE_KEY, rawWithTurnMode, SESSION_FILE_KEY } from "../turn-records.ts";
import { displayRecord } from "./compose-prompt.ts";
import type { TurnRequest } from "./launch-turn.ts";
import { prepareWorkspace } from "./prepare-workspace.ts";

export interface NewSessionNeeds {
  emit: Emit;
  sink: Pick<AgentSink, "adopted" | "sessionsChanged">;
  authority: SessionAuthority;
  table: SessionTable;
  registry: Pick<RegistryAccess, "claimRegistryEntry" | "saveRegistry">;
  opener: Pick<SessionOpener, "claimIdentity" | "releaseIdentity" | "newDraft">;
  memory: Pick<MemoryGuard, "read">;
  control: TurnControl;
  deliveries: DeliveryLedger;
  mentions: AgentMentions | undefined;
  spawn(request: SpawnRequest): Promise<SpawnedChild>;
  launch(session: LiveSession, request: TurnRequest): void;
  attachments: AttachmentFiles | undefined;
  recordRecentDir(folder: string): unknown;
}

/** The options with what was checked and settled of them. */
export interface NewSessionRequest extends Omit<AgentStartOptions, "goal"> {
  mode: AgentMode;
  permissionMode: PermissionMode;
  /**
   * Already parsed; undefined when the request has no goal.
   */
  goal: SessionGoal | undefined;
}

/** Makes a session and gives it its first turn. Until it exists, the draft's key gets the events. */
export async function startSession(
  needs: NewSessionNeeds,
  request: NewSessionRequest,
): Promise<AgentStartResult> {
  const { emit } = needs;
  const { draftId, turnId } = request;
  const folder = request.cwd.trim();
  if (folder === "") {
    throw new Error(
      t(
        "Selecione um diretório de trabalho para iniciar a sessão.",
        "Select a working directory to start the session.",
      ),
    );
  }
  // Comes before the start itself, so the folder is remembered even if the start then fails.
  needs.recordRecentDir(folder);
  emit(draftId, { type: "status", status: "running" }, turnId);
  // The `startup` controller is how a start is cancelled from outside; `done` has to be called
  // however it ends, hence the `finally` below.
  const { startup, done } = needs.opener.newDraft(draftId);
  try {
    return await createSession(needs, request, folder, startup);
  } catch (error) {
    // Asks the signal rather than the caught error: a cancel may surface as some other error, for
    // instance from a child that was stopped halfway. Only an `InactiveTurnError` as the reason
    // counts as cancelled; anything else is reported as an error.
    const { reason } = startup.signal;
    if (reason instanceof InactiveTurnError) {
      emit(draftId, { type: "status", status: "cancelled" }, turnId);
      emit(draftId, { type: "done" }, turnId);
      throw reason;
    }
    // The event and the caller get the same text.
    const message = productHarnessError(errorMessage(error));
    emit(draftId, { type: "error", message }, turnId);
    emit(draftId, { type: "status", status: "error" }, turnId);
    emit(draftId, { type: "done" }, turnId);
    throw new Error(message);
  } finally {
    done();
  }
}

async function createSession(
  needs: NewSessionNeeds,
  request: NewSessionRequest,
  folder: string,
  startup: AbortController,
): Promise<AgentStartResult> {
  const { authority, control } = needs;
  const { git, model, mode, permissionMode, subagentChild: policy } = request;
  // With `git` the work may happen in another folder than the chosen one; from here on `cwd`, not
  // `folder`, is the session's place.
  const cwd = git ? await prepareWorkspace(folder, git) : folder;
  const spawned = await needs.spawn({ cwd, model, mode, permissionMode, policy, startup });
  const { child } = spawned.record;
  let session: LiveSession;
  // Until `newSession` has returned, no session owns the child, so any failure in this block has
  // to stop it here or it would go on running.
  try {
    await selectPreparedModel(child, spawned.record.prepared);
    const identity = await identifyChild(child);
    // Checked after the last wait: the host may have shut down or the start been cancelled while
    // the child was identified, and nothing else would notice before the session is published.
    authority.ensureRunning();
    startup.signal.throwIfAborted();
    session = newSession(needs, request, cwd, spawned, identity);
  } catch (error) {
    control.stopChild(child);
    throw error;
  }
  // Whoever listens may refuse the session: then it stays, without a turn, and the start fails.
  needs.attachments?.claim(request.draftId, session.id);
  needs.sink.adopted(request.draftId, session.id, request.turnId);
  // The answer doesn't wait for the turn to end; what happens in it is told by events.
  needs.launch(session, {
    prompt: request.prompt,
    turnId: request.turnId,
    draftId: request.draftId,
    turnIndex: request.turnIndex ?? 0,
    scheduledRunId: request.scheduledRunId,
    literal: request.literal === true,
  });
  needs.sink.sessionsChanged();
  return { sessionId: session.id, model: session.model };
}

/** From the claim of the id until the session is known to all nothing may wait: this function is not async. */
function newSession(
  needs: NewSessionNeeds,
  request: NewSessionRequest,
  cwd: string,
  { record }: SpawnedChild,
  identity: ChildIdentity,
): LiveSession {
  const { table, opener } = needs;
  const { child, prepared, memory } = record;
  const { mode, permissionMode, subagentChild } = request;
  // The child was spawned with the memory as it was then. It is read again here, and if it has
  // changed the start fails, rather than giving a session whose agent works from old notes.
  if (!sameProjectMemory(memory, needs.memory.read(cwd, undefined, subagentChild))) {
    throw new Error(projectMemoryChangedMessage());
  }
  // Held only while the entry is written and the session published. The `finally` releases it on
  // success too, since the session can be found in the table by then.
  opener.claimIdentity(identity.id);
  try {
    // Stored before it is published: if the registry refuses the entry, no one has seen the
    // session, and the error makes `createSession` stop the child.
    if (!needs.registry.claimRegistryEntry(identity.id, newEntry(needs, request, cwd, record, identity))) {
      throw new Error(
        t(
          "Não foi possível persistir a sessão no registro.",
          "Could not persist the session in the registry.",
        ),
      );
    }
    // Starts with no grants, so nothing allowed in another session carries over. The usage total
    // counts as known because a new conversation has no earlier usage to add up.
    const session = newLiveSession({
      id: identity.id,
      cwd,
      model: prepared.modelId,
      child,
      mode,
      permissionMode,
      generation: table.nextGeneration(),
      grants: new Set(),
      projectMemory: memory,
      prepared,
      subagentChild,
      totalKnown: true,
      seedSkipped: false,
    });
    publishSession(table, record, session);
    return session;
  } finally {
    opener.releaseIdentity(identity.id);
  }
}

/**
 * Builds the stored entry, including the first turn's mode and prompt, so the record exists before
 * the turn is launched.
 */
function newEntry(
  needs: NewSessionNeeds,
  request: NewSessionRequest,
  cwd: string,
  { memory }: SpawnedChild["record"],
  identity: ChildIdentity,
): SessionRegistryEntry {
  const { prompt, mode, permissionMode, turnIndex = 0, subagentChild } = request;
  const now = Date.now();
  const raw = rawWithTurnMode({}, turnIndex, mode, displayRecord(needs, prompt));
  // The conditional spreads leave a field out instead of storing it empty: a model of two blanks
  // trims to "", and spreading that adds nothing. The memory scope is noted only if the memory
  // gave the child a prompt.
  return {
    cwd,
    title: sessionTitle(prompt),
    createdAt: now,
    updatedAt: now,
    ...(request.model?.trim() && { model: request.model.trim() }),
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
      ...raw,
      [SESSION_FILE_KEY]: identity.file,
      [MODE_KEY]: mode,
      [PERMISSION_MODE_KEY]: permissionMode,
    },
  };
}
