/*
 * Plays the harness's side of the connection in memory, so that a test decides when a child
 * starts, answers, writes and exits. Commands from the host go through `request`, which notes them
 * and takes the answer from the child's own table or else from the usual ones. Events go the other
 * way, through `write` and a queue that holds them while the output is paused. Conversations
 * belong to the harness, so another child can open them later; `kill` brings the current one to
 * its file.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { JsonRecord } from "../../shared/text/json-values.ts";
import { BUILD_TOOLS } from "../harness/child/command/tool-policy.ts";
import type { HarnessChild, HarnessEventFrame } from "../harness/child/harness-child.ts";
import type { HarnessSpawn } from "../harness/child/preparation/prepared-spawn.ts";
import type { StartChild } from "./state/engine.ts";

/**
 * May return a value or a promise, or throw, which rejects the request; returning nothing counts
 * as an empty answer.
 */
type Answer = (payload: JsonRecord, child: ScriptedChild) => unknown;

/** Conversations by id, as the harness stores them on disk. */
interface Conversation {
  id: string;
  file: string;
  messages: JsonRecord[];
}

/** All harness children of a test, in memory, so that every order of events can be tried without a process. */
export class ScriptedHarness {
  readonly #folder: string;
  readonly children: ScriptedChild[] = [];
  /**
   * By file path, not by id, since `switch_session` names the file.
   */
  readonly conversations = new Map<string, Conversation>();
  /** Runs when a child starts; it is ready once this settles. */
  onStart: (child: ScriptedChild) => unknown = () => {};
  #made = 0;

  constructor(folder: string) {
    this.#folder = folder;
  }

  readonly startChild: StartChild = async (cwd, mode, permissionMode, prepared, onFrame, onExit, signal) => {
    const child = new ScriptedChild(this, onFrame, onExit, { cwd, mode, permissionMode, prepared });
    this.children.push(child);
    // Registered before `onStart` is awaited, so an abort during startup kills the child at once;
    // the start itself fails only after `onStart` has settled.
    signal.addEventListener("abort", () => child.kill());
    await this.onStart(child);
    if (signal.aborted) throw new Error("Agent startup was stopped.");
    return child;
  };

  get last(): ScriptedChild {
    const child = this.children.at(-1);
    if (!child) throw new Error("no child was started");
    return child;
  }

  get alive(): ScriptedChild[] {
    return this.children.filter((child) => child.alive);
  }

  /** Writes the conversation's file only when the conversation has changed. */
  store({ file, messages }: Conversation): void {
    const text = JSON.stringify(messages);
    if (existsSync(file) && readFileSync(file, "utf8") !== text) writeFileSync(file, text);
  }

  newConversation(messages: JsonRecord[] = []): Conversation {
    this.#made += 1;
    const id = `session-${this.#made}`;
    const conversation = { id, file: join(this.#folder, `${id}.jsonl`), messages };
    // `store` skips files that do not exist, so the empty file has to be there from the start.
    writeFileSync(conversation.file, "");
    this.conversations.set(conversation.file, conversation);
    return conversation;
  }
}

export class ScriptedChild implements HarnessChild {
  readonly #harness: ScriptedHarness;
  readonly #onFrame: (frame: HarnessEventFrame) => void;
  readonly #onExit: (reason: string) => void;
  readonly #pending = new Set<(error: Error) => void>();
  readonly #unread: HarnessEventFrame[] = [];
  #exit = "";
  readonly started: JsonRecord;
  alive = true;
  /**
   * Pauses that have not been resumed yet. Frames flow only at exactly 0, so each resume needs a
   * pause before it.
   */
  holds = 0;
  conversation: Conversation;
  streaming = false;
  /** The names of the tools that are switched on: the harness's own, then the host's. */
  nativeTools: readonly string[];
  hostTools: string[] = [];
  /** Every command and frame that the host sent. */
  readonly received: JsonRecord[] = [];
  readonly #answers: Record<string, Answer> = {};

  constructor(
    harness: ScriptedHarness,
    onFrame: (frame: HarnessEventFrame) => void,
    onExit: (reason: string) => void,
    started: JsonRecord & { prepared: HarnessSpawn },
  ) {
    this.#harness = harness;
    this.#onFrame = onFrame;
    this.#onExit = onExit;
    this.started = started;
    this.nativeTools = started.prepared.tools ?? BUILD_TOOLS;
    this.conversation = harness.newConversation();
  }

  request(type: string, payload: JsonRecord = {}): Promise<JsonRecord> {
    if (!this.alive) return Promise.reject(new Error(this.#exit));
    this.received.push({ type, ...payload });
    return new Promise((resolve, reject) => {
      // From here on `kill` can fail the request. The answer still runs after that and may change
      // the conversation, but its result is ignored. It is looked up late, so `answer` called
      // right after `request` still counts.
      this.#pending.add(reject);
      // Answers in a later tick, as a process would.
      Promise.resolve()
        .then(() => (this.#answers[type] ?? USUAL_ANSWERS[type] ?? (() => ({})))(payload, this))
        .then((data) => resolve((data as JsonRecord) ?? {}), reject)
        .finally(() => this.#pending.delete(reject));
    });
  }

  /** Replaces the usual answer to a command. A promise that never settles keeps the host waiting. */
  answer(type: string, answer: Answer): void {
    this.#answers[type] = answer;
  }

  send(frame: JsonRecord): boolean {
    if (this.alive) this.received.push(frame);
    return this.alive;
  }

  kill(reason = "The agent exited."): void {
    if (!this.alive) return;
    // Set first, so that another `kill` from within `onExit` does nothing and frames still in the
    // queue are not delivered.
    this.alive = false;
    this.#exit = reason;
    // Comes before `onExit`, so that the host finds the conversation in the file when it hears of
    // the exit.
    this.#harness.store(this.conversation);
    for (const reject of this.#pending) reject(new Error(reason));
    this.#onExit(reason);
  }

  pauseOutput(): void {
    this.holds += 1;
  }

  resumeOutput(): void {
    this.holds -= 1;
    // The count is checked before each frame, since handling one may pause the output again.
    while (this.holds === 0 && this.#unread.length > 0) this.#deliver();
  }

  /** Sends frames to the host, which reads them unless it has paused the output. */
  write(...frames: HarnessEventFrame[]): void {
    this.#unread.push(...frames);
    while (this.alive && this.holds === 0 && this.#unread.length > 0) this.#deliver();
  }

  #deliver(): void {
    const frame = this.#unread.shift();
    if (frame && this.alive) this.#onFrame(frame);
  }

  /** Sends one message of the assistant, and the end of the run unless `ends` is false. */
  say(text: string, { stopReason = "stop", content = [] as JsonRecord[], ends = true } = {}): void {
    const message = {
      role: "assistant",
      content: [{ type: "text", text }, ...content],
      usage: { input: 10, output: 5 },
      stopReason,
      timestamp: Date.now(),
    };
    // Added before any frame goes out, so that a host asking for the messages on `message_end`
    // finds it.
    this.conversation.messages.push(message);
    const update = (event: JsonRecord) => ({ type: "message_update", assistantMessageEvent: event });
    // The text comes as a single delta; parts from `content` appear only in the final message.
    this.write(
      { type: "message_start", message: { role: "assistant" } },
      update({ type: "text_start", contentIndex: 0 }),
      update({ type: "text_delta", contentIndex: 0, delta: text }),
      update({ type: "text_end", contentIndex: 0, content: text }),
      { type: "message_end", message },
    );
    if (ends) this.end();
  }

  end(): void {
    // Cleared first, so that `get_state` no longer reports streaming to a host that asks on
    // `agent_end`.
    this.streaming = false;
    this.write({ type: "agent_end" });
  }

  /** Calls a tool of the host, as the model would, and answers the result. */
  async callHost(
    toolName: string,
    args: JsonRecord,
    id = `call-${this.received.length}`,
  ): Promise<JsonRecord> {
    // The default id counts the received frames, such as `call-3` after three. Two calls with no
    // frame between them would share it and both take the first result, so they need ids of their
    // own.
    this.write({ type: "host_tool_call", id, toolCallId: `${id}-of-model`, toolName, arguments: args });
    while (this.alive) {
      const answer = this.sent("host_tool_result").find((frame) => frame.id === id);
      if (answer) return answer;
      // Lets the host work between two looks; if the child is killed meanwhile, the loop ends and
      // the call fails.
      await new Promise((resolve) => setImmediate(resolve));
    }
    throw new Error(this.#exit);
  }

  sent(type: string): JsonRecord[] {
    return this.received.filter((frame) => frame.type === type);
  }

  branchTo(messages: JsonRecord[]): void {
    this.conversation = this.#harness.newConversation(messages);
  }

  open(file: unknown): void {
    const conversation = this.#harness.conversations.get(String(file));
    if (!conversation) throw new Error("No such conversation");
    this.conversation = conversation;
  }
}

/**
 * The position in this list serves as the entry id, so listing and branching must use the same
 * filter.
 */
const userMessages = ({ conversation }: ScriptedChild) =>
  conversation.messages.filter((message) => message.role === "user");

const USUAL_ANSWERS: Record<string, Answer> = {
  get_state: (_, { conversation: { id, file }, streaming, nativeTools, hostTools }) => ({
    sessionId: id,
    sessionFile: file,
    isStreaming: streaming,
    contextUsage: { tokens: 100 },
    dumpTools: [...nativeTools, ...hostTools].map((name) => ({ name })),
  }),
  set_host_tools: ({ tools }, child) => {
    child.hostTools = (tools as { name: string }[]).map(({ name }) => name);
  },
  // `streaming` stays true until the test calls `end`, or `say` without `ends: false`.
  prompt: ({ message }, child) => {
    child.streaming = true;
    child.conversation.messages.push({ role: "user", content: message });
    return { agentInvoked: true };
  },
  switch_session: ({ sessionPath }, child) => child.open(sessionPath),
  get_messages_page: (_, { conversation }) => ({ messages: conversation.messages }),
  get_branch_messages: (_, child) => ({
    messages: userMessages(child).map(({ content }, index) => ({ entryId: String(index), text: content })),
  }),
  branch: ({ entryId }, child) => {
    const { messages } = child.conversation;
    // Of user, assistant, user, assistant, the id "1" picks the third message, and the new
    // conversation gets the first two. An unknown id gives an empty one. The old conversation
    // stays as it was.
    const chosen = userMessages(child)[Number(entryId)];
    child.branchTo(messages.slice(0, chosen ? messages.indexOf(chosen) : 0));
    return {};
  },
};
