import { toolCommand, toolFamily, toolPath } from "../../../../shared/activity-texts/tool-texts.ts";
import type { Item, NoteItem, TextItem, ToolItem, Turn } from "../../../store/session/turn.ts";

import { hasStopped } from "./delegation/workflow-view.ts";

/** A part of a turn that is shown as one block. */
export type Block =
  | { kind: "work"; items: readonly Item[]; isFolded: boolean; spanMs: number | null }
  | { kind: "answer"; item: TextItem }
  | { kind: "note"; item: NoteItem };

/** Short texts between two steps, such as "Now the tests.", are folded together with them; longer ones are not. */
const REMARK_CHARACTERS = 280;

/**
 * Divides a turn into blocks. While it runs, all are open and the turn is spread out; afterwards the steps are folded and
 * the answers stay.
 */
export function blocksOf(turn: Turn, isSpread = turn.running.value): Block[] {
  const items = turn.items.value;
  // The host may add a note after the answer.
  const lastAnswer = items.findLast((item) => item.kind === "answer" && !item.synthetic);
  const blocks: Block[] = [];
  let steps: Item[] = [];
  let begin = turn.startedAt ?? turn.request?.at;

  const closeWork = (end: number | undefined) => {
    // Results of subagents may follow each other without steps in between.
    const told = steps.filter((item): item is TextItem => item.kind === "answer");
    const isFolded = !isSpread && steps.filter(isStep).length > 1;
    const spanMs = begin && end && end > begin ? end - begin : null;
    if (steps.length > told.length) blocks.push({ kind: "work", items: steps, isFolded, spanMs });
    else for (const item of told) blocks.push({ kind: "answer", item });
    steps = [];
  };
  for (const item of items) {
    if (item.kind === "note") {
      closeWork(undefined);
      blocks.push({ kind: "note", item });
    } else if (item.kind === "answer" && (isSpread || item === lastAnswer || !isRemark(item))) {
      // The time for writing the last answer counts as work, as in the console.
      closeWork(item === lastAnswer ? (turn.endedAt ?? item.endedAt) : (item.startedAt ?? item.endedAt));
      blocks.push({ kind: "answer", item });
      begin = item.endedAt;
    } else if (item.kind === "tool" && opensApp(item)) {
      // A block of its own, which stays as it is when the others are folded: the person may be writing in the view.
      closeWork(item.startedAt);
      steps.push(item);
      closeWork(item.endedAt);
      begin = item.endedAt;
    } else {
      steps.push(item);
    }
  }
  closeWork(turn.endedAt);
  return blocks;
}

const isRemark = (item: TextItem) =>
  !item.synthetic && !item.isFinal && item.text.peek().length <= REMARK_CHARACTERS;

export const isStep = (item: Item) => item.kind === "tool" || item.kind === "thought" || item.kind === "run";

/** A failed step stays visible when the steps around it are folded, unless the agent did the same after all. */
export function hasFailed(item: Item, { items }: Turn): boolean {
  if (hasStopped(item)) return true;
  if (item.kind !== "tool" || !item.result.value?.isError || item.isRefused.value) return false;
  const later = items.value.slice(items.value.indexOf(item) + 1);
  return !later.some((other) => other.kind === "tool" && isDone(other) && isSameDeed(item, other));
}

/** Whether both ran the same command, or changed the same file: a second attempt names other lines of it. */
function isSameDeed(one: ToolItem, other: ToolItem): boolean {
  const deed = deedOf(one);
  if (deedOf(other) !== deed || (deed !== "edits" && deed !== "commands")) return false;
  const subjectOf = deed === "edits" ? toolPath : toolCommand;
  const subject = subjectOf(one.args);
  return subject !== "" && subject === subjectOf(other.args) && one.args.cwd === other.args.cwd;
}

const isDone = ({ result, isRefused }: ToolItem) =>
  result.value !== null && !result.value.isError && !isRefused.value;

/** An app's view is never folded, since it is there to be used. */
export const opensApp = (item: Item) => item.kind === "tool" && item.result.value?.app !== undefined;

interface WorkDone {
  reads: number;
  searches: number;
  /** The number of changed files. */
  edits: number;
  commands: number;
  others: number;
}

export function workDone(items: readonly Item[]): WorkDone {
  const done: WorkDone = { reads: 0, searches: 0, edits: 0, commands: 0, others: 0 };
  const files = new Set<string>();
  for (const item of items) {
    // A subagent that the person called by its name.
    if (item.kind === "run") done.others++;
    if (item.kind !== "tool") continue;
    const deed = deedOf(item);
    // Counted as in the console: edits and commands that failed or never ended don't count, and a file only once.
    if (deed === "edits" && isDone(item)) files.add(item.result.value?.detail?.path ?? toolPath(item.args));
    else if (deed !== "edits" && (deed !== "commands" || isDone(item))) done[deed]++;
  }
  done.edits = files.size;
  return done;
}

/** Whether the step may have changed files. A command may have done so before it failed or was stopped. */
export function mayHaveChangedFiles(item: Item): boolean {
  if (item.kind !== "tool") return item.kind === "run";
  const deed = deedOf(item);
  if (deed === "reads" || deed === "searches" || item.isRefused.value) return false;
  return deed !== "edits" || item.result.value?.isError !== true;
}

function deedOf({ name }: ToolItem): keyof WorkDone {
  switch (toolFamily(name)) {
    case "read":
    case "list":
      return "reads";
    case "grep":
    case "glob":
    case "webfetch":
    case "websearch":
      return "searches";
    case "edit":
    case "write":
      return "edits";
    case "shell":
      return "commands";
    default:
      return "others";
  }
}
