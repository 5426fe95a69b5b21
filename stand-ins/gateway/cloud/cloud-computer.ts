/*
 * Keeps the folder, clones, agent and running state of one session, and turns the agent's events
 * into a text stream. What the agent tells goes through one emitter, which a listener of events()
 * reads from the moment it connects. Suspending ends the streams and the agent's runs but keeps
 * the folder, clones and conversations, so that a resumed computer goes on with them under a new
 * generation. The clone records carry the state of the work: a push needs a clone, and a pull
 * request needs a push.
 */
import { EventEmitter, on } from "node:events";
import { mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { JsonRecord } from "../../../src/shared/text/json-values.ts";
import { CloudAgent } from "./cloud-agent.ts";
import { commitAll, git, type PracticeRepository } from "./practice-repositories.ts";

const MINUTE_MS = 60_000;
const IDLE_MS = 60 * MINUTE_MS;
const WHOLE_LIFE_MS = 24 * 60 * MINUTE_MS;

interface ComputerOptions {
  sessionId: string;
  folder: string;
  pace: number;
  /** The environment that the computer was created from. */
  environmentId: number | undefined;
  setupScript: string | undefined;
}

/** The simulated computer of one cloud session: a folder with clones of repositories, and an agent. */
export class CloudComputer {
  readonly agent: CloudAgent;
  readonly #options: ComputerOptions;
  readonly #workspace: string;
  /**
   * Zero lifts the limit on listeners, since each open stream adds its own.
   */
  readonly #events = new EventEmitter().setMaxListeners(0);
  readonly #clones = new Map<number, JsonRecord>();
  readonly #createdAt = Date.now();
  /** Aborted when the computer stops. */
  #power = new AbortController();
  /**
   * Moves with each event of the agent; the idle expiry in record() is counted from it.
   */
  #usedAt = Date.now();
  /** Increases with each start. Requests that change something must contain the present value. */
  generation = 1;
  isStopped = false;
  setup: "pending" | "succeeded" | "failed" | null;

  constructor(options: ComputerOptions) {
    this.#options = options;
    // Without a script there is nothing to set up, so the state is null and not pending.
    this.setup = options.setupScript ? "pending" : null;
    this.#workspace = join(options.folder, "workspace");
    mkdirSync(this.#workspace, { recursive: true });
    this.agent = new CloudAgent({
      folder: this.#workspace,
      pace: options.pace,
      tell: (event) => {
        this.#usedAt = Date.now();
        // The emitter keeps nothing: an event is gone if no stream is open at this moment.
        this.#events.emit("event", event);
      },
    });
  }

  /**
   * The expiry times are computed for each answer. With the last event at 10:00, the idle expiry
   * is 11:00; the absolute expiry is 24 hours after creation and that of the workspace 7 days
   * after it.
   */
  record(): JsonRecord {
    const { sessionId, environmentId } = this.#options;
    const { generation } = this;
    const time = (at: number) => new Date(at).toISOString();
    return {
      session_id: sessionId,
      user_id: "practice",
      session_kind: "coding_harness",
      status: this.isStopped ? "stopped" : "running",
      assignment_generation: generation,
      managed_services: [
        {
          name: "coding_harness",
          container_port: 4096,
          status: this.isStopped ? "stopped" : "ready",
          assignment_generation: generation,
        },
      ],
      github_repository_manifest_version: 1,
      environment_id: environmentId ?? null,
      environment_setup_status: this.setup,
      last_user_activity_at: time(this.#usedAt),
      idle_expires_at: this.isStopped ? null : time(this.#usedAt + IDLE_MS),
      absolute_expires_at: time(this.#createdAt + WHOLE_LIFE_MS),
      workspace_expires_at: time(this.#createdAt + 7 * WHOLE_LIFE_MS),
      last_checkpoint_at: null,
      stop_reason: this.isStopped ? "user_suspend" : null,
      created_at: time(this.#createdAt),
      updated_at: time(this.#usedAt),
    };
  }

  /**
   * Aborting the power ends the open streams, so the closing events of the aborted runs, which
   * follow later, don't reach them.
   */
  suspend(): void {
    this.#power.abort();
    this.agent.stop();
    this.isStopped = true;
  }

  /**
   * Does nothing while the computer runs, so a repeated call keeps the generation. An aborted
   * controller can't be used again, hence the new one. The generation goes from 1 to 2, for
   * example, and changes that still carry 1 are then refused.
   */
  resume(): void {
    if (!this.isStopped) return;
    this.isStopped = false;
    this.#power = new AbortController();
    this.generation++;
  }

  clones(): JsonRecord[] {
    return [...this.#clones.values()];
  }

  /** Undefined when the repository has no such branch. */
  clone({ id, name, bare }: PracticeRepository, ref: string | undefined): JsonRecord | undefined {
    const branch = ref ?? "main";
    const folder = join(this.#workspace, name);
    // Git takes the ref as a pattern and prints nothing when there is no match, where other
    // commands would fail and make git() throw. The comparison is needed because a prefix matches
    // too: if only feat/x exists, asking for feat prints feat/x.
    if (git(bare, "for-each-ref", `refs/heads/${branch}`, "--format=%(refname:short)") !== branch) {
      return undefined;
    }
    // Comes after the check, so that a wrong branch leaves the present clone in place, and before
    // cloning, because git refuses a target folder that isn't empty.
    this.dismiss(id);
    git(this.#workspace, "clone", "--quiet", "--branch", branch, "--", bare, folder);
    const now = new Date().toISOString();
    const clone = {
      repository_id: id,
      owner: "pratica",
      repository: name,
      requested_ref: ref ?? null,
      ref: branch,
      default_branch: "main",
      base_sha: git(folder, "rev-parse", "HEAD"),
      checkout_alias: name,
      checkout_path: `/workspace/${name}`,
      status: "ready",
      failure: null,
      last_push: null,
      pull_request: null,
      created_at: now,
      updated_at: now,
    };
    this.#clones.set(id, clone);
    return clone;
  }

  /**
   * Deletes the folder with the record, so work that wasn't pushed is lost. An unknown id changes
   * nothing.
   */
  dismiss(id: number): void {
    const clone = this.#clones.get(id);
    if (clone) rmSync(join(this.#workspace, String(clone.repository)), { recursive: true, force: true });
    this.#clones.delete(id);
  }

  /**
   * The place must equal the name of the repository, such as loja.
   */
  #cloneAt(place: unknown): JsonRecord | undefined {
    return this.clones().find(({ repository }) => repository === place);
  }

  /** Commits all changes and pushes them; false when there is no such clone. */
  push(place: unknown, branch: string): boolean {
    const clone = this.#cloneAt(place);
    if (!clone) return false;
    const folder = join(this.#workspace, String(clone.repository));
    commitAll(folder, "Mudanças do agente");
    // Pushes the present commit to the named branch, whichever branch is checked out. Git refuses
    // if that branch has commits that this clone lacks, and git() then throws.
    git(folder, "push", "--quiet", "origin", `HEAD:refs/heads/${branch}`);
    const head_sha = git(folder, "rev-parse", "HEAD");
    // Changes the record that the map holds, so clones() shows the push and openPullRequest()
    // accepts the clone.
    clone.last_push = { branch, head_sha, pushed_at: new Date().toISOString() };
    return true;
  }

  /** Creates a pull request for a branch that was pushed. */
  openPullRequest(place: unknown, { branch, base }: JsonRecord): string | undefined {
    const clone = this.#cloneAt(place);
    // last_push is null until a push has succeeded, so an unknown clone and one without a push
    // both end here.
    if (!clone?.last_push) return undefined;
    const url = `https://github.test/pratica/${clone.repository}/pull/1`;
    clone.pull_request = {
      ...{ number: 1, url, state: "open", draft: false },
      ...{ head_branch: branch, base_branch: base, updated_at: new Date().toISOString() },
    };
    return url;
  }

  /** The events from now on, until the listener disconnects or the computer stops. */
  async *events(listener: AbortSignal): AsyncGenerator<string> {
    // Taken once, since resume() replaces the controller. The catch below must ask about the power
    // that this stream began with.
    const power = this.#power.signal;
    // Starts collecting events at once, so those told while the first line is being sent wait in
    // the iterator.
    const heard = on(this.#events, "event", { signal: AbortSignal.any([listener, power]) });
    try {
      // A line that begins with a colon is a comment in an event stream: it sends something at
      // once without being an event.
      yield ": connected\n\n";
      for await (const [event] of heard) yield `data: ${JSON.stringify(event)}\n\n`;
    } catch (error) {
      // An abort ends the iterator with an error. If the computer was stopped, the stream just
      // ends; otherwise, as when the listener disconnects, the error is passed on.
      if (!power.aborted) throw error;
    }
  }
}
