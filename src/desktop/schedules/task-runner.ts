import { statSync } from "node:fs";
import type { BridgeServices } from "../../host/bridge/bridge-services.ts";
import { prepareProjectlessStart } from "../../host/bridge/folderless-start.ts";
import { assertAnswering } from "../../host/files/silent-drives.ts";
import { withCalledSkill } from "../../host/skills/skill-prompt.ts";
import { t } from "../../shared/language/ui-language.ts";
import type { AgentEvent } from "../../shared/protocol/agent-events.ts";
import type { BridgePush } from "../../shared/protocol/bridge-push.ts";
import {
  isActiveScheduledRun,
  type ScheduledRun,
  type ScheduledTask,
} from "../../shared/schedules/scheduled-tasks.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { str } from "../../shared/text/json-values.ts";
import type { RunPatch, ScheduledTaskStore } from "./tasks/task-store.ts";

const MAX_EARLY_EVENTS = 512;
/** The events that tell how a turn goes. */
const TELLING: readonly AgentEvent["type"][] = [
  "status",
  "error",
  "question-asked",
  "question-resolved",
  "permission-asked",
  "permission-resolved",
];

interface RunnerOptions {
  host: Pick<BridgeServices, "startScheduledRun" | "cancelScheduledRun">;
  store: Pick<ScheduledTaskStore, "updateRun">;
  now?: () => number;
  /** Called when a change of a run has been stored. */
  changed: () => void;
  /** Called when a change of a run could not be stored. */
  failed: (error: unknown) => void;
  /** Called when a run failed before it had a conversation that could show it. */
  notBegun: (run: ScheduledRun) => void;
}

/** A run from its start to its end. */
interface FollowedRun {
  /** May be newer than the stored run: changes are stored one after the other. */
  run: ScheduledRun;
  readonly openCards: Set<string>;
  lastWrite: Promise<void>;
  /** Settles when the start is over, and never fails. */
  start: Promise<void>;
  hasStarted: boolean;
  /** The host has been asked for the turn. */
  isHandedOver: boolean;
  isStopping: boolean;
  cancellation?: Promise<void> | undefined;
  /** The end that the turn itself reported while it was being cancelled. */
  heldEnd?: RunPatch | undefined;
}

type EventPush = Extract<BridgePush, { kind: "agent-event" }>;

/** Starts the agent's turns for planned runs, and records how they go. */
export class ScheduledTaskRunner {
  readonly #options: RunnerOptions;
  readonly #now: () => number;
  /** By run id, and by session id once that is known. */
  readonly #followed = new Map<string, FollowedRun>();
  readonly #writing = new Set<Promise<void>>();
  #starting = 0;
  /** Events that came before the host had answered: an existing conversation may report a turn that early. */
  #early: EventPush[] = [];

  constructor(options: RunnerOptions) {
    this.#options = options;
    this.#now = options.now ?? Date.now;
  }

  /** Settles when the turn runs or has failed to start; fails when that could not be stored. */
  async startRun(task: ScheduledTask, run: ScheduledRun): Promise<void> {
    if (this.#followed.has(run.id) || !isActiveScheduledRun(run)) return;
    const followed: FollowedRun = {
      ...{ run, openCards: new Set(), lastWrite: Promise.resolve(), start: Promise.resolve() },
      ...{ hasStarted: false, isHandedOver: false, isStopping: false },
    };
    this.#followed.set(run.id, followed);
    this.#starting += 1;
    followed.start = this.#start(followed, task)
      .catch((error) => this.#startFailed(followed, error))
      .finally(() => {
        followed.hasStarted = true;
        this.#starting -= 1;
        if (this.#starting === 0) this.#early = [];
      });
    await followed.start;
    await followed.lastWrite;
    this.#releaseEnded(followed);
  }

  ingest(push: BridgePush): void {
    if (push.kind === "session-adopted") {
      const followed = this.#followed.get(push.draftId);
      if (followed && followed.run.turnId === push.turnId) this.#adopt(followed, push.sessionId);
    }
    if (push.kind !== "agent-event") return;
    const followed = this.#followed.get(push.key);
    if (followed) {
      // Another turn of the same conversation does not belong to the run.
      if (followed.run.turnId === push.turnId) this.#follow(followed, push.event);
    } else if (this.#starting > 0 && TELLING.includes(push.event.type)) {
      this.#early.push(push);
      if (this.#early.length > MAX_EARLY_EVENTS) this.#early.shift();
    }
  }

  /** Settles when the run is over. */
  async cancelRun(runId: string): Promise<void> {
    const followed = this.#followed.get(runId);
    if (!followed || !isActiveScheduledRun(followed.run)) return;
    followed.isStopping = true;
    if (!followed.isHandedOver) {
      await this.#write(followed, { status: "cancelled", finishedAt: this.#now() });
      return;
    }
    if (followed.run.sessionId === null) await followed.start;
    await this.#cancel(followed);
  }

  /** Stops the run in this conversation; answers whether there was one. */
  async cancelSession(sessionId: string): Promise<boolean> {
    const followed = this.#followed.get(sessionId);
    if (!followed || !isActiveScheduledRun(followed.run)) return false;
    await this.cancelRun(followed.run.id);
    return followed.run.status !== "interrupted";
  }

  /** Settles when all changes are stored. */
  async idle(): Promise<void> {
    while (this.#writing.size > 0) await Promise.allSettled(this.#writing);
  }

  async #start(followed: FollowedRun, task: ScheduledTask): Promise<void> {
    const { id: runId } = followed.run;
    const { prompt, model, permissionMode, projectPath, targetSessionId, ownerSessionId } = task;
    const target = targetSessionId === undefined ? {} : { sessionId: targetSessionId };
    if (projectPath !== null) {
      await assertAnswering(projectPath);
      requireFolder(projectPath);
    }
    await this.#write(followed, { status: "running", startedAt: this.#now() });
    if (followed.isStopping) return;

    const place = prepareProjectlessStart({ draftId: runId, cwd: projectPath ?? "", prompt, ...target });
    const cwd = str(place.cwd);
    followed.isHandedOver = true;
    // What an agent wrote is taken literally.
    const wording =
      ownerSessionId === undefined
        ? { prompt: await withCalledSkill(cwd, prompt) }
        : { prompt, literal: true };
    const { sessionId, accepted } = await this.#options.host.startScheduledRun(
      { runId, cwd, model, permissionMode, ...target, ...wording },
      async (turnId) => {
        await this.#write(followed, { turnId });
        if (followed.isStopping) {
          throw new Error(t("A execução agendada foi cancelada.", "The scheduled run was cancelled."));
        }
      },
    );
    if (sessionId) this.#adopt(followed, sessionId);
    if (!accepted) this.#end(followed, { status: "cancelled" });
    if (followed.isStopping) await this.#cancel(followed).catch(this.#options.failed);
  }

  #startFailed(followed: FollowedRun, error: unknown): void {
    const isBusy = (error as { code?: unknown } | null)?.code === "SCHEDULE_SESSION_BUSY";
    if (followed.isStopping) this.#end(followed, { status: "cancelled", error: errorMessage(error) });
    else if (isBusy) this.#end(followed, { status: "skipped", skipReason: "session-overlap" });
    else this.#end(followed, { status: "failed", error: errorMessage(error) });
  }

  /** Notes that the run goes on in this conversation. */
  #adopt(followed: FollowedRun, sessionId: string): void {
    this.#followed.set(sessionId, followed);
    if (followed.run.sessionId !== sessionId) void this.#write(followed, { sessionId });
    const isOfRun = ({ key, turnId }: EventPush) => key === sessionId && turnId === followed.run.turnId;
    const missed = this.#early.filter(isOfRun);
    this.#early = this.#early.filter((push) => !isOfRun(push));
    for (const { event } of missed) this.#follow(followed, event);
  }

  #follow(followed: FollowedRun, event: AgentEvent): void {
    const { openCards, run } = followed;
    if (!isActiveScheduledRun(run) || followed.heldEnd) return;
    switch (event.type) {
      case "status":
        if (event.status === "done") this.#end(followed, { status: "succeeded" });
        if (event.status === "error") this.#end(followed, { status: "failed" });
        if (event.status === "cancelled") this.#end(followed, { status: "cancelled" });
        if (event.status === "running" && openCards.size === 0) this.#become(followed, "running");
        break;
      case "error":
        void this.#write(followed, { error: event.message });
        break;
      case "question-asked":
      case "permission-asked":
        openCards.add(`${event.type}:${event.request.id}`);
        this.#become(followed, "needs-attention");
        break;
      case "question-resolved":
      case "permission-resolved": {
        const asked = event.type === "question-resolved" ? "question-asked" : "permission-asked";
        if (openCards.delete(`${asked}:${event.requestID}`) && openCards.size === 0) {
          this.#become(followed, "running");
        }
      }
    }
  }

  #become(followed: FollowedRun, status: "running" | "needs-attention"): void {
    if (followed.run.status !== status) void this.#write(followed, { status });
  }

  /**
   * Records how the run ended. The first end counts, except that the turn's own report counts more than an attempt to
   * cancel it.
   */
  #end(followed: FollowedRun, outcome: RunPatch): void {
    if (!isActiveScheduledRun(followed.run)) return;
    const end = { ...outcome, finishedAt: this.#now() };
    if (followed.cancellation) followed.heldEnd = end;
    else void this.#write(followed, end);
    const { run } = followed;
    if (run.status === "failed" && run.sessionId === null) this.#options.notBegun(run);
  }

  async #cancel(followed: FollowedRun): Promise<void> {
    const { sessionId, turnId } = followed.run;
    if (!isActiveScheduledRun(followed.run) || sessionId === null || turnId === undefined) return;
    followed.cancellation ??= this.#cancelTurn(followed, sessionId, turnId);
    await followed.cancellation;
  }

  async #cancelTurn(followed: FollowedRun, sessionId: string, turnId: string): Promise<void> {
    let isCancelled = false;
    try {
      isCancelled = await this.#options.host.cancelScheduledRun(sessionId, turnId);
    } finally {
      followed.cancellation = undefined;
      if (followed.heldEnd) void this.#write(followed, followed.heldEnd);
    }
    this.#end(followed, { status: isCancelled ? "cancelled" : "interrupted" });
    await followed.lastWrite;
  }

  /** `followed.run` changes at once; the store follows in order. */
  #write(followed: FollowedRun, patch: RunPatch): Promise<void> {
    followed.run = { ...followed.run, ...patch };
    const { run } = followed;
    const now = this.#now();
    const write = followed.lastWrite
      .catch(() => undefined)
      .then(() => this.#persist(run, now))
      .finally(() => this.#writing.delete(write));
    followed.lastWrite = write;
    this.#writing.add(write);
    write.then(() => {
      if (followed.lastWrite === write) this.#releaseEnded(followed);
    }, this.#options.failed);
    return write;
  }

  async #persist(run: ScheduledRun, now: number): Promise<void> {
    const { id, sessionId, turnId, status, startedAt, finishedAt, error, skipReason } = run;
    const known = { sessionId, turnId, status, startedAt, finishedAt, error, skipReason };
    const patch: RunPatch = Object.fromEntries(
      Object.entries(known).filter(([, value]) => value !== undefined),
    );
    const update = () => {
      if (!this.#options.store.updateRun(id, patch, now)) throw new Error("Scheduled run no longer exists.");
    };
    try {
      update();
    } catch {
      await new Promise((done) => setImmediate(done));
      update();
    }
    this.#options.changed();
  }

  #releaseEnded(followed: FollowedRun): void {
    if (!followed.hasStarted || isActiveScheduledRun(followed.run)) return;
    for (const key of [followed.run.id, followed.run.sessionId ?? ""]) {
      if (this.#followed.get(key) === followed) this.#followed.delete(key);
    }
  }
}

function requireFolder(path: string): void {
  let isFolder: boolean;
  try {
    isFolder = statSync(path).isDirectory();
  } catch {
    throw new Error(
      t(
        "A pasta do projeto agendado não existe ou não está acessível.",
        "The scheduled project folder is missing or inaccessible.",
      ),
    );
  }
  if (isFolder) return;
  throw new Error(
    t("O caminho do projeto agendado não é uma pasta.", "The scheduled project path is not a directory."),
  );
}
