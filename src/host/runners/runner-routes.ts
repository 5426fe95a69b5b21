import { t } from "../../shared/language/ui-language.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { log } from "../diagnostics/log.ts";
import type { SessionRegistry, SessionRegistryEntry } from "../sessions/registry-entry.ts";
import { getEntry } from "../sessions/registry-store.ts";
import { asHarnessId, type HarnessId, LEGACY_SESSION_HARNESS } from "./harness-ids.ts";
import { refusingRunner } from "./refusing-runner.ts";
import type {
  AgentSink,
  AgentStartOptions,
  AgentStartResult,
  LocalRunner,
  SessionRunner,
} from "./session-runner.ts";

/** A runner other than the local one. */
export interface RunnerOffer {
  readonly id: HarnessId;
  /** Called when the runner is first needed. */
  create(sink: AgentSink): SessionRunner;
  /**
   * Whether sessions of an earlier start may still be at work there, so that the runner has to be created at once.
   */
  isAtWork?(): boolean;
  /** Whether it runs new sessions in this folder. */
  takes?(cwd: string): boolean;
}

/** Finds the runner for each session. */
export class RunnerRoutes {
  readonly #sink: AgentSink;
  readonly #local: LocalRunner;
  readonly #offers: readonly RunnerOffer[];
  /** The created runners other than the local one. */
  readonly #extras = new Map<HarnessId, SessionRunner>();
  readonly #refusals = new Map<HarnessId, SessionRunner>();
  /** The runner of each session, looked up once since it never changes. */
  readonly #sessions = new Map<string, HarnessId>();
  /** New sessions that are still starting, by draft. */
  readonly #drafts = new Map<string, HarnessId>();

  constructor(sink: AgentSink, local: LocalRunner, offers: readonly RunnerOffer[]) {
    this.#sink = sink;
    this.#local = local;
    this.#offers = offers;
    for (const { id, isAtWork } of offers) if (isAtWork?.()) this.#runner(id);
  }

  /**
   * Starts a new session on the runner for its folder. Until `started` has settled, its draft id leads there too.
   */
  async startNew(
    options: AgentStartOptions,
    started: (sessionId: string) => Promise<void>,
  ): Promise<AgentStartResult> {
    const { draftId, cwd } = options;
    const id = this.#offers.find((offer) => offer.takes?.(cwd))?.id ?? LEGACY_SESSION_HARNESS;
    const runner = this.#runner(id);
    this.#drafts.set(draftId, id);
    try {
      const result = await runner.start(options);
      this.#sessions.set(result.sessionId, id);
      await started(result.sessionId);
      return result;
    } finally {
      this.#drafts.delete(draftId);
    }
  }

  /** Throws for a session that belongs to another account or project. */
  assertAccess(sessionId: string): void {
    const entry = getEntry(sessionId);
    if (!entry || this.#local.isMemorySessionAccessible(entry)) return;
    throw new Error(
      t(
        "Esta conversa pertence a outra conta ou projeto.",
        "This conversation belongs to another account or project.",
      ),
    );
  }

  /** The runner of a session, if the signed-in person may use it. */
  forSession(sessionId: string): SessionRunner {
    this.assertAccess(sessionId);
    const entry = getEntry(sessionId);
    const starting = this.#drafts.get(sessionId);
    if (starting) return this.#runner(starting);
    if (entry?.subagent) {
      throw new Error(
        t(
          "Abra a execução do subagente pela sessão principal.",
          "Open this subagent run through its parent session.",
        ),
      );
    }
    const id = this.#sessions.get(sessionId) ?? runnerIdOf(entry);
    if (entry) this.#sessions.set(sessionId, id);
    return this.#runner(id);
  }

  forget(sessionId: string): void {
    this.#sessions.delete(sessionId);
  }

  /** The sessions with a turn in progress on any runner. Those that are gone from the registry are forgotten. */
  activeSessions(registry: SessionRegistry): Set<string> {
    for (const id of this.#sessions.keys()) if (!registry.has(id)) this.#sessions.delete(id);
    const runners = [this.#local, ...this.#extras.values()];
    return new Set(runners.flatMap((runner) => [...runner.activeSessions(registry)]));
  }

  /** Whether this program can open the session. Others are not listed, since the list would offer to delete them. */
  isAvailable(entry: SessionRegistryEntry): boolean {
    const id = runnerIdOf(entry);
    if (id === LEGACY_SESSION_HARNESS || this.#offer(id)) return true;
    this.#refusal(id);
    return false;
  }

  async dispose(): Promise<void> {
    const ended = [disposeLogged(this.#local, "falha ao encerrar o OMP:")];
    for (const [id, runner] of this.#extras) {
      ended.push(disposeLogged(runner, `falha ao encerrar a harness ${id}:`));
    }
    this.#extras.clear();
    this.#drafts.clear();
    await Promise.all(ended);
  }

  #runner(id: HarnessId): SessionRunner {
    if (id === LEGACY_SESSION_HARNESS) return this.#local;
    const known = this.#extras.get(id);
    if (known) return known;
    const runner = this.#offer(id)?.create(this.#sink);
    if (!runner) return this.#refusal(id);
    this.#extras.set(id, runner);
    return runner;
  }

  #offer(id: HarnessId): RunnerOffer | undefined {
    return this.#offers.find((offer) => offer.id === id);
  }

  #refusal(id: HarnessId): SessionRunner {
    let refusal = this.#refusals.get(id);
    if (!refusal) {
      log("harness", `harness sem implementação neste build: ${id}; suas sessões ficam de fora.`);
      refusal = refusingRunner(id);
      this.#refusals.set(id, refusal);
    }
    return refusal;
  }
}

const runnerIdOf = (entry: SessionRegistryEntry | undefined): HarnessId =>
  asHarnessId(entry?.harness) ?? LEGACY_SESSION_HARNESS;

async function disposeLogged(runner: SessionRunner, failure: string): Promise<void> {
  try {
    await runner.dispose();
  } catch (error) {
    log("harness", failure, errorMessage(error));
  }
}
