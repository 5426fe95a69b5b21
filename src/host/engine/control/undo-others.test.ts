/*
 * Lets the agent, the person and other programs write to the same folder, and checks that an undo
 * takes back the agent's work and spares or names the rest. Writes through host.write, fs or git
 * stand for the person or a server, while run, runs and scripts stand for the agent.
 * planTurnRestore previews an undo and returns asOf, which restoreTurn and rewindTurn accept as
 * proof of what the person has seen. In the previews, changedSince and besideCommand name files to
 * warn about, and leftOut those that stay. Later tests cover git's index, open databases and
 * failing snapshots, the latter with shell snippets that beforeGit runs ahead of a git command.
 */
import { execFileSync } from "node:child_process";
import { closeSync, existsSync, mkdirSync, openSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { operationFolder } from "../../git/selective-commit/leftovers.ts";
import { RealHost } from "../real-host.fixture.ts";

let host: RealHost;
beforeEach(async () => {
  host = await RealHost.open();
});
afterEach(() => host.close());

/**
 * Without an encoding this returns a Buffer, hence the String() around it in comparisons. Two
 * tests shadow it with a version that returns text.
 */
const git = (...words: string[]) => execFileSync("git", words, { cwd: host.cwd });

const run = (...call: Parameters<RealHost["run"]>) => host.run(...call);
const runs = (...call: Parameters<RealHost["runs"]>) => host.runs(...call);

test("files that somebody else has changed since are named", async () => {
  host.write("read.me", "tiny\n");
  host.write("other.txt", "old\n");
  const id = await runs("echo small > read.me; echo new > other.txt; echo 1 > shared.txt");
  // Also waits until the snapshot of the turn's end is recorded.
  expect((await host.agent.planTurnRestore(id, 0)).changedSince).toBeUndefined();
  host.write("read.me", "small\nand my own line\n");
  expect((await host.agent.planTurnRestore(id, 0)).changedSince).toEqual(["read.me"]);
  // A later turn of the same session changes other.txt. That is no foreign change, so the last
  // preview doesn't name it.
  await runs("echo 2 > other.txt", id, 1);
  const read = { tool: "read", args: { path: "shared.txt" } };
  const write = { tool: "write", args: { path: "shared.txt", content: "theirs" } };
  host.script("tool", [read, write, { say: "done" }]);
  // No sessionId is passed, so this runs as another session, and its write to shared.txt counts as
  // somebody else's.
  await host.agent.start({ ...host.turn("[[play:tool]]"), permissionMode: "bypass" });
  await host.next("done");
  expect((await host.agent.planTurnRestore(id, 0)).changedSince).toEqual(["read.me", "shared.txt"]);
});

test("what the person wrote between requests is back after an undo of both, unless the agent had been there before", async () => {
  // Git then stores this file's line ends as they are.
  git("config", "core.autocrlf", "input");
  host.write("shared.txt", "old\n");
  const id = await runs("echo 1 > made.txt; echo 1 >> shared.txt");
  await host.agent.planTurnRestore(id, 0);
  for (const name of ["notes.md", "gone.md", "shared.txt"]) host.write(name, "mine\r\n");
  host.write("film", "");
  // Too large for a snapshot.
  truncateSync(join(host.cwd, "film"), 3e9);
  await runs(
    "mv notes.md chapter.md; sed -i s/mine/1/ chapter.md shared.txt; rm gone.md; echo 1 > film",
    id,
    1,
  );
  const preview = await host.agent.planTurnRestore(id, 0);
  expect(preview).toMatchObject({ changedSince: ["shared.txt"], leftOut: ["film"] });
  // Passing asOf ties the undo to the state that the preview described.
  const { restored, deleted } = await host.agent.restoreTurn(id, 0, preview.asOf);
  // notes.md and gone.md come back as the person left them before turn 1. For shared.txt, which
  // the agent had already changed in turn 0, the state before that turn counts, so it becomes
  // "old" again and the person's version had to be named in changedSince. Both lists are sorted in
  // place, so the contents read next are in this same order.
  expect([restored.sort(), deleted.sort()]).toEqual([
    ["gone.md", "notes.md", "shared.txt"],
    ["chapter.md", "made.txt"],
  ]);
  expect(restored.map((name) => host.read(name))).toEqual(["mine\r\n", "mine\r\n", "old\n"]);
});

test("what the person wrote between requests is named when it can't come back, since git's rules have changed", async () => {
  const id = await runs("echo 1 > made.txt");
  await host.agent.planTurnRestore(id, 0);
  // Comes after the snapshots of turn 0, so notes.md is stored under other rules for line ends
  // than those snapshots were.
  host.write(".gitattributes", "*.md text\n");
  host.write("notes.md", "mine\n");
  await runs("echo 1 >> notes.md", id, 1);
  expect((await host.agent.planTurnRestore(id, 0)).changedSince).toEqual(["notes.md"]);
});

test.skipIf(process.platform === "win32")(
  "what the person wrote before a request without a snapshot is named before it is taken back",
  async () => {
    // As on a slow drive.
    host.beforeGit("write-tree", "[ ! -e ../slow ] || exit 1");
    const id = await runs("echo 1 > made.txt");
    await host.agent.planTurnRestore(id, 0);
    host.write("notes.md", "mine\n");
    writeFileSync(join(host.root, "slow"), "");
    await runs("echo 1 >> notes.md", id, 1);
    await host.agent.timeline(id);
    rmSync(join(host.root, "slow"));
    expect((await host.agent.planTurnRestore(id, 0)).changedSince).toEqual(["notes.md"]);
  },
);

test("what the person writes after an undo stays when they also undo an earlier request", async () => {
  const id = await runs("echo 1 > a.txt");
  await runs("echo 1 > b.txt", id, 1);
  await host.agent.restoreTurn(id, 1);
  // The undo of turn 1 had deleted the agent's b.txt, so this is a new file of the person under
  // the same name. The earlier undo must not delete it on the strength of the old record.
  host.write("b.txt", "mine\n");
  expect(await host.agent.restoreTurn(id, 0)).toMatchObject({ restored: [], deleted: ["a.txt"] });
});

test("what the person saves while a command runs is named before it is taken back", async () => {
  host.write("mine.txt", "old\n");
  // The second of sleep is the gap in which the person saves. Both saves lie between the snapshots
  // from before and after the command.
  const id = await run("touch began; sleep 1; echo 1 > a.txt");
  await host.next("tool-start");
  const began = Date.now();
  await expect.poll(() => existsSync(join(host.cwd, "began")), { timeout: 10_000 }).toBe(true);
  host.write("mine.txt", "an hour of my own words\n");
  host.write("chapter.md", "new\n");
  await host.next("done");
  const tookMs = Date.now() - began;
  const preview = await host.agent.planTurnRestore(id, 0);
  // The snapshots alone can't tell who wrote during the command, so the person's files are listed
  // for undoing too. What protects them is that besideCommand names them.
  expect(preview).toMatchObject({ restored: ["mine.txt"], deleted: ["a.txt", "began", "chapter.md"] });
  expect(preview.besideCommand).toEqual(expect.arrayContaining(["mine.txt", "chapter.md"]));
  // During a command that takes long, the person may have saved the files that it names too.
  if (tookMs < 2500) expect(preview.besideCommand).toHaveLength(2);
  expect(preview.changedSince).toBeUndefined();
});

test("what the person has git bring while a command runs stays", async () => {
  const commit = () => {
    git("add", "--all");
    git("commit", "--quiet", "--message", "a");
  };
  // Git also wants to know who merges.
  for (const about of ["name", "email"]) git("config", `user.${about}`, "a");
  // The committed starting point. The branches that follow change, add and delete files but leave
  // a.txt alone, so git can merge them while the agent's edit of it is uncommitted.
  for (const name of ["a.txt", "changed.txt", "gone.txt"]) host.write(name, "old\n");
  commit();
  git("switch", "--quiet", "--create", "theirs");
  for (const name of ["changed.txt", "new.txt"]) host.write(name, "theirs\n");
  rmSync(join(host.cwd, "gone.txt"));
  commit();
  git("switch", "--quiet", "--create", "others", "main");
  for (const name of ["changed.txt", "newer.txt"]) host.write(name, "others\n");
  commit();
  git("switch", "--quiet", "main");
  const id = await run("echo 1 > a.txt; touch began; sleep 2");
  await expect.poll(() => existsSync(join(host.cwd, "began")), { timeout: 10_000 }).toBe(true);
  git("merge", "--quiet", "theirs");
  // Both have changed a file, so this one is ended by hand, with what the agent has written.
  git("merge", "--quiet", "--no-commit", "--strategy-option=theirs", "others");
  // With --all this also commits the agent's a.txt. The undo still has to offer that file,
  // although it no longer differs from HEAD.
  commit();
  await host.next("done");
  // changed.txt, gone.txt, new.txt and newer.txt changed during the command as well, but came from
  // the merged commits, so they are in neither list.
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject({ restored: ["a.txt"], deleted: ["began"] });
});

test("what the person saves in a file that git ignores by now stays, and the next undo names it", async () => {
  host.write(".env", "KEY=1\n");
  // The request writes .env and has git ignore it, so later snapshots no longer see what the
  // person saves there.
  const id = await runs("echo .env >> .gitignore; echo KEY=2 > .env");
  await run("touch began; sleep 1", id, 1);
  await expect.poll(() => existsSync(join(host.cwd, "began")), { timeout: 10_000 }).toBe(true);
  host.write(".env", "KEY=mine\n");
  await host.next("done");
  // Its present content can't be compared with what the agent wrote, so it is left out instead of
  // being overwritten.
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject({ restored: [], leftOut: [".env"] });
  await host.agent.restoreTurn(id, 0);
  expect(host.read(".env")).toBe("KEY=mine\n");
  // The first undo also removed the .gitignore that the request had made. Git sees .env again, and
  // the file can now be offered, with a warning about the person's change.
  const next = await host.agent.planTurnRestore(id, 0);
  expect(next).toMatchObject({ restored: [".env"], changedSince: [".env"] });
});

test("what the person saves before an edit of the agent is named before it is taken back", async () => {
  const edit = (path: string, text: string) => ({
    tool: "edit",
    args: { path, old_text: text, new_text: `${text}!` },
  });
  const files = ["early.txt", "between.txt", "agents.txt"];
  for (const file of files) host.write(file, "one two\n");
  // Stored as UTF-16 with a byte order mark and a Windows line end. The agent's own edits of such
  // a file must not pass for changes by somebody else.
  writeFileSync(join(host.cwd, "agents.txt"), "\uFEFFone two\r\n", "utf16le");
  const save = (file: string) => host.write(file, `${host.read(file)}my own line\n`);
  // The two pauses are the gaps for the person: early.txt is saved in the first, before any edit,
  // and between.txt in the second, between its two edits.
  host.script("edits", [
    { say: "I begin" },
    { wait: 1500 },
    ...files.map((file) => edit(file, "one")),
    { wait: 1500 },
    ...files.map((file) => edit(file, "two")),
    { say: "done" },
  ]);
  const turn = { ...host.turn("[[play:edits]]"), permissionMode: "bypass" as const };
  const { sessionId = "" } = await host.agent.start(turn);
  await host.next("assistant-message");
  save("early.txt");
  // Waits for one finished edit per file, so the next save falls after the first round and before
  // the second.
  for (const _ of files) await host.next("tool-end");
  save("between.txt");
  await host.next("done");
  expect(host.read("between.txt")).toBe("one! two!\nmy own line\n");
  const preview = await host.agent.planTurnRestore(sessionId, 0);
  expect(preview.restored.sort()).toEqual([...files].sort());
  // All three files would be restored, but agents.txt was touched by the agent alone and therefore
  // isn't named.
  expect(preview.changedSince?.sort()).toEqual(["between.txt", "early.txt"]);
});

test("what the person saves after they were asked is not taken back", async () => {
  host.write("a.txt", "old\n");
  const id = await runs("echo 1 | tee a.txt > b.txt");
  const seen = await host.agent.planTurnRestore(id, 0);
  host.write("a.txt", "1\nan hour of work\n");
  // The state that was agreed to is out of date, so nothing is undone. The result instead holds a
  // new preview in changed, with its own asOf.
  const { changed } = await host.agent.restoreTurn(id, 0, seen.asOf);
  expect([seen.changedSince, changed?.changedSince]).toEqual([undefined, ["a.txt"]]);
  // A rewind that includes files obeys the same check, and then doesn't replace the session
  // either.
  expect(await host.agent.rewindTurn(id, 0, true, seen.asOf)).toMatchObject({
    forked: false,
    restore: { changed: { changedSince: ["a.txt"] } },
  });
  expect([host.read("a.txt"), host.read("b.txt")]).toEqual(["1\nan hour of work\n", "1\n"]);
  // Agreeing to the newer preview covers the person's line, so a.txt now goes back to "old".
  expect(await host.agent.restoreTurn(id, 0, changed?.asOf)).toMatchObject({ restored: ["a.txt"] });
  expect(host.read("a.txt")).toBe("old\n");
});

test("what a server goes on writing stays, and the rest is undone when the person agrees again", async () => {
  const files = ["a.txt", "visits.txt"];
  for (const name of files) host.write(name, "old\n");
  const id = await runs("echo 1 | tee a.txt > visits.txt");
  const seen = await host.agent.planTurnRestore(id, 0);
  host.write("visits.txt", "a visit\n");
  const { changed } = await host.agent.restoreTurn(id, 0, seen.asOf);
  host.write("visits.txt", "two visits\n");
  const { failed } = await host.agent.restoreTurn(id, 0, changed?.asOf);
  // visits.txt has changed once more since the second agreement. This time that file is skipped
  // and reported while a.txt is restored, as a server that keeps writing would otherwise block the
  // undo for good.
  expect(failed).toEqual(["visits.txt"]);
  expect(files.map((name) => host.read(name))).toEqual(["old\n", "two visits\n"]);
});

test("a database that a server has open stays as a whole, and nothing comes back beside one that git ignores", async () => {
  host.write(".gitignore", "hidden.db\n");
  const files = ["a.txt", "shop.db", "shop.db-wal", "hidden.db", "hidden.db-wal"];
  for (const name of files) host.write(name, "old\n");
  const id = await runs(`echo 1 | tee ${files.join(" ")}`);
  const leftOut = ["hidden.db", "hidden.db-wal", "shop.db", "shop.db-wal"];
  // The -wal file beside a database holds changes that aren't in the database file yet. Either one
  // alone could leave the two out of step, so neither is touched.
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject({ restored: ["a.txt"], leftOut });
  // A server that ends has written all into its database.
  rmSync(join(host.cwd, "hidden.db-wal"));
  // Takes "hidden.db-wal" out of the expected list, as the file is gone. hidden.db stays left out,
  // since git ignores it.
  leftOut.splice(1, 1);
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject({ restored: ["a.txt"], leftOut });
});

test("a database and its latest changes beside it come back from the same moment", async () => {
  const files = ["shop.db", "shop.db-wal"];
  for (const name of files) host.write(name, "old\n");
  const id = await runs("echo 1 > shop.db-wal");
  await host.agent.planTurnRestore(id, 0);
  // The server ends, and writes all into its database.
  host.write("shop.db", "old, and 1\n");
  rmSync(join(host.cwd, "shop.db-wal"));
  // Turn 0 changed the -wal file alone, but shop.db has been written since by the server. Bringing
  // back the old -wal beside the newer database would mix two moments.
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject({ restored: [], leftOut: ["shop.db"] });
  await runs("echo 2 > shop.db", id, 1);
  await host.agent.restoreTurn(id, 0);
  // Taken singly, shop.db would come back from before turn 1 as "old, and 1", and its -wal from
  // before turn 0. Both have to come from before turn 0.
  expect(files.map((name) => host.read(name))).toEqual(["old\n", "old\n"]);
});

test.runIf(process.platform === "linux")(
  "what a running program has open stays, and so does its whole database",
  async () => {
    for (const folder of ["data", "lib"]) mkdirSync(join(host.cwd, folder));
    const files = ["a.txt", "lib/a.txt", "shop.db", "data/control"];
    // postmaster.pid marks data as the folder of a running database server, so data/control stays.
    // The file lib/LOCK has no such effect, and lib/a.txt is restored.
    for (const name of [...files, "data/postmaster.pid", "lib/LOCK"]) host.write(name, "old\n");
    // Held open by the test process itself during the preview, which is the reason shop.db is left
    // out. It is closed before the check so that a failure doesn't leak the descriptor.
    const open = openSync(join(host.cwd, "shop.db"), "a");
    const id = await runs(`echo 1 | tee ${files.join(" ")}`);
    const plan = await host.agent.planTurnRestore(id, 0);
    closeSync(open);
    expect(plan).toMatchObject({ restored: ["a.txt", "lib/a.txt"], leftOut: ["data/control", "shop.db"] });
  },
);

test("what the agent has staged is not committed after an undo, and what the person has staged still is", async () => {
  const git = (...words: string[]) => execFileSync("git", words, { cwd: host.cwd, encoding: "utf8" });
  const files = ["gone.txt", "moved.txt", "anew.txt", "edited.txt", "mine.txt", "partly.txt", "kept.txt"];
  for (const name of files) host.write(name, "old\n");
  git("add", ".");
  git("-c", "user.name=a", "-c", "user.email=a@example.com", "commit", "-qm", "all");
  for (const name of ["mine.txt", "partly.txt", "new.txt"]) host.write(name, "mine\n");
  host.write("empty.txt", "");
  git("add", ".");
  // partly.txt now has one version staged and another in the folder, while edited.txt has a change
  // that isn't staged. An undo has to tell these two layers apart.
  for (const name of ["partly.txt", "edited.txt"]) host.write(name, "mine\nnot staged\n");
  // Each line has one column for the index and one for the folder, so comparing the output covers
  // both.
  const before = git("status", "--porcelain");
  const id = await runs(
    "git rm -q gone.txt; git mv moved.txt to.txt; git restore partly.txt; echo 1 | tee edited.txt mine.txt partly.txt empty.txt > made.txt; git add .; echo 2 | tee -a to.txt edited.txt; git mv anew.txt old.txt; echo 3 > anew.txt; git rm -q --cached kept.txt; echo kept.txt > .gitignore",
  );
  expect(await host.agent.restoreTurn(id, 0)).toMatchObject({ failed: [] });
  expect(git("status", "--porcelain")).toBe(before);
  // Git knows of these, but has nothing of them to commit.
  for (const name of ["soon.txt", "later.txt"]) host.write(name, "mine\n");
  // With -N git adds an entry to the index without any content.
  git("add", "-N", "soon.txt", "later.txt");
  await runs("echo 1 | tee soon.txt later.txt; git add soon.txt", id, 1);
  await host.agent.restoreTurn(id, 1);
  // later.txt was not staged by the agent and keeps its bare entry. For soon.txt the agent had
  // staged content, and the undo removes that entry altogether, which leaves the file untracked.
  expect(git("status", "--porcelain", "soon.txt", "later.txt")).toBe(" A later.txt\n?? soon.txt\n");
});

test("what the person has staged is staged again after an undo when the agent had reset all", async () => {
  const git = (...words: string[]) => execFileSync("git", words, { cwd: host.cwd, encoding: "utf8" });
  host.write("partly.txt", "old\n");
  git("add", ".");
  git("-c", "user.name=a", "-c", "user.email=a@example.com", "commit", "-qm", "all");
  for (const name of ["partly.txt", "new.txt"]) host.write(name, "mine\n");
  git("add", ".");
  host.write("partly.txt", "mine\nnot staged\n");
  const id = await runs("echo 1 > new.txt");
  // The reset empties the index of the person's staged work in turn 1, a different turn from the
  // one that wrote new.txt. The undo of turn 0 has to cover both.
  await runs("git reset -q --hard", id, 1);
  await host.agent.restoreTurn(id, 0);
  expect(git("status", "--porcelain")).toBe("A  new.txt\nMM partly.txt\n");
  // The colon reads the version in the index, which must be the staged "mine" without the line
  // that was not staged.
  expect(git("show", ":partly.txt")).toBe("mine\n");
});

test.each([
  ["echo 1 > a.txt"],
  ["echo 1 > a.txt; git add ."],
  ["echo 2 > a.txt", "echo 3 > a.txt; git add ."],
])(
  "what the person had staged and has committed since is not staged again by an undo (%s)",
  async (command, later?: string) => {
    const commit = ["-c", "user.name=a", "-c", "user.email=a@example.com", "commit", "-qam", "all"];
    host.write("a.txt", "mine\n");
    git("add", ".");
    const id = await runs(command);
    // Also waits until the snapshot of the turn's end is recorded.
    await host.agent.planTurnRestore(id, 0);
    // The commit takes in whatever a.txt holds now, so what the person had staged before turn 0 is
    // out of date.
    git(...commit);
    if (later) await runs(later, id, 1);
    await host.agent.restoreTurn(id, 0);
    // The first column is empty, so the index equals HEAD, and the old text "mine" is back in the
    // folder only. Staging it again would give "M" in the first column and set up a commit that
    // reverts the last one.
    expect(String(git("status", "--porcelain"))).toBe(" M a.txt\n");
  },
);

test("nothing that was undone stays staged when another program has the index locked for a moment", async () => {
  const id = await runs("echo 1 > made.txt; git add .");
  host.write(".git/index.lock", "");
  // The first attempt leaves a file named tried and fails on the lock. The second one finds that
  // file and removes the lock, so the undo succeeds only if it tries again.
  host.beforeGit("update-index -z --index-info", "[ -f ../tried ] && rm -f .git/index.lock; touch ../tried");
  expect(await host.agent.restoreTurn(id, 0)).toMatchObject({ deleted: ["made.txt"] });
  expect(String(git("status", "--porcelain"))).toBe("");
});

test("an undo tells that the index stays as it is when a dead git has left it locked", async () => {
  const id = await runs("echo 1 > made.txt; git add .");
  host.write(".git/index.lock", "");
  // Nothing removes the lock here, so the attempts end and the index is reported under failed. The
  // undo itself doesn't throw.
  expect(await host.agent.restoreTurn(id, 0)).toMatchObject({ failed: [".git/index"] });
});

test("before the first commit, too, nothing that was undone stays staged", async () => {
  const id = await runs("echo 1 > made.txt; git add .");
  expect(await host.agent.restoreTurn(id, 0)).toMatchObject({ deleted: ["made.txt"] });
  // An entry left in the index would show as "AD made.txt", staged but missing from the folder.
  expect(String(git("status", "--porcelain"))).toBe("");
});

test("an undo also takes back what the hooks of a commit under way have set aside", async () => {
  host.write("a.txt", "old\n");
  const id = await runs("echo 1 > a.txt");
  await host.agent.planTurnRestore(id, 0);
  // This folder inside .git is the sign that a commit is under way. It is removed further down to
  // let the undo go on.
  const commit = await operationFolder(join(host.cwd, ".git"), "selection");
  // Stands for a hook that has put the agent's change aside for the time being.
  host.write("a.txt", "old\n");
  // Not awaited, since the undo has to be waiting while the change is put back. Without that wait
  // it would find "old" already in place and miss the "1" that returns.
  const undone = host.agent.restoreTurn(id, 0);
  await wait(1000);
  host.write("a.txt", "1\n");
  rmSync(commit, { recursive: true });
  expect(await undone).toMatchObject({ restored: ["a.txt"], failed: [] });
});

test("while a commit takes too long, an undo is refused instead of missing what its hooks have set aside", async () => {
  const id = await runs("echo 1 > a.txt");
  await host.agent.planTurnRestore(id, 0);
  await operationFolder(join(host.cwd, ".git"), "selection");
  rmSync(join(host.cwd, "a.txt"));
  // The original is kept because the mock still needs it. Each call then adds another second, 0
  // for the first and 1000 ms for the next, so a time limit runs out after a number of readings
  // instead of in real time.
  const { now } = Date;
  let passed = 0;
  const clock = vi.spyOn(Date, "now").mockImplementation(() => now() + 1000 * passed++);
  // Also runs when the expectation fails, so the false clock can't reach later tests.
  onTestFinished(() => clock.mockRestore());
  await expect(host.agent.restoreTurn(id, 0)).rejects.toThrow("A commit is in progress");
});

test("a merge that the person has begun goes on after an undo", async () => {
  const commit = "git add . && git -c user.name=a -c user.email=a@example.com commit -qm";
  // Gives a.txt a common "1", then "2" on one branch and "3" on the other, so that the merge stops
  // with a conflict.
  const branches = `echo 1 > a.txt; ${commit} 1; git switch -qc other; echo 2 > a.txt; ${commit} 2; git switch -q -; echo 3 > a.txt; ${commit} 3`;
  // A conflict makes git merge exit with an error, and "|| true" keeps that from ending the test.
  execFileSync("sh", ["-c", `${branches}; git merge other || true`], { cwd: host.cwd });
  const id = await runs("echo both > a.txt; git add .");
  expect(await host.agent.restoreTurn(id, 0)).toMatchObject({ restored: ["a.txt"], failed: [] });
  // MERGE_HEAD is what tells git that a merge is under way. Losing it while a.txt goes back would
  // turn the next commit into an ordinary one.
  expect(existsSync(join(host.cwd, ".git/MERGE_HEAD"))).toBe(true);
});

test("a database whose latest changes git ignores stays as it is, unless the request has made it", async () => {
  mkdirSync(join(host.cwd, "data"));
  host.write(".gitignore", "*.log\n");
  host.write("data/CURRENT", "MANIFEST-000002\n");
  host.write("data/000003.log", "mine\n");
  // As when the database is opened and closed.
  const id = await runs(
    "mkdir new; cd data; echo MANIFEST-000004 | tee CURRENT > ../new/CURRENT; mv 000003.log 000005.ldb; echo 1 > ../new/1.log",
  );
  // data/CURRENT would name its old manifest again, but the ignored 000003.log that belongs to it
  // has been moved away and isn't in a snapshot, so it stays. The folder new didn't exist before
  // the request, so there is no earlier state to break, and its CURRENT can go.
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject({ restored: [], deleted: ["new/CURRENT"] });
});

test("of a server's database comes back all or nothing", async () => {
  mkdirSync(join(host.cwd, "data/shop"), { recursive: true });
  const files = ["a.txt", "data/ibdata1", "data/log", "data/shop/orders"];
  for (const name of files) host.write(name, "old\n");
  const id = await runs("echo 1 | tee a.txt data/log");
  // Of the files in data, only the log has changed, so restoring it brings the whole database back
  // to one moment.
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject({ restored: ["a.txt", "data/log"] });
  // The server writes the rest when it ends.
  host.write("data/shop/orders", "new\n");
  // Now orders differs too, through no doing of the request. The log alone would no longer match
  // it, so data/log is held back.
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject({
    restored: ["a.txt"],
    leftOut: ["data/log"],
  });
});

test.runIf(process.platform === "linux").each([false, true])(
  "what stayed at an undo, since a program had it open, comes back when an earlier request is undone (edited: %s)",
  async (isEdited) => {
    for (const name of ["a.txt", "report.txt"]) host.write(name, "old\n");
    let id = await runs("echo 1 > a.txt");
    await runs("echo 2 | tee a.txt > report.txt", id, 1);
    // An open descriptor makes the undo of turn 1 skip report.txt, so the agent's "2" remains in
    // it.
    const open = openSync(join(host.cwd, "report.txt"), "a");
    // The rewound session has an id of its own, and the steps below must go on with that one.
    if (isEdited) id = (await host.agent.rewindTurn(id, 1, true)).sessionId ?? "";
    else await host.agent.restoreTurn(id, 1);
    closeSync(open);
    // report.txt is still listed although its turn was undone or cut off. Without that, the undo
    // of turn 0 would have no reason to touch it.
    expect((await host.agent.changedFiles(id)).sort()).toEqual(["a.txt", "report.txt"]);
    await host.agent.restoreTurn(id, 0);
    expect(["a.txt", "report.txt"].map((name) => host.read(name))).toEqual(["old\n", "old\n"]);
  },
);

test.skipIf(process.platform === "win32")("what is saved while an undo is at work stays", async () => {
  for (const name of ["written.txt", "renamed.txt", "other.txt", "gone.txt"]) host.write(name, "old\n");
  const id = await runs("for f in written renamed other new; do echo agent > $f.txt; done; rm gone.txt");
  await host.agent.planTurnRestore(id, 0);
  // As editors do it: into the file, or into another one that then takes its place.
  host.write("renamed.txt~", "mine\n");
  const save = "echo mine | tee written.txt new.txt > gone.txt; mv renamed.txt~ renamed.txt";
  // Runs the person's saves right before git writes the old contents out, which is after the undo
  // has compared the files.
  host.beforeGit("checkout-index", save);
  const { failed } = await host.agent.restoreTurn(id, 0);
  const saved = ["gone.txt", "new.txt", "renamed.txt", "written.txt"];
  // Covers a file written in place, one replaced by a rename, one that the undo would delete and
  // one that it would bring back. The untouched other.txt is still restored.
  expect(failed.sort()).toEqual(saved);
  expect(saved.map((name) => host.read(name))).toEqual(saved.map(() => "mine\n"));
  expect(host.read("other.txt")).toBe("old\n");
  await host.agent.start({ ...host.turn("hello", 1), sessionId: id });
  await host.next("done");
  // The next request to the model carries a note on the undone changes right behind the prompt,
  // which tells the agent that its files are no longer as it left them.
  expect(host.gateway.requests.some(({ body }) => /hello.{1,9}<undone_changes>/.test(String(body)))).toBe(
    true,
  );
});

test.skipIf(process.platform === "win32")(
  "all is named that may be lost when the present can't be stored",
  async () => {
    host.write("a.txt", "old\n");
    const id = await runs("echo agent > a.txt");
    const seen = await host.agent.planTurnRestore(id, 0);
    host.write("a.txt", "agent\nan hour of work\n");
    // As on a full disk.
    host.beforeGit("write-tree", "exit 1");
    expect((await host.agent.planTurnRestore(id, 0)).changedSince).toEqual(["a.txt"]);
    // Even the asOf from before the failure doesn't let the undo through, and a.txt keeps the
    // person's line.
    expect((await host.agent.restoreTurn(id, 0, seen.asOf)).changed?.changedSince).toEqual(["a.txt"]);
    expect(host.read("a.txt")).toBe("agent\nan hour of work\n");
  },
);

test.skipIf(process.platform === "win32")(
  "nothing is undone as long as nobody knows what the request has changed",
  async () => {
    // As on a slow drive.
    host.beforeGit("write-tree", "[ ! -e made.txt ] || exit 1");
    const id = await runs("touch made.txt unknown.txt");
    // An error, not an empty plan: with no end snapshot, an empty list would wrongly say that the
    // request had changed nothing.
    await expect(host.agent.planTurnRestore(id, 0)).rejects.toThrow();
  },
);

test("what the person makes during a request is named also when the agent then adds to it", async () => {
  host.script("slow", [
    { tool: "bash", args: { command: "echo 1 > begun" } },
    { wait: 4000 },
    { tool: "bash", args: { command: "echo 1 >> todo.md" } },
    { say: "done" },
  ]);
  const turn = { ...host.turn("[[play:slow]]"), permissionMode: "bypass" as const };
  const { sessionId: id } = await host.agent.start(turn);
  await expect.poll(() => existsSync(join(host.cwd, "begun")), { timeout: 10_000 }).toBe(true);
  await wait(1500);
  host.write("todo.md", "mine\n");
  await host.next("done");
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject({ changedSince: ["todo.md"] });
});

test("what the person saves in a file while the agent asks whether it may write there is named", async () => {
  host.write("todo.md", "old\n");
  const { sessionId: id } = await host.agent.start(host.turn("run `echo 1 >> todo.md`"));
  const { request } = await host.next("permission-asked");
  // The request began with "old", and the command runs only after the reply. The person's line
  // lies between the two and has to be told apart from the one that the command adds.
  host.write("todo.md", "old\nmine\n");
  await wait(100);
  await host.agent.replyPermission(id, request.id, "once");
  await host.next("done");
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject({ changedSince: ["todo.md"] });
});

test("what another session has written beside a command stays, and is named if the command wrote it too", async () => {
  host.script("theirs", [
    { tool: "write", args: { path: "a.txt", content: "theirs" } },
    { tool: "write", args: { path: "theirs.txt", content: "theirs" } },
    { wait: 60_000 },
  ]);
  // Waits for the other session's last file and writes a.txt a second later, so both sessions have
  // written that file while this one command ran.
  const id = await run("touch began; until test -e theirs.txt; do sleep 0.1; done; sleep 1; echo 1 > a.txt");
  await expect.poll(() => existsSync(join(host.cwd, "began")), { timeout: 10_000 }).toBe(true);
  await host.agent.start({ ...host.turn("[[play:theirs]]"), permissionMode: "bypass" });
  await host.next("done");
  const preview = await host.agent.planTurnRestore(id, 0);
  // theirs.txt appeared during the command too, but the other session's tool is known to have
  // written it, so it is not up for deletion. a.txt is, with a warning.
  expect(preview).toMatchObject({ deleted: ["a.txt", "began"], changedSince: ["a.txt"] });
});

test.skipIf(process.platform === "win32")(
  "what another session writes before the snapshot from after a request is taken stays",
  async () => {
    // Once ../slow exists, git ls-files is held up until theirs.txt is there. This forces the
    // other session's write to land before the snapshot that closes the request.
    host.beforeGit("ls-files", "[ ! -e ../slow ] || until [ -e theirs.txt ]; do sleep 0.1; done");
    host.script("theirs", [
      { tool: "bash", args: { command: "until [ -e ../slow ]; do sleep 0.1; done; sleep 1" } },
      { tool: "write", args: { path: "theirs.txt", content: "theirs" } },
      { wait: 60_000 },
    ]);
    await host.agent.start({ ...host.turn("[[play:theirs]]"), permissionMode: "bypass" });
    await host.next("tool-start");
    const id = await runs("echo 1 > a.txt; touch ../slow");
    // The closing snapshot contains theirs.txt, yet the file is not put down to this request.
    expect(await host.agent.planTurnRestore(id, 0)).toMatchObject({ deleted: ["a.txt"] });
  },
);

test("what one has written before a request is theirs when that went back with its files and was sent anew", async () => {
  const id = await runs("echo 1 > a.txt");
  await host.agent.planTurnRestore(id, 0);
  host.write("notes.md", "mine\n");
  await runs("rm notes.md", id, 1);
  // With true the files go back as well, so notes.md exists again when turn 1 is sent anew and
  // removes it a second time.
  const { sessionId = "" } = await host.agent.rewindTurn(id, 1, true);
  await runs("rm notes.md", sessionId, 1);
  // notes.md was written after turn 0 and is the person's, so undoing everything brings it back.
  // The earlier removal and return must not make it count as the agent's file.
  expect((await host.agent.restoreTurn(sessionId, 0)).restored).toEqual(["notes.md"]);
});

test("what the person writes while the agent looks up another session is not undone", async () => {
  host.script("told", [{ say: "the freight is 12" }]);
  const { sessionId: told } = await host.agent.start(host.turn("[[play:told]]"));
  await host.next("done");
  const args = { sessionId: told, query: "the freight", strategy: "handoff" };
  host.script("asks", [{ tool: "read_session_context", args }, { say: "done" }]);
  const { sessionId: id } = await host.agent.start(host.turn("[[play:asks]]"));
  // The write must fall while the lookup runs, so it waits for the tool to start.
  await host.next("tool-start");
  host.write("mine.txt", "my own\n");
  await host.next("done");
  // This tool reads another session and writes no files, so a change beside it isn't put down to
  // the turn, and there is nothing to undo.
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject({ available: false });
});
