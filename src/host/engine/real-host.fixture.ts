import { cpSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { expect, vi } from "vitest";
import { type Gateway, startGateway } from "../../../stand-ins/gateway/gateway.ts";
import { harnessExecutable } from "../../../stand-ins/harness/executable.ts";
import { setLanguage } from "../../shared/language/ui-language.ts";
import type { AgentEvent } from "../../shared/protocol/agent-events.ts";
import { initRepository } from "../git/git.fixture.ts";
import { stopShim } from "../harness/gateway-shim/shim-server.ts";
import { createPermissionGovernor } from "../permissions/governor.ts";
import { RunnerRouter } from "../runners/runner-router.ts";
import type { AgentSink, AgentStartOptions } from "../runners/session-runner.ts";
import { createHostEngine } from "./host-engine.ts";

/** A host with real harness processes, a real repository and the practice gateway; nothing is simulated. */
export class RealHost {
  readonly root = mkdtempSync(join(tmpdir(), "session-"));
  readonly cwd = join(this.root, "project");
  readonly gateway: Gateway;
  agent: RunnerRouter;
  events: { key: string; event: AgentEvent }[] = [];
  #turns = 0;

  static async open(): Promise<RealHost> {
    setLanguage("en");
    return new RealHost(await startGateway(), await harnessExecutable());
  }

  private constructor(gateway: Gateway, harness: string) {
    this.gateway = gateway;
    vi.stubEnv("VORQ_STORE_ROOT", join(this.root, "store"));
    vi.stubEnv("VORQ_HARNESS_BIN", harness);
    vi.stubEnv("STANDIN_SCRIPTS", this.root);
    mkdirSync(join(this.root, "store"), { mode: 0o700 });
    const settings = { apiKey: "practice-key", baseUrl: gateway.baseUrl };
    writeFileSync(join(this.root, "store/settings.json"), JSON.stringify(settings));
    initRepository(this.cwd);
    this.agent = this.#start();
  }

  /** The host quits and starts again. */
  async restart(): Promise<void> {
    await this.agent.dispose();
    this.events = [];
    this.agent = this.#start();
  }

  /** Restores the store as it was at this moment, as if the host had been killed in the middle of its work. */
  async crash(): Promise<void> {
    const [store, left] = [join(this.root, "store"), join(this.root, "left")];
    cpSync(store, left, { recursive: true });
    await this.agent.dispose();
    rmSync(store, { recursive: true });
    renameSync(left, store);
    const notes = join(store, "session-activity.jsonl");
    writeFileSync(notes, readFileSync(notes, "utf8").replaceAll(`"${process.pid}.`, '"999999999.'));
    this.events = [];
    this.agent = this.#start();
  }

  turn(prompt: string, turnIndex = 0): AgentStartOptions {
    this.#turns += 1;
    return {
      ...{ draftId: `draft-${this.#turns}`, turnId: `turn-${this.#turns}` },
      ...{ cwd: this.cwd, prompt, turnIndex },
    };
  }

  /** A script that a prompt with `[[play:name]]` has the harness play. */
  script(name: string, steps: object[]): void {
    writeFileSync(join(this.root, `${name}.json`), JSON.stringify(steps));
  }

  /** Starts a turn that runs the command, in a new session or in this one. */
  async run(command: string, sessionId?: string, turnIndex = 0, ...before: object[]): Promise<string> {
    const name = `turn-${turnIndex}`;
    this.script(name, [...before, { tool: "bash", args: { command } }, { say: "done" }]);
    const turn = { ...this.turn(`[[play:${name}]]`, turnIndex), permissionMode: "bypass" as const };
    return (await this.agent.start({ ...turn, ...(sessionId && { sessionId }) })).sessionId;
  }

  /** The same, until the turn's end. */
  async runs(command: string, sessionId?: string, turnIndex?: number): Promise<string> {
    const id = await this.run(command, sessionId, turnIndex);
    await this.next("done");
    return id;
  }

  /** Runs a shell command before each call of this command of git's. */
  beforeGit(command: string, act: string): void {
    const programs = join(this.root, "programs");
    mkdirSync(programs);
    const script = `#!/bin/sh
case "$*" in *" ${command}"*) ${act};; esac
PATH='${process.env.PATH}' exec git "$@"
`;
    writeFileSync(join(programs, "git"), script, { mode: 0o755 });
    vi.stubEnv("PATH", `${programs}${delimiter}${process.env.PATH}`);
  }

  write(name: string, text: string): void {
    writeFileSync(join(this.cwd, name), text);
  }

  read(name: string): string {
    return readFileSync(join(this.cwd, name), "utf8");
  }

  /** The next event of this type, now or later. */
  async next<Type extends AgentEvent["type"]>(type: Type): Promise<Extract<AgentEvent, { type: Type }>> {
    const isWanted = ({ event }: { event: AgentEvent }) => event.type === type;
    await vi.waitFor(() => expect(this.events.some(isWanted)).toBe(true), { timeout: 15_000, interval: 5 });
    const found = this.events.findIndex(isWanted);
    const [{ event } = { event: { type: "done" } }] = this.events.splice(0, found + 1).slice(-1);
    return event as never;
  }

  /** Waits for the turn's end and answers what the timeline shows then. */
  async conversation(id: string): Promise<string[]> {
    await this.next("done");
    const { entries } = await this.agent.timeline(id);
    return entries.map((entry) => {
      if (entry.kind === "tool") return `${entry.tool.name}: ${entry.tool.isError ? "refused" : "done"}`;
      return entry.kind === "user" ? `${entry.turnIndex}: ${entry.text}` : entry.kind;
    });
  }

  async close(): Promise<void> {
    // Closing a session also ends commands that still run in its folder.
    for (const { id } of this.agent.list()) await this.agent.close(id);
    this.agent.dispose();
    stopShim();
    await this.gateway.close();
    vi.unstubAllEnvs();
    setLanguage("pt-BR");
    rmSync(this.root, { recursive: true, force: true, maxRetries: 5 });
    expect(this.gateway.complaints).toEqual([]);
  }

  #start(): RunnerRouter {
    const note = (key: string, event: AgentEvent) => void this.events.push({ key, event });
    const sink: AgentSink = {
      event: note,
      sessionEvent: note,
      adopted: () => {},
      sessionsChanged: () => {},
      // Starts a turn the way the host delivers a subagent's result.
      continuation: async (sessionId, prompt, { mode, permissionMode }) => {
        const { draftId, turnId, cwd } = this.turn(prompt);
        await this.agent.start({ draftId, turnId, cwd, prompt, sessionId, mode, permissionMode });
        return { accepted: true, turnId };
      },
    };
    return new RunnerRouter(sink, createHostEngine(sink, { governor: createPermissionGovernor() }));
  }
}
