/*
 * Runs small scripts as real child processes behind the channel and checks what its owner gets to
 * see: frames, answers to commands, and the report of the end. Each script speaks through `write`,
 * `answer` and `onCommand`, while the test reads the `frames` and `exits` collected on the host's
 * side. The cases go from the start, through commands and their time limits, to the ways a child
 * can end. Language, log sink and timers are global, so they are set or restored around each test.
 */
import { existsSync } from "node:fs";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import { setLogSink } from "../../diagnostics/log.ts";
import type { HarnessProcess } from "./child-channel.ts";
import { RpcError } from "./pending-commands.ts";
import { startScript } from "./scripted-child.fixture.ts";

const logged: string[] = [];
// The messages expected below are the English ones. The log lines stay in Portuguese even so.
beforeEach(() => {
  setLanguage("en");
  logged.length = 0;
  setLogSink((scope, ...parts) => logged.push([scope, ...parts].join(" ")));
});
// Done here and not in the tests, so that one that fails halfway leaves no fake timers or spies to
// the next.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  setLanguage("pt-BR");
  setLogSink();
});

const GONE = /agent process exited\./;
/**
 * Turns a rejection into a value, so that `Promise.all` waits for the other commands too and the
 * error can be compared.
 */
const settled = (child: HarnessProcess, type: string) => child.request(type).catch((error: Error) => error);

/**
 * Signal 0 sends nothing and throws if there is no such process. A missing pid becomes NaN, which
 * throws as well and so counts as not running.
 */
function isRunning(pid: unknown): boolean {
  try {
    return process.kill(Number(pid), 0);
  } catch {
    return false;
  }
}

describe("frames", () => {
  test("events that come with the ready frame are there before the start is over", async () => {
    const { started, frames } = startScript(`
      write({ type: "early" }, { type: "ready" }, { type: "one" }, { type: "ready" }, { type: "two" });
    `);
    // Read as soon as the start resolves: a frame that came even slightly later would be missed.
    // Neither `ready` frame is passed on, not even the second.
    const seen = await started.then(() => frames.map((frame) => frame.type));
    expect(seen).toEqual(["early", "one", "two"]);
  });

  test("commands meet their answers, whatever the order and however often", async () => {
    const { started } = startScript(`
      const taken = [];
      onCommand = (command) => {
        taken.push(command);
        if (taken.length < 3) return;
        const [first, second, third] = taken;
        write({ type: "response", id: third.id, success: false, error: "OMP has no such model", code: "no_model" });
        write({ type: "response", id: second.id, data: ["no record"] });
        answer(first, { sent: first });
        answer(first, { sent: "again" });
      };
      write({ type: "ready" });
    `);
    const child = await started;
    // The script holds its answers until the third command, then answers the third, the second and
    // the first, and the first once more.
    const [first, second, third] = await Promise.all([
      child.request("get_state", { id: "mine", type: "mine", more: 1 }),
      child.request("steer"),
      settled(child, "set_model"),
    ]);
    // The `id` and `type` in the payload lose to the channel's own, while `more` goes through. The
    // second answer, "again", changes nothing.
    expect(first).toEqual({ sent: { id: "vorq-code-1", type: "get_state", more: 1 } });
    // Data that is no record, here an array, becomes an empty one, and an answer without `success`
    // is no failure.
    expect(second).toEqual({});
    expect(third).toBeInstanceOf(RpcError);
    expect(third).toMatchObject({ message: "VORQ Code agent has no such model", code: "no_model" });
  });

  test("nonsense is passed over", async () => {
    const { started, frames, exits } = startScript(`
      const raw = (text) => require("node:fs").writeSync(1, text);
      raw("\\n  \\n[1]\\n7\\nnull\\n{}\\n{ no json\\n");
      write({ type: "response", id: "nobody", success: false, error: "late" }, { type: "response" });
      raw('{"type":"ready"}\\r\\n{"type":"last"}\\r\\n');
    `);
    await started;
    expect(frames).toEqual([{ type: "last" }]);
    expect(exits).toEqual([]);
    // Valid JSON that is no frame, such as `7` or `{}`, is dropped in silence. Only the broken
    // line and the failure that no command waits for are logged.
    expect(logged).toEqual([
      "omp linha ilegível na saída: { no json",
      "omp resposta de falha sem pedido: late",
    ]);
  });
});

describe("a start that fails leaves no process and no private files", () => {
  // The last script repeats pieces of 1 MiB without a line break, so it would go on forever. Its
  // SIGKILL shows that the host ended it.
  test.each([
    [
      "exits in the middle of a line",
      `require("node:fs").writeSync(1, '{"type":"rea'); process.exit(3);`,
      /code 3, signal null/,
    ],
    ["ends without a word", "process.exit(0);", /code 0, signal null/],
    [
      "writes a line without end",
      `
      const piece = "x".repeat(1 << 20);
      const more = () => process.stdout.write(piece, more);
      more();`,
      /code null, signal SIGKILL/,
    ],
  ])("%s", async (_, script, message) => {
    const { started, exits, privateFolder } = startScript(script);
    await expect(started).rejects.toThrow(message);
    expect(exits).toHaveLength(1);
    // Checked without waiting, so the folder must be gone before the start rejects.
    expect(existsSync(privateFolder)).toBe(false);
  });

  test("no ready frame in time, or stopped by the owner", async () => {
    // Faked before the start, so that its time limit runs on the fake clock. The processes
    // themselves run in real time.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    const script = `write({ type: "pid", pid: process.pid });`;
    const stop = new AbortController();
    const late = startScript(script);
    const stopped = startScript(script, { signal: stop.signal });
    const outcomes = Promise.allSettled([late.started, stopped.started]);
    // Frames from before `ready` are delivered, so both pids are known before either child is
    // ended.
    await vi.waitUntil(() => late.frames.length + stopped.frames.length === 2);

    // Must come before the clock moves, or both starts would fail for lack of time.
    stop.abort();
    vi.advanceTimersByTime(60_000);
    const [noReady, abandoned] = await outcomes;
    expect(noReady).toMatchObject({
      reason: { message: expect.stringContaining("didn't respond during startup") },
    });
    expect(abandoned).toMatchObject({ reason: { message: "Agent startup was stopped." } });
    expect([late.exits, stopped.exits]).toEqual([
      [expect.stringMatching(GONE)],
      [expect.stringMatching(GONE)],
    ]);
    for (const { frames, privateFolder } of [late, stopped]) {
      // Unlike above, the process and its folder may outlast the rejection for a moment.
      await vi.waitUntil(() => !isRunning(frames[0]?.pid) && !existsSync(privateFolder));
    }
  });

  test("a program that can't run", async () => {
    const { started, exits } = startScript("", { interpreter: "/nowhere/node" });
    await expect(started).rejects.toThrow("Couldn't start the VORQ Code agent.");
    expect(exits).toHaveLength(1);
  });
});

describe("the end", () => {
  test("what a child wrote last arrives, also while its output is held", async () => {
    const { started, frames, exits } = startScript(`
      onCommand = () => {
        write({ type: "text", text: "é".repeat(30000) }, { type: "agent_end" });
        process.exit(0);
      };
      write({ type: "ready" });
    `);
    const child = await started;
    // Nothing resumes the output in this test, so the exit itself has to let the last frames
    // through.
    child.pauseOutput();
    const failures = await Promise.all([settled(child, "prompt"), settled(child, "get_state")]);
    expect(frames.map((frame) => frame.type)).toEqual(["text", "agent_end"]);
    expect(exits).toEqual([expect.stringMatching(/exited\. \(code 0, signal null\)$/)]);
    // Both open commands fail with the very text that the exit reported.
    for (const failure of failures) expect(failure).toEqual(new Error(exits[0]));
    expect(child.alive).toBe(false);
    expect(child.send({ type: "late" })).toBe(false);
    await expect(child.request("get_state")).rejects.toThrow(GONE);
  });

  test("a program that the child left behind does not keep the channel open", async () => {
    const { started, exits } = startScript(`
      require("node:child_process").spawn("sleep", ["5"], { stdio: "inherit", detached: true }).unref();
      onCommand = () => process.exit(1);
      write({ type: "ready" });
    `);
    const child = await started;
    const start = performance.now();
    await settled(child, "prompt");
    expect(exits).toHaveLength(1);
    // The `sleep` inherits the child's output and keeps it open for 5 seconds. Less than 3 shows
    // that the channel went by the child's exit.
    expect(performance.now() - start).toBeLessThan(3_000);
  });

  test("an owner that ends the child from its handler gets nothing more", async () => {
    // `child` is assigned further down. That works because the first frame comes only after the
    // command, when the start is over. The second `kill` must not report another exit.
    const kill = () => {
      child.kill();
      child.kill();
    };
    const { started, frames, exits } = startScript(
      `onCommand = () => write({ type: "one" }, { type: "two" });
       write({ type: "ready" });`,
      { onFrame: kill },
    );
    const child = await started;
    await expect(child.request("prompt")).rejects.toThrow(GONE);
    // The script writes both frames at once, yet the second is held back after the kill.
    expect(frames).toEqual([{ type: "one" }]);
    expect(exits).toHaveLength(1);
  });
});

test("an answer that is too long fails its command and leaves the child alone", async () => {
  const { started, exits } = startScript(`
    const data = { text: "x".repeat(16 << 20) };
    onCommand = (command) => answer(command, command.type === "get_messages_page" ? data : {});
    write({ type: "ready" });
  `);
  const child = await started;
  const [page, state] = await Promise.all([settled(child, "get_messages_page"), settled(child, "get_state")]);
  // The text alone is 16 MiB, so the whole frame is larger. The command after it still gets its
  // answer.
  expect([page, state]).toEqual([new RpcError("The agent sent an RPC frame above the safe limit."), {}]);
  expect(exits).toEqual([]);
});

test("a command without an answer times out and leaves the child alone", async () => {
  const { started } = startScript(`write({ type: "ready" });`);
  const child = await started;
  // Faked only now, so that the start ran on real time and just the commands' limits are under
  // control.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const outcomes: string[] = [];
  for (const type of ["prompt", "compact", "get_state"]) {
    child.request(type).catch((error: RpcError) => outcomes.push(`${type} ${error.code}`));
  }
  await vi.advanceTimersByTimeAsync(120_000);
  expect(outcomes).toEqual(["get_state request_timeout"]);
  // Adds up to 600 seconds: `get_state` gave up within the first 120, `compact` within the rest,
  // and `prompt` is still waiting.
  await vi.advanceTimersByTimeAsync(480_000);
  expect(outcomes).toEqual(["get_state request_timeout", "compact request_timeout"]);
  expect(child.alive).toBe(true);
});

test("registrations follow one another, and the time does not run while the output is held", async () => {
  const { started, frames } = startScript(`
    let tools = [];
    onCommand = (command) => {
      if (command.type === "set_host_tools") {
        tools = command.tools;
        write({ type: "set", names: tools.map((tool) => tool.name), note: command.note });
      }
      answer(command, { dumpTools: tools });
    };
    write({ type: "ready" });
  `);
  const child = await started;
  // Bound before the spy is set, or the mock would call itself.
  const realTime = performance.now.bind(performance);
  let leap = 0;
  vi.spyOn(performance, "now").mockImplementation(() => realTime() + leap);
  child.pauseOutput();
  const both = Promise.all([
    child.request("set_host_tools", { tools: [{ name: "a" }], note: "mine" }),
    child.request("set_host_tools", { tools: [{ name: "b" }] }),
  ]);
  // Real time for the child to answer while nobody reads.
  await new Promise((resolve) => setTimeout(resolve, 50));
  // The clock jumps 20 seconds before the output resumes, so the leap falls into the held time and
  // neither registration may fail for it.
  leap = 20_000;
  child.resumeOutput();
  await both;
  expect(frames).toEqual([
    { type: "set", names: ["a"], note: "mine" },
    { type: "set", names: ["b"] },
  ]);
});
