/*
 * Runs scripted agent requests against a host opened anew for each test, then undoes them and
 * checks what happens to the files. A typical test prepares files, lets the agent change them in
 * numbered turns, and asks for a preview with planTurnRestore or for the undo itself with
 * restoreTurn. Turn indexes start at 0, and undoing a turn takes back the later ones with it. The
 * answers sort paths into those that are restored, deleted, left out or failed, and the tests pin
 * down which list a path belongs to. Shell commands run in the project folder, whose parent,
 * host.root, stands for the world outside of the project.
 */
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, realpathSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { RealHost } from "../real-host.fixture.ts";

let host: RealHost;
beforeEach(async () => {
  host = await RealHost.open();
});
afterEach(() => host.close());

/**
 * Runs without a shell, so each word reaches git as it is. A non-zero exit throws and thereby
 * fails the test.
 */
const git = (...words: string[]) => execFileSync("git", words, { cwd: host.cwd });

/**
 * Both wrappers look up the host when they are called, since it is assigned only before each test.
 * Tests that use this one wait for "done" themselves; those that use runs go straight on.
 */
const run = (...call: Parameters<RealHost["run"]>) => host.run(...call);
const runs = (...call: Parameters<RealHost["runs"]>) => host.runs(...call);

test("the agent is told once that its changes were undone, and pages don't show it", async () => {
  const id = await runs("echo 1 > a.txt");
  await host.agent.restoreTurn(id, 0);
  for (const [index, prompt] of ["hello", "hello again"].entries()) {
    // The undone command took turn 0, so the prompts take 1 and 2, and the conversation has to
    // show "1: hello" and "2: hello again".
    await host.agent.start({ ...host.turn(prompt, index + 1), sessionId: id });
    expect(await host.conversation(id)).toContain(`${index + 1}: ${prompt}`);
  }
  const asked = host.gateway.requests.map(({ body }) => String(body));
  const last = asked.findLast((body) => body.includes("hello again"));
  // The g flag returns each match, so a length of 1 means a single notice close behind a "hello"
  // in the whole body. Without any match the value is null or undefined, and the expectation fails
  // too.
  expect(last?.match(/hello.{1,9}<undone_changes>/g)).toHaveLength(1);
});

test("an undo of many requests starts git no more often than one of a few", async () => {
  const id = await runs("echo 1 > 0.txt");
  for (const turn of [1, 2, 3, 4]) await runs(`echo 1 > ${turn}.txt`, id, turn);
  // Planned once before the counter is in place, so that the git starts of a first plan are in
  // neither of the two counts.
  await host.agent.planTurnRestore(id, 4);
  const calls = join(host.root, "calls");
  // Each echo appends one line break, so the length of the file is the number of times git was
  // started.
  host.beforeGit("", `echo >> '${calls}'`);
  const starts: number[] = [];
  for (const turn of [3, 0]) {
    writeFileSync(calls, "");
    // Turns 0 to 4 made one file each. Going back to turn 3 deletes 3.txt and 4.txt, which is 5 -
    // 3 = 2, and going back to turn 0 deletes all five.
    expect((await host.agent.planTurnRestore(id, turn)).deleted).toHaveLength(5 - turn);
    starts.push(readFileSync(calls, "utf8").length);
  }
  const [ofFew = 0, ofMany] = starts;
  expect(ofMany).toBeLessThanOrEqual(ofFew);
});

test("what was written in a repository within this one is named as left as it is", async () => {
  git("init", "--quiet", "library");
  host.write("library/b.txt", "old\n");
  const write = (path: string) => ({ tool: "write", args: { path, content: "new\n" } });
  const read = { tool: "read", args: { path: "library/b.txt" } };
  // The file in the inner repository exists already and is read before it is overwritten. The
  // write to a.txt, in the outer repository, gives the undo something that it can take back in the
  // same turn.
  host.script("tool", [read, write("library/b.txt"), write("a.txt"), { say: "done" }]);
  const turn = { ...host.turn("[[play:tool]]"), permissionMode: "bypass" as const };
  const { sessionId = "" } = await host.agent.start(turn);
  await host.next("done");
  expect(await host.agent.planTurnRestore(sessionId, 0)).toMatchObject({
    deleted: ["a.txt"],
    leftOut: ["library/b.txt"],
  });
});

test("a session knows what its commands have changed: at once, after a commit, and until it is undone", async () => {
  host.write("run.sh", "old\n");
  // The text of run.sh stays the same and only its mode changes, which has to count as a change as
  // well.
  const id = await runs("mkdir -p new; echo 1 > new/a.txt; chmod +x run.sh");
  // Sorted, because the order of the list is not part of what is checked.
  const changed = async () => (await host.agent.changedFiles?.(id))?.sort();
  expect(await changed()).toEqual(["new/a.txt", "run.sh"]);
  // After this commit git sees no difference for the two files any more, so the session's list
  // can't come from git's status alone.
  git("add", "--all");
  git("-c", "user.name=a", "-c", "user.email=a@b", "commit", "--quiet", "--message", "a");
  // Written by the test and not by a command of the session, so it must not turn up in the
  // session's list.
  host.write("mine.txt", "mine\n");
  expect(await changed()).toEqual(["new/a.txt", "run.sh"]);
  await host.agent.restoreTurn(id, 0);
  expect(await changed()).toEqual([]);
});

test("files stay the session's when its first request is edited and they are kept, but no undo takes them back", async () => {
  let id = await runs("echo 1 > a.txt");
  for (const name of ["b.txt", "c.txt"]) {
    // The last argument keeps the files while the turn is taken back. The rewind may answer with
    // another session id, so the next round goes on with that one.
    id = (await host.agent.rewindTurn(id, 0, false)).sessionId ?? "";
    await runs(`echo 1 > ${name}`, id, 0);
  }
  expect((await host.agent.changedFiles(id)).sort()).toEqual(["a.txt", "b.txt", "c.txt"]);
  // Turn 0 has been replaced twice, and its present form made only c.txt. The two earlier files
  // still count as the session's, but lie outside of what this undo covers.
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject({ restored: [], deleted: ["c.txt"] });
});

test.each([-120_000, 120_000])("undo works on a drive whose clock differs by %i ms", async (difference) => {
  // The real function is kept aside, as the mock would otherwise call itself without end.
  const now = Date.now;
  const clock = vi.spyOn(Date, "now").mockImplementation(() => now() - difference);
  // Node processes started with these options shift their clock by the same amount as this one.
  // Files keep the times of the real clock, so with -120000 both processes run two minutes ahead
  // of the drive.
  const agents = `const now = Date.now; Date.now = () => now() - ${difference}`;
  vi.stubEnv("NODE_OPTIONS", `--import=data:text/javascript,${encodeURIComponent(agents)}`);
  host.write("a.txt", "old\n");
  // Here tee overwrites the existing a.txt while the redirection creates b.txt, so one command
  // yields a file to restore and one to delete.
  const id = await runs("echo agent | tee a.txt > b.txt");
  const preview = await host.agent.planTurnRestore(id, 0);
  const result = await host.agent.restoreTurn(id, 0, preview.asOf);
  clock.mockRestore();
  // With a clock compared wrongly, the agent's own writes could pass for somebody else's later
  // changes, or for files to leave alone.
  expect([preview.changedSince, preview.leftOut]).toEqual([undefined, undefined]);
  expect(result).toEqual({ restored: ["a.txt"], deleted: ["b.txt"], failed: [] });
});

test("a file outside of the repository that the agent has changed is named as left as it is", async () => {
  const notes = join(host.root, "notes.txt");
  writeFileSync(notes, "mine\n");
  const read = { tool: "read", args: { path: notes } };
  const write = (path: string) => ({ tool: "write", args: { path, content: "new\n" } });
  const id = await run(
    "echo 1 > a.txt",
    undefined,
    0,
    read,
    write(notes),
    write(join(host.root, "draft.txt")),
  );
  await host.next("done");
  // The array has to match as a whole, so draft.txt, which the agent wrote outside of the project
  // without reading it first, must not be named beside the notes.
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject({ deleted: ["a.txt"], leftOut: [notes] });
});

test("files that no snapshot holds are named when a command has changed them", async () => {
  const fill = (name: string) => {
    host.write(name, "");
    // Sets the size to 101 MiB without writing that much data.
    truncateSync(join(host.cwd, name), 101 * 1024 * 1024);
  };
  for (const name of ["changed.db", "gone.db", "kept.db"]) fill(name);
  const id = await runs("echo agent > changed.db; rm gone.db; truncate -s 101M new.db");
  const preview = await host.agent.planTurnRestore(id, 0);
  expect(preview).toMatchObject({ available: false, restored: [], deleted: [] });
  // The overwritten, the removed and the new file are all named, while kept.db, just as large but
  // untouched, is not. As nothing can be restored or deleted, the undo isn't available at all.
  expect(preview.leftOut?.sort()).toEqual(["changed.db", "gone.db", "new.db"]);
});

test("a file that the agent has only moved into the project stays, unless another one has to come back there", async () => {
  for (const name of ["known.png", "known.txt"]) host.write(name, `${name}\n`);
  for (const name of ["logo", "photo"]) writeFileSync(join(host.root, name), `the only ${name}\n`);
  const id = await runs("echo 1 > made.txt");
  // Four cases in one turn: a file of turn 0 renamed, a copy with its old times preserved, a
  // picture moved to a free name, and one moved over a project file.
  await runs(
    "mv made.txt renamed.txt; cp -p known.txt copy.txt; mv ../logo logo.png; mv ../photo known.png",
    id,
    1,
  );
  const preview = await host.agent.planTurnRestore(id, 0);
  // The project's known.png has to come back, so the photo moved over it gives way. Nothing needs
  // the place of logo.png, so that one stays.
  expect(preview).toMatchObject({ restored: ["known.png"], leftOut: ["logo.png"] });
  expect(preview.deleted.sort()).toEqual(["copy.txt", "renamed.txt"]);
  // What the preview lists as left out is reported as failed by the undo itself.
  expect((await host.agent.restoreTurn(id, 0, preview.asOf)).failed).toEqual(["logo.png"]);
  expect([host.read("known.png"), host.read("logo.png")]).toEqual(["known.png\n", "the only logo\n"]);
});

test("what the agent has moved into the project stays whole, also when it has been changed since", async () => {
  writeFileSync(join(host.root, "icon.svg"), "the only one\n");
  mkdirSync(join(host.root, "page"));
  for (const name of ["a.html", "b.html"]) writeFileSync(join(host.root, "page", name), "the only one\n");
  // Leaves a gap between the times of the outside files and the start of the request, so that they
  // are clearly older than it.
  await wait(50);
  // Such an edit makes a new file.
  const id = await runs(
    "mv ../icon.svg icon.svg; mkdir site; mv ../page site; sed -i s/o/0/ site/page/a.html",
  );
  await runs("sed -i s/o/0/ icon.svg", id, 1);
  // When turn 1 began, icon.svg was already in the project, so its text from then, "the only one",
  // can be put back over "the 0nly one".
  expect(await host.agent.restoreTurn(id, 1)).toMatchObject({ restored: ["icon.svg"], failed: [] });
  await runs("sed -i s/n/N/ icon.svg", id, 2);
  const kept = ["icon.svg", "site/page/a.html", "site/page/b.html"];
  // Going back to turn 0 would mean that the three files were never in the project. They are the
  // only copies, so they stay, edited or not, and also when they came inside a folder.
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject({ deleted: [], leftOut: kept });
});

test("what the agent has moved into the project stays, also when it has been moved on and changed since", async () => {
  writeFileSync(join(host.root, "notes.csv"), "the only one\n".repeat(9));
  await wait(50);
  const id = await runs("mv ../notes.csv notes.csv");
  await runs("mkdir data; mv notes.csv data/; echo 1 >> data/notes.csv", id, 1);
  // Turn 1 began with the file at notes.csv, so its place under data/ is the work of that turn and
  // goes when only that turn is undone.
  expect(await host.agent.planTurnRestore(id, 1)).toMatchObject({ deleted: ["data/notes.csv"] });
  const all = { restored: [], deleted: [], leftOut: ["data/notes.csv"] };
  // From turn 0 on there is no earlier place inside the project for it, so the same path changes
  // from deleted to left out.
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject(all);
});

test("what the agent has written goes with an undo, also when it has renamed the folder or moved a file since", async () => {
  mkdirSync(join(host.cwd, "src"));
  host.write("src/a.js", "1\n");
  host.write("src/b.js", "export const b = 1;\n");
  await wait(50);
  // The new file gets the same text as a.js, so the text alone can't tell them apart. One file is
  // then moved unchanged, and another moved, renamed and overwritten, before a last write goes
  // into the renamed folder.
  host.script("renames", [
    { tool: "write", args: { path: "src/new.js", content: "1\n" } },
    { tool: "bash", args: { command: "mv src app; mkdir lib; mv app/a.js lib/; mv app/b.js lib/b.ts" } },
    { tool: "bash", args: { command: "echo 'interface B {}' > lib/b.ts" } },
    { wait: 100 },
    { tool: "write", args: { path: "app/newer.js", content: "1\n" } },
  ]);
  const { sessionId: id } = await host.agent.start({
    ...host.turn("[[play:renames]]"),
    permissionMode: "bypass",
  });
  await host.next("done");
  // Compared in full, so a leftOut list would fail this. The agent's src/new.js is found under its
  // later name app/new.js, and both old files return to src.
  expect(await host.agent.planTurnRestore(id, 0)).toEqual({
    available: true,
    asOf: expect.any(String),
    restored: ["src/a.js", "src/b.js"],
    deleted: ["app/new.js", "app/newer.js", "lib/a.js", "lib/b.ts"],
    replacedGo: "to-trash",
  });
});

test("a file that git ignored until the agent moved and edited it stays, also when that is undone in steps", async () => {
  host.write(".gitignore", "*.raw\n");
  host.write("data.raw", "the only copy\n");
  // The system's clock for files goes in steps.
  await wait(50);
  // Moving .gitignore as well lifts the rule, so git would now take data.csv for an ordinary new
  // file although it holds the only copy of the data.
  const id = await runs("mv data.raw data.csv; echo 1 >> data.csv; mv .gitignore rules; echo 1 >> rules");
  await runs("echo 2 >> data.csv", id, 1);
  expect(await host.agent.restoreTurn(id, 1)).toMatchObject({ restored: ["data.csv"], failed: [] });
  const undone = { restored: [".gitignore"], deleted: ["rules"], leftOut: ["data.csv"] };
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject(undone);
  await host.agent.restoreTurn(id, 0);
  // The line "2" went with turn 1, while the "1" from turn 0 stays, because the file was left out
  // of the second undo.
  expect(host.read("data.csv")).toBe("the only copy\n1\n");
});

test("a request can be undone that has deleted the session's own folder", async () => {
  const cwd = join(host.cwd, "src");
  mkdirSync(cwd);
  host.write("src/mine", "mine\n");
  // The command runs in src and removes that very folder, so the undo has to work while the
  // session's folder doesn't exist.
  host.script("gone", [{ tool: "bash", args: { command: "rm -r ../src" } }, { say: "done" }]);
  const turn = { ...host.turn("[[play:gone]]"), cwd, permissionMode: "bypass" as const };
  const { sessionId } = await host.agent.start(turn);
  await host.next("done");
  // Paths are given from the top of the repository and not from the session's folder, hence
  // src/mine.
  const restored = ["src/mine"];
  expect(await host.agent.restoreTurn(sessionId, 0)).toEqual({ restored, deleted: [], failed: [] });
  expect(host.read("src/mine")).toBe("mine\n");
});

test("requests can be undone since which the agent has made a repository of the session's folder", async () => {
  const cwd = join(host.cwd, "site");
  mkdirSync(cwd);
  for (const name of ["a.txt", "b.txt", "c.txt"]) host.write(`site/${name}`, "mine\n");
  let id = "";
  // The identity is given on the command line, so the commit doesn't depend on git settings of the
  // machine.
  const commit = "git -c user.name=a -c user.email=a@b commit --quiet --message a";
  for (const [index, command] of [
    "echo 1 > a.txt",
    "git init --quiet; rm b.txt",
    `git add .; ${commit}; echo 2 > c.txt`,
  ].entries()) {
    host.script("init", [{ tool: "bash", args: { command } }, { say: "done" }]);
    const turn = { ...host.turn("[[play:init]]", index), cwd, permissionMode: "bypass" as const };
    // The id is passed on only once there is one, so the first round opens the session and the
    // other two continue it.
    id = (await host.agent.start({ ...turn, ...(id && { sessionId: id }) })).sessionId;
    await host.next("done");
  }
  // Turn 2 began inside the new repository, so its path is c.txt. Turn 0 began when only the outer
  // one existed, so the next undo names its files from there, with site/ in front.
  expect((await host.agent.restoreTurn(id, 2)).restored).toEqual(["c.txt"]);
  expect((await host.agent.restoreTurn(id, 0)).restored).toEqual(["site/a.txt", "site/b.txt"]);
  for (const name of ["a.txt", "b.txt", "c.txt"]) expect(host.read(`site/${name}`)).toBe("mine\n");
});

test("what the person saved elsewhere during or between the requests, and the agent moved in, stays", async () => {
  host.script("first", [
    { say: "working" },
    { wait: "steer" },
    { tool: "bash", args: { command: "echo 1 > a.txt" } },
    { say: "done" },
  ]);
  const turn = { ...host.turn("[[play:first]]"), permissionMode: "bypass" as const };
  const { sessionId: id = "" } = await host.agent.start(turn);
  await host.next("assistant-message");
  writeFileSync(join(host.root, "logo"), "the only logo\n");
  // The steer takes turn 1, so the plan gets 2 and the last command 3.
  await host.agent.steer(id, "be quick", { permissionMode: "bypass", turnIndex: 1 });
  await host.next("done");
  host.script("plan", [{ say: "1. Sort the pictures" }]);
  await host.agent.start({ ...host.turn("[[play:plan]]", 2), sessionId: id, mode: "plan" });
  await host.next("done");
  writeFileSync(join(host.root, "photo"), "the only photo\n");
  await runs("mv a.txt b.txt; mv ../photo photo.png; mv ../logo logo.png", id, 3);
  const undone = { deleted: ["b.txt"], leftOut: ["logo.png", "photo.png"] };
  // Only b.txt, which began as the agent's a.txt, is deleted. The pictures were saved after turn 0
  // had begun, yet not by the agent.
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject(undone);
});

test("what a plan led to can be undone from the plan", async () => {
  host.script("plan", [{ say: "1. Write it" }]);
  const { sessionId: id = "" } = await host.agent.start({ ...host.turn("[[play:plan]]"), mode: "plan" });
  await host.next("done");
  // A plan alone changes no files and leaves nothing to go back to. Once turn 1 has written a
  // file, the same question gets an answer.
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject({ reason: "no-checkpoint" });
  await runs("echo 1 > a.txt", id, 1);
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject({ deleted: ["a.txt"] });
  const { sessionId = "" } = await host.agent.rewindTurn(id, 1, false);
  await runs("echo 1 > b.txt", sessionId, 1);
  // Turn 1 was replaced with its files kept, and going back to the plan before it takes the files
  // of both versions.
  expect((await host.agent.planTurnRestore(sessionId, 0)).deleted.sort()).toEqual(["a.txt", "b.txt"]);
});

test("a file that git ignores is named as left as it is, or as gone, also when the command failed in the end", async () => {
  host.write(".gitignore", ".env\n*.log\n");
  host.write(".env", "KEY=mine\n");
  host.write("old.log", "mine\n");
  const steps = [
    { tool: "read", args: { path: ".env" } },
    { tool: "write", args: { path: ".env", content: "KEY=agent\n" } },
  ];
  // The trailing false makes the command fail after it has already changed files, so its changes
  // have to be noted in spite of the exit code.
  const id = await run("echo 1 > out.log; rm old.log; false", undefined, 0, ...steps);
  await host.next("done");
  const preview = await host.agent.planTurnRestore(id, 0);
  const leftOut = [".env", "out.log", "old.log"];
  // A path in gone is in leftOut as well: old.log no longer exists and can't be brought back,
  // while the other two are there with the agent's text.
  expect(preview).toMatchObject({ available: false, leftOut, gone: ["old.log"] });
});

test("what git ignores in a folder that the agent has renamed is named as left there", async () => {
  host.write(".gitignore", ".env\n");
  mkdirSync(join(host.cwd, "web"));
  host.write("web/.env", "KEY=1\n");
  host.write("web/page.ts", "page\n");
  // The name web2 begins like web but has nothing to do with the renamed folder, so its file
  // counts as new and not as something moved.
  const id = await runs("mv web site; mkdir -p web2/in; touch web2/in/a");
  const preview = {
    restored: ["web/page.ts"],
    deleted: ["site/page.ts", "web2/in/a"],
    leftOut: ["site/.env"],
  };
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject(preview);
});

test("the folder to which the agent has moved one of the project's, and put a link in its place, is named as left there", async () => {
  host.write(".gitignore", ".env\n");
  mkdirSync(join(host.cwd, "web"));
  host.write("web/.env", "KEY=1\n");
  host.write("web/page.ts", "page\n");
  // The link keeps the path web alive, though the folder itself is now outside of the project.
  const id = await runs("mv web ../moved; ln -s ../moved web");
  const preview = {
    restored: ["web/page.ts"],
    deleted: ["web"],
    leftOut: [realpathSync(join(host.root, "moved"))],
  };
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject(preview);
});

test("what the agent writes in a folder that is too large to be copied is named as left as it is", async () => {
  mkdirSync(join(host.cwd, "photos"));
  for (const name of ["1", "2", "3", "4"]) {
    // Four files of 90 MiB make 360 MiB together, so it is the folder as a whole that weighs, and
    // the preview names photos/ instead of the small list.txt.
    host.write(`photos/${name}`, "");
    truncateSync(join(host.cwd, "photos", name), 90 * 1024 * 1024);
  }
  const write = (path: string) => ({ tool: "write", args: { path, content: "new\n" } });
  const id = await run("true", undefined, 0, write("photos/list.txt"), write("a.txt"));
  await host.next("done");
  const preview = await host.agent.planTurnRestore(id, 0);
  expect(preview).toMatchObject({ deleted: ["a.txt"], leftOut: ["photos/"] });
});

test("a branch's copy of a turn is nobody else's work", async () => {
  host.script("tool", [{ tool: "write", args: { path: "a.txt", content: "mine" } }, { say: "done" }]);
  const { sessionId: id = "" } = await host.agent.start({
    ...host.turn("[[play:tool]]"),
    permissionMode: "bypass",
  });
  await host.next("done");
  // The source session is kept, so two sessions now hold the same turn. The copy must not make
  // a.txt look changed by somebody else.
  await host.agent.branch(id, 0, true);
  const preview = await host.agent.planTurnRestore(id, 0);
  expect(preview.deleted).toEqual(["a.txt"]);
  expect(preview.changedSince).toBeUndefined();
});

test("a replaced turn's files go when one goes back further", async () => {
  const id = await runs("echo 1 > a.txt");
  await runs("echo 1 > b.txt", id, 1);
  const { sessionId = "" } = await host.agent.rewindTurn(id, 1, false);
  await runs("echo 1 > c.txt", sessionId, 1);
  // Turn 0 is still the original one here, so going back to it also covers b.txt from the replaced
  // turn 1.
  expect((await host.agent.planTurnRestore(sessionId, 0)).deleted.sort()).toEqual([
    "a.txt",
    "b.txt",
    "c.txt",
  ]);
});

test("a file that the turn had git ignore, and deleted", async () => {
  host.write(".env", "KEY=the only copy\n");
  // The file was not ignored when the turn began, but is by the time it ends. What counts for the
  // undo is the state at the start.
  const id = await runs("echo .env >> .gitignore; rm .env");
  await host.agent.restoreTurn(id, 0);
  expect(existsSync(join(host.cwd, ".env"))).toBe(true);
});

test("a tracked file that git was told to take for unchanged", async () => {
  host.write("local.txt", "mine\n");
  git("add", ".");
  // With this flag git trusts its index and doesn't report changes to the file on disk, so the
  // undo can't rely on git noticing them.
  git("update-index", "--skip-worktree", "local.txt");
  const id = await runs("echo agent > local.txt");
  await host.agent.restoreTurn(id, 0);
  expect(host.read("local.txt")).toBe("mine\n");
  // Staging another file also changes the index during the turn, and this time the flagged file is
  // removed instead of overwritten.
  await runs("rm local.txt; echo 1 > a.txt; git add a.txt", id, 1);
  await host.agent.restoreTurn(id, 1);
  expect(host.read("local.txt")).toBe("mine\n");
});

test.skipIf(process.platform === "win32")("a request counts as undone once all of it is", async () => {
  host.write(".gitattributes", "*.key filter=locked\n");
  host.write("a.key", "1");
  const settings = join(host.root, "settings/git/config");
  const configure = (name: string, value: string) => git("config", "--file", settings, name, value);
  // Git looks for git/config below this folder, so the path goes up two levels from the file to
  // host.root/settings.
  vi.stubEnv("XDG_CONFIG_HOME", join(settings, "../.."));
  mkdirSync(join(settings, ".."), { recursive: true });
  configure("filter.locked.clean", "cat");
  configure("filter.locked.smudge", "cat");
  // A required filter that fails is an error for git; otherwise the text would pass through
  // unfiltered.
  configure("filter.locked.required", "true");
  const id = await runs("echo 2 > a.key; echo 2 > b.txt");
  // From here on, writing a.key out of git fails, as the command false exits with an error.
  configure("filter.locked.smudge", "false");
  const undo = async () => {
    const { failed } = await host.agent.restoreTurn(id, 0);
    return [failed, host.read("a.key"), (await host.agent.timeline(id)).undone ?? []];
  };
  // One file failed, so it keeps the agent's text and the turn isn't marked as undone, which
  // leaves the undo open for another try.
  expect(await undo()).toEqual([["a.key"], "2\n", []]);
  configure("filter.locked.smudge", "cat");
  // With the filter working again the second try puts back "1", and only now is turn 0 listed as
  // undone.
  expect(await undo()).toEqual([[], "1", [0]]);
});
