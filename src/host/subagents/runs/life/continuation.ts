/*
 * Lets a parent's turn reach a child that was started earlier: messageChild puts text into a
 * running turn, and resumeRun queues a new run on the conversation of a completed one. Both look
 * up the calling turn and the run, and refuse when the parent no longer covers the permissions
 * captured with the child. Messages to one child form a chain of promises on its live entry, so
 * they are sent one at a time and in order. Checks are repeated after a wait, since turn, plugin
 * or child may have changed.
 */
import { randomUUID } from "node:crypto";
import { t } from "../../../../shared/language/ui-language.ts";
import { isSubagentRunTerminal } from "../../../../shared/prompts/subagent-names.ts";
import type { SubagentRun } from "../../../../shared/subagents/subagent-run.ts";
import { InactiveTurnError } from "../../../runners/turn-errors.ts";
import type { SubagentExecutionMode, SubagentMessage } from "../../../tools/delegation/subagents.ts";
import { unlessAborted } from "../../../waiting/unless-aborted.ts";
import type { LiveSubagentRun, ManagerState, SubagentParent } from "../manager-state.ts";
import { assertPluginCurrent, continuationParent } from "../parent-turns.ts";
import { ownedRun, runsElsewhere } from "../run-queries.ts";
import { assertMayRunInBackground, enqueueRun, newDelivery } from "./admission.ts";
import { childPolicy } from "./execution.ts";
import { checkOwnership } from "./stopping.ts";

const MAX_MESSAGE = 65_536;
const MAX_PENDING_MESSAGES = 32;

type MessageAnswer = { runId: string; accepted: true } | { runId: string; accepted: false; error: string };

/** The turn that makes the request, and the signal that cancels it. */
interface Caller {
  sessionId: string;
  turnId: string;
  signal?: AbortSignal | undefined;
}

/**
 * Sends a message into the child's turn. For a child that has ended it returns how to continue instead of failing.
 */
export async function messageChild(
  manager: ManagerState,
  caller: Caller,
  { runId, message }: SubagentMessage,
): Promise<MessageAnswer> {
  const { sessionId, turnId, signal } = caller;
  const parent = continuationParent(manager, sessionId, turnId, signal);
  const run = ownedRun(manager, sessionId, runId);
  if (run.workflow) {
    throw new Error(
      t(
        "Use as operações de fluxo para controlar esta etapa.",
        "Use workflow operations to control this step.",
      ),
    );
  }
  const text = checkedMessage(message);
  assertStillAllowed(parent, run);
  if (isSubagentRunTerminal(run.status)) return endedBefore(runId);
  const live = manager.live.get(runId);
  // The run isn't over according to its record, but this manager has no live entry for it, so
  // there is no harness here to send the message to.
  if (!live) throw new Error(runsElsewhere());
  if (live.pendingMessages >= MAX_PENDING_MESSAGES) {
    throw new Error(
      t("Há mensagens demais aguardando este subagente.", "Too many messages are waiting for this child."),
    );
  }
  // Counts the message until its sending has settled, so the one being sent is included. With 32
  // pending, the next is refused.
  live.pendingMessages += 1;
  const sent = live.messages.then(() => steer(manager, caller, live, text));
  const settle = () => {
    live.pendingMessages -= 1;
  };
  // Both outcomes lead to settle, so the chain goes on after a failed message. Chaining on the
  // bare promise would make each later message fail with it.
  live.messages = sent.then(settle, settle);
  // The message itself is not withdrawn here: the code that sends it gets the same signal.
  return unlessAborted(
    sent,
    signal,
    () => new Error(t("A mensagem do subagente foi cancelada.", "The child message was cancelled.")),
  );
}

/** Continues the conversation of a completed child, with the same permissions. */
export async function resumeRun(
  manager: ManagerState,
  { sessionId, turnId, signal }: Caller,
  { runId, message, mode = "foreground" }: SubagentMessage & { mode?: SubagentExecutionMode },
): Promise<SubagentRun> {
  let parent = continuationParent(manager, sessionId, turnId, signal);
  const previous = ownedRun(manager, sessionId, runId);
  assertResumable(previous);
  const assignment = checkedMessage(message);
  assertStillAllowed(parent, previous);
  if (previous.definition.source.scope === "plugin") {
    await assertPluginCurrent(manager, parent.cwd, previous.definition);
    // Fetched again after the await, so that the new run is built on the turn as it is now.
    parent = continuationParent(manager, sessionId, turnId, signal);
  }
  // The continuation keeps the earlier tools, so those are the ones that count. A child that could
  // change files in the foreground can't be resumed in the background.
  assertMayRunInBackground(mode, previous.policy.tools);
  const run = continuationOf(manager, previous, parent, assignment, mode);
  manager.store.createContinuation(run);
  // Use the configuration of the child's first run, if it is still in memory.
  const root = manager.captured.get(run.continuation?.rootRunId ?? "");
  const from = root?.preparedSpawn ? { ...parent, preparedSpawn: root.preparedSpawn } : parent;
  manager.captured.set(run.id, from);
  return enqueueRun(manager, run, from, signal);
}

function checkedMessage(message: string): string {
  const text = message.trim();
  // Emptiness is judged after trimming but length before it, so surrounding spaces count towards
  // the limit.
  if (text !== "" && message.length <= MAX_MESSAGE) return text;
  throw new Error(
    t("A mensagem do subagente está vazia ou é muito longa.", "The subagent message is empty or too long."),
  );
}

/** Throws unless the parent still has all the permissions that the child keeps. */
function assertStillAllowed(parent: SubagentParent, { policy }: SubagentRun): void {
  // A parent with bypass covers any child, and a child with always-ask fits any parent; otherwise
  // the permission modes must be equal. A parent in plan mode can continue only a child in plan
  // mode. One tool that the parent has lost is enough to refuse.
  const isAllowed =
    parent.cwd === policy.cwd &&
    (parent.permissionMode === "bypass" ||
      policy.permissionMode === "always-ask" ||
      parent.permissionMode === policy.permissionMode) &&
    (parent.mode !== "plan" || policy.mode === "plan") &&
    policy.tools.every((tool) => parent.tools.includes(tool));
  if (isAllowed) return;
  throw new Error(
    t(
      "A política atual da conversa principal não permite continuar este subagente com suas permissões capturadas.",
      "The current parent policy does not allow continuing this child with its captured permissions.",
    ),
  );
}

async function steer(
  manager: ManagerState,
  { sessionId, turnId, signal }: Caller,
  live: LiveSubagentRun,
  text: string,
): Promise<MessageAnswer> {
  const { id: runId, definition, policy } = live.run;
  // A message may arrive while the child is still queued or starting, so the wait can be long.
  // That is why the plugin, the turn and the permissions are checked again after it.
  await live.ready.promise;
  await assertPluginCurrent(manager, policy.cwd, definition);
  assertStillAllowed(continuationParent(manager, sessionId, turnId, signal), live.run);
  checkOwnership(manager);
  // Read only after the waits, because the harness and the conversation id are filled in while the
  // child starts, and live.run is replaced when the run changes.
  const { harness, run, settled } = live;
  if (settled || !harness || run.childSessionId === undefined) return endedBefore(runId);
  if (!harness.steerChild) {
    throw new Error(
      t(
        "Este runtime não suporta mensagens para subagentes.",
        "This runtime does not support child messages.",
      ),
    );
  }
  try {
    const { accepted } = await harness.steerChild(run.childSessionId, text, childPolicy(live), signal);
    // A refusal and an InactiveTurnError both mean that the turn was over before the text got
    // there, so both give the hint on how to continue. Other errors go to the caller.
    return accepted ? { runId, accepted } : endedBefore(runId);
  } catch (error) {
    if (error instanceof InactiveTurnError) return endedBefore(runId);
    throw error;
  }
}

function assertResumable({ workflow, status, childSessionId, systemPrompt }: SubagentRun): void {
  if (workflow) {
    throw new Error(
      t("Use workflow_resume para retomar esta etapa.", "Use workflow_resume to resume this step."),
    );
  }
  // A failed or cancelled run is refused even if its conversation was stored.
  if (status !== "completed" || childSessionId === undefined) {
    throw new Error(
      t(
        "Somente subagentes concluídos com uma conversa salva podem ser retomados.",
        "Only completed children with a stored conversation can resume.",
      ),
    );
  }
  // A continuation copies the system prompt of the earlier run and doesn't build it anew, so a
  // record without one can't be continued.
  if (systemPrompt === undefined) {
    throw new Error(
      t(
        "Este registro antigo não tem instruções capturadas. Inicie um novo subagente.",
        "This older record has no captured instructions. Start a new child.",
      ),
    );
  }
}

function continuationOf(
  manager: ManagerState,
  previous: SubagentRun,
  parent: SubagentParent,
  assignment: string,
  mode: SubagentExecutionMode,
): SubagentRun {
  // Names what must not carry over: the times, the outcome and the context, so the child is sent
  // the new message alone. The rest is kept, above all childSessionId, policy, definition and
  // systemPrompt, on which the continuation depends.
  const { context, startedAt, finishedAt, result, error, structuredResult, ...kept } =
    structuredClone(previous);
  const now = Date.now();
  // Resuming run A gives B with root A, previous A and generation 1. Resuming B gives C with root
  // A, previous B and generation 2. The root stays the same, so the first run is found in one
  // step.
  return {
    ...kept,
    id: randomUUID(),
    parentTurnId: parent.turnId,
    ownerPid: process.pid,
    ownerId: manager.ownerId,
    assignment,
    mode,
    status: "queued",
    createdAt: now,
    updatedAt: now,
    turnCount: 0,
    continuation: {
      rootRunId: previous.continuation?.rootRunId ?? previous.id,
      previousRunId: previous.id,
      generation: (previous.continuation?.generation ?? 0) + 1,
    },
    delivery: newDelivery(mode),
  };
}

const endedBefore = (runId: string): MessageAnswer => ({
  runId,
  accepted: false,
  error: t(
    "O subagente encerrou antes de receber a mensagem. Use subagent_resume para uma execução concluída.",
    "The child ended before receiving the message. Use subagent_resume for a completed run.",
  ),
});
