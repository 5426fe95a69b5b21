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

/**
 * The files that the person has had git bring during the work, with a pull or another branch, and that are still as the
 * branch has them. What is committed stood there before, unless that ends a merge.
 */
export async function broughtMeanwhile(root: string, end: string, work: TurnWork): Promise<Set<string>> {
  const moves = await movesOfHead(root);
  const isTheirs = ({ time, what }: Move) =>
    time >= work.since - SECOND &&
    (!what.startsWith("commit") || what.startsWith(MERGED)) &&
    work.steps.every(({ notBefore, endedAt = Number.POSITIVE_INFINITY, only, isWithoutGit }) => {
      return only || isWithoutGit || time < notBefore - SECOND || time > endedAt;
    });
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
  const [changedSince, ...compared] = await changedBetween(root, [
    [moves.at(-1)?.to, end],
    ...changes.map(({ from, to }): Pair => [from, to]),
    ...sources,
  ]);
  if (!changedSince) return new Set();
  const brought = changes.flatMap((_, place) => {
    const written = new Set([...changedSince, ...(compared[changes.length + place] ?? [])]);
    return (compared[place] ?? []).filter((path) => !written.has(path));
  });
  return new Set(brought);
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
