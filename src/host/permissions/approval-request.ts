import { createHash } from "node:crypto";
import { toolFamily } from "../../shared/activity-texts/tool-texts.ts";
import {
  INTERACTION_LIMITS,
  normalizePermissionRequest,
  type PermissionRequest,
} from "../../shared/interactions/interaction-requests.ts";
import { isMcpToolName, mcpToolLabel, parseMcpToolName } from "../../shared/permissions/mcp-tool-names.ts";
import { shownPath } from "../../shared/permissions/shown-path.ts";
import { cutText } from "../../shared/text/cut-text.ts";
import { asArray, asString, type JsonRecord, str } from "../../shared/text/json-values.ts";
import { boundedUtf8Size } from "../../shared/text/utf8-size.ts";
import {
  isCommandTool,
  isShortened,
  messageBeforeCommand,
  showsCommandOf,
  type ToolCall,
  trimBlanks,
} from "./command-approval.ts";

// The harness uses the same frame for approvals and questions; only form and wording tell them apart.

const EXPLICIT_WORDING =
  /(?:allow|approve|permission|autorizar|permissão|permissao).{0,40}(?:tool|command|write|edit|shell|ferramenta|comando)|tool approval/i;
const ASKING_TOOL = /^(?:bash|shell|exec|command|edit|write|patch|apply_patch|file)$/i;
const APPROVING_OPTION = /^(?:approve|allow|permit|yes|autorizar|permitir)/i;
const REFUSING_OPTION = /^(?:deny|reject|no|negar|recusar)/i;

const ALLOWED_TOOL =
  /(?:allow|approve|autorizar)\s+(?:(?:the|a)\s+)?(?:tool|ferramenta)\s*(?:[:"'“]\s*)?([A-Za-z0-9_.-]+)/i;
const NAMED_TOOL = /(?:tool|ferramenta)\s*(?:[:"'“]\s*)?([A-Za-z0-9_.-]+)/i;
const COMMAND_WORD = /\b(?:bash|shell|command|comando)\b/i;
const FILE_WORD = /\b(?:write|edit|patch|arquivo|file)\b/i;

const GRANT_PREFIX = "provider:sha256:";
const MAX_TITLE_CHARACTERS = 2048;
const MAX_MESSAGE_CHARACTERS = 16_384;

interface ApprovalContext {
  /** The running call that needs the approval. */
  activeTool?: ToolCall;
  /** The id of that call, unless another one with the same content may be meant. */
  callId?: string | undefined;
  knownServers: readonly string[];
  /** Several running calls or files may be meant: the request is never plain, so only the person may approve it. */
  uncertain: boolean;
  /** All calls that may be meant, if there are several. */
  several?: readonly ToolCall[];
}

/** Finds the running call that needs the approval. */
export function ompApprovalContext(
  frame: JsonRecord,
  callsInFlight: readonly ToolCall[],
  knownServers: () => readonly string[],
): ApprovalContext {
  const asked = ompFrameToolName(frame);
  if (isMcpToolName(asked)) {
    // The card shows the arguments. With several calls of the same tool it is unknown which one is meant.
    const calls = callsInFlight.filter(({ name }) => name === asked);
    const [activeTool] = calls;
    return {
      ...{ knownServers: knownServers(), uncertain: false },
      ...(calls.length > 1 ? { several: calls } : activeTool && { activeTool }),
    };
  }
  const message = str(frame.message);
  const found = (activeTool?: ToolCall): ApprovalContext => ({
    ...(activeTool ? { activeTool } : {}),
    knownServers: [],
    uncertain: activeTool !== undefined && mayChangeOthers(activeTool.args),
  });
  // The arguments of another tool may contain a line that looks like a command.
  const [, allowed] = ALLOWED_TOOL.exec(`${str(frame.title)}\n${messageBeforeCommand(message)}`) ?? [];
  const named = allowed ? callsInFlight.filter(({ name }) => isSameTool(name, allowed)) : callsInFlight;
  const whole = named.findLast((call) => showsCommandOf(message, call) === "whole");
  if (whole) return found(whole);

  let candidates = named;
  if (messageBeforeCommand(message) !== message && (!allowed || isCommandTool(allowed))) {
    const commands = named.filter(({ name }) => isCommandTool(name));
    candidates = commands.filter((call) => showsCommandOf(message, call) === "shortened");
    if (candidates.length > 0) candidates = commands;
  }
  const shown = candidates.filter(({ args }) => message === `Path: ${args.path}`);
  if (shown.length > 0) candidates = shown;
  const [first, ...others] = candidates;
  const contentOf = (call: ToolCall | undefined) => JSON.stringify([call?.name, call?.args]);
  const isOneCall = others.every((call) => contentOf(call) === contentOf(first));
  if (isOneCall) return { ...found(first), callId: others.length === 0 ? first?.callId : undefined };
  const isShown = shown.length === 0 && message !== "" && !isShortened(message);
  return { knownServers: [], uncertain: true, ...(!isShown && { several: candidates }) };
}

/** The card for a request for approval, or null when the frame is none or exceeds a limit. */
export function permissionFromOmpRequest(
  frame: JsonRecord,
  sessionID: string,
  activeTool?: ToolCall,
  { knownServers = [] }: { knownServers?: readonly string[] } = {},
): PermissionRequest | null {
  const id = asString(frame.id);
  const options = readOptions(frame.options);
  const title = readText(frame.title, INTERACTION_LIMITS.permissionTitleBytes);
  const message = readText(frame.message, INTERACTION_LIMITS.permissionDescriptionBytes);
  const { method } = frame;
  if (id === null || options === null || title === null || message === null) return null;
  if (method !== "confirm" && method !== "select") return null;
  if (!classifyOmpPermission(method, title, message, activeTool, options)) return null;

  const tool = activeTool?.name || toolName(`${title}\n${messageBeforeCommand(message)}`);
  const card = { id, sessionID, tool, title: title || `Allow ${tool}` };
  if (isMcpToolName(tool) && parseMcpToolName(tool, knownServers)) {
    const description = activeTool ? mcpArgsDescription(activeTool.args) : mcpToolLabel(tool, knownServers);
    return normalizeProviderPermission({ ...card, description, resources: [] }, JSON.stringify([tool]));
  }
  const subject = activeTool && subjectOf(activeTool);
  if (subject === undefined && message === "" && activeTool && Object.keys(activeTool.args).length > 0) {
    // Show the arguments too: the tool's name alone does not say what would be allowed.
    return normalizeProviderPermission({
      ...card,
      description: mcpArgsDescription(activeTool.args),
      resources: [],
    });
  }
  const description = subject ?? (message || title);
  // No card can show it, and to look for paths in a huge command would hold up everybody.
  if (boundedUtf8Size(description, INTERACTION_LIMITS.permissionDescriptionBytes) === null) return null;
  const named = textsIn(activeTool?.args ?? {}, ["filePath", "path", "cwd", "directory"]);
  const resources = [...new Set([...named, ...resourcePaths(description)])];
  return normalizeProviderPermission({
    ...card,
    description,
    // Those left out stand in the description, too.
    resources: resources.slice(0, INTERACTION_LIMITS.resourceCount),
  });
}

/**
 * The command or files of a call. A file tool's "command" is ignored, since the tool ignores it too. What other tools do
 * with a file stands in their arguments.
 */
function subjectOf({ name, args }: ToolCall): string | undefined {
  if (isCommandTool(name)) return textsIn(args, ["command", "cmd"])[0];
  const paths = pathsOf(args).map(shownPath);
  if (paths.length === 0) return textsIn(args, ["patch"])[0];
  return toolFamily(name) === "generic" ? mcpArgsDescription(args) : paths.join("\n");
}

/** All given paths, since only the tool knows which of two counts. */
const pathsOf = (args: JsonRecord) => [...new Set(textsIn(args, ["filePath", "path"]))];

/**
 * Whether a call may change other files than those that a rule would be about: only the tool knows which of two paths
 * counts, and a patch without a path names any number.
 */
function mayChangeOthers(args: JsonRecord): boolean {
  const { length } = pathsOf(args);
  return length > 1 || (length === 0 && "patch" in args);
}

const textsIn = (args: JsonRecord, keys: readonly string[]) =>
  keys.map((key) => asString(args[key])).filter((text) => text !== null);

/** A card with all calls that may be meant, when the request does not show which one. */
export function permissionForAll(
  request: PermissionRequest,
  calls: readonly ToolCall[],
): PermissionRequest | null {
  const limit = Math.floor(INTERACTION_LIMITS.permissionDescriptionBytes / calls.length) - 1;
  const wishes = calls.map((call) => {
    const subject = isMcpToolName(call.name) ? undefined : subjectOf(call);
    return subject ?? mcpArgsDescription(call.args, limit);
  });
  const description = [...new Set(wishes)].join("\n");
  const complete = normalizeProviderPermission({ ...request, description, resources: [] });
  return complete && { ...complete, grantKey: request.grantKey };
}

/**
 * Checks a card and adds the key under which a permission for the session is stored; equal requests always get the
 * same key.
 */
export function normalizeProviderPermission(
  candidate: Omit<PermissionRequest, "grantKey">,
  canonicalOverride?: string,
): PermissionRequest | null {
  const checked = normalizePermissionRequest({ ...candidate, grantKey: `${GRANT_PREFIX}${"0".repeat(64)}` });
  if (!checked.ok) return null;
  const { tool, description, resources } = checked.value;
  const canonical = canonicalOverride ?? JSON.stringify([tool, description, [...resources].sort()]);
  const digest = createHash("sha256").update(canonical, "utf8").digest("hex");
  return { ...checked.value, grantKey: `${GRANT_PREFIX}${digest}` };
}

/** Whether the frame looks like a request for approval, even if no card can be made of it. */
export function isOmpPermissionRequest(frame: JsonRecord, activeTool?: ToolCall): boolean {
  const options = (asArray(frame.options) ?? []).slice(0, INTERACTION_LIMITS.optionsPerQuestion);
  return classifyOmpPermission(
    str(frame.method),
    str(frame.title).slice(0, MAX_TITLE_CHARACTERS),
    str(frame.message).slice(0, MAX_MESSAGE_CHARACTERS),
    activeTool,
    options.every((option) => typeof option === "string") ? options : [],
  );
}

/** The tool that a frame names. Text of the agent, such as the command, is not searched. */
export function ompFrameToolName(frame: JsonRecord): string {
  const title = str(frame.title).slice(0, MAX_TITLE_CHARACTERS);
  const message = str(frame.message).slice(0, MAX_MESSAGE_CHARACTERS);
  return toolName(`${title}\n${messageBeforeCommand(message)}`);
}

/** A tool's arguments in readable form. Long texts are cut, so that none pushes the next off the card. */
export function mcpArgsDescription(
  args: unknown,
  limit: number = INTERACTION_LIMITS.permissionDescriptionBytes,
): string {
  const fits = (text: string) => boundedUtf8Size(text, limit) !== null;
  for (let longest = limit; longest >= 64; longest /= 2) {
    const text = indentedJson(args, longest);
    if (fits(text)) return text;
  }
  const text = indentedJson(args, 64);
  let length = Math.min(text.length, 4096);
  const cut = () => `${cutText(text, length)}\n…`;
  while (!fits(cut())) length = Math.floor(length / 2);
  return cut();
}

function classifyOmpPermission(
  method: string,
  title: string,
  message: string,
  activeTool: ToolCall | undefined,
  options: readonly string[],
): boolean {
  if (EXPLICIT_WORDING.test(`${title}\n${message}`)) return true;
  if (activeTool && ASKING_TOOL.test(activeTool.name)) return true;
  const labels = options.map((option) => option.slice(0, INTERACTION_LIMITS.optionLabelBytes).trim());
  const offers = (pattern: RegExp) => labels.some((label) => pattern.test(label));
  return method === "select" && offers(APPROVING_OPTION) && offers(REFUSING_OPTION);
}

function toolName(text: string): string {
  const named = ALLOWED_TOOL.exec(text) ?? NAMED_TOOL.exec(text);
  if (named?.[1]) return named[1];
  if (COMMAND_WORD.test(text)) return "bash";
  return FILE_WORD.test(text) ? "edit" : "tool";
}

function isSameTool(name: string, other: string): boolean {
  return name.toLowerCase() === other.toLowerCase() || (isCommandTool(name) && isCommandTool(other));
}

/** Everything in a text that looks like a path and isn't too long for one, such as a picture written as text. */
function resourcePaths(text: string): string[] {
  const paths = text.match(/(?:\.{1,2}|~)?\/[^\s,;"'`]+/g) ?? [];
  return paths.filter((path) => boundedUtf8Size(path, INTERACTION_LIMITS.resourceBytes) !== null);
}

/** The trimmed text, "" when absent, null when it is too long or no text. */
function readText(value: unknown, maximum: number): string | null {
  if (value === undefined) return "";
  return typeof value === "string" && boundedUtf8Size(value, maximum) !== null ? trimBlanks(value) : null;
}

function readOptions(value: unknown): string[] | null {
  if (value === undefined) return [];
  const options = asArray(value);
  if (!options || options.length > INTERACTION_LIMITS.optionsPerQuestion) return null;
  const isOption = (option: unknown): option is string =>
    asString(option) !== null && boundedUtf8Size(str(option), INTERACTION_LIMITS.optionLabelBytes) !== null;
  return options.every(isOption) ? options : null;
}

function indentedJson(value: unknown, longest: number): string {
  const shorten = (_: string, member: unknown) =>
    typeof member === "string" && member.length > longest ? `${cutText(member, longest)}…` : member;
  try {
    return JSON.stringify(value, shorten, 2) ?? "{}";
  } catch {
    return "{}";
  }
}
