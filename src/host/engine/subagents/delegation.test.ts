/*
 * Runs whole conversations with subagents and checks what the parent, the registry and the store
 * hold afterwards. The first group shares one host: a test scripts the agents' steps with
 * `host.script`, calls a script by `[[play:name]]` in a prompt, and follows the turn through
 * `host.next`. Its files, scripts and conversations remain for the tests after it. The second
 * group bundles a small host program, has it killed at a chosen moment, and starts it again on the
 * same store to see whether the result arrives exactly once.
 */
import { fork } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { build } from "esbuild";
import { afterAll, beforeAll, describe, expect, test, vi } from "vitest";
import { buildConstants } from "../../../../scripts/brand.mjs";
import { type Gateway, startGateway } from "../../../../stand-ins/gateway/gateway.ts";
import { harnessExecutable } from "../../../../stand-ins/harness/executable.ts";
import { settledEntries } from "../../../shared/timeline/known-entries.ts";
import type { TimelineItem } from "../../../shared/timeline/timeline-item.ts";
import { setPluginEnabled } from "../../plugins/install/plugin-choices.ts";
import { registerInstalledPlugin } from "../../plugins/install/registration.ts";
import { PluginFolder } from "../../plugins/plugin.fixture.ts";
import { getEntry, readRegistry } from "../../sessions/registry-store.ts";
import { skillPrompt } from "../../skills/skill-prompt.ts";
import { configureExecutionTrace } from "../../traces/configuration.ts";
import { listExecutionTraces } from "../../traces/read-traces.ts";
import { RealHost } from "../real-host.fixture.ts";
import { storedMode, storedPermissionMode } from "../records/stored-modes.ts";

describe("with real agents", () => {
  let host: RealHost;
  beforeAll(async () => {
    host = await RealHost.open();
    host.write("price.txt", "10\n");
  });
  afterAll(() => host.close());

  test("a subagent answers in a conversation of its own", async () => {
    const { sessionId } = await host.agent.start(host.turn("review price.txt"));
    // The parent's conversation shows the call and the answer; what the subagent did in between is
    // only in its details.
    expect(await host.conversation(sessionId)).toEqual([
      "0: review price.txt",
      "subagent_run: done",
      "assistant",
    ]);
    const [run] = host.agent.listSubagentRuns(sessionId);
    const { entries } = await host.agent.subagentDetails(sessionId, run?.id ?? "");
    expect(entries.map(({ kind }) => kind)).toEqual(["user", "tool", "assistant"]);
    // The subagent's conversation is not listed. The exact list also relies on no earlier test
    // having started a conversation on this host.
    expect(host.agent.list().map(({ id }) => id)).toEqual([sessionId]);
  });

  test("who watches a subagent gets each entry once, and has the whole conversation in the end", async () => {
    // Eight rounds of a text, a read and a pause of 30 ms. The reads share one id, so entries
    // can't be told apart by it alone.
    const steps = Array.from({ length: 8 }, (_, step) => [
      { say: `step ${step}` },
      { tool: "read", id: "same", args: { path: "price.txt" } },
      { wait: 30 },
    ]);
    host.script("steps", steps.flat());
    host.script("watched", [
      { host: "subagent_run", args: { agent: "pr-review", assignment: "[[play:steps]]" } },
    ]);
    const { sessionId } = await host.agent.start(host.turn("[[play:watched]]"));
    let run = (await host.next("subagent-run")).run;
    let seen: TimelineItem[] = [];
    let sent = 0;
    while (run.status !== "completed") {
      // The watcher says which entries it holds, and the answer says how many of them still stand.
      const { entries, known = 0 } = await host.agent.subagentDetails(
        sessionId,
        run.id,
        settledEntries(seen),
      );
      // Keeps the confirmed entries and replaces the rest: with 5 seen, 4 known and 2 sent, 6 are
      // held afterwards.
      seen = [...seen.slice(0, known), ...entries];
      sent += entries.length;
      run = (await host.next("subagent-run")).run;
    }
    await host.next("done");
    const { entries } = await host.agent.subagentDetails(sessionId, run.id);
    // The assignment, and a text and a read for each of the eight steps: 1 + 8 × 2 = 17.
    expect(entries).toHaveLength(17);
    const textsOf = (items: TimelineItem[]) => items.map((item) => ("text" in item ? item.text : item.kind));
    // What was gathered piece by piece must be the beginning of the whole conversation, with no
    // entry doubled or left out.
    expect(textsOf(entries).slice(0, seen.length)).toEqual(textsOf(seen));
    expect(seen.length).toBeGreaterThan(10);
    // The limit is 5 × 17 = 85. Sending everything again after each new entry would come to 1 + 2
    // + … + 17 = 153.
    expect(sent).toBeLessThan(5 * entries.length);
  });

  test("a request that is changed takes its subagents along, and leaves those before it", async () => {
    const { sessionId } = await host.agent.start(host.turn("review price.txt"));
    await host.conversation(sessionId);
    // The run of request 0, which must outlast the change of request 1.
    const [kept] = host.agent.listSubagentRuns(sessionId);
    await host.agent.start({ ...host.turn("review price.txt", 1), sessionId });
    await host.conversation(sessionId);
    // Going back to request 1 gives a conversation with another id; only the run from before that
    // request goes along.
    const { sessionId: moved = "" } = await host.agent.rewindTurn(sessionId, 1, false);
    expect(host.agent.listSubagentRuns(moved).map(({ id }) => id)).toEqual([kept?.id]);
    const { entries } = await host.agent.subagentDetails(moved, kept?.id ?? "");
    expect(entries).toHaveLength(3);
    // The parent of each subagent conversation in the registry; entries without a parent are
    // dropped.
    const children = () =>
      [...readRegistry().values()].flatMap(({ subagent }) => subagent?.parentSessionId ?? []);
    // One child is left and belongs to the new conversation, so neither the old id nor the second
    // run has one. This is polled, as the registry need not be up to date at once.
    await vi.waitFor(() =>
      expect(children().filter((id) => [sessionId, moved].includes(id))).toEqual([moved]),
    );
  });

  test("a skill calls no subagent by itself, and one that the person names along with it gets it too", async () => {
    mkdirSync(join(host.cwd, ".claude/skills/ship"), { recursive: true });
    // The skill names two agents that must not be called, and is made long by 3000 × 7 = 21,000
    // further characters.
    host.write(".claude/skills/ship/SKILL.md", `Tell @test and @agent:qa-bugs.${" Go on.".repeat(3000)}`);
    const prompt = await skillPrompt(host.cwd, "ship", "list the files @design");
    const { sessionId } = await host.agent.start(host.turn(prompt));
    expect((await host.conversation(sessionId))[0]).toBe("0: /ship list the files @design");
    const runs = host.agent.listSubagentRuns(sessionId);
    // Only `design` runs, the agent from the person's own words, and its assignment names the
    // skill without the mention.
    expect(runs.map(({ assignment, definition }) => [definition.name, assignment])).toEqual([
      ["design", "/ship list the files"],
    ]);
  });

  test("a result from the background comes as a turn that nobody wrote, and the next request has its number", async () => {
    const { sessionId } = await host.agent.start(host.turn("review price.txt in the background"));
    // Reads the run anew at each call, so that polling sees its state change.
    const delivery = () => host.agent.listSubagentRuns(sessionId)[0]?.delivery.state;
    await vi.waitFor(() => expect(delivery()).toBe("delivered"), { timeout: 10_000 });
    // The person's turn, and the one with the result.
    for (const _ of [1, 2]) await host.next("done");
    // Takes number 1 although two turns are over: the turn with the result uses up no number.
    await host.agent.start({ ...host.turn("list the files", 1), sessionId });
    // The second `assistant` is the answer to the result, which has no request of its own before
    // it.
    expect(await host.conversation(sessionId)).toEqual([
      ...["0: review price.txt in the background", "subagent_run: done", "assistant", "assistant"],
      ...["1: list the files", "glob: done", "assistant"],
    ]);
  });

  test("a result also reaches a conversation that holds a large picture", async () => {
    // Two and a half million characters under a picture's name, read before the subagent is
    // called, so the conversation is already large when the result comes.
    host.write("picture.png", "x".repeat(2_500_000));
    const args = { agent: "pr-review", assignment: "price.txt", mode: "background" };
    host.script("look", [
      { tool: "read", args: { path: "picture.png" } },
      { host: "subagent_run", args },
    ]);
    const { sessionId } = await host.agent.start(host.turn("[[play:look]]"));
    const delivery = () => host.agent.listSubagentRuns(sessionId)[0]?.delivery.state;
    await vi.waitFor(() => expect(delivery()).toBe("delivered"), { timeout: 10_000 });
  });

  test("a workflow's step reads unasked what is too large for its request", async () => {
    // Thirteen messages of 8000 characters make 104,000, the size that has to go into a file
    // instead of the request.
    const findings = Array.from({ length: 13 }, () => {
      return { file: "price.txt", line: 1, message: "m".repeat(8000), severity: "info" };
    });
    // The pause leaves time to write the script of the `fix` step, which needs the id of a run
    // that has only just begun.
    host.script("review", [{ wait: 200 }, { say: JSON.stringify({ kind: "review", findings }) }]);
    const agents = { review: "pr-review", fix: "implement", verify: "test" };
    const steps = Object.entries(agents).map(([kind, agent]) => {
      return { id: kind, kind, agent, assignment: `[[play:${kind}]]` };
    });
    const definition = { schemaVersion: 1, name: "large", description: "", parameters: {}, steps };
    host.script("run", [
      { host: "workflow_save", args: { definition: { ...definition, maxParallel: 1 } } },
      { host: "workflow_run", args: { name: "large", parameters: {} } },
    ]);
    const { sessionId } = await host.agent.start({
      ...host.turn("[[play:run]]"),
      permissionMode: "accept-files",
    });
    const runOf = (kind: string) =>
      host.agent.listSubagentRuns(sessionId).find(({ workflow }) => workflow?.kind === kind);
    // Looks every 5 ms, because the script below must be in place before the review's pause of 200
    // ms is over.
    await vi.waitFor(() => expect(runOf("review")).toBeDefined(), { timeout: 10_000, interval: 5 });
    const folder = join(host.root, "store/workflow-contexts", runOf("review")?.workflow?.runId ?? "");
    // The path contains the workflow's run id, so this script can't be written before the run
    // exists.
    host.script("fix", [{ tool: "read", args: { path: join(folder, "fix-1-1.json") } }]);
    host.events = [];
    // The turn must end by itself: a card would wait for ever.
    await host.next("done");
    const { entries } = await host.agent.subagentDetails(sessionId, runOf("fix")?.id ?? "");
    // The long messages show up in the step's own entries, so the file was really read.
    expect(JSON.stringify(entries)).toContain("mmmm");
  });

  describe("a result that comes after the next request", () => {
    // The conversation has a single subagent run, so the first one is always meant.
    const delivery = (sessionId: string) => host.agent.listSubagentRuns(sessionId)[0]?.delivery.state;
    const arrived = async (sessionId: string) => {
      // One turn for the request, one for the result.
      for (let turn = 0; turn < 2; turn++) await host.next("done");
      await vi.waitFor(() => expect(delivery(sessionId)).toBe("delivered"), { timeout: 10_000 });
    };
    let sessionId: string;
    beforeAll(async () => {
      // Half a second keeps the subagent busy until the next request has been sent.
      host.script("slow", [{ wait: 500 }]);
      const args = { agent: "pr-review", assignment: "[[play:slow]]", mode: "background" };
      host.script("later", [{ host: "subagent_run", args }]);
      const first = host.turn("[[play:later]]");
      // Starts with `bypass`, while the next request goes out with `always-ask`, so the two can be
      // told apart when the result comes.
      ({ sessionId } = await host.agent.start({ ...first, permissionMode: "bypass" }));
      await host.conversation(sessionId);
      await host.agent.start({ ...host.turn("hello", 1), sessionId, permissionMode: "always-ask" });
      await arrived(sessionId);
    });

    test("gets no more rights than the person gives by then", () => {
      // The turn with the result has ended by now and must not have brought back the `bypass` of
      // the request that called the subagent.
      expect(storedPermissionMode(getEntry(sessionId))).toBe("always-ask");
    });

    test("comes again when that request is changed", async () => {
      const { sessionId: moved = "" } = await host.agent.rewindTurn(sessionId, 1, false);
      // The turn that took the result was undone together with the request, so the result is
      // waiting again.
      expect(delivery(moved)).toBe("pending");
      await host.agent.start({ ...host.turn("list the files", 1), sessionId: moved });
      // Again two turns: the new request and the result that is delivered anew.
      await arrived(moved);
    });
  });

  test("a result's turn goes by what the person has chosen by then, sent or not", async () => {
    host.script("slow", [{ wait: 500 }]);
    const args = { agent: "pr-review", assignment: "[[play:slow]]", mode: "background" };
    host.script("later", [{ host: "subagent_run", args }]);
    const { sessionId } = await host.agent.start({
      ...host.turn("[[play:later]]"),
      permissionMode: "bypass",
    });
    await host.next("done");
    // Chosen between the two turns without sending a message: the first `done` ends the request,
    // the second the turn with the result.
    await host.agent.setModes(sessionId, { mode: "plan", permissionMode: "always-ask" });
    await host.next("done");
    const entry = getEntry(sessionId);
    expect([storedMode(entry), storedPermissionMode(entry)]).toEqual(["plan", "always-ask"]);
  });

  test("a scheduled run goes on in its own modes with a result, not in those of its conversation", async () => {
    host.script("slow", [{ wait: 500 }]);
    const args = { agent: "pr-review", assignment: "[[play:slow]]", mode: "background" };
    host.script("later", [{ host: "subagent_run", args }]);
    const { sessionId } = await host.agent.start({ ...host.turn("hello"), permissionMode: "bypass" });
    await host.next("done");
    // Set up after the first start, so that the recorded calls are only the scheduled one and the
    // one for the result.
    const start = vi.spyOn(host.agent, "start");
    const scheduled = { sessionId, scheduledRunId: "run", permissionMode: "accept-files" } as const;
    await host.agent.start({ ...host.turn("[[play:later]]", 1), ...scheduled });
    await host.next("done");
    await host.next("done");
    // The second call was made by the host itself for the result. It has the scheduled run's
    // `accept-files`, not the `bypass` with which the conversation began.
    expect(start.mock.calls).toMatchObject([[scheduled], [{ sessionId, permissionMode: "accept-files" }]]);
  });

  test("a result that waits until a hook is answered leaves no failed runs behind", async () => {
    // The command itself does nothing; what matters is that the hook asks for permission and so
    // keeps the first turn open.
    const hooks = { "hooks/hooks.json": { Stop: [{ type: "command", command: "true" }] } };
    const installPath = new PluginFolder().install("tidy", hooks);
    const [store, plugin] = [join(host.root, "store"), { name: "tidy", marketplace: "shop", version: "1" }];
    registerInstalledPlugin(store, { ...plugin, installPath }, new Map());
    // Traces are needed here, since failed attempts to deliver would show up in them as runs with
    // an error.
    configureExecutionTrace({ enabled: true });
    const { sessionId } = await host.agent.start(host.turn("review price.txt in the background"));
    const { request } = await host.next("permission-asked");
    const run = () => host.agent.listSubagentRuns(sessionId)[0];
    // The delivery has begun but can't finish while the question about the hook is open.
    await vi.waitFor(() => expect(run()?.delivery.state).toBe("delivering"), { timeout: 10_000 });
    // Longer than the pause between two attempts.
    await sleep(700);
    expect(listExecutionTraces().items.filter(({ outcome }) => outcome === "error")).toEqual([]);
    // Switched off before the answer, so that the turn with the result doesn't stop at the same
    // question.
    setPluginEnabled("tidy@shop", false, store);
    await host.agent.rejectPermission(sessionId, request.id);
    await vi.waitFor(() => expect(run()?.delivery.state).toBe("delivered"), { timeout: 10_000 });
  });

  test("whoever stops the parent stops its subagents", async () => {
    // A minute is longer than the waits of this test, so the subagent ends only by being stopped.
    host.script("slow", [{ wait: 60_000 }]);
    const call = { agent: "pr-review", assignment: "[[play:slow]]" };
    host.script("delegate", [{ host: "subagent_run", args: call }]);
    const { sessionId } = await host.agent.start(host.turn("[[play:delegate]]"));
    const status = () => host.agent.listSubagentRuns(sessionId)[0]?.status;
    await vi.waitFor(() => expect(status()).toBe("running"), { timeout: 10_000 });
    await host.agent.cancel(sessionId);
    // Checked at once, without polling: when `cancel` resolves, the subagent must already be
    // cancelled.
    expect(status()).toBe("cancelled");
  });

  test("a damaged record of earlier work keeps nobody from working", async () => {
    for (const kind of ["subagent-runs", "workflow-runs"]) {
      const folder = join(host.root, "store", kind);
      mkdirSync(folder, { recursive: true });
      // A lone brace is not valid JSON, so reading either record fails.
      writeFileSync(join(folder, "damaged.json"), "{");
    }
    // The damaged files are written first, so that the restarted host finds them in its store.
    await host.restart();
    host.events = [];
    const { sessionId } = await host.agent.start(host.turn("list the files"));
    expect(await host.conversation(sessionId)).toEqual(["0: list the files", "glob: done", "assistant"]);
  });
});

describe("a result reaches its conversation once, whenever the host is killed:", () => {
  // Holds the bundled program and a folder for each case, so one removal at the end clears
  // everything.
  const programs = mkdtempSync(join(tmpdir(), "killed-host-"));
  const program = join(programs, "host.mjs");
  let gateway: Gateway;
  beforeAll(async () => {
    gateway = await startGateway();
    // `fork` needs a program that Node can run directly, so the TypeScript entry and its imports
    // become one module. The banner defines `require`, which an ES module lacks, for bundled code
    // that calls it.
    await build({
      entryPoints: ["src/host/engine/subagents/killed-host.fixture.ts"],
      outfile: program,
      bundle: true,
      platform: "node",
      format: "esm",
      define: buildConstants(),
      banner: {
        js: 'import { createRequire } from "node:module"; const require = createRequire(import.meta.url);',
      },
    });
  });
  afterAll(async () => {
    await gateway.close();
    // Removal is tried again a few times, as processes that were just killed may still hold files.
    rmSync(programs, { recursive: true, force: true, maxRetries: 5 });
  });

  // Each case gets a project and a store of its own, because the cases run at the same time; they
  // share only the gateway and the program. The function it returns can be called repeatedly, and
  // each process then works on the same store.
  const newCase = async () => {
    const root = mkdtempSync(join(programs, "case-"));
    const [cwd, store] = [join(root, "project"), join(root, "store")];
    for (const folder of [cwd, store]) mkdirSync(folder);
    writeFileSync(join(cwd, "a.txt"), "a");
    writeFileSync(
      join(store, "settings.json"),
      JSON.stringify({ baseUrl: gateway.baseUrl, apiKey: "practice" }),
    );
    const env = { ...process.env, VORQ_STORE_ROOT: store, VORQ_HARNESS_BIN: await harnessExecutable() };
    // The empty `execArgv` keeps the Node options of the test process from being passed on.
    return (...args: string[]) => fork(program, [cwd, ...args], { env, execArgv: [] });
  };
  const request = "review a.txt in the background";

  // The moment of the kill, the state of the delivery after the restart, and how often the result
  // arrived. A subagent killed while still running has no result, hence `suppressed` and 0; from
  // its completion on, the result must arrive once.
  test.concurrent.each<[string, string, number]>([
    ["the subagent is running", "suppressed", 0],
    ["the subagent is completed", "delivered", 1],
    ["it is claimed", "delivered", 1],
    ["a turn has taken it on", "delivered", 1],
    ["it goes to the agent", "delivered", 1],
    ["the agent answers it", "delivered", 1],
    ["the agent has answered it", "delivered", 1],
  ])("%s", async (killedWhen, state, times) => {
    const start = await newCase();
    const [, signal] = await once(start(request, killedWhen), "exit");
    // The signal proves that the process was killed and did not simply finish before the chosen
    // moment.
    expect(signal).toBe("SIGKILL");
    // The second process finds the store as the killed one left it, and reports the outcome as a
    // message.
    const [outcome] = await once(start("list the files"), "message");
    expect(outcome).toEqual({ state, times });
  });

  test.concurrent("only the agent is killed, as it gets the result", async () => {
    const start = await newCase();
    // The host itself lives on here, so the same process reports the outcome and no second start
    // is needed.
    const [outcome] = await once(start(request, "without its agents, it goes to the agent"), "message");
    expect(outcome).toEqual({ state: "delivered", times: 1 });
  });
});
