import type { PermissionRequest } from "../../shared/interactions/interaction-requests.ts";
import { asRecord, asString, type JsonRecord } from "../../shared/text/json-values.ts";
import { isInsideProject } from "../files/path-containment.ts";

/** A tool call with its arguments, as the harness names them. */
export interface ToolCall {
  readonly name: string;
  readonly args: JsonRecord;
}

const COMMAND_TOOL = /^(?:bash|shell|exec|command)$/i;
const COMMAND_LINE = "Command: ";
const ELIDED = /\[…\d+ch elided…\]/;

const SAFE_PROGRAMS = new Set(["pwd", "ls", "grep", "head", "tail", "wc", "stat", "which"]);
// Round brackets run a command in some shells, in the middle of another one's arguments.
const SHELL_SYNTAX = /[;&|><`\r\n'"\\$*?[\](){}]/;
const OTHER_PROGRAM = /\b(?:sudo|env|xargs|sh|bash|zsh|fish)\b/i;
const GIT_GLOBAL_OPTIONS = [
  "--no-pager",
  "--literal-pathspecs",
  "--glob-pathspecs",
  "--noglob-pathspecs",
  "--icase-pathspecs",
];
const REV_PARSE_OPTIONS = [
  "--show-toplevel",
  "--git-dir",
  "--absolute-git-dir",
  "--show-prefix",
  "--show-cdup",
  "--is-inside-work-tree",
  "--is-inside-git-dir",
  "--is-bare-repository",
  "--show-superproject-working-tree",
  "--show-object-format",
];

export function isCommandTool(name: string): boolean {
  return COMMAND_TOOL.test(name);
}

/** The shell command that a command tool's ask is about, or "" when it is not known for certain. */
export function permissionCommand(request: PermissionRequest, activeTool?: ToolCall): string {
  if (!isCommandTool(request.tool)) return "";
  return (activeTool && callCommand(activeTool)) || approvalMessageCommand(request.description);
}

/** The command on the last line of an approval's message; "" when the harness has shortened it. */
function approvalMessageCommand(description: string): string {
  const command = commandText(description) ?? "";
  return command.includes("\n") || ELIDED.test(command) ? "" : command;
}

/** Whether the harness has left out the middle of what it shows. */
export const isShortened = (message: string) => ELIDED.test(message);

/** Whether the message is about this call: it shows its command, whole or with the middle left out. */
export function showsCommandOf(message: string, call: ToolCall): "whole" | "shortened" | null {
  const text = commandText(message);
  const command = callCommand(call);
  if (text === null || command === "" || !isCommandTool(call.name)) return null;
  // A command may hold the mark of a shortened one itself: then the text doesn't say which of the two it is.
  if (text === command && !ELIDED.test(text)) return "whole";
  const [head, tail] = text.split(ELIDED);
  if (head === undefined || tail === undefined) return null;
  return command.startsWith(head) && command.endsWith(tail) ? "shortened" : null;
}

/** All that follows the first "Command: " at the start of a line, or null without one. */
function commandText(message: string): string | null {
  const start = commandStart(message);
  return start === -1 ? null : trimBlanks(message.slice(start));
}

/** What the harness itself says in a message: the command, and whatever follows it, is the agent's text. */
export function messageBeforeCommand(message: string): string {
  const start = commandStart(message);
  return start === -1 ? message : message.slice(0, start);
}

function commandStart(message: string): number {
  const line = `\n${message}`.indexOf(`\n${COMMAND_LINE}`);
  return line === -1 ? -1 : line + COMMAND_LINE.length;
}

function callCommand({ args }: ToolCall): string {
  return trimBlanks(asString(args.command) ?? asString(args.cmd) ?? "");
}

/** The arguments of those calls that run exactly this command. */
export function commandCallsFor(calls: readonly ToolCall[], command: string): JsonRecord[] {
  if (command === "") return [];
  return calls
    .filter(({ name, args }) => isCommandTool(name) && trimBlanks(asString(args.command) ?? "") === command)
    .map((call) => call.args);
}

/** What a call adds to its command, a line each: variables, and a folder other than the session's. */
export function commandCallExtras({ env, cwd }: JsonRecord, sessionCwd: string): string[] {
  const lines: string[] = [];
  const variables = asRecord(env);
  if (variables) {
    for (const [name, value] of Object.entries(variables)) lines.push(`Environment: ${name}=${shown(value)}`);
  } else if (env !== undefined && env !== null) {
    lines.push(`Environment: ${JSON.stringify(env)}`);
  }
  if (typeof cwd === "string") {
    const isSessionFolder =
      ["", ".", "./"].includes(cwd.trim()) || withoutEndSlashes(cwd) === withoutEndSlashes(sessionCwd);
    if (!isSessionFolder) lines.push(`Working directory: ${cwd}`);
  } else if (cwd !== undefined && cwd !== null) {
    lines.push(`Working directory: ${JSON.stringify(cwd)}`);
  }
  return lines;
}

/** Whether the ask is about a command that can do nothing but read. */
export function isSafeReadOnlyPermission(
  request: PermissionRequest,
  command = permissionCommand(request),
): boolean {
  if (!isCommandTool(request.tool) || command === "") return false;
  if (SHELL_SYNTAX.test(command) || OTHER_PROGRAM.test(command) || hasForeignBlank(command)) return false;
  const [program = "", ...args] = command.split(/[ \t]+/).filter(Boolean);
  if (program === "git") return safeGit(args);
  if (program === "rg" || program === "file") return args.length > 0 && !args.some(isOption);
  return SAFE_PROGRAMS.has(program);
}

/** What has these programs follow the links that they find on their way. */
const FOLLOWING: Readonly<Record<string, RegExp>> = {
  grep: /^-(?:[^-].*|)[RSO]|^--de/,
  ls: /^-(?:[^-].*|)[LH]|^--de/,
};

/** Whether all that the command names lies in the folder; an option that holds a path counts as outside. */
export function staysInFolder(command: string, folder: string): boolean {
  const [program = "", ...words] = command.split(/[ \t]+/);
  const isInside = (path: string) => !path.startsWith("~") && isInsideProject(path, folder);
  return words.every((word) => {
    if (!isOption(word)) return isInside(word);
    // The name of a file may follow an option's letter, or its equals sign, without a blank.
    const names = word.startsWith("--")
      ? [word.slice(word.indexOf("=") + 1)]
      : [...word].map((_, at) => word.slice(at + 1));
    return !word.includes("/") && !FOLLOWING[program]?.test(word) && names.every(isInside);
  });
}

/**
 * White space that a shell takes for part of a word: "ls", a no-break space and "x" are one program's name,
 * not `ls` with an argument.
 */
export function hasForeignBlank(command: string): boolean {
  return /[^\S \t]/.test(command);
}

/** Without the blanks around it that a shell ignores, and only those. */
export function trimBlanks(text: string): string {
  let start = 0;
  let end = text.length;
  while (start < end && isBlank(text[start])) start++;
  while (end > start && isBlank(text[end - 1])) end--;
  return text.slice(start, end);
}

const isBlank = (character: string | undefined) =>
  character === " " || character === "\t" || character === "\n";

function safeGit(tokens: readonly string[]): boolean {
  const verbAt = tokens.findIndex((token) => !isOption(token));
  if (verbAt === -1 || !tokens.slice(0, verbAt).every((option) => GIT_GLOBAL_OPTIONS.includes(option))) {
    return false;
  }
  const args = tokens.slice(verbAt + 1);
  switch (tokens[verbAt]) {
    case "status":
      return safeGitOptions(args, ["--short"]);
    case "log":
      return safeGitOptions(args, ["--oneline"], /^-\d+$/);
    case "show":
      return args.length === 1 && args.every((object) => !isOption(object) && object.includes(":"));
    case "rev-parse":
      return safeGitOptions(args, REV_PARSE_OPTIONS);
    case "ls-files":
      return safeGitOptions(args, []);
    default:
      return false;
  }
}

function safeGitOptions(args: readonly string[], allowed: readonly string[], additional?: RegExp): boolean {
  const end = args.indexOf("--");
  const options = (end === -1 ? args : args.slice(0, end)).filter(isOption);
  return options.every((option) => allowed.includes(option) || additional?.test(option));
}

const isOption = (token: string) => token.startsWith("-");
const shown = (value: unknown) => (typeof value === "string" ? value : JSON.stringify(value));
const withoutEndSlashes = (path: string) => path.replace(/(?<![\\/])[\\/]+$/, "");
