import { t } from "../../shared/language/ui-language.ts";
import { cutText } from "../../shared/text/cut-text.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { asArray, asRecord, asString, type JsonRecord } from "../../shared/text/json-values.ts";
import { log } from "../diagnostics/log.ts";
import { executeSubagentTool, type SubagentToolExecutor } from "./delegation/subagents.ts";

const MAX_PENDING_CALLS = 32;
/** How many ids are remembered, so that a repeated frame is not carried out twice. */
const MAX_SEEN = 256;
const MAX_ID_LENGTH = 256;
const MAX_TEXT = 65_536;
const DEFAULT_RESULT_BYTES = 512 * 1024;

interface HostToolCall {
  id: string;
  /** The harness's id for the model's tool call. */
  toolCallId?: string;
}

/** Answers a `HostToolResult`, or another value, which is sent as text. The message of an error is sent too. */
export type HostToolExecutor = (
  name: string,
  args: JsonRecord,
  signal: AbortSignal,
  call: HostToolCall,
) => unknown;

export interface HostToolBrokerOptions {
  requireObjectArguments?: boolean;
  resultByteLimit?: number;
  /** Send an error instead of a result that is too large; otherwise it is cut. */
  rejectOversize?: boolean;
}

/**
 * Runs the calls of one family of host tools during a turn. Each accepted call is answered once, unless the child
 * cancels it or the turn ends.
 */
export class HostToolCalls {
  readonly #send: (frame: JsonRecord) => unknown;
  readonly #executor: HostToolExecutor | SubagentToolExecutor;
  readonly #options: HostToolBrokerOptions;
  readonly #pending = new Map<string, AbortController>();
  readonly #seen = new Set<string>();
  #closed = false;

  constructor(
    send: (frame: JsonRecord) => unknown,
    executor: HostToolExecutor | SubagentToolExecutor,
    options: HostToolBrokerOptions = {},
  ) {
    this.#send = send;
    this.#executor = executor;
    this.#options = options;
  }

  /** Handles a frame of the child; false when it is not about host tools. */
  handle(frame: JsonRecord): boolean {
    if (frame.type === "host_tool_cancel") {
      this.#pending.get(asString(frame.targetId) ?? "")?.abort();
      return true;
    }
    if (frame.type !== "host_tool_call") return false;
    const id = asString(frame.id);
    if (id === null || id.length > MAX_ID_LENGTH) return true;
    if (this.#seen.has(id) || this.#pending.has(id)) return true;
    if (this.#closed || this.#pending.size >= MAX_PENDING_CALLS) {
      const refusal = t("O turno não aceita novas delegações.", "The turn cannot accept new delegations.");
      this.result(id, refusal, true);
      return true;
    }
    this.#seen.add(id);
    const [oldest = id] = this.#seen;
    if (this.#seen.size > MAX_SEEN) this.#seen.delete(oldest);
    if (this.#options.requireObjectArguments && !asRecord(frame.arguments)) {
      this.result(id, "Host tool arguments must be an object.", true);
      return true;
    }
    this.#run(id, frame).catch((error) => log("omp", "host_tool_result:", errorMessage(error)));
    return true;
  }

  /** Sends the answer to a call. */
  result(id: string, value: unknown, isError = false): void {
    this.#send({ type: "host_tool_result", id, ...this.#answer(value, isError) });
  }

  /** Ends all calls without an answer and refuses new ones. */
  dispose(): void {
    this.#closed = true;
    for (const call of this.#pending.values()) call.abort();
  }

  async #run(id: string, frame: JsonRecord): Promise<void> {
    const controller = new AbortController();
    const { signal } = controller;
    this.#pending.set(id, controller);
    let answer: JsonRecord;
    try {
      answer = this.#answer(await this.#execute(id, frame, signal), false);
    } catch (error) {
      answer = this.#answer(errorMessage(error), true);
    } finally {
      this.#pending.delete(id);
    }
    if (!signal.aborted) this.#send({ type: "host_tool_result", id, ...answer });
  }

  #execute(id: string, frame: JsonRecord, signal: AbortSignal): unknown {
    const name = asString(frame.toolName) ?? "";
    const executor = this.#executor;
    if (typeof executor !== "function") return executeSubagentTool(name, frame.arguments, executor, signal);
    const toolCallId = asString(frame.toolCallId);
    return executor(name, asRecord(frame.arguments) ?? {}, signal, {
      id,
      ...(toolCallId ? { toolCallId } : {}),
    });
  }

  #answer(value: unknown, isError: boolean): JsonRecord {
    const record = asRecord(value);
    const content = asArray(record?.content);
    if (!record || !content) {
      const text = cutPlainText(typeof value === "string" ? value : (JSON.stringify(value) ?? "null"));
      return { result: textResult(text), ...(isError ? { isError } : {}) };
    }
    const { resultByteLimit = DEFAULT_RESULT_BYTES, rejectOversize } = this.#options;
    const fits = Buffer.byteLength(JSON.stringify(record)) <= resultByteLimit;
    if (!fits && rejectOversize) {
      return { result: textResult("Host tool result exceeds its RPC transport limit."), isError: true };
    }
    const result = fits ? record : { content: cutContent(content) };
    return { result, ...(isError || record.isError ? { isError: true } : {}) };
  }
}

const textItem = (text: string) => ({ type: "text", text });
const textResult = (text: string) => ({ content: [textItem(text)] });

function cutPlainText(text: string): string {
  if (text.length <= MAX_TEXT) return text;
  return `${cutText(text, MAX_TEXT)}\n[Result truncated; open subagent details for the full transcript.]`;
}

/** The first texts of a result that is too large, without images and other content. */
function cutContent(content: readonly unknown[]): JsonRecord[] {
  const kept: JsonRecord[] = [];
  let room = MAX_TEXT;
  for (const item of content) {
    const { type, text } = asRecord(item) ?? {};
    if (type !== "text" || typeof text !== "string" || room <= 0) continue;
    const part = cutText(text, room);
    kept.push(textItem(part));
    room -= part.length;
  }
  return [...kept, textItem("[MCP result truncated to fit the RPC transport limit.]")];
}
