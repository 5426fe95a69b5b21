/*
 * Plays scripted agents on a host opened afresh for each test, and checks what subagents leave
 * behind for their parent's turn. Scripts are registered by name before a prompt refers to them.
 * One test sends the same request twice and expects a single run; the others undo a turn and
 * expect the files its subagents wrote to be covered.
 */
import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { RealHost } from "../real-host.fixture.ts";

let host: RealHost;
beforeEach(async () => {
  host = await RealHost.open();
});
afterEach(() => host.close());

test("an agent that is named in a running turn works once, also when the turn ends before it", async () => {
  // The longer wait, 900 against 300, keeps the subagent working after the turn has ended, so
  // steering fails though the work gets done.
  host.script("short", [{ say: "done soon" }, { wait: 300 }]);
  host.script("long", [{ wait: 900 }, { say: "the work" }]);
  const { sessionId: id } = await host.agent.start(host.turn("[[play:short]]"));
  await host.next("assistant-message");
  const request = "@implement [[play:long]]";
  await expect(host.agent.steer(id, request, { turnIndex: 1 })).rejects.toThrow("The turn ended");
  await host.next("done");
  // The page does the same with a message that came too late for its turn.
  await host.agent.start({ ...host.turn(request, 1), sessionId: id });
  expect((await host.conversation(id)).at(-2)).toBe(`1: ${request}`);
  // Arrays must match in length here, so a second run would fail the test.
  expect(host.agent.listSubagentRuns(id)).toMatchObject([{ status: "completed" }]);
});

test("what a named agent wrote can be undone, though the second name is no agent's", async () => {
  execFileSync("git", ["init", "-q"], { cwd: host.cwd });
  host.write("price.txt", "99\n");
  const read = { tool: "read", args: { path: "price.txt" } };
  const write = { tool: "write", args: { path: "price.txt", content: "1\n" } };
  host.script("edit", [read, write, { say: "written" }]);
  const prompt = "@agent:implement @agent:tset [[play:edit]] set the price";
  const { sessionId: id } = await host.agent.start({ ...host.turn(prompt), permissionMode: "bypass" });
  await host.next("done");
  expect(await host.agent.restoreTurn(id, 0)).toMatchObject({ restored: ["price.txt"] });
  expect(host.read("price.txt")).toBe("99\n");
});

test("a stopped subagent's command may clean up, and undo knows what it wrote then", async () => {
  execFileSync("git", ["init", "-q"], { cwd: host.cwd });
  host.write("price.txt", "99\n");
  // The trap is set before "first" is written, so that file shows the command is ready for TERM.
  // The loop sleeps briefly because a shell runs a trap only after its current command ends.
  const command = "trap 'sleep 0.2; echo > last; exit' TERM; echo > first; while :; do sleep 0.05; done";
  host.script("slow", [{ tool: "bash", args: { command } }]);
  host.script("delegate", [
    { host: "subagent_run", args: { agent: "implement", assignment: "[[play:slow]]" } },
  ]);
  const { sessionId: id } = await host.agent.start({
    ...host.turn("[[play:delegate]]"),
    permissionMode: "bypass",
  });
  await vi.waitUntil(() => existsSync(join(host.cwd, "first")), { timeout: 10_000 });
  await host.agent.cancel(id);
  // "last" appears some 0.2 seconds after TERM, so it is listed only if the undo comes after the
  // command's cleanup.
  expect(await host.agent.restoreTurn(id, 0)).toMatchObject({ deleted: ["first", "last"] });
});
