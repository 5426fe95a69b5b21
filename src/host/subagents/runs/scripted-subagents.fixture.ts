/*
 * Provides a subagent manager whose children do only what a test tells them. The manager asks for
 * a child through `createChild`, which builds a scripted one around the given sink and keeps it in
 * order of creation. Events that the test sends through that sink pass through the real manager
 * and end up, as far as the parent is told, in `events`. A turn has to be opened before a run is
 * started, and a child awaited before it is made to speak.
 */
import { vi } from "vitest";
import type { AgentEvent, SessionTimeline } from "../../../shared/protocol/agent-events.ts";
import type { SubagentInfo } from "../../../shared/subagents/subagent-definition.ts";
import { temporaryFolder } from "../../files/temporary-folder.fixture.ts";
import type { AgentSink, AgentStartOptions } from "../../runners/session-runner.ts";
import { subagentInfo } from "../definitions/definition-file.ts";
import { validateSubagentDefinition } from "../definitions/validate-definition.ts";
import type { SubagentManagerOptions, SubagentRunner } from "./manager-state.ts";
import type { ParentTurnCapture } from "./parent-turns.ts";
import { SubagentRunStore } from "./records/run-store.ts";
import { createSubagentManager, type SubagentManager } from "./subagent-manager.ts";

/** A child whose conversation the test controls. */
class ScriptedSubagent implements SubagentRunner {
  readonly sink: AgentSink;
  readonly steered: string[] = [];
  readonly answered: unknown[] = [];
  /**
   * Undefined until the child is started, which is what `child()` waits for.
   */
  options: AgentStartOptions | undefined;
  disposed = false;

  constructor(sink: AgentSink) {
    this.sink = sink;
  }

  async start(options: AgentStartOptions) {
    this.options = options;
    // A resumed child keeps the session it is given; a new one gets an id from its draft, so draft
    // "d" becomes "child-of-d".
    const sessionId = options.sessionId ?? `child-of-${options.draftId}`;
    // The session is announced before the promise settles, so the manager knows it by the time
    // `start` returns.
    this.sink.adopted(options.draftId, sessionId, options.turnId);
    return { sessionId };
  }

  resumeChild = (options: AgentStartOptions) => this.start(options);

  async steerChild(_id: string, message: string) {
    this.steered.push(message);
    return { accepted: true };
  }

  timeline = async (): Promise<SessionTimeline> => ({ entries: [] });
  /**
   * Collects the arguments of one call as one entry, so tests can check the session and request
   * ids along with the answers.
   */
  replyQuestion = async (...answer: unknown[]) => void this.answered.push(answer);
  rejectQuestion = async () => {};
  replyPermission = async () => undefined;
  rejectPermission = async () => undefined;
  close = async () => {};
  /** Settles when the child has stopped its work. */
  cancel = async () => {};

  dispose(): void {
    this.disposed = true;
  }

  tell(...events: AgentEvent[]): void {
    // The session and turn are fixed names here, whatever id the child was adopted under.
    for (const event of events) this.sink.event("child", event, "turn");
  }

  answer(text: string): void {
    // The text has to come before "done", which ends the run.
    this.tell({ type: "assistant-message", text, partId: "p" }, { type: "done" });
  }
}

/** A manager with children that the test controls, and a record of all that the parent was told. */
export class ScriptedSubagents {
  readonly root = temporaryFolder();
  readonly children: ScriptedSubagent[] = [];
  readonly events: AgentEvent[] = [];
  /**
   * Open to tests, which build a second manager from it or reach its store.
   */
  readonly options: SubagentManagerOptions;
  manager: SubagentManager;
  #turns = 0;

  constructor(options: Partial<SubagentManagerOptions> = {}) {
    this.options = {
      createChild: (sink) => {
        const child = new ScriptedSubagent(sink);
        // The index of a child is its place in the order of starting, which isn't always the order
        // of the requests.
        this.children.push(child);
        return child;
      },
      onEvent: (_session, event) => void this.events.push(event),
      store: new SubagentRunStore(this.root),
      // Finds no agents in the folder; the roles come with the captured turn instead.
      discover: async () => ({ cwd: "", repoRoot: null, agents: [], resolved: [], diagnostics: [] }),
      ...options,
    };
    this.manager = createSubagentManager(this.options);
  }

  /** Begins a turn of the parent; returns its id. */
  async turn(change: Partial<ParentTurnCapture> = {}): Promise<string> {
    this.#turns += 1;
    const turnId = `turn-${this.#turns}`;
    // `change` is spread last, so a test replaces whole fields: its own `definitions` take the
    // place of both roles.
    await this.manager.captureParent({
      ...{ sessionId: "parent", turnId, cwd: this.root, model: "m", mode: "build", permissionMode: "auto" },
      tools: ["read", "grep", "bash", "edit"],
      definitions: [role("reader", ["read", "grep"]), role("writer", ["read", "edit", "browser_use"])],
      instructions: "House rules.",
      ...change,
    });
    return turnId;
  }

  /** Waits for the child with this index to get its assignment. */
  async child(index = 0): Promise<ScriptedSubagent> {
    // The child object exists before it is started, so its presence alone isn't enough. The wait
    // throws if no assignment comes in time.
    await vi.waitUntil(() => this.children[index]?.options, { interval: 1 });
    return this.children[index] as ScriptedSubagent;
  }

  close(): void {
    this.manager.dispose();
  }
}

/**
 * `more` comes last and can override a field, as `{ enabled: false }` does for a role that is
 * switched off.
 */
export function role(name: string, tools: SubagentInfo["tools"], more: object = {}): SubagentInfo {
  const definition = validateSubagentDefinition({
    name,
    description: "d",
    systemPrompt: `Be ${name}.`,
    tools,
    ...more,
  });
  return subagentInfo(definition, { scope: "personal", path: `/${name}.md` }, "r");
}
