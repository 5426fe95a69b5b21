import { exec } from "node:child_process";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { promisify } from "node:util";
import { expect, test, vi } from "vitest";
import { captureCheckpoint, moveCheckpoints } from "../../git/checkpoints/checkpoint-capture.ts";
import { seeded } from "../chance.fixture.ts";
import type { ScriptedChild } from "../scripted-child.fixture.ts";
import { TestEngine } from "../test-engine.fixture.ts";

// The person and the agents of two sessions use git in one folder, and undo requests. What is staged then follows from
// these rules:
// - Of files that an undone request hasn't changed, git's index stays as it is, and so does all while a merge is under way.
// - What the person had staged before is staged so again, unless somebody has committed the file since.
// - What the person has committed or unstaged since is not staged, neither as it was nor the other way round.
// - Nothing else that the agent has staged stays so.

/** Who runs a command ("I" am the person), or whose last requests are undone, and how many. */
type Step = readonly [who: "I" | "A" | "B", command: string] | readonly [who: "A" | "B", undone: number];

/** Who changes how an undo treats git's index plays some hundred. */
const GAMES = 6;
const FILES = ["a", "a", "b", "new"];
const BEGIN = `git init -q -b main; git config user.name Ana; git config user.email ana@example.test
for f in a b c; do echo old > $f; done; git add .; git commit -qm first; git switch -qc side
echo side | tee a > more; git add .; git commit -qm side; git switch -q main; echo main > c; git commit -qam main`;

/** File times are coarse: wait this long before the next change. */
const MOMENT = 30;

function chosenSteps(random: (below: number) => number): Step[] {
  const one = <Value>(list: readonly Value[]) => list[random(list.length)] as Value;
  const command = (place: number) => {
    const [file, other] = [one(FILES), one(FILES)];
    const write = `echo ${place} > ${file}`;
    return one([
      ...[write, write, `${write}; git add ${file}`, `${write}; git add ${file}; echo more >> ${file}`],
      ...[
        `rm -f ${file}`,
        `git add ${file}`,
        "git add -A",
        `git add -N ${file}`,
        `git mv -f ${file} ${other}`,
      ],
      ...[`git rm -qf ${file}`, `git rm -q --cached ${file}`, `git restore --staged ${file}`],
      ...["git reset -q", "git reset -q --hard", "git reset -q --soft HEAD~1", `git restore ${file}`],
      ...["git stash -q", "git stash -qu", "git stash pop -q", "git stash pop -q --index"],
      ...[
        "git stash -q; git stash pop -q",
        "git commit -qm x",
        "git commit -qam x",
        `git commit -qm x ${file}`,
      ],
      ...["git commit -q --amend --no-edit", "git switch -q side || git switch -q main"],
      ...["git merge -q --no-edit side main", "git merge -q --no-commit --no-ff side", "git merge --abort"],
    ]);
  };
  const steps = Array.from({ length: 4 + random(8) }, (_, place): Step => {
    const who = one(["I", "I", "A", "A", "A", "B"] as const);
    return who !== "I" && random(6) === 0 ? [who, 1 + random(3)] : [who, command(place)];
  });
  return [...steps, ["A", 1 + random(3)]];
}

/** What git's index, the last commit and the folder have of a file. */
interface Seen {
  index?: string;
  head?: string;
  file?: string;
}
const NOTHING: Seen = {};
const isStaged = ({ index, head }: Seen) => index !== head;

interface Session {
  id: string;
  child?: ScriptedChild;
  isWorking?: boolean;
  /** How much had happened when each request began, and what was there. */
  turns: { at: number; seen: Map<string, Seen>; isUndone?: true }[];
}

/** Answers what is staged wrongly after an undo, if anything is. */
async function play(steps: readonly Step[]): Promise<string | undefined> {
  const host = new TestEngine({}, { captureCheckpoint, moveCheckpoints });
  // Git refuses some of the commands, as it would in a terminal.
  const run = (command: string, env = process.env) =>
    promisify(exec)(command, { cwd: host.cwd, env }).then(
      ({ stdout }) => stdout,
      () => "",
    );
  const look = async () => {
    const seen = new Map<string, Seen>();
    const add = (path: string, news: Seen) => void seen.set(path, { ...seen.get(path), ...news });
    for (const [, mode, id, stage, path = ""] of (await run("git ls-files -s")).matchAll(
      /^(\d+) (\w+) (\d)\t(.*)$/gm,
    ))
      add(path, { index: stage === "0" ? `${mode} ${id}` : "in conflict" });
    for (const [, mode, id, path = ""] of (await run("git ls-tree -r HEAD")).matchAll(
      /^(\d+) blob (\w+)\t(.*)$/gm,
    ))
      add(path, { head: `${mode} ${id}` });
    for (const path of readdirSync(host.cwd))
      if (path !== ".git") add(path, { file: readFileSync(join(host.cwd, path), "utf8") });
    return seen;
  };
  const sessions: Record<"A" | "B", Session> = { A: { id: "", turns: [] }, B: { id: "", turns: [] } };
  const events: { who: string; path: string; before: Seen; after: Seen }[] = [];
  // Git notes in whole seconds when it changed the branch. What the person did right before a request would look as if
  // they had done it during that request.
  const runBefore = (command: string) => {
    const date = `${Math.floor(Date.now() / 1000) - 10} +0000`;
    return run(command, { ...process.env, GIT_COMMITTER_DATE: date });
  };
  await runBefore(BEGIN);
  let seen = await look();
  const note = async (who: string) => {
    const before = seen;
    seen = await look();
    for (const path of new Set([...before.keys(), ...seen.keys()])) {
      const event = { who, path, before: before.get(path) ?? NOTHING, after: seen.get(path) ?? NOTHING };
      if (JSON.stringify(event.before) !== JSON.stringify(event.after)) events.push(event);
    }
  };
  const endTurns = async () => {
    for (const session of Object.values(sessions)) {
      if (!session.isWorking) continue;
      session.child?.say("done");
      const isEnded = () => host.services.turns.read(session.id).get(session.turns.length - 1)?.endCommit;
      await vi.waitUntil(isEnded);
      session.isWorking = false;
    }
  };
  const runAgent = async (who: "A" | "B", command: string, place: number) => {
    const session = sessions[who];
    if (!session.isWorking) {
      session.isWorking = true;
      session.turns.push({ at: events.length, seen });
      const turnIndex = session.turns.length - 1;
      if (session.id) await host.followUp(session.id, { turnIndex });
      else Object.assign(session, await host.start({ turnIndex }));
      await pause(MOMENT);
    }
    const call = { toolCallId: `${place}`, toolName: "bash" };
    session.child?.say("", { ends: false });
    session.child?.write({ type: "tool_execution_start", ...call, args: { command } });
    await run(command);
    session.child?.write({ type: "tool_execution_end", ...call, result: {}, isError: false });
  };
  const undo = async (who: "A" | "B", count: number): Promise<string | undefined> => {
    const { id, turns } = sessions[who];
    const first = Math.max(turns.findLastIndex(({ isUndone }) => isUndone) + 1, turns.length - count);
    const undone = turns.slice(first);
    if (!undone[0]) return undefined;
    const { changedSince = [], besideCommand = [] } = await host.engine.planTurnRestore(id, first);
    await host.engine.restoreTurn(id, first);
    for (const turn of undone) turn.isUndone = true;
    const [before, { at }] = [seen, undone[0]];
    await note("undo");
    const isMerging = existsSync(join(host.cwd, ".git/MERGE_HEAD"));
    for (const path of new Set([...before.keys(), ...seen.keys()])) {
      const [was, is] = [before.get(path) ?? NOTHING, seen.get(path) ?? NOTHING];
      const own = events.findIndex((event, place) => place >= at && event.who === who && event.path === path);
      const turn = undone.findLast((one) => one.at <= own);
      // Both agents were at work: the person was told that the file may be the other's.
      if (!turn && [...changedSince, ...besideCommand].includes(path)) continue;
      // What was deleted while both were at work counts for both: its return does no harm.
      if (!turn && was.file === undefined && is.file !== undefined) continue;
      const then = turn?.seen.get(path) ?? NOTHING;
      const since = events.slice(turn?.at).filter((event) => event.path === path && event.who !== "undo");
      const byOthers = since.filter(
        (event) =>
          event.who !== who &&
          (event.before.index !== event.after.index || event.before.head !== event.after.head),
      );
      const ofAgent = since.filter((event) => event.who === who);
      const isSameFile =
        ofAgent.every((event) => event.before.file === event.after.file) ||
        ofAgent.at(-1)?.after.file === then.file;
      const last = byOthers.at(-1)?.after;
      const allowed = new Set<string | undefined>();
      if (!turn || isMerging || isSameFile) allowed.add(was.index);
      if (turn && !isMerging) {
        const isChosen = isStaged(then) && then.head === is.head;
        if (!isChosen || last) allowed.add(is.head);
        if (isChosen && (!last || isStaged(last))) allowed.add(then.index);
        if (last && isStaged(last)) allowed.add(last.index);
      }
      if (!allowed.has(is.index))
        return JSON.stringify(
          { path, then, since: since.map((event) => [event.who, event.after]), is },
          null,
          1,
        );
    }
    return undefined;
  };

  try {
    for (const [place, [who, what]] of steps.entries()) {
      if (who === "I" || typeof what === "number") await endTurns();
      await pause(MOMENT);
      if (typeof what === "number") {
        const wrong = who !== "I" && (await undo(who, what));
        if (wrong) return wrong;
      } else {
        if (who === "I") await runBefore(what);
        else await runAgent(who, what, place);
        await note(who);
      }
    }
    return undefined;
  } finally {
    await endTurns();
    host.close();
  }
}

/** Plays the game, and again without the steps that a failure doesn't need. */
async function failureOf(steps: readonly Step[]): Promise<string | undefined> {
  let [shortest, failure] = [steps, await play(steps)];
  for (let place = steps.length - 1; failure !== undefined && place >= 0; place--) {
    const fewer = shortest.filter((_, index) => index !== place);
    const again = await play(fewer);
    if (again !== undefined) [shortest, failure] = [fewer, again];
  }
  return failure && `${JSON.stringify(shortest)}\n${failure}`;
}

const PARTLY = "echo mine > a; git add a; echo more >> a";

test.skipIf(process.platform === "win32").concurrent.each<[string, Step[]]>([
  [
    "nothing is staged of what the agent moved and wrote",
    [
      ["A", "git mv a d; echo 1 > new; git add new"],
      ["A", 1],
    ],
  ],
  [
    "what the person staged between two undone requests is staged",
    [
      ["I", "echo mine > a"],
      ["A", "echo 1 > b"],
      ["I", "git add a"],
      ["A", "echo 2 > a"],
      ["A", 2],
    ],
  ],
  [
    "what the agent unstaged and the person committed is not staged the other way round",
    [
      ["I", PARTLY],
      ["A", "echo 1 > a; git reset -q"],
      ["I", "git commit -qam x"],
      ["A", 1],
    ],
  ],
  [
    "what the person committed and staged anew is not staged the other way round",
    [
      ["I", PARTLY],
      ["A", "echo 1 > a"],
      ["I", "git commit -qam x; echo 2 > a; git add a"],
      ["A", 1],
    ],
  ],
  ...Array.from({ length: GAMES }, (_, game): [string, Step[]] => {
    // Of seeds close to each other, the first numbers are alike.
    return [`only what somebody has chosen is staged (${game + 1})`, chosenSteps(seeded((game + 1) * 7919))];
  }),
])("after an undo, %s", async (_, steps) => expect(await failureOf(steps)).toBeUndefined());
