import { type Signal, signal } from "@preact/signals";
import type { AttachmentReference } from "../../../shared/prompts/attachment-block.ts";
import type { SubagentRun } from "../../../shared/subagents/subagent-run.ts";
import { str } from "../../../shared/text/json-values.ts";
import type {
  AgentMode,
  McpAppInstance,
  TimelineItem,
  TimelineNote,
  TimelineTool,
  ToolDiffDetail,
  UserTimelineItem,
} from "../../../shared/timeline/timeline-item.ts";
import { type GrowingList, growingList } from "./growing.ts";

/** The person's request. */
export interface TurnRequest {
  text: string;
  turnIndex: number;
  mode?: AgentMode;
  attachments?: AttachmentReference[];
  at?: number;
}

/** A request with everything that followed. Items before the first request are in a turn without one. */
export interface Turn {
  readonly request: TurnRequest | null;
  readonly items: GrowingList<Item>;
  readonly running: Signal<boolean>;
  /** Unknown for turns that were cut off, and for those of other places. */
  startedAt?: number;
  endedAt?: number;
  /** Whether the person has opened or closed the folded steps. */
  readonly open: Signal<boolean | undefined>;
  /** The person has undone the turn's changes to files. */
  readonly isUndone: Signal<boolean>;
}

export type Item = TextItem | ToolItem | RunItem | ChoreItem | NoteItem;

export interface TextItem {
  kind: "answer" | "thought";
  readonly text: Signal<string>;
  readonly growing: Signal<boolean>;
  /** A note from the host, not from the model. */
  readonly synthetic: boolean;
  readonly open: Signal<boolean | undefined>;
  startedAt?: number;
  endedAt?: number;
  /** The text was the agent's final answer, even if more follows. */
  isFinal?: boolean;
  /** The agent ended while it wrote the text. */
  isCutOff?: boolean;
  /** The duration of a thought from an earlier run. */
  spanMs?: number | undefined;
}

export interface ToolResult {
  output: string;
  /** The host still has the output; until it arrives, `output` may say why it can't be read. */
  isLeftOut?: true;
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
  /** The person or a rule refused the call, so it never ran. */
  readonly isRefused: Signal<boolean>;
  /** Addresses of local servers in the command's output. */
  readonly previews: Signal<readonly string[]>;
  /** Undefined until the person opens or closes the step. */
  readonly open: Signal<boolean | undefined>;
  startedAt?: number;
  endedAt?: number;
}

/** A subagent's run without a tool call in the conversation. */
interface RunItem {
  readonly kind: "run";
  readonly runId: string;
  readonly open: Signal<boolean | undefined>;
}

/** A preparation before the agent can begin; not part of the history. */
export interface ChoreItem {
  readonly kind: "chore";
  readonly label: (isDone: boolean) => string;
  /** Shown at the right when the step is done. */
  readonly outcome: string;
  readonly state: Signal<"ahead" | "runs" | "done" | "failed">;
  startedAt?: number;
  endedAt?: number;
}

/** A note between what the agent said and did. */
export interface NoteItem {
  readonly kind: "note";
  readonly note: TimelineNote;
}

export function newTurn(request: TurnRequest | null, items: readonly Item[] = []): Turn {
  return {
    request,
    items: growingList(items),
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

export const newNote = (note: TimelineNote): NoteItem => ({ kind: "note", note });

/** Whether a turn without a recorded end was cut off: normally the agent writes a text after its last step. */
export const isCutOff = (last: Item | undefined) => !last || last.kind === "tool" || last.kind === "thought";

/** Whether the turn has ended with a plan: what was stopped, has failed or was cut off has told only a part of it. */
export function hasPlan({ request, items, endedAt }: Turn): boolean {
  const isPart = (item: Item) =>
    item.kind === "note"
      ? item.note.type === "cancelled" || item.note.type === "failed"
      : item.kind === "answer" && item.isCutOff === true;
  const told = items.value;
  if (endedAt === undefined && isCutOff(told.at(-1))) return false;
  return request?.mode === "plan" && told.some((item) => item.kind === "answer") && !told.some(isPart);
}

/** Divides the items of a history into turns. */
export function turnsOf(entries: readonly TimelineItem[]): Turn[] {
  const turns: { request: TurnRequest | null; items: Item[]; span?: Pick<Turn, "startedAt" | "endedAt"> }[] =
    [];
  for (const entry of entries) {
    if (entry.kind === "user") {
      const { startedAt, endedAt } = entry;
      const span = { ...(startedAt && { startedAt }), ...(endedAt && { endedAt }) };
      turns.push({ request: requestOf(entry), items: [], span });
      continue;
    }
    if (turns.length === 0) turns.push({ request: null, items: [] });
    turns.at(-1)?.items.push(itemOf(entry));
  }
  return turns.map(({ request, items, span }) => Object.assign(newTurn(request, items), span));
}

function requestOf({ text, turnIndex, mode, attachments, at }: UserTimelineItem): TurnRequest {
  return { text, turnIndex, ...(mode && { mode }), ...(attachments && { attachments }), ...(at && { at }) };
}

function itemOf(entry: Exclude<TimelineItem, UserTimelineItem>): Item {
  if (entry.kind === "tool") {
    const item = newTool(entry.tool);
    item.result.value = resultOf(entry.tool);
    item.isRefused.value = entry.tool.refused === true;
    item.previews.value = entry.tool.previews ?? [];
    return item;
  }
  if (entry.kind === "note") return newNote(entry.note);
  const item = newText(
    entry.kind === "assistant" ? "answer" : "thought",
    entry.text,
    false,
    entry.kind === "assistant" && entry.synthetic,
  );
  if (entry.kind === "assistant" && entry.at) item.endedAt = entry.at;
  if (entry.kind === "assistant" && entry.final) item.isFinal = true;
  if (entry.kind === "assistant" && entry.cutOff) item.isCutOff = true;
  if (entry.kind === "reasoning") item.spanMs = entry.ms;
  return item;
}

function resultOf({ output, isLeftOut, isError, detail, app }: TimelineTool): ToolResult | null {
  if (output === undefined) return null;
  const more = { ...(isLeftOut && { isLeftOut }), ...(detail && { detail }), ...(app && { app }) };
  return { output, isError: isError === true, ...more };
}

export const delegates = (item: Item) =>
  item.kind === "tool" && (item.name === "subagent_run" || item.name === "subagent_resume");

/** What an item tells of the run that it shows: the run's id, or only its task if the call has no answer yet. */
export function runToldBy(item: Item): string | undefined {
  if (item.kind === "run") return item.runId;
  if (item.kind !== "tool" || !delegates(item)) return undefined;
  const { name, args, result } = item;
  if (result.value) return /^\{"runId":"([^"]+)/.exec(result.value.output)?.[1];
  return name === "subagent_resume" ? task(args.runId, args.message) : task(args.agent, args.assignment);
}

/** All that an item may tell of this run. */
export const namesOf = ({ id, definition, assignment, continuation }: SubagentRun): readonly string[] => [
  id,
  task(definition.name, assignment),
  ...(continuation ? [task(continuation.previousRunId, assignment)] : []),
];

const task = (who: unknown, what: unknown) => `${str(who)}\n${str(what).trim()}`;
