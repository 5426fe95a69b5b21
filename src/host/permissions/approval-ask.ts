import type { PermissionRequest } from "../../shared/interactions/interaction-requests.ts";
import { asArray, type JsonRecord } from "../../shared/text/json-values.ts";
import {
  isOmpPermissionRequest,
  normalizeProviderPermission,
  ompApprovalContext,
  ompFrameToolName,
  permissionForAll,
  permissionFromOmpRequest,
} from "./approval-request.ts";
import {
  commandCallExtras,
  commandCallsFor,
  isCommandTool,
  isSafeReadOnlyPermission,
  permissionCommand,
  staysInFolder,
  type ToolCall,
} from "./command-approval.ts";
import { mayStartPrograms } from "./repository-programs.ts";

export interface ApprovalAsk {
  request: PermissionRequest;
  /** The shell command that it is about, or "". */
  command: string;
  /** What the card shows is all that would happen. Nothing but the person may approve another ask. */
  plain: boolean;
  /** Plain, and known to do nothing but read in the session's folder. */
  readOnly: boolean;
}

export interface ApprovalSurroundings {
  sessionId: string;
  sessionCwd: string;
  /** The child's calls that have started and not ended, oldest first. */
  callsInFlight: readonly ToolCall[];
  /** The calls of the latest assistant message. */
  lastToolCalls: readonly ToolCall[];
  /** Asked only for a connector's tool. */
  knownServers: () => readonly string[];
}

/**
 * Reads a frame as an approval prompt. Null: it is none, so it may be a question. "unreadable": it is one, but
 * no card can show all of it, so it must be cancelled.
 */
export function readApprovalAsk(
  frame: JsonRecord,
  surroundings: ApprovalSurroundings,
): ApprovalAsk | "unreadable" | null {
  const { sessionId, sessionCwd, callsInFlight, lastToolCalls } = surroundings;
  const named = ompFrameToolName(frame);
  const isAboutCall = callsInFlight.some(({ name }) => name !== "ask" && name === named);
  if (!isAboutCall && callsInFlight.some((call) => isQuestionOf(call, frame))) return null;
  const context = ompApprovalContext(frame, callsInFlight, surroundings.knownServers);
  const { activeTool, knownServers } = context;
  const read = permissionFromOmpRequest(frame, sessionId, activeTool, { knownServers });
  const request = read && context.several ? permissionForAll(read, context.several) : read;
  if (read && !request) return "unreadable";
  if (!request) return isOmpPermissionRequest(frame, activeTool) ? "unreadable" : null;
  if (!isCommandTool(request.tool)) {
    return { request, command: "", plain: !context.uncertain, readOnly: false };
  }

  const command = permissionCommand(request, activeTool);
  const calls = commandCallsFor(lastToolCalls, command);
  const extras = [...new Set(calls.flatMap((args) => commandCallExtras(args, sessionCwd)))];
  if (extras.length > 0) {
    const description = [request.description, ...extras].join("\n");
    const complete = normalizeProviderPermission({ ...request, description });
    return complete ? { request: complete, command, plain: false, readOnly: false } : "unreadable";
  }
  const plain = calls.length > 0 && !context.uncertain;
  const onlyReads =
    isSafeReadOnlyPermission(request, command) &&
    staysInFolder(command, sessionCwd) &&
    !(/^git\b/.test(command) && mayStartPrograms(sessionCwd));
  return { request, command, plain, readOnly: plain && onlyReads };
}

/**
 * The agent asks in its own words: that is a question, even when its answers are "Yes" and "No". A frame that says
 * more than the call is about another one.
 */
function isQuestionOf({ name, args }: ToolCall, { title, message, options }: JsonRecord): boolean {
  const said = JSON.stringify(args);
  const isSaid = (text: unknown) => typeof text === "string" && said.includes(JSON.stringify(text));
  return name === "ask" && !!title && !message && [title, ...(asArray(options) ?? [])].every(isSaid);
}
