import type { PermissionRequest } from "../interactions/interaction-requests.ts";
import { t } from "../language/ui-language.ts";
import type { ActivityState } from "../protocol/shell-protocol.ts";
import { cutText } from "../text/cut-text.ts";
import { asRecord, asString } from "../text/json-values.ts";
import { ActivityCopy } from "./activity-copy.ts";

const FAMILIES = {
  bash: "shell",
  execute: "shell",
  run_command: "shell",
  read: "read",
  read_file: "read",
  write: "write",
  write_file: "write",
  edit: "edit",
  edit_file: "edit",
  patch: "edit",
  apply_patch: "edit",
  ast_edit: "edit",
  grep: "grep",
  search_files: "grep",
  glob: "glob",
  glob_files: "glob",
  list: "list",
  list_dir: "list",
  webfetch: "webfetch",
  websearch: "websearch",
  web_search: "websearch",
  task: "task",
  agent: "task",
  subtask: "task",
  todowrite: "todo",
  todoread: "todo",
  todo: "todo",
  skill: "skill",
} as const;

export type ToolFamily = (typeof FAMILIES)[keyof typeof FAMILIES] | "generic";

// Names of symbols, drawn by the page and the tray.
const ICONS: Readonly<Record<ToolFamily, string>> = {
  shell: "terminal",
  read: "doc.text",
  write: "pencil",
  edit: "pencil",
  grep: "magnifyingglass",
  glob: "magnifyingglass",
  list: "folder",
  webfetch: "globe",
  websearch: "binoculars",
  task: "cpu",
  todo: "checklist",
  skill: "puzzlepiece.extension",
  generic: "wrench.and.screwdriver",
};
const OTHER_ICONS = new Map([
  ["glob_files", "folder.badge.questionmark"],
  ["question", "questionmark.bubble"],
]);

const PATH_KEYS = ["path", "file_path", "filePath", "file", "dir", "directory"];
const COMMAND_KEYS = ["command", "cmd", "description"];

const COMMAND_LENGTH = 44;
const TOOL_NAME_LENGTH = 24;
const FILE_NAME_LENGTH = 34;
/** These texts are made anew at every event, and a call's arguments may have megabytes. */
const MAX_READ = 4096;

/** The text and symbol for a running tool call. */
export function describeTool(tool: string, args: unknown): { label: string; icon: string } {
  return { label: toolLabel(tool, args), icon: toolIcon(tool) };
}

function toolLabel(tool: string, args: unknown): string {
  const path = toolPath(args);
  const file = path && fileLabel(path);
  const family = toolFamily(tool);
  switch (family) {
    case "shell":
      return ActivityCopy.runningCommand(head(toolCommand(args), COMMAND_LENGTH));
    case "write":
    case "edit":
      return ActivityCopy.editingFile(file);
    case "read":
      return ActivityCopy.readingFile(file);
    case "list":
      return ActivityCopy.exploringFolder(file);
    case "grep":
    case "glob":
      return ActivityCopy.activitySearchingProject();
    case "webfetch":
    case "websearch":
      return ActivityCopy.activitySearchingWeb();
    case "task":
      return ActivityCopy.activityDelegating();
    case "todo":
      return ActivityCopy.activityOrganizingPlan();
    case "skill":
      return ActivityCopy.activityPreparingSkill();
    case "generic":
      return ownToolLabel(tool) ?? ActivityCopy.usingTool(head(toolName(tool), TOOL_NAME_LENGTH));
  }
}

/** The texts for the workbench's own tools. */
function ownToolLabel(tool: string): string | undefined {
  if (/^(?:subagent|workflow)_(?:run|resume|wait)$/.test(tool)) return ActivityCopy.activityDelegating();
  const known = OWN_TOOLS.find(([beginning]) => tool.startsWith(beginning));
  return known && ActivityCopy.usingTool(known[1]());
}

const OWN_TOOLS: readonly (readonly [beginning: string, name: () => string])[] = [
  ["browser_", () => t("o navegador", "the browser")],
  ["whiteboard_", () => t("o quadro", "the whiteboard")],
  ["schedule_", () => t("a agenda", "the schedules")],
  ["workflow_", () => t("os fluxos", "the workflows")],
  ["subagent_", () => t("os subagentes", "the subagents")],
  ["read_session_context", () => t("outra sessão", "another session")],
];

/** The readable name of a tool: "mcp__github_create_issue" belongs to a connector. */
export const toolName = (tool: string) => tool.replace(/^mcp__/, "").replace(/__/g, " · ");

/**
 * The call that an agent asks permission for, when its title only repeats the tool's name. A command or a path speaks for
 * itself; the arguments of other tools say nothing without the tool.
 */
export function askedCall({ title, tool, description, resources }: PermissionRequest): string | undefined {
  if (title !== `Allow tool ${tool}?`) return undefined;
  const what = description || (resources[0] ?? "");
  return toolFamily(tool) === "generic" ? `${toolName(tool)} ${what}`.trim() : what;
}

export function toolFamily(tool: string): ToolFamily {
  const name = tool.toLowerCase();
  return Object.hasOwn(FAMILIES, name) ? FAMILIES[name as keyof typeof FAMILIES] : "generic";
}

/** Whether the tool changes the files that its call names. */
export const changesFiles = (tool: string) => ["edit", "write"].includes(toolFamily(tool));

export const toolIcon = (tool: string) => OTHER_ICONS.get(tool.toLowerCase()) ?? ICONS[toolFamily(tool)];

/** The path in a call's arguments, unchanged; "" when there is none. */
export const toolPath = (args: unknown) => firstText(args, PATH_KEYS);

/** The command of a shell call, or the agent's description of it; "" when there is none. */
export const toolCommand = (args: unknown) => firstText(args, COMMAND_KEYS);

/**
 * Finds the waiting call that a card asks about. The agent only gives the tool's name and a description, which has the
 * call's command or path in it. If it has several in it, the longest is meant: "data.ts" also contains "a.ts". Of two
 * that say the same, the agent asks about the first one first.
 */
export function callAskedFor<Call extends { name: string; args: unknown }>(
  waiting: readonly Call[],
  { tool, description }: { tool: string; description: string },
): Call | undefined {
  const named = ({ args }: Call) => {
    const subject = toolCommand(args) || toolPath(args);
    return description.includes(subject) ? subject.length : 0;
  };
  const calls = waiting.filter(({ name }) => name === tool);
  return calls.sort((one, other) => named(other) - named(one))[0];
}

function firstText(args: unknown, keys: readonly string[]): string {
  const record = asRecord(args);
  for (const key of keys) {
    const text = record && Object.hasOwn(record, key) ? asString(record[key]) : null;
    if (text !== null) return text;
  }
  return "";
}

/** The last part of a path, cut in the middle when it is long. */
export function fileLabel(path: string): string {
  return middle(path.slice(-MAX_READ).split(/[/\\]/).filter(Boolean).at(-1) ?? path, FILE_NAME_LENGTH);
}

function middle(text: string, limit: number): string {
  if (text.length <= limit || limit <= 5) return text;
  const start = Math.trunc(limit / 2) - 1;
  return `${text.slice(0, start)}…${text.slice(text.length - (limit - start - 1))}`;
}

const head = (text: string, limit: number) =>
  cutText(text.slice(0, MAX_READ).replace(/\s+/g, " ").trim(), limit).trim();

/** The symbol of a state when no event provides one. */
export function iconFor(state: ActivityState): string {
  return STATE_ICONS[state];
}

const STATE_ICONS: Record<ActivityState, string> = {
  idle: "circle",
  running: "circle.dotted",
  waiting: "questionmark.circle.fill",
  finished: "checkmark.circle",
  failed: "exclamationmark.triangle",
};
