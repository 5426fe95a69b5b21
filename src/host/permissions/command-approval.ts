import { resolve } from "node:path";
import type { PermissionRequest } from "../../shared/interactions/interaction-requests.ts";
import { asRecord, asString, type JsonRecord } from "../../shared/text/json-values.ts";
import { isInsideProject, isWithin, pathInside, placeBehind } from "../files/path-containment.ts";
import { isExecutable } from "../harness/child/command/executable.ts";

/** A tool call with its arguments, as the harness reports it. */
export interface ToolCall {
  /** Only known of calls in flight. */
  callId?: string;
  readonly name: string;
  readonly args: JsonRecord;
}

const COMMAND_TOOL = /^(?:bash|shell|exec|command)$/i;
const COMMAND_LINE = "Command: ";
/** A command may be a whole file, and each word costs a look at the disk. */
const MAX_WORDS = 500;
const MAX_PATH = 1000;
const ELIDED = /\[…\d+ch elided…\]/;

/**
 * Characters without a special meaning in any shell. "~" is allowed only after the name of a revision, "#" only
 * inside a word, and "!" only where the shell can't expand it to an earlier command.
 */
const PLAIN_TEXT = /^(?:[\p{L}\p{M}\p{N} \t_.,:=@+/%^-]|(?<=[\p{L}\p{N}^~])~|(?<=[^ \t])#|!(?=[ \t=]|$))*$/u;
/** Characters that the Windows shell replaces or removes. */
const CHANGED_ON_WINDOWS = /[%^!]/;
/**
 * Programs that only read, with the options that need no approval. Other programs follow links out of the folder,
 * read files named in a file, or are unknown.
 */
const SAFE_PROGRAMS: ReadonlyMap<string, RegExp> = new Map([
  ["pwd", /^-[LP]$/],
  ["which", /^-a$/],
  ["stat", /^-[A-Za-z]+$|^--(?:file-system|format|printf|terse)\b/],
  ["wc", /^-[cLlmw]+$|^--(?:bytes|chars|lines|max-line-length|words)$/],
  ["head", /^-(?:\d+|[qv]*(?:[cn][+-]?\w*)?)$|^--(?:bytes|lines|quiet|silent|verbose)(?:=[+-]?\w+)?$/],
  [
    "tail",
    /^-(?:\d+|[fFqrv]*(?:[cn][+-]?\w*)?)$|^--(?:bytes|follow|lines|quiet|silent|verbose)(?:=[+-]?\w+)?$/,
  ],
  [
    "ls",
    /^-[1AaBbCcdFfGghiklmnopQqRrSstUuvXx]+$|^--(?:all|almost-all|classify|color|directory|file-type|format|full-time|group-directories-first|human-readable|inode|no-group|recursive|reverse|size|sort|time|time-style)(?:=.*)?$/,
  ],
  [
    "grep",
    /^-[abcEFGHhIiLlnoPqrsTUvwxyZz\d]*(?:[ABCm]\d*|e.*)?$|^--(?:(?:after|before)-context|byte-offset|colou?r|context|count|exclude|exclude-dir|(?:basic|extended|perl)-regexp|files-with(?:out)?-match(?:es)?|fixed-strings|ignore-case|include|invert-match|line-number|line-regexp|max-count|no-filename|no-messages|only-matching|quiet|recursive|regexp|silent|text|with-filename|word-regexp)(?:=.*)?$/,
  ],
]);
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

/** The shell command to be approved, or "" when it is not certain. */
export function permissionCommand(request: PermissionRequest, activeTool?: ToolCall): string {
  if (!isCommandTool(request.tool)) return "";
  return (activeTool && callCommand(activeTool)) || approvalMessageCommand(request.description);
}

/** The command on the last line of a request's message; "" when the harness has shortened it. */
function approvalMessageCommand(description: string): string {
  const command = commandText(description) ?? "";
  return command.includes("\n") || ELIDED.test(command) ? "" : command;
}

/** Whether the harness has left out the middle of the text. */
export const isShortened = (message: string) => ELIDED.test(message);

/** Whether the message shows this call's command, and if so, whole or with its middle left out. */
export function showsCommandOf(message: string, call: ToolCall): "whole" | "shortened" | null {
  const text = commandText(message);
  const command = callCommand(call);
  if (text === null || command === "" || !isCommandTool(call.name)) return null;
  // If the command itself contains the mark of a shortened text, the message does not prove which one it is.
  if (text === command && !ELIDED.test(text)) return "whole";
  const [head, tail] = text.split(ELIDED);
  if (head === undefined || tail === undefined) return null;
  return command.startsWith(head) && command.endsWith(tail) ? "shortened" : null;
}

/** The text after the first "Command: " at the start of a line, or null without one. */
function commandText(message: string): string | null {
  const start = commandStart(message);
  return start === -1 ? null : trimBlanks(message.slice(start));
}

/** The harness's own part of a message: everything from the command on is the agent's text. */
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

/** The arguments of the calls that run exactly this command. */
export function commandCallsFor(calls: readonly ToolCall[], command: string): JsonRecord[] {
  if (command === "") return [];
  return calls
    .filter(({ name, args }) => isCommandTool(name) && trimBlanks(asString(args.command) ?? "") === command)
    .map((call) => call.args);
}

/**
 * What a call adds to its command, one line each: a second command, variables, and a folder other than the session's.
 */
export function commandCallExtras({ command, cmd, env, cwd }: JsonRecord, sessionCwd: string): string[] {
  const lines: string[] = [];
  if (cmd !== undefined && cmd !== command) lines.push(`${COMMAND_LINE}${shown(cmd)}`);
  const variables = asRecord(env);
  if (variables) {
    for (const [name, value] of Object.entries(variables)) lines.push(`Environment: ${name}=${shown(value)}`);
  } else if (env !== undefined && env !== null) {
    lines.push(`Environment: ${JSON.stringify(env)}`);
  }
  if (typeof cwd === "string") {
    const isSessionFolder =
      ["", ".", "./"].includes(cwd) || withoutEndSlashes(cwd) === withoutEndSlashes(sessionCwd);
    if (!isSessionFolder) lines.push(`Working directory: ${shownPlace(cwd, sessionCwd)}`);
  } else if (cwd !== undefined && cwd !== null) {
    lines.push(`Working directory: ${JSON.stringify(cwd)}`);
  }
  return lines;
}

/**
 * The files outside of the folder that a command names by links in it, one line each. Programs are left out, since those
 * of `.venv/bin` are usually links. The command may begin in one of the folders `begins`, and go to others with "cd".
 */
export function linkedFiles(command: string, folder: string, begins: readonly string[] = []): string[] {
  // On a drive that doesn't answer, nothing is known of any word.
  if (!isInsideProject(".", folder)) return [];
  const words = command.split(/[\s"'`;&|()<>=]+/).slice(0, MAX_WORDS);
  const entered = words.filter((_, at) => words[at - 1] === "cd");
  // Of a folder that is a link itself, only that is told.
  const starts = [...begins, ...entered].flatMap((start) => pathInside(start, folder) || []);
  const paths = starts.flatMap((start) => words.map((word) => `${start}/${word}`));
  return [...new Set([...words, ...paths].slice(0, 2 * MAX_WORDS))].flatMap((path) => {
    const isPath = path.length <= MAX_PATH && isWithin(folder, resolve(folder, path));
    if (!isPath || isInsideProject(path, folder)) return [];
    const place = placeBehind(path, folder) ?? "?";
    return place === path || isExecutable(place) ? [] : `${path} → ${place}`;
  });
}

/** The file that a path leads to, as the card names it: a project's links may have any name. */
export const shownPlace = (path: string, folder: string) => placeBehind(path, folder) ?? `${path} → ?`;

/** Whether the request is about a command that can only read. */
export function isSafeReadOnlyPermission(
  request: PermissionRequest,
  command = permissionCommand(request),
  platform: string = process.platform,
): boolean {
  if (!isCommandTool(request.tool) || command === "") return false;
  if (!PLAIN_TEXT.test(command) || OTHER_PROGRAM.test(command)) return false;
  if (platform === "win32" && CHANGED_ON_WINDOWS.test(command)) return false;
  const [program = "", ...args] = command.split(/[ \t]+/).filter(Boolean);
  if (program === "git") return safeGit(args);
  const options = args.filter(isOption);
  if (program === "rg" || program === "file") return args.length > 0 && options.length === 0;
  const allowed = SAFE_PROGRAMS.get(program);
  return allowed !== undefined && options.every((option) => option === "--" || allowed.test(option));
}

/**
 * Whether everything that such a command names is inside the folder. What looks like an option may name a file too:
 * after "--", and on a Mac after the first file.
 */
export function staysInFolder(command: string, folder: string): boolean {
  const [, ...words] = command.split(/[ \t]+/);
  return words.every((word) => isInsideProject(word, folder));
}

/**
 * Whether the command contains white space that a shell treats as part of a word: "ls", a no-break space and "x" are
 * the name of one program, not `ls` with an argument.
 */
export function hasForeignBlank(command: string): boolean {
  return /[^\S \t]/.test(command);
}

/** Trims only the blanks that a shell ignores. */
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
