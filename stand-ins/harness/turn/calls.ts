import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { isAbsolute } from "node:path";
import { pathInside } from "../../../src/host/files/path-containment.ts";
import { aroundChange, editedTexts } from "../../../src/host/harness/history/tool-result.ts";
import { isGitsOwn } from "../../../src/host/permissions/repository-root.ts";
import { isMcpToolName } from "../../../src/shared/permissions/mcp-tool-names.ts";
import {
  asArray,
  asNumber,
  asRecord,
  asString,
  type JsonRecord,
  str,
} from "../../../src/shared/text/json-values.ts";
import {
  failedResult,
  type ResultPart,
  type ToolCallPart,
  type ToolResult,
  textResult,
} from "../conversation/records.ts";
import { sendFrame } from "../output.ts";
import type { Session } from "../session.ts";
import { argumentFault } from "../tools/arguments.ts";
import { type CallSurroundings, NATIVE_TOOLS, type NativeTool } from "../tools/native-tools.ts";
import { fitting } from "./results.ts";

const MAX_SHOWN_COMMAND = 200;
/** Some connectors return far more text than a model can read. */
const MAX_HOST_TEXT = 100_000;

interface CallOptions {
  /** An error found in the call before carrying it out. */
  fault?: string | undefined;
  /** Always asks for approval, as a confirmation or as a choice. */
  approval?: "confirm" | "select" | undefined;
  /** Runs instead of the tool. */
  run?: ((report: (output: string) => void) => ToolResult | Promise<ToolResult>) | undefined;
}

export const READING_TOOLS = new Set(["read", "glob", "grep"]);
const WRITING_TOOLS = new Set(["write", "edit", "ast_edit"]);
/** These tools only affect the conversation. */
const TALKING_TOOLS = new Set(["ask", "todo"]);
/** Subagents can run in parallel, since the host separates those that change files. */
const INDEPENDENT = new Set([...READING_TOOLS, "subagent_run", "subagent_resume", "subagent_wait"]);

/** The host refuses more delegations at the same time. */
const MAX_TOGETHER = 32;

/** Carries out the calls of one answer in order, with independent ones in parallel. */
export async function carryOutAll(
  session: Session,
  calls: readonly ToolCallPart[],
  faults: ReadonlyMap<string, string>,
  signal: AbortSignal,
): Promise<void> {
  const waiting: Promise<void>[] = [];
  for (const call of calls) {
    const isIndependent = INDEPENDENT.has(call.name) && !needsApproval(session, call);
    if (!isIndependent || waiting.length === MAX_TOGETHER) await Promise.all(waiting.splice(0));
    const done = carryOut(session, call, signal, { fault: faults.get(call.id) });
    if (isIndependent) waiting.push(done);
    else await done;
  }
  await Promise.all(waiting);
}

/** Carries out one call, from its announcement to its result in the conversation. */
export async function carryOut(
  session: Session,
  call: ToolCallPart,
  signal: AbortSignal,
  options: CallOptions = {},
): Promise<void> {
  const { id: toolCallId, name: toolName } = call;
  sendFrame({ type: "tool_execution_start", toolCallId, toolName, args: call.arguments });
  const whole = await resultOf(session, call, signal, options);
  const result = fitting(whole, session.conversation, session.model);
  const isError = result.isError === true;
  session.journal.write("call", { tool: toolName, failed: isError });
  const { content, details } = result;
  session.conversation.append({
    role: "toolResult",
    toolCallId,
    toolName,
    content,
    isError,
    ...(details ? { details: lasting(details) } : {}),
    timestamp: Date.now(),
  });
  sendFrame({
    type: "tool_execution_end",
    toolCallId,
    toolName,
    isError,
    result: { content, ...(details ? { details } : {}) },
  });
}

/** Of the texts of a changed file only the part that is shown later, since a long task changes a file many times. */
function lasting(details: JsonRecord): JsonRecord {
  const texts = editedTexts(details);
  if (!texts) return details;
  const { firstLine, before, after } = aroundChange(
    texts.before,
    texts.after,
    asNumber(details.firstLine) ?? 1,
  );
  return { ...details, oldText: before, newText: after, firstLine };
}

async function resultOf(
  session: Session,
  call: ToolCallPart,
  signal: AbortSignal,
  { fault, approval, run }: CallOptions,
): Promise<ToolResult> {
  const native = fault ?? (run || hostTool(session, call) ? undefined : nativeCall(session, call));
  // Said before the person is asked to allow what can't be done.
  if (typeof native === "string") return failedResult(native);
  const isRefused =
    !signal.aborted &&
    (approval || needsApproval(session, call)) &&
    !(await approve(session, call, signal, approval ?? "confirm"));
  if (signal.aborted) return failedResult("The run was stopped before this call.");
  if (isRefused) return failedResult("The person refused this call.");
  const report = (text: string) => {
    const partialResult = { content: [{ type: "text", text }] };
    sendFrame({ type: "tool_execution_update", toolCallId: call.id, partialResult });
  };
  try {
    if (run) return await run(report);
    if (native) return await runNative(session, native, signal, report);
    return await callHost(session, call, signal);
  } catch (error) {
    if (signal.aborted) return failedResult("The run was stopped during this call.");
    return failedResult(error instanceof Error ? error.message : String(error));
  }
}

function needsApproval({ start }: Session, { name, arguments: { path } }: ToolCallPart): boolean {
  if (start.approvalMode === "yolo" || TALKING_TOOLS.has(name)) return false;
  if (start.approvalMode === "always-ask" || name === "bash" || start.config.promptedTools.has(name))
    return true;
  // Reading outside the folder needs approval: files there may be secret, and their content is sent to the model.
  if (READING_TOOLS.has(name)) return pathInside(str(path), start.cwd) === null;
  return WRITING_TOOLS.has(name) && !isProjectFile(str(path), start.cwd);
}

/** Whether a change of this file is easy to undo, which it isn't outside the folder or in git's own files. */
function isProjectFile(path: string, cwd: string): boolean {
  const inside = pathInside(path, cwd);
  return inside !== null && !isGitsOwn(inside, cwd);
}

async function approve(
  session: Session,
  call: ToolCallPart,
  signal: AbortSignal,
  method: "confirm" | "select",
): Promise<boolean> {
  const { command, path } = call.arguments;
  const message =
    typeof command === "string"
      ? `Command: ${shortened(command)}`
      : typeof path === "string"
        ? `Path: ${shortened(path)}`
        : undefined;
  const answer = await session.requests.ask(
    {
      type: "extension_ui_request",
      method,
      title: `Allow tool ${call.name}?`,
      ...(message ? { message } : {}),
      ...(method === "select" ? { options: ["Approve", "Deny"] } : {}),
    },
    signal,
  );
  return answer?.confirmed === true || answer?.value === "Approve";
}

function shortened(text: string): string {
  if (text.length <= MAX_SHOWN_COMMAND) return text;
  const half = MAX_SHOWN_COMMAND / 2;
  return `${text.slice(0, half)}[…${text.length - 2 * half}ch elided…]${text.slice(-half)}`;
}

const hostTool = ({ hostTools }: Session, call: ToolCallPart) =>
  hostTools.find(({ name }) => name === call.name);

async function callHost(session: Session, call: ToolCallPart, signal: AbortSignal): Promise<ToolResult> {
  const { id: toolCallId, name: toolName } = call;
  const { args, fault } = correctedArguments(call, hostTool(session, call)?.parameters ?? {});
  const frame = { type: "host_tool_call", toolName, toolCallId, arguments: args };
  const answer = await session.requests.ask(frame, signal);
  if (!answer) return failedResult("The call was stopped; its effect is unknown.");
  const result = asRecord(answer.result);
  const details = asRecord(result?.details);
  const isError = answer.isError === true;
  const content = (asArray(result?.content) ?? []).flatMap((part) => readPart(asRecord(part)) ?? []);
  // The workbench only says that the arguments are invalid. Connectors say why themselves.
  if (isError && fault && !isMcpToolName(toolName)) content.push({ type: "text", text: fault });
  return {
    content,
    isError,
    ...(details ? { details } : {}),
  };
}

function readPart(part: JsonRecord | null): ResultPart | undefined {
  if (part?.type === "text") {
    const text = str(part.text);
    const rest = text.length - MAX_HOST_TEXT;
    return {
      type: "text",
      text: rest > 0 ? `${text.slice(0, MAX_HOST_TEXT)}\n[${rest} more characters]` : text,
    };
  }
  if (part?.type !== "image") return undefined;
  return { type: "image", data: str(part.data), mimeType: str(part.mimeType) };
}

interface NativeCall {
  tool: NativeTool;
  args: JsonRecord;
}

/** One of the agent's own tools with the arguments for it, or why there is no such call. */
function nativeCall({ start }: Session, call: ToolCallPart): NativeCall | string {
  const { name } = call;
  const tool = NATIVE_TOOLS.find((native) => native.name === name);
  if (!tool || !start.tools.includes(name)) return `There is no tool "${name}".`;
  const { args, fault } = correctedArguments(call, tool.parameters);
  return fault ?? homeFault(args) ?? missingFault(name, args, start.cwd) ?? { tool, args };
}

/** The arguments that the model meant, and what is wrong with them. The call stays as it is: its server gets it back so. */
function correctedArguments({ arguments: given }: ToolCallPart, schema: JsonRecord) {
  const args = structuredClone(given);
  return { args, fault: argumentFault(schema, args) };
}

async function runNative(
  session: Session,
  { tool, args }: NativeCall,
  signal: AbortSignal,
  report: (output: string) => void,
): Promise<ToolResult> {
  const surroundings: CallSurroundings = {
    cwd: session.start.cwd,
    signal,
    images: session.model.input.includes("image"),
    guard: session.guard,
    knows: (file, digest) => session.conversation.knows(file, digest),
    report,
    ask: (question, choices) => askPerson(session, question, choices, signal),
  };
  const result = await tool.run(args, surroundings);
  return result.content.length > 0 ? result : textResult("");
}

/** Only shells know "~". Here it would be the name of a folder in the project, which nobody should have to remove. */
function homeFault({ path, cwd }: JsonRecord): string | undefined {
  const isInHome = [path, cwd].some((given) => /^~(?:[\\/]|$)/.test(str(given)));
  return isInHome ? `"~" only works in commands: write ${homedir()} instead.` : undefined;
}

/** Some models begin paths as if they worked elsewhere, such as in "/workspace": nobody should have to allow that. */
function missingFault(tool: string, { path, cwd }: JsonRecord, folder: string): string | undefined {
  const needed = tool === "write" ? [cwd] : [path, cwd];
  const missing = needed.map(str).find((given) => isAbsolute(given) && !existsSync(given));
  return missing && `There is no ${missing}: you work in ${folder}, and paths are relative to it.`;
}

async function askPerson(
  session: Session,
  title: string,
  options: string[],
  signal: AbortSignal,
): Promise<string | undefined> {
  const method = options.length > 0 ? { method: "select", title, options } : { method: "input", title };
  const answer = await session.requests.ask({ type: "extension_ui_request", ...method }, signal);
  return asString(answer?.value) ?? undefined;
}
