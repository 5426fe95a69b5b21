import type { PermissionRequest } from "../../shared/interactions/interaction-requests.ts";
import { isMcpToolName } from "../../shared/permissions/mcp-tool-names.ts";
import { asArray, asString, type JsonRecord } from "../../shared/text/json-values.ts";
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
  linkedFiles,
  permissionCommand,
  shownPlace,
  staysInFolder,
  type ToolCall,
} from "./command-approval.ts";
import { holdsOwnState } from "./own-state.ts";

export interface ApprovalAsk {
  request: PermissionRequest;
  /** The call to approve, if it is known: decisions are made on its arguments, not on the text that the card shows. */
  call?: ToolCall | undefined;
  /** The shell command to approve, or "". */
  command: string;
  /** The card shows everything that would happen. If false, only the person may approve. */
  plain: boolean;
  /** Plain, and certain to only read inside the session's folder, unless the repository makes git start programs. */
  readOnly: boolean;
}

export interface ApprovalSurroundings {
  sessionId: string;
  sessionCwd: string;
  /** The child's running tool calls, oldest first. */
  callsInFlight: readonly ToolCall[];
  /** The tool calls of the latest assistant message. */
  lastToolCalls: readonly ToolCall[];
  /** Called only for a connector's tool. */
  knownServers: () => readonly string[];
}

/**
 * Reads a frame as a request for approval. Null: it is none, so it may be a question. "unreadable": it is one, but no
 * card can show all of it, so it has to be refused.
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
  const shown = (call: ToolCall) => withPlaces(call, sessionCwd);
  const read = permissionFromOmpRequest(frame, sessionId, activeTool && shown(activeTool), { knownServers });
  const request = read && context.several ? permissionForAll(read, context.several.map(shown)) : read;
  if (read && !request) return "unreadable";
  if (!request) return isOmpPermissionRequest(frame, activeTool) ? "unreadable" : null;
  if (!isCommandTool(request.tool)) {
    const { callId, uncertain } = context;
    const named = callId === undefined ? request : { ...request, call: { callID: callId } };
    return { request: named, call: activeTool, command: "", plain: !uncertain, readOnly: false };
  }

  const command = permissionCommand(request, activeTool);
  const calls = commandCallsFor(lastToolCalls, command);
  const extras = [...new Set(calls.flatMap((args) => commandCallExtras(args, sessionCwd)))];
  const begins = calls.flatMap(({ cwd }) => asString(cwd) ?? []);
  const told = [...linkedFiles(command, sessionCwd, begins), ...extras].map((line) =>
    line.replaceAll("\n", "\\n"),
  );
  const description = [request.description, ...told].join("\n");
  const checked = told.length > 0 ? normalizeProviderPermission({ ...request, description }) : request;
  if (!checked) return "unreadable";
  const complete = told.length > 0 ? { ...checked, notes: told.length } : checked;
  if (extras.length > 0) return { request: complete, command, plain: false, readOnly: false };
  const plain = calls.length > 0 && !context.uncertain;
  const onlyReads =
    isSafeReadOnlyPermission(request, command) &&
    staysInFolder(command, sessionCwd) &&
    !holdsOwnState(sessionCwd);
  return { request: complete, command, plain, readOnly: plain && onlyReads };
}

/**
 * The call with the files that its paths lead to, as the card shows it. Rules and the person's answers for the session
 * count for these files. Whether a call only reads is decided on the paths as they are written.
 */
function withPlaces({ name, args }: ToolCall, folder: string): ToolCall {
  if (isMcpToolName(name)) return { name, args };
  const places = ["filePath", "path"].flatMap((key) => {
    const path = asString(args[key]);
    return path === null ? [] : [[key, shownPlace(path, folder)]];
  });
  return { name, args: { ...args, ...Object.fromEntries(places) } };
}

/**
 * Whether the frame is the agent's own question, even if the answers are "Yes" and "No". A frame that says more than
 * the call's arguments belongs to another call.
 */
function isQuestionOf({ name, args }: ToolCall, { title, message, options }: JsonRecord): boolean {
  const said = JSON.stringify(args);
  const isSaid = (text: unknown) => typeof text === "string" && said.includes(JSON.stringify(text));
  return name === "ask" && !!title && !message && [title, ...(asArray(options) ?? [])].every(isSaid);
}
