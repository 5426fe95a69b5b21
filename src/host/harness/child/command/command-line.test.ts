/*
 * Pins down what a harness child is told on its command line and which tools it may have, and how
 * its errors are worded for the person. The argument tests compare exact positions, so a new or
 * moved flag in `harnessSpawnArgs` breaks them.
 */
import { expect, test } from "vitest";
import { productHarnessError } from "../harness-names.ts";
import { preparedSpawn } from "../scripted-child.fixture.ts";
import { appendedSystemPrompt, harnessSpawnArgs } from "./command-line.ts";
import { PLAN_SYSTEM_PROMPT } from "./plan-prompt.ts";
import { childToolPolicy } from "./tool-policy.ts";

test("a session's child", () => {
  // The permission mode "auto" has no counterpart in the harness and becomes "write".
  expect(harnessSpawnArgs("build", "auto", preparedSpawn("/run"))).toEqual([
    ...["--provider", "vorq", "--models", "vorq/practice"],
    ...["--tools", "read,bash,edit,ast_grep,ast_edit,ask,glob,grep,lsp,inspect_image,todo,write"],
    ...["--no-extensions", "--no-skills", "--no-rules", "--no-title", "--approval-mode", "write"],
  ]);
  const planning = harnessSpawnArgs("plan", "bypass", preparedSpawn("/run"));
  expect(planning).toContain("read,ast_grep,ask,glob,grep,lsp,inspect_image,todo");
  // Without a thinking level, the prompt is the last argument.
  expect(planning.slice(-4)).toEqual([
    "--approval-mode",
    "yolo",
    "--append-system-prompt",
    PLAN_SYSTEM_PROMPT,
  ]);
});

test("a subagent's child", () => {
  // `browser_use` is filtered out, which leaves an empty list and not a missing one: the build
  // tools don't step in, and `--no-tools` is added. The prompt file wins over the prompt text.
  const spawn = preparedSpawn("/run", {
    tools: ["browser_use"],
    connectorsDir: "/connectors",
    systemPromptFile: "/run/system-prompt.md",
    systemPrompt: "in the file",
    thoughtLevel: "low",
  });
  const words = harnessSpawnArgs("build", "always-ask", spawn);
  expect(words.slice(4, 6)).toEqual(["--tools", ""]);
  expect(words.slice(-8)).toEqual([
    ...["always-ask", "-e", "/connectors", "--no-tools"],
    ...["--append-system-prompt", "/run/system-prompt.md", "--thinking", "low"],
  ]);
});

test("the rules of plan mode come before the session's own prompt", () => {
  expect(appendedSystemPrompt("plan", { systemPrompt: "Mine." })).toBe(`${PLAN_SYSTEM_PROMPT}\n\nMine.`);
  expect(appendedSystemPrompt("build", {})).toBe("");
});

test("the agent gets no instructions that nobody sees", () => {
  const flag = "\u{1f3f4}\u{e0067}\u{e0062}\u{e0065}\u{e006e}\u{e0067}\u{e007f}";
  // The unseen characters inside the flag are part of a visible emoji and must survive; the two
  // after it belong to nothing and are removed.
  const systemPrompt = `Hi${flag}\u{e0041}\u{e0042}!`;
  expect(appendedSystemPrompt("build", { systemPrompt })).toBe(`Hi${flag}!`);
});

test("a child never delegates, and only reads in plan mode", () => {
  // The repeated "read" must come out once.
  const tools = ["read", "read", "task", "subagent_run", "workflow_run", "bash", "lsp", "mcp__notes_find"];
  expect(childToolPolicy(tools, "build")).toEqual(["read", "bash", "lsp", "mcp__notes_find"]);
  expect(childToolPolicy(tools, "plan")).toEqual(["read"]);
});

// Only whole words are replaced, in any letter case, so `omp_tool` stays. "OMP" alone gains the
// word "agent", but not where the sentence already has it.
test.each([
  ["OMP failed", "VORQ Code agent failed"],
  ["the omp agent: oh my pi, OH-MY-PI", "the VORQ Code agent: VORQ Code, VORQ Code"],
  ["o agente omp parou", "o agente do VORQ Code parou"],
  ["compile omp_tool", "compile omp_tool"],
])("%j reads %j", (message, shown) => expect(productHarnessError(message)).toBe(shown));

test("an endless error of a model's server is cut, since drawing it would stop the window", () => {
  expect(productHarnessError("no ".repeat(1_000_000)).length).toBeLessThan(10_000);
});
