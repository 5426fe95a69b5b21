import { chmodSync, existsSync, readFileSync, writeFileSync } from "node:fs";
import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";
import { childToolPolicy } from "../../harness/child/command/tool-policy.ts";
import type { HarnessSpawn, PreparedHarnessSpawn } from "../../harness/child/preparation/prepared-spawn.ts";
import type { SubagentChildPolicy } from "../../runners/session-runner.ts";
import { subagentModelUnavailable } from "../messages.ts";

/** Narrows a child's start to what its subagent policy allows: model, tools and instructions. */
export function subagentSpawn(
  prepared: PreparedHarnessSpawn,
  preferredModel: string | undefined,
  policy: SubagentChildPolicy,
  mode: AgentMode,
): HarnessSpawn {
  const selector = preferredModel?.trim() || prepared.modelId;
  const selection =
    selector === prepared.modelId
      ? { ...prepared, modelId: prepared.providerModelId }
      : prepared.modelSelections.find((candidate) => candidate.selector === selector);
  if (!selection) throw new Error(subagentModelUnavailable());
  return {
    ...prepared,
    modelId: selector,
    providerId: selection.providerId,
    providerModelId: selection.modelId,
    contextWindow: selection.contextWindow || prepared.contextWindow,
    tools: childToolPolicy(policy.tools, mode),
    systemPrompt: policy.systemPrompt,
    ...(policy.thoughtLevel && { thoughtLevel: policy.thoughtLevel }),
  };
}

/** Switches the harness's optional tools on or off in the child's own configuration. */
export function configureSubagentTools({ configFile, tools = [] }: HarnessSpawn): void {
  if (!existsSync(configFile)) return;
  let config = readFileSync(configFile, "utf8");
  config = withSetting(config, "tools", "xdev", "false");
  config = withSetting(config, "astGrep", "enabled", String(tools.includes("ast_grep")));
  config = withSetting(config, "astEdit", "enabled", String(tools.includes("ast_edit")));
  config = withSetting(config, "inspect_image", "mode", tools.includes("inspect_image") ? "on" : "off");
  writeFileSync(configFile, config, { mode: 0o600 });
  chmodSync(configFile, 0o600);
}

/** Sets a value in the first line of a section, which is where the host's own configuration has these settings. */
function withSetting(config: string, section: string, key: string, value: string): string {
  const present = new RegExp(`^${section}:\\n[ \\t]+${key}:[ \\t]*(?:true|false|auto|on|off)$`, "m");
  const setting = `${section}:\n  ${key}: ${value}`;
  return present.test(config) ? config.replace(present, setting) : `${config}\n${setting}\n`;
}
