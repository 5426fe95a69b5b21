import { dirname } from "node:path";
import { t } from "../../shared/language/ui-language.ts";
import {
  isActiveScheduledRun,
  type ScheduledRun,
  type ScheduledTask,
} from "../../shared/schedules/scheduled-tasks.ts";
import { acquireOwnership } from "./owner-lock.ts";
import type { ScheduledTaskRunner } from "./task-runner.ts";
import type { ScheduledTaskStore } from "./tasks/task-store.ts";

/** The clock is looked at this often while anything is planned. */
const MAX_TIMER_DELAY_MS = 30_000;
/** After a longer gap the machine slept or the process stood still. */
const MAX_OBSERVATION_GAP_MS = 60_000;

export interface SchedulerOptions {
  runner: Pick<ScheduledTaskRunner, "startRun" | "cancelRun" | "cancelSession" | "idle">;
  store: ScheduledTaskStore;
  now?: () => number;
  /** Runs something once after a while; calling the answered function prevents it. */
  after?: (ms: number, run: () => void) => () => void;
  acquire?: typeof acquireOwnership;
  /** Called when tasks or runs have changed, or whether scheduling works at all. */
  changed: () => void;
  failed: (error: Error) => void;
}

/**
 * Runs tasks when they are due, each time once and never late: times that pass while the application is closed, the
 * machine sleeps or the clock jumps are used up without a run. Of several applications with one state directory, the
 * first does it; when it ends, another one takes over. After a failure nothing runs until the next start, so that the
 * stored state stays true.
 */
export class TaskScheduler {
  readonly #options: SchedulerOptions;
  readonly #now: () => number;
  readonly #after: NonNullable<SchedulerOptions["after"]>;
  readonly #launches = new Set<Promise<void>>();
  /** Runs of this process that are not over. */
  #launched = new Set<string>();
  #observedAt: number;
  #disarm: (() => void) | undefined;
  #release: (() => Promise<void>) | undefined;
  #start: Promise<void> | undefined;
  #disposal: Promise<void> | undefined;
  #isDisposed = false;
  #isSuspended = false;
  #keepsAlive = false;
  #error: Error | undefined;
  /** Why this process doesn't run the schedules, while another one may. */
  #refusal: Error | undefined;

  constructor(options: SchedulerOptions) {
    this.#options = options;
    this.#now = options.now ?? Date.now;
    this.#after = options.after ?? afterSystemTime;
    this.#observedAt = this.#now();
  }

  /** Why nothing can be run; absent when all is well. */
  get error(): Error | undefined {
    return this.#error ?? this.#refusal;
  }

  /** Whether tasks run again without another start of the application. */
  get triesAgain(): boolean {
    return this.#refusal !== undefined && this.#error === undefined;
  }

  get ownsLock(): boolean {
    return this.#release !== undefined;
  }

  /** Never fails: `assertAvailable` tells whether it went well. */
  start(): Promise<void> {
    this.#start ??= this.#isDisposed ? Promise.resolve() : this.#begin();
    return this.#start;
  }

  /** Starts what is due now. */
  tick(): void {
    if (!this.#isWatching()) return;
    this.#guard(() => {
      const now = this.#now();
      const gap = now - this.#observedAt;
      this.#observedAt = now;
      const hasChanged =
        gap < 0 || gap > MAX_OBSERVATION_GAP_MS ? this.#options.store.advanceTasks(now) : this.#claimDue(now);
      if (hasChanged) this.changed();
      this.#arm();
    });
  }

  /** To be called after every change of a task; with `skipMissed` when the machine wakes. */
  async reschedule({ skipMissed = false } = {}): Promise<void> {
    if (this.#isDisposed) return;
    if (skipMissed) this.#isSuspended = false;
    await this.start();
    if (this.#error || !this.ownsLock) return;
    this.#guard(() => {
      const now = this.#now();
      if (skipMissed) {
        this.#observedAt = now;
        this.#options.store.advanceTasks(now);
      }
      // Without anything planned the clock was not watched; that gap is no sleep.
      if (!this.#disarm && !this.#isSuspended) this.#observedAt = now;
      this.changed();
      this.#arm();
    });
  }

  suspend(): void {
    this.#isSuspended = true;
    this.#stopTimer();
  }

  /** The run may be a skipped one, which is not started. */
  async runNow(taskId: string, revision?: number): Promise<ScheduledRun> {
    await this.start();
    this.assertAvailable();
    const task = this.#options.store.listTasks().find(({ id }) => id === taskId);
    if (!task) throw new Error(t("Agendamento não encontrado.", "Scheduled task not found."));
    const now = this.#now();
    const claim = { taskId, revision: revision ?? task.revision, scheduledAt: now, manual: true };
    const run = task.revision === claim.revision ? this.#options.store.claimRun(claim, now) : undefined;
    if (!run) {
      throw new Error(
        t(
          "O agendamento mudou. Atualize e tente novamente.",
          "The scheduled task changed. Refresh and try again.",
        ),
      );
    }
    this.changed();
    if (run.status === "claimed") this.#launch(task, run);
    return run;
  }

  /** Also works after a failure, so that a run can always be stopped. */
  async cancelRun(runId: string): Promise<void> {
    await this.start();
    if (this.#isDisposed || !this.ownsLock) throw this.#unavailable();
    await this.#options.runner.cancelRun(runId);
    this.changed();
  }

  /** Stops the scheduled run in this conversation; answers whether there was one. */
  async cancelSession(sessionId: string): Promise<boolean> {
    const isStopped = await this.#options.runner.cancelSession(sessionId);
    if (isStopped) this.changed();
    return isStopped;
  }

  /** Tells the pages of changed runs, and checks whether the application still has to stay open for any. */
  changed(): void {
    if (this.#isDisposed) return;
    this.#guard(() => {
      const active = this.#activeRuns();
      this.#launched = new Set([...this.#launched].filter((id) => active.has(id)));
      this.#keepsAlive = active.size > 0 || this.#options.store.listTasks().some(({ enabled }) => enabled);
      this.#options.changed();
    });
  }

  assertAvailable(): void {
    if (this.error) throw this.error;
    if (this.#isDisposed || !this.ownsLock) throw this.#unavailable();
  }

  /** Stops all scheduling until the next start of the application. */
  fail(cause: unknown): void {
    const error = cause instanceof Error ? cause : new Error(String(cause));
    this.#error ??= error;
    this.#stopTimer();
    this.#tellOf(error);
  }

  shouldKeepAlive(): boolean {
    return this.#keepsAlive;
  }

  /** Settles when nothing is being started. */
  async idle(): Promise<void> {
    while (this.#launches.size > 0) await Promise.all(this.#launches);
  }

  /** Stops this process's runs and lets another one take over. Keeps that right when a run could not be stopped. */
  dispose(): Promise<void> {
    this.#isDisposed = true;
    this.#disposal ??= this.#end();
    return this.#disposal;
  }

  #tellOf(error: Error): void {
    this.#options.failed(error);
    this.#options.changed();
  }

  async #begin(): Promise<void> {
    const { store, acquire = acquireOwnership } = this.#options;
    try {
      const release = await acquire(dirname(store.file));
      if (this.#isDisposed) return await release();
      this.#release = release;
      this.#refusal = undefined;
    } catch (error) {
      const isKnown = this.#refusal !== undefined;
      this.#refusal = error as Error;
      if (!isKnown) this.#tellOf(this.#refusal);
      this.#after(MAX_TIMER_DELAY_MS, () => {
        if (!this.#isDisposed) this.#start = this.#begin();
      });
      return;
    }
    this.#guard(() => {
      const now = this.#now();
      this.#observedAt = now;
      store.recoverInterruptedRuns(now);
      store.advanceTasks(now);
      this.changed();
      this.#arm();
    });
  }

  async #end(): Promise<void> {
    this.#stopTimer();
    await this.#start;
    if (!this.#release) return;
    const failures = await this.#cancelLaunched();
    await this.idle();
    failures.push(...(await this.#cancelLaunched()));
    await this.#options.runner.idle();
    if (failures.length > 0) throw failures[0];
    await this.#release();
    this.#release = undefined;
  }

  async #cancelLaunched(): Promise<unknown[]> {
    if (this.#launched.size === 0) return [];
    const active = this.#activeRuns();
    const left = [...this.#launched].filter((id) => active.has(id));
    const results = await Promise.allSettled(left.map((id) => this.#options.runner.cancelRun(id)));
    return results.flatMap((result) => (result.status === "rejected" ? [result.reason] : []));
  }

  #isWatching(): boolean {
    return !this.#isDisposed && !this.#isSuspended && !this.#error && this.ownsLock;
  }

  #arm(): void {
    this.#stopTimer();
    if (!this.#isWatching()) return;
    const times = this.#options.store.listTasks().flatMap(({ nextRunAt }) => nextRunAt ?? []);
    if (times.length === 0) return;
    const next = times.reduce((first, time) => Math.min(first, time));
    const delay = Math.min(MAX_TIMER_DELAY_MS, Math.max(0, next - this.#now()));
    this.#disarm = this.#after(delay, () => {
      this.#disarm = undefined;
      this.tick();
    });
  }

  #stopTimer(): void {
    this.#disarm?.();
    this.#disarm = undefined;
  }

  #claimDue(now: number): boolean {
    const { store } = this.#options;
    const due = store.listTasks().filter(({ nextRunAt }) => nextRunAt !== null && nextRunAt <= now);
    for (const task of due) {
      const { id: taskId, revision, nextRunAt } = task;
      const run = store.claimRun({ taskId, revision, scheduledAt: nextRunAt ?? now }, now);
      if (run?.status === "claimed") this.#launch(task, run);
    }
    return due.length > 0;
  }

  /** Starts in a later tick: all tasks that are due are taken first, then start side by side. */
  #launch(task: ScheduledTask, run: ScheduledRun): void {
    const launch = Promise.resolve()
      .then(() => this.#startRun(task, run))
      .catch((error) => this.fail(error))
      .finally(() => this.#launches.delete(launch));
    this.#launches.add(launch);
  }

  async #startRun(task: ScheduledTask, run: ScheduledRun): Promise<void> {
    if (this.#isDisposed) {
      this.#options.store.updateRun(run.id, { status: "interrupted", finishedAt: this.#now() });
      return;
    }
    this.#launched.add(run.id);
    await this.#options.runner.startRun(task, run);
  }

  #activeRuns(): Set<string> {
    return new Set(
      this.#options.store
        .listRuns()
        .filter(isActiveScheduledRun)
        .map(({ id }) => id),
    );
  }

  #unavailable(): Error {
    return new Error(
      this.#isDisposed
        ? t("Os agendamentos foram encerrados.", "Scheduling has stopped.")
        : t("Os agendamentos ainda não estão prontos.", "Scheduling is not ready."),
    );
  }

  #guard(step: () => void): void {
    try {
      step();
    } catch (error) {
      this.fail(error);
    }
  }
}

function afterSystemTime(ms: number, run: () => void): () => void {
  const timer = setTimeout(run, ms).unref();
  return () => clearTimeout(timer);
}
