import { join } from "node:path";
import { readBoundedFile } from "../../files/bounded-read.ts";
import { areRefsNoFiles } from "../../git/checkpoints/checkpoint-capture.ts";
import { changedBetween, type Pair } from "../../git/checkpoints/compare-snapshots.ts";
import { runGit } from "../../git/command/run-git.ts";
import { repositoryFolders } from "../../git/repository.ts";
import type { TurnWork } from "../state/turns/turn-work.ts";

const MAX_LOG_BYTES = 16 * 1024 * 1024;
/** At the log's end, for a thousand commits or more. */
const READ_BYTES = 256 * 1024;
const MAX_TOLD = 1000;
/** Git's log has whole seconds. */
const SECOND = 1000;
/** How git notes a merge that had to be ended by hand. */
const MERGED = "commit (merge)";
/** How git notes that it brings what a server has. */
const PULLED = /^(?:pull|commit \(merge\): Merge (?:remote-tracking branch|branch '.+' of) )/;
/** The same, if that is the name of a server's branch. */
const BROUGHT =
  /^(?:merge|rebase \(start\): checkout|reset: moving to) (?:refs\/remotes\/)?([^\s:]+\/[^\s:]+)/;
/** How git notes a reset, or that a rebase begins. */
const LEAVES_COMMITS = /^reset: |: checkout /;

/**
 * The files that git has brought during the work and that are still as the branch has them: with a pull, and if the
 * person did it, also from another branch. An undo leaves git's branch as it is, so without colleagues' files the next
 * commit would take back their work. What the person commits stood there before, unless that ends a merge.
 */
export async function broughtMeanwhile(
  root: string,
  [start, end]: readonly [start: string, end: string],
  work: TurnWork,
): Promise<Set<string>> {
  const all = await movesOfHead(root);
  const committedHere = new Set(all.flatMap(({ to, what }) => (what.startsWith("commit") ? to : [])));
  const moves = all.filter(({ time }) => time >= work.since - SECOND);
  const mayBeAgents = ({ time }: Move) =>
    work.steps.some(({ notBefore, endedAt = Number.POSITIVE_INFINITY, only, isWithoutGit }) => {
      return !only && !isWithoutGit && time >= notBefore - SECOND && time <= endedAt;
    });
  const fromServer = new Set<Move>();
  for (const move of moves) if (await isFromServer(root, move, committedHere)) fromServer.add(move);
  const isTheirs = (move: Move) =>
    fromServer.has(move) ||
    (!mayBeAgents(move) && (!move.what.startsWith("commit") || move.what.startsWith(MERGED)));
  // A rebase takes commits away and brings them back: only what it changes as a whole counts.
  const changes: Move[] = [];
  let last: Move | undefined;
  for (const move of moves) {
    const isMerge = move.what.startsWith(MERGED);
    if (!isTheirs(move)) last = undefined;
    else if (last && !isMerge) last.to = move.to;
    else {
      changes.push({ ...move });
      last = isMerge ? undefined : changes.at(-1);
    }
  }
  if (changes.length === 0) return new Set();
  // What a merge has otherwise than the merged branch was written here.
  const sources = changes.map(({ to, what }): Pair => [what.startsWith(MERGED) ? `${to}^2` : to, to]);
  const both = ({ from, to }: Move): Pair => [from, to];
  // The agent may have stashed what the person had not committed, or bring what it has committed itself.
  const agents = moves.filter((move) => !isTheirs(move) && mayBeAgents(move)).map(both);
  const [changedSince, ...compared] = await changedBetween(root, [
    [moves.at(-1)?.to, end],
    ...changes.map(both),
    ...sources,
    [start, moves[0]?.from],
    ...agents,
  ]);
  if (!changedSince) return new Set();
  const others = compared.slice(2 * changes.length).flatMap((paths = []) => paths);
  others.push(...(await droppedFiles(root, [...fromServer].filter(mayBeAgents), moves.at(-1)?.to)));
  const brought = changes.flatMap((_, place) => {
    const written = new Set([...changedSince, ...others, ...(compared[changes.length + place] ?? [])]);
    return (compared[place] ?? []).filter((path) => !written.has(path));
  });
  return new Set(brought);
}

/** Whether it brings what a server has, and not only what was committed here and pushed before. */
async function isFromServer(
  root: string,
  { to, what }: Move,
  committedHere: ReadonlySet<string>,
): Promise<boolean> {
  const [, name] = BROUGHT.exec(what) ?? [];
  const isEndedByHand = what.startsWith(MERGED);
  if (!PULLED.test(what) && !name && !isEndedByHand) return false;
  const isMerge = isEndedByHand || what.includes(": Merge made by ");
  const merged = isMerge ? (await runGit(["rev-parse", `${to}^2`], root)).stdout.trim() : to;
  if (committedHere.has(merged)) return false;
  if (PULLED.test(what)) return true;
  const branches = async (...chosen: string[]) =>
    (await runGit(["for-each-ref", "--format=%(refname)", ...chosen], root)).stdout;
  if (name) return (await branches(`refs/remotes/${name}`)) !== "";
  // Who ends a merge in other words than git's doesn't say what was merged.
  return (await branches(`--points-at=${merged}`, "refs/remotes")) !== "";
}

/** The files of commits that are left out though no server has them: only an undo brings these files back. */
async function droppedFiles(
  root: string,
  moves: readonly Move[],
  head: string | undefined,
): Promise<string[]> {
  const gone: string[] = [];
  for (const { from, to, what } of moves) {
    if (!LEAVES_COMMITS.test(what)) continue;
    const base = (await runGit(["merge-base", from, to], root)).stdout.trim();
    const [own = [], kept] = await changedBetween(root, [
      [base, from],
      [to, head],
    ]);
    const isKept = new Set(kept);
    gone.push(...own.filter((path) => !isKept.has(path)));
  }
  return gone;
}

interface Move {
  from: string;
  to: string;
  time: number;
  /** Begins with git's name for the action. */
  what: string;
}

/** What git has noted of each commit, pull and switch of branches here. */
async function movesOfHead(root: string): Promise<Move[]> {
  const repository = await repositoryFolders(root);
  if (!repository) return [];
  let text = "";
  try {
    const log = readBoundedFile(join(repository.gitDir, "logs/HEAD"), ({ size }) => size <= MAX_LOG_BYTES);
    text = String(log?.subarray(-READ_BYTES) ?? "");
  } catch {
    // Before the first commit there is no log. Some repositories have it in tables that only git can read.
    return areRefsNoFiles(repository.commonGitDir) ? movesToldByGit(root) : [];
  }
  return [...text.matchAll(/^([0-9a-f]{40,64}) ([0-9a-f]{40,64}) .*> (\d+) [+-]\d+\t(.*)$/gm)].map(
    ([, from = "", to = "", seconds, what = ""]) => ({ from, to, time: Number(seconds) * SECOND, what }),
  );
}

async function movesToldByGit(root: string): Promise<Move[]> {
  const asked = ["log", "--walk-reflogs", "--no-show-signature", "--date=unix", "--format=%H %gd %gs"];
  const { stdout } = await runGit([...asked, `--max-count=${MAX_TOLD}`, "HEAD"], root);
  const told = [...stdout.matchAll(/^([0-9a-f]{40,64}) HEAD@\{(\d+)\} (.*)$/gm)];
  return told
    .map(([, to = "", seconds, what = ""], place) => ({
      ...{ from: told[place + 1]?.[1] ?? to, to },
      ...{ time: Number(seconds) * SECOND, what },
    }))
    .reverse();
}
