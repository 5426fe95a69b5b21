/*
 * Collects the guidance for the host's tools that goes into the system prompt, depending on what
 * the engine has and on whether the agent is a top-level one.
 */
import { BROWSER_CHILD_SYSTEM_PROMPT, BROWSER_SYSTEM_PROMPT } from "../../tools/browser.ts";
import { SUBAGENT_SYSTEM_PROMPT } from "../../tools/delegation/delegation-guidance.ts";
import { WORKFLOW_SYSTEM_PROMPT } from "../../tools/delegation/workflow-guidance.ts";
import type { Engine } from "../state/engine.ts";

/** The system prompt's part about the host's tools. `tools` are those of a subagent. */
export function hostToolPrompts(
  engine: Engine,
  { topLevel, tools }: { topLevel: boolean; tools: readonly string[] },
): string[] {
  const { browser, sessionTools = [], subagents } = engine;
  const prompts: string[] = [];
  if (browser && topLevel) prompts.push(BROWSER_SYSTEM_PROMPT);
  else if (browser && tools.includes("browser_use")) prompts.push(BROWSER_CHILD_SYSTEM_PROMPT);
  // A subagent ends here with the browser's child prompt at the most, and only if `browser_use` is
  // among its tools.
  if (!topLevel) return prompts;
  if (subagents) prompts.push(SUBAGENT_SYSTEM_PROMPT);
  if (subagents?.workflows) prompts.push(WORKFLOW_SYSTEM_PROMPT);
  // `flatMap` drops the empty array, so session tools without guidance leave no gap in the list.
  return [...prompts, ...sessionTools.flatMap(({ guidance }) => guidance ?? [])];
}
