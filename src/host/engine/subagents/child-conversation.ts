/*
 * Sends messages into a subagent's running turn and starts new turns in a conversation whose turn
 * has ended. Both ways first make sure that the conversation belongs to the calling parent and
 * that the policy still fits. Whatever was checked before a wait is checked again after it,
 * because the turn, the session or the registry entry may have changed meanwhile. A resumed
 * conversation is held from its admission until the turn is launched or has failed, and its
 * registry entry names the new run before that turn starts.
 */
import { t } from "../../../shared/language/ui-language.ts";
import { normalizePermissionMode } from "../../../shared/settings/permission-modes.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { productHarnessError } from "../../harness/child/harness-names.ts";
import type {
  AgentStartOptions,
  AgentStartResult,
  SubagentChildPolicy,
} from "../../runners/session-runner.ts";
import { InactiveTurnError, ScheduledSessionBusyError } from "../../runners/turn-errors.ts";
import type { SessionRegistryEntry } from "../../sessions/registry-entry.ts";
import { unlessAborted } from "../../waiting/unless-aborted.ts";
import { stopChild } from "../children/child-exit.ts";
import { ensureSession } from "../children/open-session.ts";
import { replaceChild } from "../children/retire-idle.ts";
import { assertCurrentMemory } from "../memory/project-memory-guard.ts";
import { emptyMessage, sessionNotFound } from "../messages.ts";
import { recordMessage } from "../records/message-record.ts";
import { storedMode, storedPermissionMode } from "../records/stored-modes.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import { isLive } from "../state/turns/turn-run.ts";
import { turnToolsReady } from "../turn/dispatch-prompt.ts";
import { finishTurn } from "../turn/finish-turn.ts";
import { launchTurn } from "../turn/launch-turn.ts";
import { sendIntoTurn } from "../turn/steer.ts";

// Further messages and turns in a subagent's conversation, for the manager that runs the subagent.

const MAX_WAITING_MESSAGES = 32;

/**
 * Sends a message into the subagent's turn; fails with `InactiveTurnError` only when the message certainly did not
 * arrive.
 */
export async function steerChild(
  engine: Engine,
  sessionId: string,
  message: string,
  policy: SubagentChildPolicy,
  signal?: AbortSignal,
): Promise<{ accepted: boolean }> {
  engine.authority.ensureRunning();
  signal?.throwIfAborted();
  const entry = childEntry(engine, sessionId, policy);
  const text = message.trim();
  if (text === "") throw new Error(emptyMessage());
  const session = engine.table.running(sessionId);
  const run = session?.run;
  // A run that is completing counts as over. Nothing has been sent yet, so the caller may safely
  // learn that the turn is inactive.
  if (!session || !run || !isLive(session, run) || run.completing) throw new InactiveTurnError();
  // Both the stored entry and the live session must agree with the caller: the entry by run and
  // parent turn, the session by its whole policy except the prepared files.
  if (!isLinkedTo(entry, policy) || !isSamePolicy(session.subagentChild, policy)) {
    throw new Error("The child continuation does not match its captured policy.");
  }
  // An abort ends these two waits; once the message is being sent, the signal is no longer looked
  // at.
  await unlessAborted(turnToolsReady(engine, session, run), signal);
  await unlessAborted(run.dispatched.reached, signal);
  // The turn may have ended during the waits, or another session may have taken the place of this
  // one. `childEntry` throws by itself if the conversation has gone to another parent.
  const isCurrent =
    !engine.authority.disposed &&
    engine.table.running(sessionId) === session &&
    isLive(session, run) &&
    isLinkedTo(childEntry(engine, sessionId, policy), policy);
  if (!isCurrent) throw new InactiveTurnError();
  // Counted after the waits, so that messages which joined the queue meanwhile are included.
  if (run.steering.length >= MAX_WAITING_MESSAGES) {
    throw new Error(
      t("Há mensagens demais aguardando este subagente.", "Too many messages are waiting for this child."),
    );
  }
  assertCurrentMemory(engine, session);
  try {
    await sendIntoTurn(session, run, text);
  } catch (error) {
    throw failedSteering(engine, session, error);
  }
  return { accepted: true };
}

/** Starts another turn in the conversation of a subagent that has ended, with the same permissions. */
export async function resumeChild(engine: Engine, options: AgentStartOptions): Promise<AgentStartResult> {
  const { sessionId: id, subagentChild: policy, turnId } = options;
  if (id === undefined || !policy) throw new Error(sessionNotFound());
  engine.authority.ensureRunning();
  const known = childEntry(engine, id, policy);
  const prompt = options.prompt.trim();
  if (prompt === "") throw new Error(emptyMessage());
  const mode = options.mode ?? "build";
  const permissionMode = normalizePermissionMode(options.permissionMode);
  // A mode that is missing counts as `build` on either side, so leaving it out is no change.
  const isUnchanged =
    known.cwd === options.cwd &&
    (storedMode(known) ?? "build") === mode &&
    storedPermissionMode(known) === permissionMode;
  if (!isUnchanged) throw new Error("The child continuation cannot change its captured execution policy.");
  // Has to run before `holds.admit`, since it asks whether the session is being admitted. Nothing
  // is awaited between the two, so no other call can come in between.
  assertIdle(engine, id);

  const permit = engine.authority.permit(id);
  const release = engine.holds.admit(id);
  let session: LiveSession | undefined;
  try {
    const live = engine.table.current(id);
    // A child left from the earlier turn is replaced, so that the session is opened with the
    // policy and model of this continuation.
    if (live) replaceChild(engine, live);
    const model = options.model ?? "";
    session = await ensureSession(engine, id, { mode, permissionMode, continuation: { policy, model } });
    // The permit was taken before the wait for the session, and may no longer hold.
    permit.check();
    const entry = childEntry(engine, id, policy);
    // The session must carry this very policy object, not just an equal one. The entry is compared
    // with the link read at the start, so a run that has taken over the conversation meanwhile is
    // noticed.
    const isReady =
      session.run === undefined && session.subagentChild === policy && isLinkedTo(entry, known.subagent);
    if (!isReady || engine.table.running(id) !== session) throw new InactiveTurnError();
    // Comes before the message is recorded and the turn launched: if the link can't be saved, this
    // throws and no turn starts.
    linkTo(engine, id, entry, policy, session.model);
    const recordedTurn = recordMessage(engine, id, { prompt, mode, shownTurn: undefined, fromPerson: false });
    const { scheduledRunId } = options;
    launchTurn(engine, session, { prompt, turnId, recordedTurn, scheduledRunId, literal: false });
    engine.sessionsChanged();
    return { sessionId: id, model: session.model, accepted: true };
  } catch (error) {
    // Gives up the opened child only if it has no turn and is still the current one; a turn that
    // has been launched is left alone.
    if (session && !session.run && engine.table.isCurrent(session)) replaceChild(engine, session);
    throw error;
  } finally {
    release();
  }
}

/** The list's entry of a subagent's conversation; throws when it does not belong to this parent. */
function childEntry(
  { childOnly, registry }: Engine,
  sessionId: string,
  { parentSessionId }: SubagentChildPolicy,
): SessionRegistryEntry {
  if (!childOnly) throw new Error("Child continuations require a child-only harness.");
  const entry = registry.getEntry(sessionId);
  if (entry?.subagent?.parentSessionId === parentSessionId) return entry;
  throw new Error("The child conversation does not belong to this parent.");
}

/**
 * Compares the run and the parent's turn, not the parent itself, which `childEntry` has checked.
 * Two missing links are equal.
 */
const isLinkedTo = (
  { subagent }: SessionRegistryEntry,
  run: Pick<SubagentChildPolicy, "runId" | "parentTurnId"> | undefined,
) => subagent?.runId === run?.runId && subagent?.parentTurnId === run?.parentTurnId;

function isSamePolicy(captured: SubagentChildPolicy | undefined, policy: SubagentChildPolicy): boolean {
  // Sorting makes the order of the policy's own keys irrelevant; objects nested in it are still
  // compared in the order of their keys. The prepared files are left out of the comparison.
  const facts = ({ preparedSpawn: _files, ...rest }: SubagentChildPolicy) =>
    JSON.stringify(Object.entries(rest).sort());
  return captured !== undefined && facts(captured) === facts(policy);
}

function assertIdle({ holds, openings, table, authority }: Engine, id: string): void {
  // Busy means being admitted, being opened, having a run or being retired; one of these is
  // enough.
  const isBusy =
    holds.isAdmitting(id) ||
    !openings.isFree(id) ||
    table.current(id)?.run !== undefined ||
    authority.retirement(id) !== undefined;
  if (isBusy) throw new ScheduledSessionBusyError();
}

/** Assigns the conversation to the new run. */
function linkTo(
  { registry }: Engine,
  id: string,
  entry: SessionRegistryEntry,
  { runId, parentSessionId, parentTurnId }: SubagentChildPolicy,
  model: string,
): void {
  const subagent = { runId, parentSessionId, parentTurnId };
  // The other fields of the entry stay as they were read; only time, model and link are new.
  if (registry.saveRegistry({ [id]: { ...entry, updatedAt: Date.now(), model, subagent } })) return;
  throw new Error(
    t(
      "Não foi possível persistir a conversa retomada do subagente.",
      "Could not persist the resumed child conversation.",
    ),
  );
}

/** The error to report for a message that could not be sent into the turn. */
function failedSteering(engine: Engine, session: LiveSession, error: unknown): unknown {
  if (error instanceof InactiveTurnError) {
    // With the child alive, the error passes as it is and says that the message did not arrive.
    // With the child gone, the message may have been read, so a plain error warns against simply
    // sending it again.
    if (session.child.alive) return error;
    return new Error(
      t(
        "O subagente encerrou durante a entrega da mensagem. Verifique o histórico antes de tentar novamente.",
        "The child ended during message delivery. Check its history before retrying.",
      ),
    );
  }
  // After another kind of failure the turn ends in error before its child is stopped, and the
  // caller gets the original error.
  finishTurn(engine, session, "error", productHarnessError(errorMessage(error)));
  stopChild(engine, session.child);
  return error;
}
