/*
 * Keeps a task list in memory and answers JSON-RPC messages about it, without knowing which
 * transport brought them. A message goes through answer to a switch on its method, and tool calls
 * go on to a second step that changes the list and returns it whole. Errors thrown on the way are
 * turned into error replies in one place, so callers get a reply object or undefined.
 */
import { asRecord, asString, type JsonRecord, str } from "../../src/shared/text/json-values.ts";
import { TASK_BOARD } from "./task-board.ts";

interface Task {
  id: number;
  title: string;
  done: boolean;
}

/**
 * The tasks_board tool points to this address and resources/read accepts no other, so both must
 * use the same value.
 */
const BOARD_URI = "ui://tasks/board";
const titled = { type: "object", properties: { title: { type: "string" } }, required: ["title"] };
const numbered = { type: "object", properties: { id: { type: "number" } }, required: ["id"] };
const plain = { type: "object", properties: {} };

const TOOLS = [
  { name: "tasks_list", description: "Lists the tasks.", inputSchema: plain },
  { name: "tasks_add", description: "Writes down a task.", inputSchema: titled },
  {
    name: "tasks_board",
    description: "Shows the tasks to the person, who can tick them off there.",
    inputSchema: plain,
    _meta: { ui: { resourceUri: BOARD_URI } },
  },
  {
    name: "tasks_finish",
    description: "Ticks a task off.",
    inputSchema: numbered,
    _meta: { ui: { visibility: ["app"] } },
  },
];

/** A connector with a small list of tasks. All transports pass their messages to it. */
export class TaskServer {
  readonly #tasks: Task[] = [{ id: 1, title: "Regar as plantas", done: false }];
  /** All tool calls, for tests. */
  readonly calls: { name: string; args: JsonRecord }[] = [];
  /** The page with which the tasks are shown to the person. */
  board = TASK_BOARD;

  /** The answer to a message; undefined for a notification. */
  answer(message: unknown): JsonRecord | undefined {
    const { id, method, params } = asRecord(message) ?? {};
    // A message without an id is dropped before its method is looked at, so a tool call sent that
    // way changes nothing.
    if (id === undefined) return undefined;
    try {
      return { jsonrpc: "2.0", id, result: this.#carryOut(str(method), asRecord(params) ?? {}) };
    } catch (error) {
      // All failures share this code, unknown methods and tools included. The text keeps its
      // prefix, as in "Error: no such tool: x".
      return { jsonrpc: "2.0", id, error: { code: -32_602, message: String(error) } };
    }
  }

  #carryOut(method: string, params: JsonRecord): JsonRecord {
    switch (method) {
      case "initialize":
        return {
          protocolVersion: "2025-03-26",
          capabilities: { tools: {}, resources: {} },
          serverInfo: { name: "tasks", version: "1" },
        };
      case "ping":
        return {};
      case "tools/list":
        return { tools: TOOLS };
      case "tools/call":
        return this.#call(str(params.name), asRecord(params.arguments) ?? {});
      case "resources/read":
        if (params.uri !== BOARD_URI) throw new Error("no such resource");
        return {
          contents: [{ uri: BOARD_URI, mimeType: "text/html;profile=mcp-app", text: this.board }],
        };
      default:
        throw new Error(`no such method: ${method}`);
    }
  }

  #call(name: string, args: JsonRecord): JsonRecord {
    // The call is noted before its name and arguments are checked, so refused calls are in the
    // record too.
    this.calls.push({ name, args });
    if (name === "tasks_add") {
      const title = asString(args.title);
      if (title === null) throw new Error("a task needs a title");
      // Length plus one gives a unique id only because tasks are never removed: with the one
      // initial task, the next gets id 2.
      this.#tasks.push({ id: this.#tasks.length + 1, title, done: false });
    } else if (name === "tasks_finish") {
      const task = this.#tasks.find(({ id }) => id === args.id);
      // An unknown id changes nothing, and the caller still gets the current list.
      if (task) task.done = true;
    } else if (name !== "tasks_list" && name !== "tasks_board") throw new Error(`no such tool: ${name}`);
    // An open task reads "1. [ ] Regar as plantas", a finished one has an x in the brackets.
    const lines = this.#tasks.map(({ id, title, done }) => `${id}. [${done ? "x" : " "}] ${title}`);
    return {
      content: [{ type: "text", text: lines.join("\n") }],
      structuredContent: { tasks: structuredClone(this.#tasks) },
    };
  }
}
