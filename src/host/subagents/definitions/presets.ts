/*
 * Builds the bundled roles once, while the module loads, and hands out copies of them. A row of
 * PRESETS gives only what sets a role apart; preset() adds the shared defaults, the reading tools
 * and the prompt filed under the same name. bundledSubagents() then attaches the source and a
 * revision to each copy.
 */
import type { SubagentDefinition, SubagentInfo } from "../../../shared/subagents/subagent-definition.ts";
import { subagentInfo, subagentRevision } from "./definition-file.ts";
import { PRESET_PROMPTS } from "./preset-prompts.ts";

/**
 * This and DEFAULTS must stand above PRESETS: preset() reads both while that list is being built,
 * and a const declared further down would still be uninitialized.
 */
const READ_TOOLS = ["read", "ast_grep", "glob", "grep", "inspect_image"];

const DEFAULTS = {
  schemaVersion: 1,
  enabled: true,
  model: "inherit",
  thoughtLevel: "inherit",
  maxTurns: 20,
  timeoutSeconds: 600,
} as const;

const PRESETS: readonly SubagentDefinition[] = [
  preset("pr-review", "blue", "Review a supplied diff and surrounding code for actionable defects.", []),
  preset(
    "business-requirements",
    "purple",
    "Define scope, acceptance criteria, edge cases and open questions from the request and repository.",
    ["ask"],
  ),
  preset(
    "qa-bugs",
    "amber",
    "Reproduce failures and run relevant tests, then report expected and actual behavior with evidence.",
    ["bash", "ask"],
  ),
  preset(
    "performance",
    "teal",
    "Run a bounded, repeatable local benchmark and report measurements, baseline and likely bottlenecks.",
    ["bash", "ask"],
  ),
  preset(
    "implement",
    "accent",
    "Implement requested code changes and bug fixes, then run focused checks and report the results.",
    ["bash", "edit", "ast_edit", "write", "ask"],
  ),
  preset(
    "design",
    "pink",
    "Design and implement polished, responsive frontend interfaces, then inspect them in the browser.",
    ["bash", "edit", "ast_edit", "write", "ask", "browser_use"],
  ),
  preset(
    "test",
    "green",
    "Test user flows in the browser and run focused automated checks, then report failures with evidence.",
    ["bash", "ask", "browser_use"],
  ),
];

/** The bundled roles, without the person's changes. */
export function bundledSubagents(): SubagentInfo[] {
  // The clone keeps a caller who changes its result, such as the tools array, from changing
  // PRESETS for later calls.
  return PRESETS.map((definition) =>
    subagentInfo(
      structuredClone(definition),
      { scope: "preset", path: `bundled:${definition.name}` },
      subagentRevision(JSON.stringify(definition)),
    ),
  );
}

/**
 * Typing the name as a key of PRESET_PROMPTS makes a role without a prompt a compile error.
 * "pr-review" ends with the five reading tools alone, "design" with eleven.
 */
function preset(
  name: keyof typeof PRESET_PROMPTS,
  color: SubagentDefinition["color"],
  description: string,
  furtherTools: readonly string[],
): SubagentDefinition {
  return {
    ...DEFAULTS,
    name,
    description,
    color,
    tools: [...READ_TOOLS, ...furtherTools],
    systemPrompt: PRESET_PROMPTS[name].join("\n\n"),
  };
}
