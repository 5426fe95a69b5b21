import { execFileSync } from "node:child_process";
import { afterEach, beforeEach, expect, test } from "vitest";
import { RealHost } from "../real-host.fixture.ts";

let host: RealHost;
beforeEach(async () => {
  host = await RealHost.open();
});
afterEach(() => host.close());

test("an agent that is named in a running turn works once, also when the turn ends before it", async () => {
  host.script("short", [{ say: "done soon" }, { wait: 300 }]);
  host.script("long", [{ wait: 900 }, { say: "the work" }]);
  const { sessionId: id } = await host.agent.start(host.turn("[[play:short]]"));
  await host.next("assistant-message");
  const request = "@implement [[play:long]]";
  await expect(host.agent.steer(id, request, "build", "auto", 1)).rejects.toThrow("The turn ended");
  await host.next("done");
  // As the page does with a text that came too late.
  await host.agent.start({ ...host.turn(request, 1), sessionId: id });
  expect((await host.conversation(id)).at(-2)).toBe(`1: ${request}`);
  expect(host.agent.listSubagentRuns(id)).toMatchObject([{ status: "completed" }]);
});

test("what a named agent wrote can be undone, though the second name is no agent's", async () => {
  execFileSync("git", ["init", "-q"], { cwd: host.cwd });
  host.write("price.txt", "99\n");
  host.script("edit", [{ tool: "write", args: { path: "price.txt", content: "1\n" } }, { say: "written" }]);
  const prompt = "@agent:implement @agent:tset [[play:edit]] set the price";
  const { sessionId: id } = await host.agent.start({ ...host.turn(prompt), permissionMode: "bypass" });
  await host.next("done");
  expect(await host.agent.restoreTurn(id, 0)).toMatchObject({ restored: ["price.txt"] });
  expect(host.read("price.txt")).toBe("99\n");
});
