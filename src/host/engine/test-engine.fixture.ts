/*
 * Runs the engine from createEngine over scripted children, with stubs for the services around it,
 * so that a test can drive turns and look at what came of them. The registry, turn log, memory and
 * working folder all lie in one temporary folder. The sink adds reported events to `events`, while
 * a few services and the sink note their calls in `calls`. A test gets a session from `start` or
 * `idle`, continues it with `followUp`, and calls `close` at the end, which removes the folder.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { AgentEvent } from "../../shared/protocol/agent-events.ts";
import type { PreparedHarnessSpawn } from "../harness/child/preparation/prepared-spawn.ts";
import { ProjectMemoryStore } from "../memory/memory-store.ts";
import type { AgentSink, AgentStartOptions, LocalRunner } from "../runners/session-runner.ts";
import { createRegistryStore } from "../sessions/registry-store.ts";
import { createEngine } from "./create-engine.ts";
import { TurnLog } from "./records/turn-log.ts";
import { type ScriptedChild, ScriptedHarness } from "./scripted-child.fixture.ts";
import type { EngineOptions, EngineServices } from "./state/engine.ts";

/** An engine over scripted children that notes all events it reports. */
export class TestEngine {
  /**
   * Must stay the first field: initializers run from top to bottom, and `cwd`, `harness` and
   * `registry` are built from this path.
   */
  readonly folder = mkdtempSync(join(tmpdir(), "engine-"));
  readonly cwd = join(this.folder, "project");
  readonly harness = new ScriptedHarness(this.folder);
  readonly registry = createRegistryStore({ file: join(this.folder, "sessions.json") });
  readonly events: { key: string; event: AgentEvent; turnId: string | undefined }[] = [];
  /**
   * One string per noted call, the name and its arguments joined by spaces, as in "adopted draft-1
   * " and the session's id.
   */
  readonly calls: string[] = [];
  readonly services: EngineServices;
  readonly engine: LocalRunner;
  /** The answer of the receiver to each event. */
  receive: (event: AgentEvent, key: string) => undefined | Promise<unknown> = () => undefined;
  adopted: (draftId: string, sessionId: string) => void = () => {};
  #turns = 0;

  /**
   * `replaced` is spread last, so a test's own service wins over the stub. The services must be
   * set before `another` runs, since it reads them.
   */
  constructor(options: EngineOptions = {}, replaced: Partial<EngineServices> = {}) {
    mkdirSync(this.cwd);
    this.services = { ...this.#services(), ...replaced };
    this.engine = this.another(options);
  }

  /** One more engine over the same state, as after a restart of the host. */
  another(options: EngineOptions = {}): LocalRunner {
    // Each engine gets its own sink, but all sinks write to the same lists. `close` disposes only
    // `engine`, so whoever asks for another one disposes it.
    return createEngine(this.#sink(), this.services, options);
  }

  /** Starts a session and waits until its prompt is with the child. */
  async start(options: Partial<AgentStartOptions> = {}): Promise<{ id: string; child: ScriptedChild }> {
    const { sessionId } = await this.engine.start(this.turn(options));
    const child = this.harness.last;
    await until(() => child.sent("prompt").length > 0);
    return { id: sessionId, child };
  }

  /** Starts a session and ends its first turns. */
  async idle(prompts = ["first"]): Promise<{ id: string; child: ScriptedChild }> {
    const [first, ...others] = prompts;
    const session = await this.start({ prompt: first ?? "" });
    session.child.say(`${first} done`);
    // `entries` counts the remaining prompts from 0, while turn 0 was the first prompt: with ["a",
    // "b"], "b" goes out with turnIndex 1.
    for (const [index, prompt] of others.entries()) {
      await this.followUp(session.id, { prompt, turnIndex: index + 1 });
      this.harness.last.say(`${prompt} done`);
    }
    return session;
  }

  /**
   * Counts the prompts of all children together, because the message may reach the running child
   * or a new one; only a higher total shows that it has arrived.
   */
  async followUp(sessionId: string, options: Partial<AgentStartOptions> = {}): Promise<ScriptedChild> {
    const prompts = () => this.harness.children.flatMap((child) => child.sent("prompt")).length;
    const before = prompts();
    await this.engine.start(this.turn({ ...options, sessionId }));
    await until(() => prompts() > before);
    return this.harness.last;
  }

  /**
   * The options come last and may override the generated ids; the counter advances even then, so
   * later ids stay distinct.
   */
  turn(options: Partial<AgentStartOptions> = {}): AgentStartOptions {
    this.#turns += 1;
    const turnId = `turn-${this.#turns}`;
    return { draftId: `draft-${this.#turns}`, turnId, cwd: this.cwd, prompt: "hello", ...options };
  }

  /** The types of all events, or of one turn's. */
  types(turnId?: string): string[] {
    // A status event is listed by its status instead of the word "status", which lets a test
    // compare the course of a turn as plain strings.
    return this.events
      .filter((reported) => turnId === undefined || reported.turnId === turnId)
      .map(({ event }) => (event.type === "status" ? event.status : event.type));
  }

  of<Type extends AgentEvent["type"]>(type: Type): Extract<AgentEvent, { type: Type }>[] {
    return this.events.map(({ event }) => event).filter((event) => event.type === type) as never;
  }

  /**
   * The engine is disposed first, so that it is told to stop before its files disappear.
   */
  close(): void {
    this.engine.dispose();
    rmSync(this.folder, { recursive: true, force: true });
  }

  #sink(): AgentSink {
    const note = (key: string, event: AgentEvent, turnId?: string) => {
      this.events.push({ key, event, turnId });
      // `receive` is looked up at each event, so a test can replace it after the engine exists;
      // its answer goes back to the engine.
      return this.receive(event, key);
    };
    return {
      event: note,
      sessionEvent: (key, event) => note(key, event),
      adopted: (draftId, sessionId) => {
        this.calls.push(`adopted ${draftId} ${sessionId}`);
        this.adopted(draftId, sessionId);
      },
      sessionsChanged: () => {},
    };
  }

  #services(): EngineServices {
    // `void` drops the new length that `push` returns, so the noted services return undefined.
    const note =
      (name: string) =>
      (...args: string[]) =>
        void this.calls.push([name, ...args].join(" "));
    return {
      registry: { ...this.registry, isGone: (id) => !this.registry.readRegistry().has(id) },
      turns: new TurnLog(() => join(this.folder, "turns")),
      memoryStore: new ProjectMemoryStore(join(this.folder, "memory")),
      startChild: this.harness.startChild,
      // `||` also replaces an empty selector, not just a missing one.
      prepareSpawn: async (preferred) => this.#prepared(preferred || "default/model"),
      configuration: () => "",
      snapshotSpawn: (prepared) => ({ ...prepared }),
      writeSystemPrompt: (prepared, text) => {
        const systemPromptFile = join(this.folder, "system-prompt.md");
        writeFileSync(systemPromptFile, text);
        return { ...prepared, systemPromptFile };
      },
      discardSpawn: () => {},
      loadInstructions: async () => "",
      resolveModel: async (selector) => selector,
      resolveModelSelection: async (selector) => this.#selection(selector),
      prepareCheckpoint: async () => true,
      captureCheckpoint: async () => null,
      dropCheckpoints: async (_cwd, id) => note("dropCheckpoints")(id),
      moveCheckpoints: async () => {},
      copyCheckpoints: async () => {},
      recordRecentDir: () => true,
      removeConversation: ({ raw }) => note("removeConversation")(String(raw?.ompSessionFile)),
      openTraceWriter: () => undefined,
      contextExtractorFor: () => async () => null,
    };
  }

  #selection(selector: string) {
    const [providerId = "", modelId = ""] = selector.split("/");
    return { selector, providerId, modelId, contextWindow: 1000 };
  }

  /**
   * Only names the paths and creates none of these files. For "default/model", `modelId` keeps the
   * whole selector while `providerModelId` is "model".
   */
  #prepared(selector: string): PreparedHarnessSpawn {
    const { providerId, modelId, contextWindow } = this.#selection(selector);
    const file = (name: string) => join(this.folder, name);
    return {
      runtimeDir: this.folder,
      agentDir: this.folder,
      sessionDir: this.folder,
      configFile: file("config.yml"),
      modelsFile: file("models.yml"),
      connectorsDir: "",
      mcpFile: file("mcp.json"),
      modelId: selector,
      providerId,
      providerModelId: modelId,
      contextWindow,
      environment: {},
      modelSelections: [this.#selection(selector)],
      modelChoices: [],
    };
  }
}

/**
 * `setImmediate` lets the event loop handle input and output between checks, which awaiting
 * resolved promises alone would hold up. There is no time limit here.
 */
async function until(condition: () => boolean): Promise<void> {
  while (!condition()) await new Promise((resolve) => setImmediate(resolve));
}
