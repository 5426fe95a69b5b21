/*
 * Carries a run from its place in the scheduler to the end of its child. After a last check it
 * creates the harness, starts or resumes the conversation, and waits for the live entry's done
 * promise, while events come back through the sink and a clock in two stages limits the work. The
 * scheduler's place stays taken until executeRun settles, which includes ending the child. The
 * limits from childPolicy go along both with the start and with later messages.
 */
import { t } from "../../../../shared/language/ui-language.ts";
import { assertSubagentModelChoice } from "../../../../shared/models/model-catalogue.ts";
import { isSubagentRunTerminal } from "../../../../shared/prompts/subagent-names.ts";
import { errorMessage } from "../../../../shared/text/error-message.ts";
import { log } from "../../../diagnostics/log.ts";
import type { AgentSink, AgentStartOptions, SubagentChildPolicy } from "../../../runners/session-runner.ts";
import type { LiveSubagentRun, ManagerState, SubagentRunner } from "../manager-state.ts";
import { assertPluginCurrent, canDeliver } from "../parent-turns.ts";
import { receiveEvent } from "./child-events.ts";
import { changeRun, endChild, finishRun } from "./run-end.ts";
import { checkOwnership } from "./stopping.ts";
import { WorkTime } from "./work-time.ts";

/** This long before its time is over, a child is told to give its result. */
const LAST_SECONDS = 120;

/** Runs a child from start to end. Never rejects: a failure ends the run. */
export async function executeRun(manager: ManagerState, live: LiveSubagentRun): Promise<void> {
  try {
    if (await mayStart(manager, live)) await runChild(manager, live);
  } catch (error) {
    // Errors from mayStart arrive here as well, so a plugin or model that fails its check ends the
    // run as failed before any child exists.
    finishRun(manager, live, "failed", errorMessage(error));
  } finally {
    // Wait for the end of the child's commands, before another subagent may change files in this folder.
    await endChild(manager, live);
  }
}

/** The child's limits. Later messages to the child must pass the same ones. */
export function childPolicy(live: LiveSubagentRun): SubagentChildPolicy {
  const { run, parent } = live;
  const { thoughtLevel, tools } = run.policy;
  return {
    runId: run.id,
    // Read at each use: the parent's id can change while the child works.
    get parentSessionId() {
      return live.run.parentSessionId;
    },
    parentTurnId: run.parentTurnId,
    systemPrompt: run.systemPrompt ?? "",
    tools: [...tools],
    ...(thoughtLevel !== undefined && { thoughtLevel }),
    maxTurns: run.definition.maxTurns,
    ...(parent.preparedSpawn && { preparedSpawn: parent.preparedSpawn }),
    ...(run.workflow && { workflowRunId: run.workflow.runId }),
  };
}

const isOver = ({ settled, run }: LiveSubagentRun) => settled || isSubagentRunTerminal(run.status);

/** Checks again whether the run may start, since things may have changed while it waited. */
async function mayStart(manager: ManagerState, live: LiveSubagentRun): Promise<boolean> {
  checkOwnership(manager);
  if (isOver(live)) return false;
  const { definition, policy, parentSessionId } = live.run;
  if (definition.source.scope === "plugin") {
    await assertPluginCurrent(manager, policy.cwd, definition);
    // The plugin check is awaited, and the run may have been cancelled during it, so both checks
    // are made again before going on.
    checkOwnership(manager);
    if (isOver(live)) return false;
  }
  if (!canDeliver(manager, parentSessionId)) {
    finishRun(manager, live, "cancelled");
    return false;
  }
  const { modelChoices } = live.parent.preparedSpawn ?? {};
  if (modelChoices && modelChoices.length > 0) {
    // With an inherited model no effort is passed, so the parent's thought level plays no part in
    // the check. Without a captured list of choices the model isn't checked at all.
    const effort = definition.model === "inherit" ? undefined : policy.thoughtLevel;
    assertSubagentModelChoice(policy.model, effort, modelChoices);
  }
  return true;
}

async function runChild(manager: ManagerState, live: LiveSubagentRun): Promise<void> {
  changeRun(manager, live, { status: "running", startedAt: Date.now() });
  const harness = manager.options.createChild(childSink(manager, live));
  live.harness = harness;
  const { timeoutSeconds } = live.run.definition;
  // The final stretch is at most a quarter of the whole limit. With 600 seconds it is 120, so the
  // child is told after 480; with 200 seconds it is 50, and the child is told after 150.
  const lastSeconds = Math.min(LAST_SECONDS, timeoutSeconds / 4);
  live.time = new WorkTime((timeoutSeconds - lastSeconds) * 1000, () => {
    announceTimeLimit(live, Math.round(lastSeconds));
    // Replaces the first clock in the live entry, so that pausing for a question acts on the stage
    // that is running.
    live.time = new WorkTime(lastSeconds * 1000, () => failRun(manager, live, timeExceeded(timeoutSeconds)));
  });
  // Not awaited, because the run can end through an event, the clock or a cancellation while the
  // start is still pending. The end is taken from the done promise instead.
  startChild(manager, live, harness).catch((error) =>
    finishRun(manager, live, "failed", errorMessage(error)),
  );
  await live.done.promise;
}

async function startChild(
  manager: ManagerState,
  live: LiveSubagentRun,
  harness: SubagentRunner,
): Promise<void> {
  const options = startOptions(live);
  if (live.run.continuation && !harness.resumeChild) {
    throw new Error(
      t(
        "Este runtime não suporta a retomada de subagentes.",
        "This runtime does not support child resumption.",
      ),
    );
  }
  const started = await (live.run.continuation ? harness.resumeChild?.(options) : harness.start(options));
  // The run may have ended during the await. Its conversation must then no longer be adopted.
  if (!started || live.settled) return;
  adoptConversation(manager, live, started.sessionId);
  if (started.accepted === false) {
    finishRun(
      manager,
      live,
      "failed",
      t("O subagente não aceitou a tarefa.", "The child did not accept its assignment."),
    );
  }
  // Also reached when the assignment was refused, so that messages waiting in steer go on to their
  // own checks and don't hang.
  live.ready.resolve();
}

function startOptions(live: LiveSubagentRun): AgentStartOptions {
  const { id, policy, assignment, context, continuation, childSessionId } = live.run;
  // Draft and turn ids are derived from the run id, so a continuation gets new ones. The stored
  // conversation id is passed only for a continuation.
  return {
    ...(policy.scheduledRunId !== undefined && { scheduledRunId: policy.scheduledRunId }),
    draftId: `subagent-${id}`,
    turnId: `subagent-turn-${id}`,
    cwd: policy.cwd,
    prompt: context ? `${assignment}\n\nExplicitly supplied context:\n${context}` : assignment,
    model: policy.model,
    mode: policy.mode,
    permissionMode: policy.permissionMode,
    subagentChild: childPolicy(live),
    ...(continuation && childSessionId !== undefined && { sessionId: childSessionId }),
  };
}

function childSink(manager: ManagerState, live: LiveSubagentRun): AgentSink {
  return {
    event(_key, event) {
      receiveEvent(manager, live, event);
      return undefined;
    },
    adopted(_draftId, sessionId) {
      // The conversation can be announced after the run has ended. The child is then ended instead
      // of being recorded.
      if (live.settled) void endChild(manager, live);
      else adoptConversation(manager, live, sessionId);
    },
    sessionEvent: () => undefined,
    sessionsChanged: () => {},
  };
}

/** Stores the id of the child's conversation. A continued run must get the same conversation as before. */
function adoptConversation(manager: ManagerState, live: LiveSubagentRun, sessionId: string): void {
  const { childSessionId, continuation } = live.run;
  // The id can arrive twice, through the sink and with the result of the start. The second time
  // there is nothing to do.
  if (childSessionId === sessionId) return;
  if (!continuation) changeRun(manager, live, { childSessionId: sessionId });
  else {
    const message = t(
      "A retomada não restaurou a conversa do subagente.",
      "Resumption did not restore the child conversation.",
    );
    failRun(manager, live, message);
  }
}

function failRun(manager: ManagerState, live: LiveSubagentRun, message: string): void {
  // Here the host ends the run and the child may still be working, so it is ended as well and not
  // just recorded as failed.
  finishRun(manager, live, "failed", message);
  void endChild(manager, live);
}

/** Without this, a child with much work would end without its result. */
function announceTimeLimit(live: LiveSubagentRun, seconds: number): void {
  const { harness, run } = live;
  // Without a conversation there is nobody to tell. The second stage of the clock runs all the
  // same.
  if (run.childSessionId === undefined) return;
  const message = t(
    `Restam ${seconds} segundos para este trabalho. Dê agora o resultado completo na forma pedida e diga o que ficou por fazer.`,
    `Only ${seconds} seconds are left for this work. Give your whole result now, in the form that was asked for, and say what is left to do.`,
  );
  // A harness that can't steer is skipped silently, and a failed announcement is only logged,
  // since the time limit holds either way.
  harness
    ?.steerChild?.(run.childSessionId, message, childPolicy(live))
    .catch((error) =>
      log("subagents", `Could not announce the time limit of run ${run.id}:`, errorMessage(error)),
    );
}

/**
 * Gets the whole limit, not the final stretch: with 600 seconds it says 600, although the last
 * clock ran for 120.
 */
const timeExceeded = (seconds: number) =>
  t(
    `O subagente excedeu o limite de ${seconds} segundos.`,
    `Subagent exceeded its ${seconds} second time limit.`,
  );
