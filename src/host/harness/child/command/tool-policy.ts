import { HARNESS_TOOL_IDS } from "../../../../shared/prompts/subagent-names.ts";
import type { AgentMode } from "../../../../shared/timeline/timeline-item.ts";

export const BUILD_TOOLS: readonly string[] = HARNESS_TOOL_IDS;

const CHANGING_TOOLS = ["bash", "edit", "ast_edit", "write"];

/** The same without those that change files or run commands. */
export const PLAN_TOOLS: readonly string[] = BUILD_TOOLS.filter((tool) => !CHANGING_TOOLS.includes(tool));

/** What a read-only subagent or workflow step may use. */
export const READ_ONLY_TOOLS: readonly string[] = PLAN_TOOLS.filter((tool) => tool !== "lsp");

const DELEGATING_TOOLS = [
  "task",
  "subagent_list",
  "subagent_run",
  "subagent_send_message",
  "subagent_resume",
  "subagent_wait",
  "subagent_cancel",
];

/** The tools that a subagent's child gets out of those it was given: it never delegates further. */
export function childToolPolicy(tools: readonly string[], mode: AgentMode): string[] {
  const allowed = [...new Set(tools)].filter(
    (tool) => !DELEGATING_TOOLS.includes(tool) && !tool.startsWith("workflow_"),
  );
  return mode === "plan" ? allowed.filter((tool) => READ_ONLY_TOOLS.includes(tool)) : allowed;
}
