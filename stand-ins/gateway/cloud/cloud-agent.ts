/*
 * Runs conversations with the practice model and reports their progress as events through the tell
 * callback. A prompt is stored twice, as a message for clients and as an entry for the model, and
 * starts a loop. The loop gets an answer, tells its text piece by piece, carries out a tool call,
 * and goes on until an answer has no call. A prompt that arrives while a loop is running starts no
 * second one; it sets isAsked, which the loop reads before it ends.
 */
import { randomUUID } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import { isInsideProject } from "../../../src/host/files/path-containment.ts";
import type { JsonRecord } from "../../../src/shared/text/json-values.ts";
import { failedResult, type ToolResult } from "../../harness/conversation/records.ts";
import { argumentFault } from "../../harness/tools/arguments.ts";
import { NATIVE_TOOLS } from "../../harness/tools/native-tools.ts";
import { inPieces, tokensOf } from "../answers/shared.ts";
import type { Entry } from "../practice/dialogue.ts";
import { practiceTurn } from "../practice/practice-model.ts";

/** Only tools for files: there is no separate computer, only a folder of the gateway's machine. */
const TOOLS = NATIVE_TOOLS.filter(({ name }) =>
  ["read", "write", "edit", "glob", "grep", "todo"].includes(name),
);
/**
 * Bounds one run, so that a model that keeps calling tools can't hold the loop forever.
 */
const MAX_ANSWERS = 50;

interface Message {
  info: JsonRecord & { id: string; role: "user" | "assistant" };
  parts: JsonRecord[];
}

interface Conversation {
  id: string;
  updated: number;
  messages: Message[];
  /** The conversation so far, as the model reads it. */
  entries: Entry[];
  /**
   * Set at the start of #work() and deleted before its idle events. While it is there, status()
   * lists the conversation as busy and prompt() starts no second loop.
   */
  run?: AbortController;
  /** Whether there is a message that the agent hasn't begun to answer. */
  isAsked: boolean;
}

interface AgentOptions {
  folder: string;
  /** Milliseconds between the pieces of a text. */
  pace: number;
  tell(event: JsonRecord): void;
}

/** The agent on a simulated cloud computer: the practice model with tools for one folder. */
export class CloudAgent {
  readonly #options: AgentOptions;
  readonly #conversations = new Map<string, Conversation>();

  constructor(options: AgentOptions) {
    this.#options = options;
  }

  begin(): string {
    const id = `ses_${randomUUID()}`;
    this.#conversations.set(id, { id, updated: Date.now(), messages: [], entries: [], isAsked: false });
    return id;
  }

  list() {
    return [...this.#conversations.values()].map(({ id, updated }) => ({ id, time: { updated } }));
  }

  /**
   * An idle conversation is missing from the result rather than listed with another type.
   */
  status() {
    const working = [...this.#conversations.values()].filter(({ run }) => run);
    return Object.fromEntries(working.map(({ id }) => [id, { type: "busy" }]));
  }

  /**
   * Returns the array that the agent goes on adding to, not a copy, so callers must not change it.
   */
  messages(id: string): Message[] | undefined {
    return this.#conversations.get(id)?.messages;
  }

  /** Takes a prompt; the answer is sent as events. False when the conversation doesn't exist. */
  prompt(id: string, text: string, model: string): boolean {
    const conversation = this.#conversations.get(id);
    if (!conversation) return false;
    conversation.updated = Date.now();
    const message = this.#open(conversation, "user", model);
    this.#change(message, { id: `prt_${randomUUID()}`, type: "text", text });
    conversation.entries.push({ kind: "user", text });
    conversation.isAsked = true;
    // #work() sets run before its first await, so run is already there when prompt() returns and a
    // second prompt can't start another loop.
    if (!conversation.run) void this.#work(conversation, model);
    return true;
  }

  /**
   * Does nothing for an unknown or idle conversation.
   */
  abort(id: string): void {
    this.#conversations.get(id)?.run?.abort();
  }

  stop(): void {
    for (const id of this.#conversations.keys()) this.abort(id);
  }

  /**
   * Nobody waits for this promise, so an error in an answer is caught here and told as
   * session.error.
   */
  async #work(conversation: Conversation, model: string): Promise<void> {
    const run = new AbortController();
    conversation.run = run;
    const { id: sessionID } = conversation;
    const tell = (type: string, properties: JsonRecord = {}) =>
      this.#options.tell({ type, properties: { sessionID, ...properties } });
    tell("session.status", { status: { type: "busy" } });
    try {
      for (let answers = 0; answers < MAX_ANSWERS; answers++) {
        // Cleared before the answer, so that a prompt arriving during it sets the flag again. If
        // it were cleared afterwards, that prompt would be forgotten: isDone would be true and the
        // loop would end.
        conversation.isAsked = false;
        const isDone = await this.#answer(conversation, model, run.signal);
        // Also answer messages that arrived meanwhile.
        if (isDone && !conversation.isAsked) break;
      }
    } catch (error) {
      // The signal decides, not the error: whatever was thrown after an abort is told as Aborted.
      const [name, message] = run.signal.aborted ? ["Aborted", "aborted"] : ["Failed", String(error)];
      tell("session.error", { error: { name, data: { reason: name, message } } });
    }
    // Deleted before the events, so that status() no longer lists the conversation when listeners
    // hear that it is idle.
    delete conversation.run;
    tell("session.status", { status: { type: "idle" } });
    tell("session.idle");
    // An abort, an error or the limit of answers can end the loop while a newer message is still
    // open. A new run takes it up, with a signal that isn't aborted.
    if (conversation.isAsked) void this.#work(conversation, model);
  }

  /** Gets one answer from the model and carries out its tool call; true when there is none. */
  async #answer(conversation: Conversation, model: string, signal: AbortSignal): Promise<boolean> {
    const { entries } = conversation;
    // Estimated before this answer adds its own entries, so it covers just what the model read.
    const read = tokensOf(JSON.stringify(entries));
    const { text, call } = practiceTurn({
      instructions: "",
      entries,
      tools: TOOLS.map(({ name, parameters }) => ({ name, parameters })),
      thinks: false,
    });
    const message = this.#open(conversation, "assistant", model);
    if (text !== undefined) {
      // One id for all pieces, so #change() overwrites the same part. A text of 45 characters is
      // told three times, with 20, 40 and 45 characters.
      const id = `prt_${randomUUID()}`;
      let said = "";
      for (const piece of inPieces(text)) {
        // An aborted signal makes this pause throw, which ends the run through the catch in
        // #work().
        if (this.#options.pace > 0) await sleep(this.#options.pace, undefined, { signal });
        said += piece;
        this.#change(message, { id, type: "text", text: said });
      }
      // Reached when the text is complete. After an abort in the loop above, clients keep the
      // partial text in the message, but the model doesn't read it.
      entries.push({ kind: "assistant", text });
    }
    if (call) {
      const callID = `call_${randomUUID()}`;
      // Both states of the call are told with these ids, so the finished state replaces the
      // running one.
      const part = { id: `prt_${randomUUID()}`, type: "tool", callID, tool: call.name };
      const input = JSON.stringify(call.args);
      this.#change(message, { ...part, state: { status: "running", input } });
      const { content, isError } = await this.#carryOut(call.name, call.args, signal);
      const output = content.map((one) => (one.type === "text" ? one.text : "")).join("\n");
      this.#change(message, { ...part, state: { status: isError ? "error" : "completed", input, output } });
      // Call and result are added together, after the tool has ended, so the model never reads a
      // call without its result.
      entries.push({ kind: "call", id: callID, name: call.name, args: call.args });
      entries.push({ kind: "result", callId: callID, text: isError ? `Error: ${output}` : output });
    }
    const written = tokensOf(`${text ?? ""}${JSON.stringify(call ?? "")}`);
    // Makes a new time object instead of changing the old one, which the info copied into the
    // earlier event still shares.
    message.info.time = { ...(message.info.time as JsonRecord), completed: Date.now() };
    message.info.finish = call ? "tool-calls" : "stop";
    message.info.tokens = { input: read, output: written, reasoning: 0, cache: { read: 0, write: 0 } };
    this.#tellMessage(message);
    return !call;
  }

  /**
   * An unknown tool, faulty arguments, a path outside the folder and an error thrown by the tool
   * come back as failed results. #answer() passes them to the model as text, so the loop goes on
   * and the model can react.
   */
  async #carryOut(name: string, args: JsonRecord, signal: AbortSignal): Promise<ToolResult> {
    const { folder: cwd } = this.#options;
    const tool = TOOLS.find((candidate) => candidate.name === name);
    const fault = tool ? argumentFault(tool.parameters, args) : `There is no tool "${name}".`;
    if (!tool || fault) return failedResult(fault ?? "");
    // A call without a path is checked as a call for the folder itself.
    if (!isInsideProject(String(args.path ?? "."), cwd)) return failedResult("This is not on this computer.");
    try {
      // No person is there to answer a tool's question, so ask resolves to undefined; guard and
      // report do nothing.
      const nobody = async () => undefined;
      return await tool.run(args, {
        cwd,
        signal,
        images: false,
        knows: () => false,
        guard() {},
        report() {},
        ask: nobody,
      });
    } catch (error) {
      return failedResult(error instanceof Error ? error.message : String(error));
    }
  }

  /**
   * Tells the message while it is still empty, so that listeners know it before the first part
   * refers to it by messageID.
   */
  #open(conversation: Conversation, role: "user" | "assistant", modelID: string): Message {
    const info = {
      id: `msg_${randomUUID()}`,
      sessionID: conversation.id,
      role,
      modelID,
      time: { created: Date.now() },
    };
    const message: Message = { info, parts: [] };
    conversation.messages.push(message);
    this.#tellMessage(message);
    return message;
  }

  #tellMessage({ info }: Message): void {
    // Copies info because #answer() still adds the finish and the tokens to it, and an event may
    // be written out later than it was told.
    const properties = { sessionID: info.sessionID, info: { ...info } };
    this.#options.tell({ type: "message.updated", properties });
  }

  /** Adds or replaces a part of a message. The event always contains the complete part. */
  #change({ info, parts }: Message, change: JsonRecord): void {
    const part = { ...change, messageID: info.id, sessionID: info.sessionID };
    const known = parts.findIndex(({ id }) => id === change.id);
    // An index equal to the length appends; a known index replaces the part where it stands, so
    // the order of the parts stays the same.
    parts[known < 0 ? parts.length : known] = part;
    this.#options.tell({ type: "message.part.updated", properties: { sessionID: info.sessionID, part } });
  }
}
