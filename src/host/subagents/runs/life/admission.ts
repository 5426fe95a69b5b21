/*
 * Admits subagent runs: a request is checked against the parent's turn, turned into a stored
 * record with narrowed permissions, and handed to the scheduler that all sessions share. A new run
 * goes through startRun, whose checks throw before anything is stored. A continued run brings its
 * own record and joins at enqueueRun. From there the live entry in the manager is the shared state
 * that events, messages and execution work on, so it must be registered before the run is queued.
 */
import { randomUUID } from "node:crypto";
import { t } from "../../../../shared/language/ui-language.ts";
import { SUBAGENT_TOOL_IDS } from "../../../../shared/prompts/subagent-names.ts";
import type { SubagentInfo } from "../../../../shared/subagents/subagent-definition.ts";
import type { SubagentRun, SubagentRunPolicy } from "../../../../shared/subagents/subagent-run.ts";
import { childToolPolicy, READ_ONLY_TOOLS } from "../../../harness/child/command/tool-policy.ts";
import { CalmNews } from "../../../streams/pace.ts";
import type { SubagentRunRequest } from "../../../tools/delegation/subagents.ts";
import { deferred } from "../../../waiting/deferred.ts";
import type { LiveSubagentRun, ManagerState, SubagentParent, WorkflowChild } from "../manager-state.ts";
import {
  assertNotStopped,
  assertPluginCurrent,
  continuationParent,
  ensureAvailable,
} from "../parent-turns.ts";
import { ChildAnswer } from "./child-answer.ts";
import { hostScheduler } from "./child-scheduler.ts";
import { executeRun } from "./execution.ts";
import { dispatchUnauthorized, publishRun, tellSteps } from "./run-end.ts";
import { cancelRun, watchOwnership } from "./stopping.ts";

/**
 * Counts UTF-16 units and applies to the assignment and to the context separately, so the two
 * together may reach 256,000.
 */
const MAX_ASSIGNMENT = 128_000;
const DELEGATED_CHILD =
  "You are a delegated child with a separate conversation. Complete only the supplied assignment and return evidence and results to the parent. You cannot delegate to other agents.";

/**
 * Starts a subagent for a parent's turn. A foreground call returns the finished run, a background call the queued one
 * at once.
 */
export async function startRun(
  manager: ManagerState,
  parent: SubagentParent,
  request: SubagentRunRequest,
  signal?: AbortSignal,
  workflow?: WorkflowChild,
): Promise<SubagentRun> {
  const { sessionId } = parent;
  ensureAvailable(manager, sessionId);
  // The same callback is kept on the live run by enqueueRun, so the authorization can be asked for
  // again after this first check.
  if (workflow && !workflow.authorized()) throw new Error(dispatchUnauthorized());
  assertNotStopped(manager, sessionId, signal);
  const definition = offeredDefinition(parent, request.agent);
  if (definition.source.scope === "plugin") {
    await assertPluginCurrent(manager, parent.cwd, definition);
    // The plugin check is awaited and the turn may have changed meanwhile, so it is looked up
    // again. The returned parent is not used: the call matters here only for what it refuses.
    continuationParent(manager, sessionId, parent.turnId, signal);
  }
  const run = newRun(manager, parent, request, definition, workflow);
  manager.store.create(run);
  // Kept by run id so that resumeRun can later find the preparedSpawn of a conversation's first
  // run.
  manager.captured.set(run.id, parent);
  return enqueueRun(manager, run, parent, signal, workflow?.authorized);
}

/** Queues an admitted run; it starts as soon as there is room for it. */
export async function enqueueRun(
  manager: ManagerState,
  run: SubagentRun,
  parent: SubagentParent,
  signal?: AbortSignal,
  authorized?: () => boolean,
): Promise<SubagentRun> {
  const live = newLiveRun(manager, run, parent, authorized);
  // Must come before the scheduler gets the run: enqueue pumps at once, so executeRun may already
  // begin inside this function.
  manager.live.set(run.id, live);
  watchOwnership(manager);
  // With a signal that is already aborted, cancellation begins here. The run is queued all the
  // same, and mayStart turns it away if it is over by then.
  followSignal(manager, live, signal);
  publishRun(manager, run);
  hostScheduler.enqueue({
    id: run.id,
    cwd: run.policy.cwd,
    exclusive: mayChangeThings(run.policy.tools),
    // Asked again at each pump. A child with an open question or approval gives up its place among
    // the executing ones, but an exclusive child still holds its folder.
    isWaiting: () => live.interactions.size > 0,
    execute: () => executeRun(manager, live),
  });
  // The background caller gets a copy, so changing it cannot alter the record that the manager
  // works with. A foreground caller waits until the run is done.
  return run.mode === "background" ? structuredClone(run) : live.done.promise;
}

/** Throws for a background child that may change things: its requests for approval would not be seen. */
export function assertMayRunInBackground(mode: SubagentRun["mode"], tools: readonly string[]): void {
  if (mode === "foreground" || !mayChangeThings(tools)) return;
  throw new Error(
    t(
      "Subagentes em segundo plano exigem ferramentas somente de leitura. Execute este agente em primeiro plano.",
      "Background subagents require read-only tools. Run this agent in the foreground.",
    ),
  );
}

/**
 * One tool outside the read-only list is enough, and an empty list counts as harmless. The answer
 * decides both whether a child may run in the background and whether it needs its folder for
 * itself.
 */
const mayChangeThings = (tools: readonly string[]) => tools.some((tool) => !READ_ONLY_TOOLS.includes(tool));

function offeredDefinition({ definitions }: SubagentParent, agent: string): SubagentInfo {
  // A definition that has the right name but is not effective is passed over, so it gives the same
  // error as an unknown name. A disabled one is reported separately below.
  const definition = definitions.find(({ name, effective }) => name === agent && effective);
  if (!definition) {
    throw new Error(
      t(
        `O subagente '${agent}' não está disponível neste diretório de trabalho.`,
        `Subagent '${agent}' is unavailable for this working directory.`,
      ),
    );
  }
  if (definition.enabled) return definition;
  throw new Error(t(`O subagente '${agent}' está desativado.`, `Subagent '${agent}' is disabled.`));
}

function newRun(
  manager: ManagerState,
  parent: SubagentParent,
  request: SubagentRunRequest,
  definition: SubagentInfo,
  workflow: WorkflowChild | undefined,
): SubagentRun {
  const { assignment, context } = checkedTexts(request);
  const policy = policyFor(parent, definition);
  const { mode = "foreground" } = request;
  assertMayRunInBackground(mode, policy.tools);
  const now = Date.now();
  // The definition is cloned, so later changes to the parent's list don't reach this run. A
  // workflow step takes the id that its workflow supplies. Empty parts of the system prompt are
  // skipped, and the note about being a delegated child comes last.
  return {
    id: workflow?.childId ?? randomUUID(),
    parentSessionId: parent.sessionId,
    parentTurnId: parent.turnId,
    ...(workflow && { workflow: workflow.tag }),
    ownerPid: process.pid,
    ownerId: manager.ownerId,
    definition: structuredClone(definition),
    assignment,
    systemPrompt: [parent.instructions, definition.systemPrompt, DELEGATED_CHILD]
      .filter(Boolean)
      .join("\n\n"),
    ...(context && { context }),
    mode,
    policy,
    status: "queued",
    createdAt: now,
    updatedAt: now,
    delivery: newDelivery(mode),
    turnCount: 0,
  };
}

/** Only background results are delivered separately; a foreground result is returned to the call that started it. */
export const newDelivery = (mode: SubagentRun["mode"]): SubagentRun["delivery"] => ({
  id: randomUUID(),
  state: mode === "background" ? "pending" : "suppressed",
});

function checkedTexts(request: SubagentRunRequest): { assignment: string; context: string | undefined } {
  // The assignment is measured after trimming, the context as it was given. An empty context
  // passes this check, but newRun leaves it out of the record.
  const assignment = request.assignment.trim();
  if (assignment === "" || assignment.length > MAX_ASSIGNMENT) {
    throw new Error(
      t(
        "A tarefa do subagente está vazia ou é muito longa.",
        "The subagent assignment is empty or too long.",
      ),
    );
  }
  const { context } = request;
  if (context !== undefined && context.length > MAX_ASSIGNMENT) {
    throw new Error(
      t("O contexto fornecido ao subagente é muito longo.", "The supplied subagent context is too long."),
    );
  }
  return { assignment, context };
}

/** The permissions of the parent's turn, limited to what the definition asks for. */
function policyFor(parent: SubagentParent, definition: SubagentInfo): SubagentRunPolicy {
  const wanted = definition.tools === "inherit" ? parent.tools : definition.tools;
  // A tool that is a known subagent tool but that the parent lacks is no error: the filter below
  // drops it. If the parent has A and the definition asks for A and B, the child gets at most A
  // when B is a known id, and the start fails when it is not.
  const unknown = wanted.find(
    (tool) => !(SUBAGENT_TOOL_IDS as readonly string[]).includes(tool) && !parent.tools.includes(tool),
  );
  if (unknown !== undefined) {
    throw new Error(
      t(
        `A ferramenta configurada do subagente não está disponível: ${unknown}`,
        `Configured subagent tool is unavailable: ${unknown}`,
      ),
    );
  }
  const inherits = definition.model === "inherit";
  const ownLevel = definition.thoughtLevel === "inherit" ? undefined : definition.thoughtLevel;
  // The parent's thought level goes only with the parent's model. A definition with its own model
  // uses its own level, and "inherit" then means that no level is set.
  const thoughtLevel = inherits ? parent.thoughtLevel : ownLevel;
  return {
    ...(parent.scheduledRunId !== undefined && { scheduledRunId: parent.scheduledRunId }),
    cwd: parent.cwd,
    model: inherits ? parent.model : definition.model,
    ...(thoughtLevel !== undefined && { thoughtLevel }),
    mode: parent.mode,
    permissionMode: parent.permissionMode,
    tools: childToolPolicy(
      wanted.filter((tool) => parent.tools.includes(tool)),
      parent.mode,
    ),
  };
}

function newLiveRun(
  manager: ManagerState,
  run: SubagentRun,
  parent: SubagentParent,
  authorized: (() => boolean) | undefined,
): LiveSubagentRun {
  // Needs a name because the steps callback refers to the object itself. It reads the live entry
  // when it is called, so it sees the current run even after live.run has been replaced.
  const live: LiveSubagentRun = {
    run,
    parent,
    done: deferred(),
    waits: new Set(),
    ready: deferred(),
    messages: Promise.resolve(),
    pendingMessages: 0,
    authorized,
    answer: new ChildAnswer(),
    countedParts: new Set(),
    interactions: new Map(),
    settled: false,
    steps: new CalmNews(() => tellSteps(manager, live)),
    unstored: undefined,
    harness: undefined,
    gone: undefined,
    time: undefined,
    finalResponse: undefined,
  };
  return live;
}

/** Cancels the run when the signal of the call that started it is aborted. */
function followSignal(manager: ManagerState, { run, done }: LiveSubagentRun, signal?: AbortSignal): void {
  if (!signal) return;
  const stop = () => void cancelRun(manager, run.parentSessionId, run.id).catch(() => undefined);
  // A signal that is already aborted doesn't fire the event again, so stop is called directly. The
  // listener goes once the run is done, or a long-lived signal would keep collecting them.
  if (signal.aborted) stop();
  else signal.addEventListener("abort", stop, { once: true });
  void done.promise.then(() => signal.removeEventListener("abort", stop));
}
