import { asRecord, asString, type JsonRecord } from "../../src/shared/text/json-values.ts";
import type { Conversation } from "./conversation/conversation.ts";
import type { Journal } from "./conversation/journal.ts";
import type { ToolDefinition } from "./conversation/records.ts";
import { sendFrame } from "./output.ts";
import type { Model } from "./start/config-files.ts";
import type { Start } from "./start/start.ts";
import type { CommandGuard } from "./tools/bash.ts";

export interface HostTool extends ToolDefinition {
  hidden: boolean;
}

interface Run {
  controller: AbortController;
  ended: Promise<void>;
}

/** The state of a harness process. */
export interface Session {
  readonly start: Start;
  readonly journal: Journal;
  readonly guard: CommandGuard;
  readonly requests: HostRequests;
  /** Scripted answers to the host's commands, the oldest first. */
  readonly rules: AnswerRule[];
  conversation: Conversation;
  model: Model;
  /** Aborted and renewed when the person chooses another model. */
  modelReplaced: AbortController;
  hostTools: HostTool[];
  /** Messages that arrived for the running or the next run. */
  steers: string[];
  run: Run | undefined;
}

/** A scripted answer to a command, which replaces or extends the real one. */
export interface AnswerRule {
  answer: string;
  data?: JsonRecord;
  /** Tools left out of "get_state". */
  without?: string[];
  /** Refuses the command, with this text or without one. */
  refuse?: string | true;
  code?: string;
  delay?: number;
  silent?: boolean;
  /** The first request that the answer applies to, counted from 1, and the number of requests. */
  from?: number;
  times?: number;
}

export function thinkingLevel({ start, model }: Session): string {
  return model.efforts.includes(start.effort) ? start.effort : "off";
}

const ANSWER_FIELDS = ["confirmed", "value", "cancelled"];

/** Requests from this process to the host that aren't answered yet. */
export class HostRequests {
  #waiting = new Map<string, (answer: JsonRecord) => void>();
  #last = 0;

  /** Sends `frame` with a new id; resolves to the answer, or to undefined once `signal` is aborted. */
  ask(frame: JsonRecord, signal: AbortSignal): Promise<JsonRecord | undefined> {
    const id = `${frame.type === "host_tool_call" ? "host" : "ui"}-${++this.#last}`;
    return new Promise((resolve) => {
      const stop = () => {
        // The host may answer all the same.
        this.#waiting.set(id, () => {});
        if (frame.type === "host_tool_call") sendFrame({ type: "host_tool_cancel", targetId: id });
        resolve(undefined);
      };
      this.#waiting.set(id, (answer) => {
        signal.removeEventListener("abort", stop);
        resolve(answer);
      });
      signal.addEventListener("abort", stop, { once: true });
      const { type, ...rest } = frame;
      sendFrame({ type, id, ...rest });
    });
  }

  /** Handles an answer from the host; returns an error text if it isn't valid. */
  take(frame: JsonRecord): string | undefined {
    const id = asString(frame.id) ?? "";
    const kind = frame.type === "host_tool_result" ? "host-" : "ui-";
    const resolve = id.startsWith(kind) ? this.#waiting.get(id) : undefined;
    if (!resolve) return `${frame.type} for "${id}", which is not open`;
    if (frame.type === "extension_ui_response") {
      const given = ANSWER_FIELDS.filter((name) => frame[name] !== undefined);
      if (given.length !== 1) return `${frame.type} with ${given.length} of ${ANSWER_FIELDS.join(", ")}`;
    } else if (!Array.isArray(asRecord(frame.result)?.content)) {
      return `${frame.type} without result.content`;
    }
    this.#waiting.delete(id);
    resolve(frame);
    return undefined;
  }
}
