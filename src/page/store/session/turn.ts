import { type Signal, signal } from "@preact/signals";
import type { AttachmentReference } from "../../../shared/prompts/attachment-block.ts";
import type { SubagentRun } from "../../../shared/subagents/subagent-run.ts";
import { str } from "../../../shared/text/json-values.ts";
import type {
  AgentMode,
  McpAppInstance,
  TimelineItem,
  TimelineTool,
  ToolDiffDetail,
  UserTimelineItem,
} from "../../../shared/timeline/timeline-item.ts";

/** What the person asked for. */
export interface TurnRequest {
  text: string;
  turnIndex: number;
  mode?: AgentMode;
  attachments?: AttachmentReference[];
  at?: number;
}

/** One request with all that came of it. What came before the first request has none. */
export interface Turn {
  readonly request: TurnRequest | null;
  readonly items: Signal<readonly Item[]>;
  readonly running: Signal<boolean>;
  /** Known only of turns that were seen running. */
  startedAt?: number;
  endedAt?: number;
  /** Whether the person opened or closed the folded work. */
  readonly open: Signal<boolean | undefined>;
  /** The person took its changes to files back. */
  readonly isUndone: Signal<boolean>;
}

export type Item = TextItem | ToolItem | RunItem | ChoreItem | NoteItem;

export interface TextItem {
  readonly kind: "answer" | "thought";
  readonly text: Signal<string>;
  readonly growing: Signal<boolean>;
  /** Written by the host, not by the model. */
  readonly synthetic: boolean;
  readonly open: Signal<boolean | undefined>;
  startedAt?: number;
  endedAt?: number;
  /** The agent had finished with it, whatever came later. */
  isFinal?: boolean;
}

export interface ToolResult {
  output: string;
  isError: boolean;
  detail?: ToolDiffDetail;
  app?: McpAppInstance;
}

export const isText = (item: Item): item is TextItem => item.kind === "answer" || item.kind === "thought";

export interface ToolItem {
  readonly kind: "tool";
  readonly callId: string;
  readonly name: string;
  readonly args: Record<string, unknown>;
  readonly result: Signal<ToolResult | null>;
  /** The person said no, so it never ran. */
  readonly isRefused: Signal<boolean>;
  /** Local addresses that the command printed. */
  readonly previews: Signal<readonly string[]>;
  /** Absent: the page decides whether the step stands open. */
  readonly open: Signal<boolean | undefined>;
  startedAt?: number;
  endedAt?: number;
}

/** Delegated work that no tool call of the conversation stands for. */
interface RunItem {
  readonly kind: "run";
  readonly runId: string;
  readonly open: Signal<boolean | undefined>;
}

/** Something that has to be done before the agent can begin; no history keeps it. */
export interface ChoreItem {
  readonly kind: "chore";
  readonly label: (isDone: boolean) => string;
  /** Stands at its right once it is done. */
  readonly outcome: string;
  readonly state: Signal<"ahead" | "runs" | "done" | "failed">;
  startedAt?: number;
  endedAt?: number;
}

export type Note =
  /** Something went wrong; the turn may go on all the same. */
  | { type: "error"; message: string }
  /** The turn ended with an error. */
  | { type: "failed"; message: string }
  | { type: "cancelled" }
  | { type: "undone"; files: number }
  | { type: "compacted"; before?: number; after?: number }
  | { type: "compaction-failed"; message: string };

/** Something that happened and that no history keeps. */
export interface NoteItem {
  readonly kind: "note";
  readonly note: Note;
}

export function newTurn(request: TurnRequest | null, items: readonly Item[] = []): Turn {
  return {
    request,
    items: signal(items),
    running: signal(false),
    open: signal(undefined),
    isUndone: signal(false),
  };
}

export function newText(kind: TextItem["kind"], text: string, growing: boolean, synthetic = false): TextItem {
  return {
    kind,
    text: signal(text),
    growing: signal(growing),
    synthetic,
    open: signal(undefined),
  };
}

export function newTool({ callId, name, args }: Pick<TimelineTool, "callId" | "name" | "args">): ToolItem {
  return {
    kind: "tool",
    callId,
    name,
    args,
    result: signal(null),
    isRefused: signal(false),
    previews: signal([]),
    open: signal(undefined),
  };
}

export const newRun = (runId: string): RunItem => ({ kind: "run", runId, open: signal(undefined) });

export const newNote = (note: Note): NoteItem => ({ kind: "note", note });

/** The turns of a history as the host tells it. */
export function turnsOf(entries: readonly TimelineItem[]): Turn[] {
  const turns: { request: TurnRequest | null; items: Item[] }[] = [];
  for (const entry of entries) {
    if (entry.kind === "user") {
      turns.push({ request: requestOf(entry), items: [] });
      continue;
    }
    if (turns.length === 0) turns.push({ request: null, items: [] });
    turns.at(-1)?.items.push(itemOf(entry));
  }
  return turns.map(({ request, items }) => newTurn(request, items));
}

function requestOf({ text, turnIndex, mode, attachments, at }: UserTimelineItem): TurnRequest {
  return { text, turnIndex, ...(mode && { mode }), ...(attachments && { attachments }), ...(at && { at }) };
}

function itemOf(entry: Exclude<TimelineItem, UserTimelineItem>): Item {
  if (entry.kind === "tool") {
    const item = newTool(entry.tool);
    item.result.value = resultOf(entry.tool);
    return item;
  }
  const item = newText(entry.kind === "assistant" ? "answer" : "thought", entry.text, false);
  if (entry.kind === "assistant" && entry.at) item.endedAt = entry.at;
  if (entry.kind === "assistant" && entry.final) item.isFinal = true;
  return item;
}

function resultOf({ output, isError, detail, app }: TimelineTool): ToolResult | null {
  if (output === undefined) return null;
  return { output, isError: isError === true, ...(detail && { detail }), ...(app && { app }) };
}

export const delegates = (item: Item) =>
  item.kind === "tool" && (item.name === "subagent_run" || item.name === "subagent_resume");

/** Whether this call started the delegated work, or may have: it names its run only with its answer. */
export function startedRun(item: Item, run: SubagentRun): boolean {
  if (item.kind !== "tool" || !delegates(item)) return false;
  const { name, args, result } = item;
  if (result.value) return /^\{"runId":"([^"]+)/.exec(result.value.output)?.[1] === run.id;
  if (name === "subagent_resume") {
    return args.runId === run.continuation?.previousRunId && str(args.message).trim() === run.assignment;
  }
  return args.agent === run.definition.name && str(args.assignment).trim() === run.assignment;
}
