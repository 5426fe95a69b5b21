/*
 * Starts children through a TestEngine and checks what each is given (system prompt, tools,
 * configuration, connectors) and what happens when it reaches its limit or ends. Each test assigns
 * its own engine to the shared `host`, which is closed after the test. The subagent tests also
 * share one policy and one parent, whose work record lives as long as the module.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test } from "vitest";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import type { HarnessSpawn } from "../../harness/child/preparation/prepared-spawn.ts";
import type { SubagentChildPolicy } from "../../runners/session-runner.ts";
import { whiteboardTools } from "../../tools/whiteboard.ts";
import type { ParentEngine } from "../state/engine.ts";
import { newWork } from "../state/turns/turn-work.ts";
import { TestEngine } from "../test-engine.fixture.ts";

setLanguage("en");
let host: TestEngine;
afterEach(() => host.close());

const policy: SubagentChildPolicy = {
  runId: "run",
  parentSessionId: "parent",
  parentTurnId: "turn",
  systemPrompt: "You review.",
  tools: ["read", "ast_grep", "write", "task"],
  maxTurns: 1,
};
/**
 * Not reset between tests: a path recorded here stays for later ones, so an exact check of
 * `work.paths` depends on what ran before.
 */
const work = newWork();
const parent: ParentEngine = { memory: () => null, work: () => work, family: new Set() };
const spawnOf = ({ started }: { started: Record<string, unknown> }) => started.prepared as HarnessSpawn;

test("a top-level child is told the folder's instructions, then what its tools are for", async () => {
  const whiteboard = whiteboardTools({
    read: async () => ({ board: {} }),
    apply: async () => ({ board: {} }),
  });
  host = new TestEngine({ sessionTools: [whiteboard] }, { loadInstructions: async () => "Be kind." });
  const { child } = await host.start({ mode: "plan" });
  const { systemPromptFile = "", instructions } = spawnOf(child);
  // The order is fixed: mode text, folder instructions, tool prompts, with blank lines between.
  // Since `.` matches no line break, "whiteboard" must stand in the first line after the
  // instructions.
  expect(readFileSync(systemPromptFile, "utf8")).toMatch(
    /^Plan mode is active[\s\S]*\n\nBe kind\.\n\n.*whiteboard/,
  );
  expect(instructions).toBe("Be kind.");
});

test("a subagent's child gets the model, tools and words of its policy, and its work counts for the parent", async () => {
  host = new TestEngine({ parent }, { loadInstructions: async () => "Be kind." });
  const config = join(host.folder, "config.yml");
  writeFileSync(config, "tools:\n  xdev: true\n  approval:\nastGrep:\n  enabled: true\n");
  const { id, child } = await host.start({ subagentChild: policy });
  const { tools, systemPromptFile = "" } = spawnOf(child);
  // Of the policy's four tools, "task" is dropped. "Be kind." is absent because spawnChild loads a
  // folder's instructions only for a top-level child.
  expect([tools, readFileSync(systemPromptFile, "utf8")]).toEqual([
    ["read", "ast_grep", "write"],
    "You review.",
  ]);
  // This policy has no preparedSpawn, so no copy is made and the file in the host's folder is
  // itself rewritten. Existing lines keep their place, xdev is switched off, and the missing
  // sections are appended.
  expect(readFileSync(config, "utf8")).toBe(
    "tools:\n  xdev: false\n  approval:\nastGrep:\n  enabled: true\n" +
      "\nastEdit:\n  enabled: false\n\ninspect_image:\n  mode: off\n",
  );
  expect(host.registry.getEntry(id)?.subagent).toEqual({
    runId: "run",
    parentSessionId: "parent",
    parentTurnId: "turn",
  });
  child.write({
    type: "tool_execution_end",
    toolCallId: "1",
    toolName: "write",
    result: { details: { path: "a" } },
  });
  expect([...work.paths]).toEqual(["a"]);
  // Without a subagentChild policy, a request cannot continue a subagent's session by its id.
  await expect(host.engine.start(host.turn({ sessionId: id }))).rejects.toThrow("their parent conversation");

  // With maxTurns at 1, this first answer uses up the limit, yet its stop reason calls for another
  // one. The turn therefore ends with an error and the child is stopped.
  child.say("and more", { stopReason: "toolUse", ends: false });
  expect([host.of("error")[0]?.message, child.alive]).toEqual([
    "The subagent reached its turn limit.",
    false,
  ]);
  // With a preparedSpawn, prepareRecord skips engine.prepareSpawn and works on a snapshot of the
  // captured one. The instructions are added by hand, as the first child's spawn had none.
  const captured = { ...policy, preparedSpawn: { ...spawnOf(child), instructions: "Be kind." } };
  await expect(host.engine.start(host.turn({ subagentChild: captured, model: "no/such" }))).rejects.toThrow(
    "unavailable to the subagent",
  );
  const next = spawnOf((await host.start({ subagentChild: captured })).child);
  // The parent's instructions are in the policy's prompt already.
  expect(readFileSync(next.systemPromptFile ?? "", "utf8")).toBe("You review.");
});

test("a subagent is told in time that its answers run out", async () => {
  host = new TestEngine({ parent });
  const { child } = await host.start({ subagentChild: { ...policy, maxTurns: 6 } });
  const answer = () => child.say("I read on.", { stopReason: "toolUse", ends: false });
  answer();
  expect(child.received.some(({ type }) => type === "steer")).toBe(false);
  answer();
  answer();
  // Three of six answers are used, so 3 are left. The array match also fixes the count: exactly
  // one steer was sent.
  expect(child.received.filter(({ type }) => type === "steer")).toMatchObject([
    { message: expect.stringContaining("3 answers left") },
  ]);
});

test.each<[string, SubagentChildPolicy | undefined, boolean]>([
  ["a top-level child starts without them", undefined, true],
  ["a subagent's child does not start", policy, false],
])("connectors that fail: %s", async (_, subagentChild, starts) => {
  const failing = () => Promise.reject(new Error("no server"));
  host = new TestEngine({ restrictConnectors: failing });
  // The file only has to exist: without it startConnectors returns early and the failing function
  // is never called.
  writeFileSync(join(host.folder, "mcp.json"), "{}");
  const outcome = await host.engine
    .start(host.turn({ ...(subagentChild && { subagentChild }) }))
    .catch(String);
  // `catch(String)` turns a rejection into text, so one comparison covers both cases. The
  // top-level child starts because startConnectors keeps the failure as a message; with a policy
  // it rethrows.
  expect(outcome).toEqual(starts ? { sessionId: "session-1", model: "default/model" } : "Error: no server");
});

test("a child that ends takes its connectors with it", async () => {
  const ended: string[] = [];
  const connectors = {
    tools: [],
    execute: async () => ({}),
    forModel: () => ({ content: [] }),
    dispose: () => void ended.push("ended"),
  };
  host = new TestEngine({ restrictConnectors: async () => connectors });
  writeFileSync(join(host.folder, "mcp.json"), "{}");
  const { child } = await host.start();
  child.kill();
  // The first child's connectors are disposed of by childDied. If the second child dies before it
  // has a record, childDied is not called, and the catch in spawnChild must dispose of them
  // instead; hence two entries.
  host.harness.onStart = (next) => next.kill();
  await expect(host.engine.start(host.turn())).rejects.toThrow();
  expect(ended).toEqual(["ended", "ended"]);
});
