export const SUBAGENT_COLORS = [
  "accent",
  "blue",
  "green",
  "amber",
  "purple",
  "pink",
  "teal",
  "neutral",
] as const;
export type SubagentColor = (typeof SUBAGENT_COLORS)[number];

/** "inherit" means the level of the parent conversation. */
export const SUBAGENT_THOUGHT_LEVELS = [
  "inherit",
  "off",
  "minimal",
  "low",
  "medium",
  "high",
  "xhigh",
  "max",
] as const;
export type SubagentThoughtLevel = (typeof SUBAGENT_THOUGHT_LEVELS)[number];

/** The harness's own tools that a session may use. */
export const HARNESS_TOOL_IDS = [
  "read",
  "bash",
  "edit",
  "ast_grep",
  "ast_edit",
  "ask",
  "glob",
  "grep",
  "lsp",
  "inspect_image",
  "todo",
  "write",
] as const;

export const SUBAGENT_TOOL_IDS = [...HARNESS_TOOL_IDS, "browser_use"] as const;
export type SubagentToolId = (typeof SUBAGENT_TOOL_IDS)[number];

const TERMINAL_SUBAGENT_STATES = ["completed", "failed", "cancelled", "interrupted"] as const;
export type TerminalSubagentState = (typeof TERMINAL_SUBAGENT_STATES)[number];

const MAX_NAME_PART = 64;
/** "plugin@marketplace:agent", each part at its longest. */
export const MAX_SUBAGENT_NAME_LENGTH = MAX_NAME_PART + 1 + MAX_NAME_PART + 1 + MAX_NAME_PART;

/** "plugin@marketplace". */
const PLUGIN_ID_SOURCE = "[a-z0-9][a-z0-9-]{0,63}@[a-z0-9][a-z0-9-]{0,63}";

// Sources for other patterns, which need the u flag.
export const SUBAGENT_NAME_SOURCE = `(?:${PLUGIN_ID_SOURCE}:)?[a-z0-9]+(?:-[a-z0-9]+)*`;
/**
 * Matches "@name" or "@agent:name": group 1 is the marker, group 2 the name. Only to be used at the start of a text
 * or after white space.
 */
export const SUBAGENT_MENTION_SOURCE = `@(agent:)?(${SUBAGENT_NAME_SOURCE})(?=$|[\\s,!?;:]|\\.+(?=$|[\\s,!?;:)\\]}"']))`;

const WHOLE_NAME = new RegExp(`^${SUBAGENT_NAME_SOURCE}$`, "u");
const WHOLE_PLUGIN_ID = new RegExp(`^${PLUGIN_ID_SOURCE}$`, "u");

/** Whether the value is the id of a plugin, as agents from plugins have it. */
export const isAgentPluginId = (id: unknown): id is string =>
  typeof id === "string" && WHOLE_PLUGIN_ID.test(id);

export function validSubagentInvocationName(name: string): boolean {
  if (name.length > MAX_SUBAGENT_NAME_LENGTH || !WHOLE_NAME.test(name)) return false;
  return name.length - (name.lastIndexOf(":") + 1) <= MAX_NAME_PART;
}

export function isSubagentRunTerminal(status: unknown): status is TerminalSubagentState {
  return (TERMINAL_SUBAGENT_STATES as readonly unknown[]).includes(status);
}
