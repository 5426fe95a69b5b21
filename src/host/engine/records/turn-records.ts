import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";

// A message of the person has three numbers, and this file alone turns one into another:
// - `shownTurn`: its place among the messages that pages show. Requests and answers call it `turnIndex`.
// - `harnessTurn`: its place in the harness's conversation, which also holds messages that no page shows.
// - `recordedTurn`: under what the host keeps its record. It is the `harnessTurn` that the message gets once the
//   harness has it; a message that never gets there takes its record back.

/** What the host keeps of a turn beyond the conversation itself. */
export interface TurnRecord {
  mode?: AgentMode;
  /** What the timeline shows in place of the message; null hides it. */
  display?: string | null;
  /** The person's text until the agent has it; "" for a message that nobody wrote. */
  unsent?: string;
  /** The working tree from before the turn. */
  commit?: string;
  /** Files that `commit` does not hold though they were there. */
  leftOut?: readonly string[];
  /** Where the snapshots are when the folder, a linked worktree, is gone. */
  mainGitDir?: string;
  /** The one from after it; missing when the host was ended first. */
  endCommit?: string;
  /** The files that its tools wrote; they stand in for missing snapshots. */
  paths?: readonly string[];
  /** Files that later turns wrote which others have replaced: they may still stand. */
  replacedPaths?: readonly string[];
  startedAt?: number;
  endedAt?: number;
  /** Its files were brought back to how they were before. */
  undone?: true;
}

/** A session's records by `recordedTurn`, in their order. */
export type TurnRecords = ReadonlyMap<number, TurnRecord>;

const isHidden = ({ display }: TurnRecord) => display === null || display === "";

export function shownTurn(records: TurnRecords, harnessTurn: number): number {
  let hidden = 0;
  for (const [turn, record] of records) if (turn < harnessTurn && isHidden(record)) hidden += 1;
  return harnessTurn - hidden;
}

/** The shown turns whose files were undone. */
export const undoneTurns = (records: TurnRecords): number[] =>
  [...records].flatMap(([turn, record]) =>
    record.undone && !isHidden(record) ? shownTurn(records, turn) : [],
  );

export function harnessTurn(records: TurnRecords, shownTurn: number): number {
  let turn = shownTurn;
  for (const [recorded, record] of records) {
    if (recorded > turn) break;
    if (isHidden(record)) turn += 1;
  }
  return turn;
}

/**
 * The number of the next message. A page says which it expects (`shownTurn`); background results and scheduled runs
 * are started without one and follow the last known turn. Undefined when nothing tells it: then nothing is recorded.
 */
export function recordedTurn(records: TurnRecords, shownTurn: number | undefined): number | undefined {
  const last = [...records.keys()].at(-1);
  const next = last === undefined ? undefined : last + 1;
  if (shownTurn === undefined) return next;
  // A page may still count a message that never reached the agent.
  return Math.min(harnessTurn(records, shownTurn), next ?? Number.POSITIVE_INFINITY);
}

/** Without the turn; those behind it move up, as in a conversation that never had it. */
export function withoutTurn(records: TurnRecords, withdrawn: number): Map<number, TurnRecord> {
  const others = [...records].filter(([turn]) => turn !== withdrawn);
  return new Map(others.map(([turn, record]) => [turn > withdrawn ? turn - 1 : turn, record]));
}

/** Without the turn and all later ones. The turn before keeps their files in mind: who goes back to it wants them gone. */
export function beforeTurn(
  records: TurnRecords,
  end: number,
  replacedPaths: readonly string[] = [],
): Map<number, TurnRecord> {
  const kept = new Map([...records].filter(([turn]) => turn < end));
  const [turn, record] = [...kept].at(-1) ?? [];
  if (turn !== undefined && replacedPaths.length > 0) {
    const paths = new Set([...(record?.replacedPaths ?? []), ...replacedPaths]);
    kept.set(turn, { ...record, replacedPaths: [...paths] });
  }
  return kept;
}
