/*
 * Manages workflow runs for sessions: it creates, resumes, cancels and recovers them, and keeps
 * track of those that execute in this process. Starting and resuming first check the session, then
 * hash the folder, check the session again and hand the record to launchWorkflow, whose promise
 * lasts as long as the run. The store holds the durable record, while the map of active runs holds
 * the controllers that stop the work. Recovery runs before decisions that depend on whether an
 * earlier owner is still there.
 */
import { randomUUID } from "node:crypto";
import { realpath } from "node:fs/promises";
import { t } from "../../shared/language/ui-language.ts";
import type { SubagentInfo } from "../../shared/subagents/subagent-definition.ts";
import {
  resolveWorkflowParameters,
  type WorkflowDefinition,
  type WorkflowParameters,
} from "../../shared/workflows/workflow-definition.ts";
import type { WorkflowRun } from "../../shared/workflows/workflow-run.ts";
import type { SubagentParent } from "../subagents/runs/manager-state.ts";
import { jsonDigest } from "./durable-record.ts";
import { workflowWorkspaceFingerprint, workflowWorkspaceRoot } from "./fingerprint/workspace-fingerprint.ts";
import { isAuthorized, type WorkflowManagerOptions, type WorkflowState } from "./live-workflow.ts";
import { launchWorkflow } from "./workflow-course.ts";
import {
  assertResumable,
  assertUnchanged,
  reopenRun,
  type WorkflowResumeRequest,
} from "./workflow-resume.ts";
import { unavailableAgent } from "./workflow-step.ts";

/** Runs durable workflows: parallel reviews, then a fix, then a check, each step by a subagent. */
export class WorkflowManager {
  /**
   * Shared by reference with the functions that execute runs, so launchWorkflow's entries in the
   * active map are seen here.
   */
  readonly #state: WorkflowState;
  readonly #workspaceRoot: (cwd: string) => Promise<string>;

  constructor(options: WorkflowManagerOptions) {
    const { fingerprint, ownerId } = options;
    const active: WorkflowState["active"] = new Map();
    // A custom fingerprint replaces the Git hash, so the folder needn't be in a repository and
    // serves as its own root.
    this.#workspaceRoot = fingerprint ? async (cwd) => cwd : workflowWorkspaceRoot;
    // The spread comes first so that the members below it replace those of the options. The active
    // map must be the very one that ownerAlive reads; with a separate map, this process would seem
    // to be gone while it works.
    this.#state = {
      ...options,
      // This process may still run although the end of its workflow could not be stored, so it counts as the owner
      // only while a workflow is active.
      ownerAlive: (pid, owner, ownedAt) =>
        owner === ownerId ? active.size > 0 : options.ownerAlive(pid, owner, ownedAt),
      fingerprint: fingerprint ?? workflowWorkspaceFingerprint,
      active,
    };
    // No workflow is active yet, so runs stored under this ownerId count as abandoned as well.
    this.#recover();
  }

  save(sessionId: string, definition: unknown): WorkflowDefinition {
    // Called for its check alone: saving requires a session in build mode.
    this.#buildParent(sessionId);
    return this.#state.store.saveDefinition(definition);
  }

  definitions(sessionId: string): WorkflowDefinition[] {
    // The result isn't needed, but the call throws if the session's turn is over. Listing works in
    // other modes than build too.
    this.#state.parent(sessionId);
    return this.#state.store.listDefinitions();
  }

  /** The run with this id, or all runs of the session, the oldest first. */
  status(sessionId: string, runId?: string): WorkflowRun | WorkflowRun[] {
    this.#state.parent(sessionId);
    this.#recover();
    return runId === undefined ? this.#state.store.list(sessionId) : this.#owned(sessionId, runId);
  }

  /** Settles when the run ends. */
  async start(
    sessionId: string,
    { name, parameters }: { name: string; parameters: WorkflowParameters },
    turnId: string,
    signal?: AbortSignal,
  ): Promise<WorkflowRun> {
    const { store, fingerprint } = this.#state;
    // Checks the mode before the slow work starts. This parent supplies just the folder; the run
    // is built from the one fetched after the hash.
    const asking = this.#buildParent(sessionId, turnId, signal);
    const definition = store.loadDefinition(name);
    if (!definition) {
      throw new Error(t("Definição de fluxo não encontrada.", "Workflow definition not found."));
    }
    // Parameters are resolved before the folder is read, so a problem found here costs no hashing.
    const values = resolveWorkflowParameters(definition, parameters);
    const cwd = await realpath(asking.cwd);
    const workspaceRoot = await this.#workspaceRoot(cwd);
    const workspaceFingerprint = await fingerprint(cwd);
    // Hashing can take a while, and the turn may have ended or the mode changed meanwhile.
    // Fetching the parent again makes the record hold the current policy.
    const parent = this.#buildParent(sessionId, turnId, signal);
    // The program that ran the last workflow in this folder may have crashed.
    this.#recover();
    const workspace = { cwd, workspaceRoot, workspaceFingerprint };
    // The record is created before the launch, because the launched run reads and updates it by
    // its id.
    const run = store.create(this.#newRun(parent, definition, values, workspace));
    return launchWorkflow(this.#state, run, parent, signal);
  }

  /**
   * Continues a run that has stopped. With `approved` the person has agreed to repeat steps whose effects are
   * uncertain.
   */
  async resume(
    sessionId: string,
    { runId, reconciliation = [] }: WorkflowResumeRequest,
    turnId: string,
    signal?: AbortSignal,
    approved = false,
    approvedEpoch?: number,
  ): Promise<WorkflowRun> {
    const { store, fingerprint, active, ownerId, ownerAlive } = this.#state;
    const asking = this.#buildParent(sessionId, turnId, signal);
    this.#recover();
    const run = this.#owned(sessionId, runId);
    // The approval applies to the epoch that the person was shown. If the run was approved at
    // epoch 2 and is now at 3, that consent no longer fits. Without an approvedEpoch this check is
    // skipped.
    if (approvedEpoch !== undefined && approvedEpoch !== run.epoch) {
      throw new Error(
        t(
          "O fluxo mudou após a solicitação de aprovação.",
          "The workflow changed after approval was requested.",
        ),
      );
    }
    // The record alone can't answer this: a run may already be stopped in the store while this
    // process is still winding it down, and a second launch would replace its entry in the active
    // map.
    if (run.status === "completed" || active.has(run.id)) {
      throw new Error(
        t(
          "Este fluxo já foi concluído ou está em execução.",
          "This workflow is already completed or running.",
        ),
      );
    }
    // Evidence from the agent isn't consent. The person must have agreed before an effect is
    // repeated.
    if (reconciliation.length > 0 && !approved) {
      throw new Error(
        t(
          "A repetição de efeitos exige aprovação explícita.",
          "Retrying effects requires explicit approval.",
        ),
      );
    }
    // These checks need nothing from the disk contents of the folder, so they come before the
    // hash.
    assertResumable(asking, run, reconciliation);
    const workspace = await fingerprint(run.cwd);
    // As in start, the wait for the hash may outlast the turn or the mode, so the parent is
    // fetched again.
    const parent = this.#buildParent(sessionId, turnId, signal);
    assertUnchanged(run, workspace);
    // The epoch and journal length tell the store which state the checks above were based on,
    // since the record could have changed during the wait for the hash.
    const claimed = store.claim(run.id, sessionId, { ownerPid: process.pid, ownerId }, ownerAlive, {
      epoch: run.epoch,
      journalLength: run.journal.length,
    });
    const reopened = reopenRun(this.#state, claimed, parent, workspace, reconciliation);
    return launchWorkflow(this.#state, reopened, parent, signal);
  }

  async cancel(sessionId: string, runId: string): Promise<WorkflowRun> {
    // The run is looked up through its session first, so a session can't cancel the run of
    // another.
    return this.#cancel(this.#owned(sessionId, runId));
  }

  cancelParent(sessionId: string): void {
    // Released runs are skipped: they have given up their folder and have nothing left to stop.
    for (const run of this.#state.store.list(sessionId)) if (!run.released) this.#cancel(run);
  }

  moveParent(sessionId: string, to: string, end: number): void {
    this.#state.store.moveParent(sessionId, to, end);
  }

  deleteParent(sessionId: string): void {
    this.#state.store.deleteParent(sessionId);
  }

  isActive(): boolean {
    return this.#state.active.size > 0;
  }

  /** Ends runs that another process has cancelled or taken over. */
  checkOwnership(): void {
    for (const live of this.#state.active.values()) {
      let isOurs = false;
      try {
        isOurs = isAuthorized(this.#state, live.run);
      } catch {
        // A run whose record can't be read can't continue.
      }
      // Stops the work without touching the record, which may belong to another process by now.
      if (!isOurs) live.controller.abort();
    }
  }

  dispose(): void {
    for (const { run, controller } of this.#state.active.values()) {
      try {
        this.#cancel(run);
      } catch {
        // The store may refuse or fail, but the steps must not outlive the manager.
        controller.abort();
      }
    }
  }

  /**
   * The record is changed before the work is aborted. The failure that the abort causes then finds
   * the run cancelled, and stoppedRun leaves that status alone. In the other order it could be
   * recorded as failed. If the store throws, nothing is aborted here, which is why dispose has its
   * own fallback.
   */
  #cancel(run: WorkflowRun): WorkflowRun {
    const { store, active, ownerAlive } = this.#state;
    const cancelled = store.cancel(run.id, run.parentSessionId, ownerAlive);
    active.get(run.id)?.controller.abort();
    return cancelled;
  }

  #recover(): void {
    this.#state.store.recover(this.#state.ownerAlive);
  }

  #buildParent(sessionId: string, turnId?: string, signal?: AbortSignal): SubagentParent {
    const parent = this.#state.parent(sessionId, turnId, signal);
    if (parent.mode === "build") return parent;
    throw new Error(t("Os fluxos exigem o modo de execução.", "Workflows require build mode."));
  }

  /**
   * A run of another session gives the same error as an unknown id, so its existence isn't
   * disclosed.
   */
  #owned(sessionId: string, runId: string): WorkflowRun {
    const run = this.#state.store.read(runId);
    if (run?.parentSessionId === sessionId) return run;
    throw new Error(
      t("Fluxo não encontrado para esta conversa.", "Workflow not found for this conversation."),
    );
  }

  /**
   * Builds the first record of a run as a snapshot: the definition, policy, agents and
   * instructions are stored with it, so that later settings can be compared with those it began
   * with. Steps start as pending without attempts, and the epoch starts at 1.
   */
  #newRun(
    parent: SubagentParent,
    definition: WorkflowDefinition,
    parameters: WorkflowParameters,
    {
      cwd,
      workspaceRoot,
      workspaceFingerprint,
    }: Pick<WorkflowRun, "cwd" | "workspaceFingerprint"> & {
      workspaceRoot: string;
    },
  ): WorkflowRun {
    const { model, thoughtLevel, mode, permissionMode, tools, scheduledRunId, instructions } = parent;
    const now = Date.now();
    return {
      schemaVersion: 1,
      id: randomUUID(),
      parentSessionId: parent.sessionId,
      parentTurnId: parent.turnId,
      cwd,
      workspaceRoot,
      ownerPid: process.pid,
      ownerId: this.#state.ownerId,
      epoch: 1,
      definition,
      parameters,
      policy: {
        cwd,
        model,
        ...(thoughtLevel !== undefined && { thoughtLevel }),
        mode,
        permissionMode,
        tools: [...tools],
        ...(scheduledRunId !== undefined && { scheduledRunId }),
      },
      agents: Object.fromEntries(definition.steps.map(({ id, agent }) => [id, offeredAgent(parent, agent)])),
      instructions,
      instructionsHash: jsonDigest(instructions),
      workspaceFingerprint,
      status: "running",
      released: false,
      createdAt: now,
      updatedAt: now,
      steps: definition.steps.map(({ id, kind }) => ({ id, kind, status: "pending", attempts: [] })),
      journal: [],
    };
  }
}

/**
 * Throws if a step names an agent that is missing, disabled or not effective, which happens before
 * the run is stored. The clone keeps later changes to the session's definitions out of the record.
 */
function offeredAgent({ definitions }: SubagentParent, name: string): SubagentInfo {
  const agent = definitions.find((known) => known.name === name && known.enabled && known.effective);
  if (agent) return structuredClone(agent);
  throw new Error(unavailableAgent(name));
}
