/*
 * Runs whole turns of an agent on a real host and judges them by the timeline, the traces and the
 * files that are left. A turn is begun with host.agent.start(), and host.next() waits for the
 * event that the test needs next.
 */
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createPermissionGovernor } from "../permissions/governor.ts";
import { permissionPattern } from "../permissions/patterns/ask-pattern.ts";
import { configureExecutionTrace } from "../traces/configuration.ts";
import { listExecutionTraces, readExecutionTrace } from "../traces/read-traces.ts";
import { RealHost } from "./real-host.fixture.ts";

let host: RealHost;
beforeEach(async () => {
  host = await RealHost.open();
});
afterEach(() => host.close());

/**
 * Waits for the end of one turn, so it is called once per started turn. It gives an empty text if
 * the last entry isn't the assistant's.
 */
async function lastAnswer(id: string): Promise<string> {
  await host.next("done");
  const last = (await host.agent.timeline(id)).entries.at(-1);
  return last?.kind === "assistant" ? last.text : "";
}

test("an agent reads another session, asks the person, and leaves a trace", async () => {
  const earlier = await host.agent.start(host.turn("create door.txt with a coat of green paint"));
  await lastAnswer(earlier.sessionId);
  // Switched on after the first session, whose turn is therefore not among the traces expected
  // below.
  configureExecutionTrace({ enabled: true, capturePrompts: true });

  // As after a restart: the session has no child.
  await host.restart();
  const prompt = `what colour is the door? [#Door](#session:${earlier.sessionId})`;
  const { sessionId: id } = await host.agent.start(host.turn(prompt));
  expect(await lastAnswer(id)).toMatch(/From the other task: ".*green paint/);
  expect((await host.agent.timeline(id)).entries[0]).toMatchObject({ kind: "user", text: prompt });

  await host.agent.start({ ...host.turn("ask me", 1), sessionId: id });
  // The turn stands still until the question is answered, so the reply must come before waiting
  // for its end.
  const { request } = await host.next("question-asked");
  await host.agent.replyQuestion(id, request.id, [["Blue"]]);
  expect(await lastAnswer(id)).toContain("You answered: Blue");

  const { items } = listExecutionTraces({ sessionId: id });
  expect(items.map(({ turnId, outcome }) => [turnId, outcome])).toEqual([
    ["turn-3", "success"],
    ["turn-2", "success"],
  ]);
  // The newest trace comes first, so item 1 is turn-2, the one that read the other session.
  const { events } = readExecutionTrace({ traceId: items[1]?.traceId ?? "" });
  expect(events.find(({ name }) => name === "prompt_dispatched")?.content?.prompt).toContain(prompt);
  expect(events.filter(({ kind }) => kind === "tool")).toMatchObject([
    { phase: "started", name: "read_session_context" },
    { phase: "completed", name: "read_session_context", outcome: "success" },
  ]);
});

test("a rule made in one repository runs nothing that another one names", async () => {
  const command = "git diff";
  const git = (cwd: string, ...words: string[]) => execFileSync("git", words, { cwd });
  const own = join(host.root, "own");
  mkdirSync(own);
  git(own, "init", "-q");
  const request = { ...{ id: "1", sessionID: "s", tool: "bash", title: "" }, description: command };
  const pattern = permissionPattern({ ...request, resources: [], grantKey: "k" }, own, command, own);
  // Allows "git diff" for the user, with a pattern that was made in "own".
  createPermissionGovernor().write({ pattern, repoRoot: own, scope: "user", decision: "allow" });

  // Git runs the program named in core.fsmonitor when it looks for changes, so here the same "git
  // diff" would create "ran".
  git(host.cwd, "config", "core.fsmonitor", "touch ../ran; false");
  host.script("s", [{ tool: "bash", args: { command } }, { say: "end" }]);
  await host.agent.start({ ...host.turn("[[play:s]]"), permissionMode: "auto" });
  // The person is asked in spite of the rule and the "auto" mode. The missing file shows that
  // nothing ran before that.
  await host.next("permission-asked");
  expect(existsSync(join(host.root, "ran"))).toBe(false);
});
