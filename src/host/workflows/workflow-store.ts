import { existsSync, readdirSync, realpathSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { t } from "../../shared/language/ui-language.ts";
import {
  validateWorkflowDefinition,
  type WorkflowDefinition,
} from "../../shared/workflows/workflow-definition.ts";
import {
  MAX_ATTEMPTS,
  MAX_RUN_BYTES,
  validateWorkflowRun,
  type WorkflowRun,
  type WorkflowRunEvent,
} from "../../shared/workflows/workflow-run.ts";
import { fileStamp } from "../files/file-stamp.ts";
import { isWithin } from "../files/path-containment.ts";
import { withJsonFileLock } from "../state/json-file.ts";
import { storeRoot } from "../state/state-directory.ts";
import { type OwnerTest, subagentOwnerAlive } from "../subagents/runs/records/owner-alive.ts";
import { subagentDirectory } from "../subagents/storage.ts";
import { durableRead, durableWrite, durableWriteText } from "./durable-record.ts";
import { assertTransition, interruptSteps, recoveredState } from "./run-transitions.ts";

const MAX_DEFINITION_BYTES = 524_288;
const MAX_CONTEXT_BYTES = 8_388_608;
const RUN_ID = /^[A-Za-z0-9][A-Za-z0-9_-]{0,127}$/;
const RUN_FILE = /^([A-Za-z0-9][A-Za-z0-9_-]{0,127})\.json$/;
const NAME = /^[a-z0-9]+(?:-[a-z0-9]+)*$/;
const NAME_FILE = /^([a-z0-9]+(?:-[a-z0-9]+)*)\.json$/;
const MAX_NAME = 64;

/**
 * The process that executes a run. Each claim increases the epoch, after which earlier owners can't write any more.
 */
type WorkflowOwner = Pick<WorkflowRun, "ownerPid" | "ownerId" | "epoch">;
export type WorkflowEvent = Pick<WorkflowRunEvent, "type" | "stepId" | "detail">;

/** The folder with the large inputs of a run's steps, below the state folder. */
export const contextFolder = (id: string) => join("workflow-contexts", id);

/** Stores definitions, runs and the large inputs of steps, so that a workflow outlives its process. */
export class WorkflowStore {
  readonly #root: string | undefined;
  readonly #titleOf: (sessionId: string) => string | undefined;
  /**
   * The sessions of runs that have released their workspace. Their files are never removed, so this avoids reading
   * all of them again.
   */
  readonly #released = new Map<string, { stamp: string; parentSessionId: string }>();

  /** `titleOf` returns a session's title in the sidebar. */
  constructor(root?: string, titleOf: (sessionId: string) => string | undefined = () => undefined) {
    this.#root = root;
    this.#titleOf = titleOf;
  }

  saveDefinition(value: unknown): WorkflowDefinition {
    const definition = validateWorkflowDefinition(value);
    const file = this.#definitionFile(definition.name);
    return withJsonFileLock(join(this.#directory("workflows"), ".definitions"), () => {
      // Throws for a damaged definition, which is not replaced since it may be worth repairing.
      this.loadDefinition(definition.name);
      durableWrite(file, definition, MAX_DEFINITION_BYTES);
      return definition;
    });
  }

  loadDefinition(name: string): WorkflowDefinition | undefined {
    const file = this.#definitionFile(name);
    if (!existsSync(file)) return undefined;
    const definition = validateWorkflowDefinition(durableRead(file, MAX_DEFINITION_BYTES));
    if (definition.name === name) return definition;
    throw new Error("Workflow definition identity does not match its file.");
  }

  listDefinitions(): WorkflowDefinition[] {
    const entries = readdirSync(this.#directory("workflows")).sort();
    return entries.flatMap((entry) => {
      const name = NAME_FILE.exec(entry)?.[1];
      return name === undefined ? [] : (this.loadDefinition(name) ?? []);
    });
  }

  create(run: WorkflowRun): WorkflowRun {
    return this.#locked(() => {
      validateWorkflowRun(run);
      if (existsSync(this.#file(run.id))) throw new Error(`Workflow ${run.id} already exists.`);
      assertCanonical(run);
      const isFresh =
        run.status === "running" &&
        !run.released &&
        run.epoch === 1 &&
        run.journal.length === 0 &&
        run.steps.every(({ status, attempts }) => status === "pending" && attempts.length === 0);
      if (!isFresh) throw new Error("Invalid initial workflow state.");
      this.#assertWorkspaceAvailable(run);
      return this.#write(run, { type: "created" });
    });
  }

  /** Undefined when the run doesn't exist; throws when its record is damaged. */
  read(id: string): WorkflowRun | undefined {
    return readRun(this.#file(id), id);
  }

  /**
   * All runs, or those of one session, the oldest first. Throws for a damaged record, since its workspace may be in
   * use.
   */
  list(parentSessionId?: string): WorkflowRun[] {
    const isWanted = (owner: string) => parentSessionId === undefined || owner === parentSessionId;
    return this.#runs(isWanted).filter((run) => isWanted(run.parentSessionId));
  }

  /** `change` gets the stored run, and returns undefined to leave it unchanged. */
  update(
    id: string,
    owner: WorkflowOwner,
    change: (run: WorkflowRun) => WorkflowRun | undefined,
    event: WorkflowEvent = { type: "updated" },
  ): WorkflowRun {
    return this.#locked(() => {
      const stored = this.read(id);
      if (!stored || !isOwnedBy(stored, owner)) {
        throw new Error("Workflow ownership changed. This process cannot update the run.");
      }
      const next = change(structuredClone(stored));
      if (!next) return stored;
      assertTransition(stored, next);
      return this.#write(next, event);
    });
  }

  /** Stores inputs that are too large for a step's prompt; returns the file. */
  writeContext(id: string, owner: WorkflowOwner, stepId: string, attempt: number, value: unknown): string {
    return this.#locked(() => {
      const run = this.read(id);
      if (!run || !isOwnedBy(run, owner) || run.status !== "running" || run.released) {
        throw new Error("Workflow no longer owns an active context write.");
      }
      const step = run.steps.find((known) => known.id === stepId);
      const last = step?.attempts.at(-1);
      const isActive = step?.status === "running" && last?.status === "running" && last.number === attempt;
      if (!isActive || !NAME.test(stepId) || attempt > MAX_ATTEMPTS) {
        throw new Error("Workflow context does not match the active step attempt.");
      }
      const file = join(this.#directory(contextFolder(id)), `${stepId}-${run.epoch}-${attempt}.json`);
      durableWriteText(file, contextText(value), true);
      return file;
    });
  }

  /**
   * Takes over a run whose process is gone. Throws if the run has changed since the caller read the expected values.
   */
  claim(
    id: string,
    parentSessionId: string,
    owner: Pick<WorkflowOwner, "ownerPid" | "ownerId">,
    isAlive: OwnerTest,
    expected: { epoch: number; journalLength: number },
  ): WorkflowRun {
    return this.#locked(() => {
      const run = this.#owned(id, parentSessionId);
      if (run.epoch !== expected.epoch)
        throw new Error("Workflow ownership changed while preparing to resume.");
      if (run.journal.length !== expected.journalLength) {
        throw new Error("Workflow state changed while preparing to resume.");
      }
      if (run.status === "completed") throw new Error("Completed workflows cannot be reclaimed.");
      if (!run.released && isOwnerAlive(run, isAlive)) {
        throw new Error("Workflow is still owned by a live or uncertain process.");
      }
      this.#assertWorkspaceAvailable(run);
      const status = run.status === "cancelled" ? "interrupted" : run.status;
      const claimed = { ...run, ...owner, epoch: run.epoch + 1, released: false, status };
      return this.#write(claimed, { type: "claimed" });
    });
  }

  /**
   * Marks the run as cancelled. An owner that is still alive then ends the steps and releases the workspace itself.
   */
  cancel(id: string, parentSessionId: string, isAlive: OwnerTest): WorkflowRun {
    return this.#locked(() => {
      const run = this.#owned(id, parentSessionId);
      if (run.status === "completed") return run;
      const isAbandoned = !run.released && !isOwnerAlive(run, isAlive);
      if (run.status === "cancelled" && !isAbandoned) return run;
      const now = Date.now();
      const cancelled: WorkflowRun = { ...run, status: "cancelled", finishedAt: run.finishedAt ?? now };
      return isAbandoned
        ? this.#write({ ...interruptSteps(cancelled, now), released: true }, { type: "cancelled-released" })
        : this.#write(cancelled, { type: "cancelled" });
    });
  }

  /** Moves the runs that began before `end` to their session's new id. */
  moveParent(parentSessionId: string, to: string, end: number): void {
    if (!this.#hasRuns()) return;
    this.#locked(() => {
      for (const run of this.list(parentSessionId)) {
        if (run.createdAt < end) this.#write({ ...run, parentSessionId: to }, { type: "moved" });
      }
    });
  }

  /** Deletes the runs of a deleted session, and the inputs of their steps. */
  deleteParent(parentSessionId: string): void {
    if (!this.#hasRuns()) return;
    this.#locked(() => {
      for (const { id } of this.list(parentSessionId)) {
        rmSync(this.#file(id), { force: true });
        rmSync(subagentDirectory(this.#root, contextFolder(id)), { recursive: true, force: true });
        this.#released.delete(id);
      }
    });
  }

  /** Corrects the state of runs whose process is gone. */
  recover(isAlive: OwnerTest = subagentOwnerAlive): WorkflowRun[] {
    if (!this.#hasRuns()) return [];
    return this.#locked(() =>
      this.#unreleased().flatMap((run) => {
        const isOver = run.status === "completed" || run.status === "cancelled";
        if (!isOver && run.status !== "running") return [];
        if (isOwnerAlive(run, isAlive)) return [];
        const now = Date.now();
        const interrupted = interruptSteps(run, now);
        return isOver
          ? this.#write({ ...interrupted, released: true }, { type: "recovered-release" })
          : this.#write({ ...interrupted, ...recoveredState(run), finishedAt: now }, { type: "recovered" });
      }),
    );
  }

  /** The runs that hold their workspace. */
  #unreleased(): WorkflowRun[] {
    return this.#runs(() => false).filter((run) => !run.released);
  }

  /** The runs, the oldest first. Skips released ones that are known to belong to other sessions. */
  #runs(isWanted: (parentSessionId: string) => boolean): WorkflowRun[] {
    if (!this.#hasRuns()) return [];
    const folder = this.#directory("workflow-runs");
    return readdirSync(folder)
      .sort()
      .flatMap((entry) => {
        const id = RUN_FILE.exec(entry)?.[1];
        const file = join(folder, entry);
        const status = statSync(file, { bigint: true, throwIfNoEntry: false });
        if (id === undefined || !status) return [];
        const stamp = fileStamp(status);
        const known = this.#released.get(id);
        if (known?.stamp === stamp && !isWanted(known.parentSessionId)) return [];
        const run = readRun(file, id);
        if (run?.released) this.#released.set(id, { stamp, parentSessionId: run.parentSessionId });
        return run ?? [];
      })
      .sort((left, right) => left.createdAt - right.createdAt);
  }

  /** Avoids creating the folder only to look into it. */
  #hasRuns(): boolean {
    return existsSync(join(this.#root ?? storeRoot(), "workflow-runs"));
  }

  #owned(id: string, parentSessionId: string): WorkflowRun {
    const run = this.read(id);
    if (run?.parentSessionId === parentSessionId) return run;
    throw new Error("Workflow is not owned by this session.");
  }

  /** Throws if another workflow uses the repository: each would take the other's changes for its own. */
  #assertWorkspaceAvailable({ id, parentSessionId, workspaceRoot, cwd }: WorkflowRun): void {
    const wanted = workspaceRoot ?? cwd;
    const holder = this.#unreleased().find((run) => {
      const held = run.workspaceRoot ?? run.cwd;
      return run.id !== id && (isWithin(held, wanted) || isWithin(wanted, held));
    });
    if (!holder) return;
    const claimed = `Workspace is claimed by workflow ${holder.id}. Resume or reconcile that workflow first.`;
    throw new Error(`${claimed} ${this.#wayOut(holder, parentSessionId)}`);
  }

  /** Names the session whose workflow holds the folder, and says how the folder becomes free. */
  #wayOut({ parentSessionId, status }: WorkflowRun, asking: string): string {
    const title = this.#titleOf(parentSessionId);
    const elsewhere = title
      ? t(`na sessão “${title}”`, `in the session “${title}”`)
      : t("em outra sessão", "in another session");
    const place = parentSessionId === asking ? t("nesta sessão", "in this session") : elsewhere;
    return status === "running"
      ? t(`Ele está em andamento ${place}.`, `It is at work ${place}.`)
      : t(
          `Ele parou ${place}: só lá pode ser retomado (workflow_resume) ou cancelado (workflow_cancel), o que libera a pasta.`,
          `It stopped ${place}: only there it can be resumed (workflow_resume) or cancelled (workflow_cancel), which frees the folder.`,
        );
  }

  #write(run: WorkflowRun, event: WorkflowEvent): WorkflowRun {
    const at = Date.now();
    const entry = { ...event, sequence: run.journal.length + 1, at, epoch: run.epoch };
    const next = validateWorkflowRun({ ...run, updatedAt: at, journal: [...run.journal, entry] });
    durableWrite(this.#file(run.id), next, MAX_RUN_BYTES);
    return next;
  }

  #directory(child: string): string {
    return subagentDirectory(this.#root, child, true);
  }

  #file(id: string): string {
    if (!RUN_ID.test(id)) throw new Error("Invalid workflow run ID.");
    return join(this.#directory("workflow-runs"), `${id}.json`);
  }

  #definitionFile(name: string): string {
    if (!NAME.test(name) || name.length > MAX_NAME) throw new Error("Invalid workflow definition name.");
    return join(this.#directory("workflows"), `${name}.json`);
  }

  #locked<T>(operation: () => T extends PromiseLike<unknown> ? never : T): T {
    return withJsonFileLock(join(this.#directory("workflow-runs"), ".runs"), operation);
  }
}

function readRun(file: string, id: string): WorkflowRun | undefined {
  if (!existsSync(file)) return undefined;
  const run = validateWorkflowRun(durableRead(file, MAX_RUN_BYTES));
  if (run.id === id && run.journal.length > 0) return run;
  throw new Error("Workflow run identity or journal is invalid.");
}

const isOwnedBy = (run: WorkflowRun, { ownerPid, ownerId, epoch }: WorkflowOwner) =>
  run.ownerPid === ownerPid && run.ownerId === ownerId && run.epoch === epoch;

function isOwnerAlive(
  { ownerPid, ownerId, epoch, journal, createdAt }: WorkflowRun,
  isAlive: OwnerTest,
): boolean {
  const claim = journal.find((event) => event.epoch === epoch);
  return isAlive(ownerPid, ownerId, claim?.at ?? createdAt);
}

function assertCanonical({ cwd, workspaceRoot }: WorkflowRun): void {
  if (realpathSync(cwd) !== cwd) throw new Error("Workflow workspace must use its canonical path.");
  if (workspaceRoot === undefined) return;
  if (realpathSync(workspaceRoot) === workspaceRoot && isWithin(workspaceRoot, cwd)) return;
  throw new Error("Workflow workspace root must be canonical and contain the working directory.");
}

function contextText(value: unknown): string {
  let json: string | undefined;
  try {
    json = JSON.stringify(value, null, 2);
  } catch {
    json = undefined;
  }
  if (json === undefined) throw new Error("Workflow context must be JSON.");
  const text = `${json}\n`;
  if (Buffer.byteLength(text) > MAX_CONTEXT_BYTES) throw new Error("Workflow context exceeds 8 MiB.");
  return text;
}
