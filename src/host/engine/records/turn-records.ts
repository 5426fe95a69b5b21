import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";
import type { TurnPast } from "../../harness/history/turn-past.ts";

// A message of the person has three numbers, and only this file converts one into another:
// - `shownTurn`: its place among the messages that pages show. Requests and answers call it `turnIndex`.
// - `harnessTurn`: its place in the harness's conversation, which also holds messages that no page shows.
// - `recordedTurn`: the number of its record. It is the `harnessTurn` that the message gets once the harness has it;
// the record of a message that never gets there is withdrawn.

/** What the host stores of a turn beyond the conversation itself. */
export interface TurnRecord extends TurnPast {
  mode?: AgentMode;
  /** The text that the timeline shows instead of the message; null hides it. */
  display?: string | null;
  /** The person's text until the agent has it; "" for a message of the host itself. */
  unsent?: string;
  /** The snapshot of the working tree from before the turn. */
  commit?: string;
  /** Files that were there but are not in `commit`, in records of earlier versions. */
  leftOut?: readonly string[];
  /** The main repository's git folder, which still has the snapshots when a linked worktree is gone. */
  mainGitDir?: string;
  /** The snapshot from after the turn; missing when the host ended first. */
  endCommit?: string;
  /** The files that the turn's tools wrote; used where snapshots are missing. */
  paths?: readonly string[];
  /**
   * Files that were changed during the turn but not by its agents: an undo leaves them alone. Paths as git names
   * them.
   */
  others?: readonly string[];
  /** Like `others`, for files that the agent wrote too, so that it is unclear who changed them last. */
  mayBeOthers?: readonly string[];
  /** Files that changed while a command ran which does not name them: it or somebody else wrote them. */
  besideCommand?: readonly string[];
  /** Files that the turn moved here from where no snapshot sees them: these may be the only copies. */
  movedIn?: readonly string[];
  /** Files of later turns that a new turn has replaced: the files may still be there. */
  replacedPaths?: readonly string[];
  /** Files of a replaced first turn, which the person has kept: they are the session's, but no undo takes them back. */
  keptPaths?: readonly string[];
  /**
   * Pairs of snapshots taken after the turn. The differences within a pair come from an undo or from a replaced turn.
   */
  between?: readonly (readonly [before: string, after: string])[];
  /** What the agent was writing when it was last noted. It only stores it at the message's end. */
  writing?: Writing;
  /** The ids of the calls that the person or a rule refused. */
  refused?: readonly string[];
  endedAt?: number;
  /** The turn's files have been taken back to their state before it. */
  undone?: true;
  /** The files that stayed as they were when the others were taken back, since a program had them open. */
  inUse?: readonly string[];
  /** Some of its files have been taken back, and others could not be. */
  partlyUndone?: true;
  /** Hooks or mentioned agents had begun to work before the turn's own agent got the message. */
  begun?: true;
  /**
   * The host updated the file's time while the turn ran; records without this mark can't tell when it was cut off.
   */
  timed?: true;
  /** The work of withdrawn requests, which is undone together with this turn. */
  earlier?: readonly TurnRecord[];
  /** No message has this number yet: the next one takes over this record's `earlier`. */
  waiting?: true;
}

/** The texts of one message of the agent. */
export interface Writing {
  message: string;
  texts: readonly string[];
}

/** A session's records by `recordedTurn`, in their order. */
export type TurnRecords = ReadonlyMap<number, TurnRecord>;

const isHidden = ({ display }: TurnRecord) => display === null || display === "";

export function shownTurn(records: TurnRecords, harnessTurn: number): number {
  let hidden = 0;
  for (const [turn, record] of records) if (turn < harnessTurn && isHidden(record)) hidden += 1;
  return harnessTurn - hidden;
}

/** The last turn that may have worked: messages that still wait for the agent have not changed anything. */
export const lastAtWork = (records: TurnRecords) =>
  [...records].findLast(([, { commit, unsent }]) => commit !== undefined || unsent === undefined);

/** The shown turns whose files were undone. */
export const undoneTurns = (records: TurnRecords): number[] =>
  [...records].flatMap(([turn, record]) =>
    record.undone && !isHidden(record) ? shownTurn(records, turn) : [],
  );

/** Whether the turn before this one has been undone, at least in part. */
export function followsUndo(records: TurnRecords, recordedTurn = 0): boolean {
  const [, before] = [...records].findLast(([turn]) => turn < recordedTurn) ?? [];
  return (before?.undone ?? before?.partlyUndone) === true;
}

export function harnessTurn(records: TurnRecords, shownTurn: number): number {
  let turn = shownTurn;
  for (const [recorded, record] of records) {
    if (recorded > turn) break;
    if (isHidden(record)) turn += 1;
  }
  return turn;
}

/** All pieces of work, withdrawn requests' included, oldest first. */
export const stretches = (records: Iterable<TurnRecord>): TurnRecord[] =>
  [...records].flatMap(({ earlier = [], ...own }) => [...earlier, own]);

/** The record with the new facts added. */
export function withNews(known: TurnRecord | undefined, news: TurnRecord): TurnRecord {
  if (!known?.waiting) {
    const told = [...(known?.told ?? []), ...(news.told ?? [])];
    const writing = news.writing && continued(known?.writing, news.writing);
    return { ...known, ...news, ...(told.length > 0 && { told }), ...(writing && { writing }) };
  }
  const { earlier = [], keptPaths } = known;
  if (news.mode) return { ...news, earlier, ...(keptPaths && { keptPaths }) };
  // These facts are about the request that was withdrawn last, whose work has only ended now.
  return { ...known, earlier: [...earlier.slice(0, -1), { ...earlier.at(-1), ...news }] };
}

/** Each note only has what is new in the same message's texts. */
const continued = (known: Writing | undefined, { message, texts }: Writing): Writing => {
  const before = known?.message === message ? known.texts : [];
  return { message, texts: texts.map((text, index) => `${before[index] ?? ""}${text}`) };
};

/**
 * The number of the next message. A page tells which one it expects (`shownTurn`); background results and scheduled
 * runs don't, and follow the last known turn. Undefined when neither is known: then nothing is recorded.
 */
export function recordedTurn(records: TurnRecords, shownTurn: number | undefined): number | undefined {
  const [last, record] = [...records].at(-1) ?? [];
  const next = last === undefined || record?.waiting ? last : last + 1;
  if (shownTurn === undefined) return next;
  // The page may still count a message that never reached the agent.
  return Math.min(harnessTurn(records, shownTurn), next ?? Number.POSITIVE_INFINITY);
}

/**
 * The records without this turn; later ones move up. If its work had begun, the next turn takes that over, so that it
 * can still be undone, and so it does with the files of a replaced first turn.
 */
export function withoutTurn(records: TurnRecords, withdrawn: number): Map<number, TurnRecord> {
  const others = [...records].filter(([turn]) => turn !== withdrawn);
  const left = new Map(others.map(([turn, record]) => [turn > withdrawn ? turn - 1 : turn, record]));
  const { waiting, earlier: before = [], begun, keptPaths, ...own } = records.get(withdrawn) ?? {};
  const { mode: _mode, display: _display, unsent: _unsent, told: _told, over: _over, ...rest } = own;
  const { writing: _writing, ...done } = rest;
  const earlier = waiting ? [] : [...before, ...(begun && done.commit ? [done] : [])];
  if (earlier.length === 0 && !keptPaths) return left;
  const next = left.get(withdrawn) ?? { waiting: true };
  const taken = { earlier: [...earlier, ...(next.earlier ?? [])], ...(keptPaths && { keptPaths }) };
  left.set(withdrawn, { ...next, ...taken });
  return new Map([...left].sort(([one], [other]) => one - other));
}

/**
 * The records before `end`. The last of them notes the files of the removed turns, so that going back to it removes
 * those files too. If there is none, the next turn notes them.
 */
export function beforeTurn(
  records: TurnRecords,
  end: number,
  replacedPaths: readonly string[] = [],
): Map<number, TurnRecord> {
  const kept = new Map([...records].filter(([turn]) => turn < end));
  const [turn, record] = [...kept].at(-1) ?? [];
  if (turn === undefined && replacedPaths.length > 0)
    kept.set(end, { waiting: true, keptPaths: replacedPaths });
  if (turn !== undefined && replacedPaths.length > 0) {
    const paths = new Set([...(record?.replacedPaths ?? []), ...replacedPaths]);
    const replaced = stretches([...records].flatMap(([other, gone]) => (other < end ? [] : [gone])));
    const between = replaced.flatMap(({ commit, endCommit, between: later = [] }) =>
      commit && endCommit ? [[commit, endCommit] as const, ...later] : later,
    );
    const mayBeOthers = replaced.flatMap(({ others = [], mayBeOthers: more = [] }) => [...others, ...more]);
    const besideCommand = [record ?? {}, ...replaced].flatMap((work) => work.besideCommand ?? []);
    const movedIn = [record ?? {}, ...replaced].flatMap((work) => work.movedIn ?? []);
    kept.set(turn, {
      ...{ ...record, replacedPaths: [...paths] },
      ...(besideCommand.length > 0 && { besideCommand }),
      ...(movedIn.length > 0 && { movedIn }),
      ...(between.length > 0 && { between: [...(record?.between ?? []), ...between] }),
      ...(mayBeOthers.length > 0 && { mayBeOthers: [...(record?.mayBeOthers ?? []), ...mayBeOthers] }),
    });
  }
  return kept;
}
