import { execFileSync } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { delimiter, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { RealHost } from "../real-host.fixture.ts";

let host: RealHost;
beforeEach(async () => {
  host = await RealHost.open();
});
afterEach(() => host.close());

const git = (...words: string[]) => execFileSync("git", words, { cwd: host.cwd });

const run = (...call: Parameters<RealHost["run"]>) => host.run(...call);
const runs = (...call: Parameters<RealHost["runs"]>) => host.runs(...call);

/** Runs a shell command before each call of this command of git's. */
function beforeGit(command: string, act: string): void {
  const programs = join(host.root, "programs");
  mkdirSync(programs);
  const script = `#!/bin/sh
case "$*" in *" ${command}"*) ${act};; esac
PATH='${process.env.PATH}' exec git "$@"
`;
  writeFileSync(join(programs, "git"), script, { mode: 0o755 });
  vi.stubEnv("PATH", `${programs}${delimiter}${process.env.PATH}`);
}

test("a request that was stopped before the agent had it leaves no number behind", async () => {
  const id = await runs("echo 1 > a.txt");
  await host.agent.start({ ...host.turn("a slip", 1), sessionId: id });
  await host.agent.cancel(id);
  expect((await host.next("request-returned")).request).toEqual({ text: "a slip", turnIndex: 1 });
  await host.next("done");
  // The page may have counted the withdrawn request.
  await runs("echo 1 > b.txt", id, 2);
  await runs("echo 1 > c.txt", id, 3);
  await host.restart();
  expect(await host.agent.planTurnRestore(id, 2)).toMatchObject({ deleted: ["c.txt"] });
});

test("a message that a stopped run never took comes back, and counts for nothing", async () => {
  const id = await runs("echo 1 > a.txt");
  host.script("slow", [{ say: "working" }, { wait: 60_000 }]);
  await host.agent.start({ ...host.turn("[[play:slow]]", 1), sessionId: id });
  await host.next("assistant-message");
  await host.agent.steer(id, "be quick", { turnIndex: 2 });
  await host.agent.cancel(id);
  expect((await host.next("request-returned")).request).toEqual({ text: "be quick", turnIndex: 2 });
  await host.next("done");
  await runs("echo 1 > b.txt", id, 3);
  await host.restart();
  expect(await host.agent.planTurnRestore(id, 2)).toMatchObject({ deleted: ["b.txt"] });
});

test("what a turn had written when the host ended can be undone, also from an earlier one", async () => {
  const id = await runs("echo 1 > a.txt");
  await run("echo 1 > b.txt; sleep 60", id, 1);
  await expect.poll(() => existsSync(join(host.cwd, "b.txt")), { timeout: 10_000 }).toBe(true);
  await host.restart();
  expect((await host.agent.planTurnRestore(id, 1)).deleted).toEqual(["b.txt"]);
  expect((await host.agent.planTurnRestore(id, 0)).deleted).toEqual(["a.txt", "b.txt"]);
});

test("after a restart one still sees which requests were undone", async () => {
  const id = await runs("echo 1 > a.txt");
  await runs("echo 1 > b.txt", id, 1);
  await host.agent.restoreTurn(id, 1);
  await runs("echo 1 > c.txt", id, 2);
  await host.restart();
  // The second reading is answered from memory, without an agent.
  for (let reading = 0; reading < 2; reading++) {
    expect((await host.agent.timeline(id)).undone).toEqual([1]);
  }
});

test("the agent is told once that its changes were undone, and pages don't show it", async () => {
  const id = await runs("echo 1 > a.txt");
  await host.agent.restoreTurn(id, 0);
  for (const [index, prompt] of ["hello", "hello again"].entries()) {
    await host.agent.start({ ...host.turn(prompt, index + 1), sessionId: id });
    expect(await host.conversation(id)).toContain(`${index + 1}: ${prompt}`);
  }
  const asked = host.gateway.requests.map(({ body }) => String(body));
  const last = asked.findLast((body) => body.includes("hello again"));
  expect(last?.match(/hello.{1,9}<undone_changes>/g)).toHaveLength(1);
});

test("files that somebody else has changed since are named", async () => {
  host.write("read.me", "tiny\n");
  host.write("other.txt", "old\n");
  const id = await runs("echo small > read.me; echo new > other.txt; echo 1 > shared.txt");
  // Also waits until the snapshot of the turn's end is recorded.
  expect((await host.agent.planTurnRestore(id, 0)).changedSince).toBeUndefined();
  host.write("read.me", "small\nand my own line\n");
  expect((await host.agent.planTurnRestore(id, 0)).changedSince).toEqual(["read.me"]);
  await runs("echo 2 > other.txt", id, 1);
  const read = { tool: "read", args: { path: "shared.txt" } };
  const write = { tool: "write", args: { path: "shared.txt", content: "theirs" } };
  host.script("tool", [read, write, { say: "done" }]);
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
  const { restored, deleted } = await host.agent.restoreTurn(id, 0, preview.asOf);
  expect([restored.sort(), deleted.sort()]).toEqual([
    ["gone.md", "notes.md", "shared.txt"],
    ["chapter.md", "made.txt"],
  ]);
  expect(restored.map((name) => host.read(name))).toEqual(["mine\r\n", "mine\r\n", "old\n"]);
});

test("an undo of many requests starts git no more often than one of a few", async () => {
  const id = await runs("echo 1 > 0.txt");
  for (const turn of [1, 2, 3, 4]) await runs(`echo 1 > ${turn}.txt`, id, turn);
  await host.agent.planTurnRestore(id, 0);
  const calls = join(host.root, "calls");
  beforeGit("", `echo >> '${calls}'`);
  const starts: number[] = [];
  for (const turn of [0, 3]) {
    writeFileSync(calls, "");
    expect((await host.agent.planTurnRestore(id, turn)).deleted).toHaveLength(5 - turn);
    starts.push(readFileSync(calls, "utf8").length);
  }
  expect(starts[0]).toBe(starts[1]);
});

test("what the person wrote between requests is named when it can't come back, since git's rules have changed", async () => {
  const id = await runs("echo 1 > made.txt");
  await host.agent.planTurnRestore(id, 0);
  host.write(".gitattributes", "*.md text\n");
  host.write("notes.md", "mine\n");
  await runs("echo 1 >> notes.md", id, 1);
  expect((await host.agent.planTurnRestore(id, 0)).changedSince).toEqual(["notes.md"]);
});

test.skipIf(process.platform === "win32")(
  "what the person wrote before a request without a snapshot is named before it is taken back",
  async () => {
    // As on a slow drive.
    beforeGit("write-tree", "[ ! -e ../slow ] || exit 1");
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
  host.write("b.txt", "mine\n");
  expect(await host.agent.restoreTurn(id, 0)).toMatchObject({ restored: [], deleted: ["a.txt"] });
});

test("what was written in a repository within this one is named as left as it is", async () => {
  git("init", "--quiet", "library");
  host.write("library/b.txt", "old\n");
  const write = (path: string) => ({ tool: "write", args: { path, content: "new\n" } });
  const read = { tool: "read", args: { path: "library/b.txt" } };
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
  const id = await runs("mkdir -p new; echo 1 > new/a.txt; chmod +x run.sh");
  const changed = async () => (await host.agent.changedFiles?.(id))?.sort();
  expect(await changed()).toEqual(["new/a.txt", "run.sh"]);
  git("add", "--all");
  git("-c", "user.name=a", "-c", "user.email=a@b", "commit", "--quiet", "--message", "a");
  host.write("mine.txt", "mine\n");
  expect(await changed()).toEqual(["new/a.txt", "run.sh"]);
  await host.agent.restoreTurn(id, 0);
  expect(await changed()).toEqual([]);
});

test("what the person saves while a command runs is named before it is taken back", async () => {
  host.write("mine.txt", "old\n");
  const id = await run("touch began; sleep 1; echo 1 > a.txt");
  await host.next("tool-start");
  const began = Date.now();
  await expect.poll(() => existsSync(join(host.cwd, "began")), { timeout: 10_000 }).toBe(true);
  host.write("mine.txt", "an hour of my own words\n");
  host.write("chapter.md", "new\n");
  await host.next("done");
  const tookMs = Date.now() - began;
  const preview = await host.agent.planTurnRestore(id, 0);
  expect(preview).toMatchObject({ restored: ["mine.txt"], deleted: ["a.txt", "began", "chapter.md"] });
  expect(preview.besideCommand).toEqual(expect.arrayContaining(["mine.txt", "chapter.md"]));
  // During a command that takes long, the person may have saved the files that it names too.
  if (tookMs < 2500) expect(preview.besideCommand).toHaveLength(2);
  expect(preview.changedSince).toBeUndefined();
});

test("what the person saves in a file that git ignores by now stays, and the next undo names it", async () => {
  host.write(".env", "KEY=1\n");
  const id = await runs("echo .env >> .gitignore; echo KEY=2 > .env");
  await run("touch began; sleep 1", id, 1);
  await expect.poll(() => existsSync(join(host.cwd, "began")), { timeout: 10_000 }).toBe(true);
  host.write(".env", "KEY=mine\n");
  await host.next("done");
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject({ restored: [], leftOut: [".env"] });
  await host.agent.restoreTurn(id, 0);
  expect(host.read(".env")).toBe("KEY=mine\n");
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
  writeFileSync(join(host.cwd, "agents.txt"), "\uFEFFone two\r\n", "utf16le");
  const save = (file: string) => host.write(file, `${host.read(file)}my own line\n`);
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
  for (const _ of files) await host.next("tool-end");
  save("between.txt");
  await host.next("done");
  expect(host.read("between.txt")).toBe("one! two!\nmy own line\n");
  const preview = await host.agent.planTurnRestore(sessionId, 0);
  expect(preview.restored.sort()).toEqual([...files].sort());
  expect(preview.changedSince?.sort()).toEqual(["between.txt", "early.txt"]);
});

test("what the person saves after they were asked is not taken back", async () => {
  host.write("a.txt", "old\n");
  const id = await runs("echo 1 | tee a.txt > b.txt");
  const seen = await host.agent.planTurnRestore(id, 0);
  host.write("a.txt", "1\nan hour of work\n");
  const { changed } = await host.agent.restoreTurn(id, 0, seen.asOf);
  expect([seen.changedSince, changed?.changedSince]).toEqual([undefined, ["a.txt"]]);
  expect(await host.agent.rewindTurn(id, 0, true, seen.asOf)).toMatchObject({
    forked: false,
    restore: { changed: { changedSince: ["a.txt"] } },
  });
  expect([host.read("a.txt"), host.read("b.txt")]).toEqual(["1\nan hour of work\n", "1\n"]);
  expect(await host.agent.restoreTurn(id, 0, changed?.asOf)).toMatchObject({ restored: ["a.txt"] });
  expect(host.read("a.txt")).toBe("old\n");
});

test.each([-120_000, 120_000])("undo works on a drive whose clock differs by %i ms", async (difference) => {
  const now = Date.now;
  const clock = vi.spyOn(Date, "now").mockImplementation(() => now() - difference);
  const agents = `const now = Date.now; Date.now = () => now() - ${difference}`;
  vi.stubEnv("NODE_OPTIONS", `--import=data:text/javascript,${encodeURIComponent(agents)}`);
  host.write("a.txt", "old\n");
  const id = await runs("echo agent | tee a.txt > b.txt");
  const preview = await host.agent.planTurnRestore(id, 0);
  const result = await host.agent.restoreTurn(id, 0, preview.asOf);
  clock.mockRestore();
  expect([preview.changedSince, preview.leftOut]).toEqual([undefined, undefined]);
  expect(result).toEqual({ restored: ["a.txt"], deleted: ["b.txt"], failed: [] });
});

test.skipIf(process.platform === "win32")("what is saved while an undo is at work stays", async () => {
  for (const name of ["written.txt", "renamed.txt", "other.txt", "gone.txt"]) host.write(name, "old\n");
  const id = await runs("for f in written renamed other new; do echo agent > $f.txt; done; rm gone.txt");
  await host.agent.planTurnRestore(id, 0);
  // As editors do it: into the file, or into another one that then takes its place.
  host.write("renamed.txt~", "mine\n");
  const save = "echo mine | tee written.txt new.txt > gone.txt; mv renamed.txt~ renamed.txt";
  beforeGit("checkout-index", save);
  const { failed } = await host.agent.restoreTurn(id, 0);
  const saved = ["gone.txt", "new.txt", "renamed.txt", "written.txt"];
  expect(failed.sort()).toEqual(saved);
  expect(saved.map((name) => host.read(name))).toEqual(saved.map(() => "mine\n"));
  expect(host.read("other.txt")).toBe("old\n");
  await host.agent.start({ ...host.turn("hello", 1), sessionId: id });
  await host.next("done");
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
    beforeGit("write-tree", "exit 1");
    expect((await host.agent.planTurnRestore(id, 0)).changedSince).toEqual(["a.txt"]);
    expect((await host.agent.restoreTurn(id, 0, seen.asOf)).changed?.changedSince).toEqual(["a.txt"]);
    expect(host.read("a.txt")).toBe("agent\nan hour of work\n");
  },
);

test.skipIf(process.platform === "win32")(
  "nothing is undone as long as nobody knows what the request has changed",
  async () => {
    // As on a slow drive.
    beforeGit("write-tree", "[ ! -e made.txt ] || exit 1");
    const id = await runs("touch made.txt unknown.txt");
    await expect(host.agent.planTurnRestore(id, 0)).rejects.toThrow();
  },
);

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
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject({ deleted: ["a.txt"], leftOut: [notes] });
});

test("files that no snapshot holds are named when a command has changed them", async () => {
  const fill = (name: string) => {
    host.write(name, "");
    truncateSync(join(host.cwd, name), 101 * 1024 * 1024);
  };
  for (const name of ["changed.db", "gone.db", "kept.db"]) fill(name);
  const id = await runs("echo agent > changed.db; rm gone.db; truncate -s 101M new.db");
  const preview = await host.agent.planTurnRestore(id, 0);
  expect(preview).toMatchObject({ available: false, restored: [], deleted: [] });
  expect(preview.leftOut?.sort()).toEqual(["changed.db", "gone.db", "new.db"]);
});

test("a file that the agent has only moved into the project stays, unless another one has to come back there", async () => {
  for (const name of ["known.png", "known.txt"]) host.write(name, `${name}\n`);
  for (const name of ["logo", "photo"]) writeFileSync(join(host.root, name), `the only ${name}\n`);
  const id = await runs("echo 1 > made.txt");
  await runs(
    "mv made.txt renamed.txt; cp -p known.txt copy.txt; mv ../logo logo.png; mv ../photo known.png",
    id,
    1,
  );
  const preview = await host.agent.planTurnRestore(id, 0);
  expect(preview).toMatchObject({ restored: ["known.png"], leftOut: ["logo.png"] });
  expect(preview.deleted.sort()).toEqual(["copy.txt", "renamed.txt"]);
  expect((await host.agent.restoreTurn(id, 0, preview.asOf)).failed).toEqual(["logo.png"]);
  expect([host.read("known.png"), host.read("logo.png")]).toEqual(["known.png\n", "the only logo\n"]);
});

test("what the agent has moved into the project stays whole, also when it has been changed since", async () => {
  writeFileSync(join(host.root, "icon.svg"), "the only one\n");
  mkdirSync(join(host.root, "page"));
  for (const name of ["a.html", "b.html"]) writeFileSync(join(host.root, "page", name), "the only one\n");
  await wait(50);
  // Such an edit makes a new file.
  const id = await runs(
    "mv ../icon.svg icon.svg; mkdir site; mv ../page site; sed -i s/o/0/ site/page/a.html",
  );
  await runs("sed -i s/o/0/ icon.svg", id, 1);
  expect(await host.agent.restoreTurn(id, 1)).toMatchObject({ restored: ["icon.svg"], failed: [] });
  await runs("sed -i s/n/N/ icon.svg", id, 2);
  const kept = ["icon.svg", "site/page/a.html", "site/page/b.html"];
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject({ deleted: [], leftOut: kept });
});

test("what the agent has written goes with an undo, also when it has renamed the folder or moved a file since", async () => {
  mkdirSync(join(host.cwd, "src"));
  host.write("src/a.js", "1\n");
  await wait(50);
  host.script("renames", [
    { tool: "write", args: { path: "src/new.js", content: "1\n" } },
    { tool: "bash", args: { command: "mv src app; mkdir lib; mv app/a.js lib/" } },
    { wait: 100 },
    { tool: "write", args: { path: "app/newer.js", content: "1\n" } },
  ]);
  const { sessionId: id } = await host.agent.start({
    ...host.turn("[[play:renames]]"),
    permissionMode: "bypass",
  });
  await host.next("done");
  expect(await host.agent.planTurnRestore(id, 0)).toEqual({
    available: true,
    asOf: expect.any(String),
    restored: ["src/a.js"],
    deleted: ["app/new.js", "app/newer.js", "lib/a.js"],
    replacedGo: "to-trash",
  });
});

test("a file that git ignored until the agent moved and edited it stays, also when that is undone in steps", async () => {
  host.write(".gitignore", "*.raw\n");
  host.write("data.raw", "the only copy\n");
  // The system's clock for files goes in steps.
  await wait(50);
  const id = await runs("mv data.raw data.csv; echo 1 >> data.csv; mv .gitignore rules; echo 1 >> rules");
  await runs("echo 2 >> data.csv", id, 1);
  expect(await host.agent.restoreTurn(id, 1)).toMatchObject({ restored: ["data.csv"], failed: [] });
  const undone = { restored: [".gitignore"], deleted: ["rules"], leftOut: ["data.csv"] };
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject(undone);
  await host.agent.restoreTurn(id, 0);
  expect(host.read("data.csv")).toBe("the only copy\n1\n");
});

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

test("a request can be undone that has deleted the session's own folder", async () => {
  const cwd = join(host.cwd, "src");
  mkdirSync(cwd);
  host.write("src/mine", "mine\n");
  host.script("gone", [{ tool: "bash", args: { command: "rm -r ../src" } }, { say: "done" }]);
  const turn = { ...host.turn("[[play:gone]]"), cwd, permissionMode: "bypass" as const };
  const { sessionId } = await host.agent.start(turn);
  await host.next("done");
  const restored = ["src/mine"];
  expect(await host.agent.restoreTurn(sessionId, 0)).toEqual({ restored, deleted: [], failed: [] });
  expect(host.read("src/mine")).toBe("mine\n");
});

test("requests can be undone since which the agent has made a repository of the session's folder", async () => {
  const cwd = join(host.cwd, "site");
  mkdirSync(cwd);
  for (const name of ["a.txt", "b.txt", "c.txt"]) host.write(`site/${name}`, "mine\n");
  let id = "";
  const commit = "git -c user.name=a -c user.email=a@b commit --quiet --message a";
  for (const [index, command] of [
    "echo 1 > a.txt",
    "git init --quiet; rm b.txt",
    `git add .; ${commit}; echo 2 > c.txt`,
  ].entries()) {
    host.script("init", [{ tool: "bash", args: { command } }, { say: "done" }]);
    const turn = { ...host.turn("[[play:init]]", index), cwd, permissionMode: "bypass" as const };
    id = (await host.agent.start({ ...turn, ...(id && { sessionId: id }) })).sessionId;
    await host.next("done");
  }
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
  await host.agent.steer(id, "be quick", { permissionMode: "bypass", turnIndex: 1 });
  await host.next("done");
  host.script("plan", [{ say: "1. Sort the pictures" }]);
  await host.agent.start({ ...host.turn("[[play:plan]]", 2), sessionId: id, mode: "plan" });
  await host.next("done");
  writeFileSync(join(host.root, "photo"), "the only photo\n");
  await runs("mv a.txt b.txt; mv ../photo photo.png; mv ../logo logo.png", id, 3);
  const undone = { deleted: ["b.txt"], leftOut: ["logo.png", "photo.png"] };
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject(undone);
});

test("what a plan led to can be undone from the plan", async () => {
  host.script("plan", [{ say: "1. Write it" }]);
  const { sessionId: id = "" } = await host.agent.start({ ...host.turn("[[play:plan]]"), mode: "plan" });
  await host.next("done");
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject({ reason: "no-checkpoint" });
  await runs("echo 1 > a.txt", id, 1);
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject({ deleted: ["a.txt"] });
  const { sessionId = "" } = await host.agent.rewindTurn(id, 1, false);
  await runs("echo 1 > b.txt", sessionId, 1);
  expect((await host.agent.planTurnRestore(sessionId, 0)).deleted.sort()).toEqual(["a.txt", "b.txt"]);
});

test("what another session has written is named while it still works", async () => {
  host.script("theirs", [
    { tool: "write", args: { path: "theirs.txt", content: "theirs" } },
    { wait: 60_000 },
  ]);
  const id = await run("touch began; until test -e theirs.txt; do sleep 0.1; done; sleep 1; echo 1 > a.txt");
  await expect.poll(() => existsSync(join(host.cwd, "began")), { timeout: 10_000 }).toBe(true);
  await host.agent.start({ ...host.turn("[[play:theirs]]"), permissionMode: "bypass" });
  await host.next("done");
  const preview = await host.agent.planTurnRestore(id, 0);
  expect(preview).toMatchObject({ deleted: ["a.txt", "began", "theirs.txt"], changedSince: ["theirs.txt"] });
});

test("a file that git ignores is named as left as it is, or as gone", async () => {
  host.write(".gitignore", ".env\n*.log\n");
  host.write(".env", "KEY=mine\n");
  host.write("old.log", "mine\n");
  const steps = [
    { tool: "read", args: { path: ".env" } },
    { tool: "write", args: { path: ".env", content: "KEY=agent\n" } },
  ];
  const id = await run("echo 1 > out.log; rm old.log", undefined, 0, ...steps);
  await host.next("done");
  const preview = await host.agent.planTurnRestore(id, 0);
  const leftOut = [".env", "out.log", "old.log"];
  expect(preview).toMatchObject({ available: false, leftOut, gone: ["old.log"] });
});

test("what git ignores in a folder that the agent has renamed is named as left there", async () => {
  host.write(".gitignore", ".env\n");
  mkdirSync(join(host.cwd, "web"));
  host.write("web/.env", "KEY=1\n");
  host.write("web/page.ts", "page\n");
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
  expect((await host.agent.planTurnRestore(sessionId, 0)).deleted.sort()).toEqual([
    "a.txt",
    "b.txt",
    "c.txt",
  ]);
});

test("what one has written before a request is theirs when that went back with its files and was sent anew", async () => {
  const id = await runs("echo 1 > a.txt");
  await host.agent.planTurnRestore(id, 0);
  host.write("notes.md", "mine\n");
  await runs("rm notes.md", id, 1);
  const { sessionId = "" } = await host.agent.rewindTurn(id, 1, true);
  await runs("rm notes.md", sessionId, 1);
  expect((await host.agent.restoreTurn(sessionId, 0)).restored).toEqual(["notes.md"]);
});

test("a file that the turn had git ignore, and deleted", async () => {
  host.write(".env", "KEY=the only copy\n");
  const id = await runs("echo .env >> .gitignore; rm .env");
  await host.agent.restoreTurn(id, 0);
  expect(existsSync(join(host.cwd, ".env"))).toBe(true);
});

test("a tracked file that git was told to take for unchanged", async () => {
  host.write("local.txt", "mine\n");
  git("add", ".");
  git("update-index", "--skip-worktree", "local.txt");
  const id = await runs("echo agent > local.txt");
  await host.agent.restoreTurn(id, 0);
  expect(host.read("local.txt")).toBe("mine\n");
});

test("what a stopped agent still writes before it has ended", async () => {
  const made = () => readdirSync(host.cwd).filter((name) => name.startsWith("made-"));
  const command = "for i in $(seq 1 3000); do echo $i > made-$i.txt; sleep 0.005; done";
  const id = await run(command, undefined, 0, { answer: "abort", delay: 300 });
  await expect.poll(() => made().length, { timeout: 10_000 }).toBeGreaterThan(10);
  await host.agent.cancel(id);
  await host.agent.restoreTurn(id, 0);
  expect(made()).toEqual([]);
});

/** Waits for what an agent writes while the host is so busy that it doesn't hear of it. */
async function unheard(isWritten: () => boolean): Promise<void> {
  while (!isWritten()) {
    await wait(3);
    for (const until = Date.now() + 100; Date.now() < until && !isWritten(); );
  }
}

test("what a subagent that the person named had written when they stopped it", async () => {
  const isThere = (name: string) => existsSync(join(host.cwd, name));
  host.script("slow", [{ tool: "write", args: { path: "a.txt", content: "1" } }, { wait: 60_000 }]);
  const { sessionId: id } = await host.agent.start(host.turn("@implement [[play:slow]]"));
  await unheard(() => isThere("a.txt"));
  await host.agent.cancel(id);
  await host.next("done");
  await runs("echo 1 > b.txt", id, 1);
  expect(await host.agent.planTurnRestore(id, 1)).toMatchObject({ deleted: ["b.txt"] });
  await host.agent.restoreTurn(id, 0);
  expect([isThere("a.txt"), isThere("b.txt")]).toEqual([false, false]);
});

test.each(["none", "one"])(
  "what the person writes after a crash in the middle of a turn is theirs; waiting messages: %s",
  async (waiting) => {
    host.write("price.txt", "mine\n");
    const id = await run("echo 1 > a.txt; sleep 60");
    await expect.poll(() => existsSync(join(host.cwd, "a.txt")), { timeout: 10_000 }).toBe(true);
    const modes = { turnIndex: 1, permissionMode: "bypass" } as const;
    if (waiting === "one") await host.agent.steer(id, "and then?", modes);
    await host.crash();
    // Also waits until the turn's first snapshot is taken.
    await host.agent.planTurnRestore(id, 0);
    host.write("price.txt", "mine, later\n");
    host.write("chapter.md", "hours of work\n");
    expect(await host.agent.restoreTurn(id, 0)).toMatchObject({ restored: [], deleted: ["a.txt"] });
  },
);

test("what the person wrote after a crash stays theirs when the next start is cut off too", async () => {
  const id = await run("echo 1 > a.txt; sleep 60");
  await expect.poll(() => existsSync(join(host.cwd, "a.txt")), { timeout: 10_000 }).toBe(true);
  const { agent } = host;
  const dispose = agent.dispose.bind(agent);
  agent.dispose = async () => {
    await dispose();
    await wait(2500);
    host.write("chapter.md", "hours of work\n");
  };
  await host.crash();
  await host.crash();
  expect(await host.agent.restoreTurn(id, 0)).toMatchObject({ deleted: ["a.txt"] });
});

test.each<[string, () => unknown]>([
  ["the host ended", () => host.restart()],
  ["the host was killed", () => host.crash()],
])("what a named agent had written when %s is undone with the next request", async (_, end) => {
  host.write("price.txt", "99, not committed\n");
  host.script("slow", [
    { tool: "read", args: { path: "price.txt" } },
    { tool: "write", args: { path: "price.txt", content: "1\n" } },
    { wait: 60_000 },
  ]);
  const { sessionId: id } = await host.agent.start(host.turn("@implement [[play:slow]]"));
  await unheard(() => host.read("price.txt") === "1\n");
  await end();
  const { unsent } = await host.agent.timeline(id);
  expect(unsent).toMatchObject([{ turnIndex: 0 }]);
  host.write("mine.txt", "in between\n");
  await runs("echo 1 > b.txt", id, 0);
  await host.restart();
  expect(await host.agent.restoreTurn(id, 0)).toMatchObject({ restored: ["price.txt"], deleted: ["b.txt"] });
  expect(host.read("price.txt")).toBe("99, not committed\n");
});

test("a turn that is missing on record does not shift the later ones", async () => {
  const id = await runs("echo 1 > a.txt");
  const log = join(host.root, "store/turns", `${id}.jsonl`);
  await host.agent.planTurnRestore(id, 0);
  const before = readFileSync(log);
  await runs("echo 1 > b.txt", id, 1);
  await host.agent.planTurnRestore(id, 0);
  writeFileSync(log, before);
  await host.restart();
  await host.agent.timeline(id);
  await runs("echo 1 > c.txt", id, 2);
  await runs("echo 1 > d.txt", id, 3);
  expect((await host.agent.planTurnRestore(id, 3)).deleted).toEqual(["d.txt"]);
  expect((await host.agent.planTurnRestore(id, 2)).deleted).toEqual(["c.txt", "d.txt"]);
});

test.skipIf(process.platform === "win32")("a request counts as undone once all of it is", async () => {
  host.write(".gitattributes", "*.key filter=locked\n");
  host.write("a.key", "1");
  const settings = join(host.root, "settings/git/config");
  const configure = (name: string, value: string) => git("config", "--file", settings, name, value);
  vi.stubEnv("XDG_CONFIG_HOME", join(settings, "../.."));
  mkdirSync(join(settings, ".."), { recursive: true });
  configure("filter.locked.clean", "cat");
  configure("filter.locked.smudge", "cat");
  configure("filter.locked.required", "true");
  const id = await runs("echo 2 > a.key; echo 2 > b.txt");
  configure("filter.locked.smudge", "false");
  const undo = async () => {
    const { failed } = await host.agent.restoreTurn(id, 0);
    return [failed, host.read("a.key"), (await host.agent.timeline(id)).undone ?? []];
  };
  expect(await undo()).toEqual([["a.key"], "2\n", []]);
  configure("filter.locked.smudge", "cat");
  expect(await undo()).toEqual([[], "1", [0]]);
});

test("what the person writes while the agent looks up another session is not undone", async () => {
  host.script("told", [{ say: "the freight is 12" }]);
  const { sessionId: told } = await host.agent.start(host.turn("[[play:told]]"));
  await host.next("done");
  const args = { sessionId: told, query: "the freight", strategy: "handoff" };
  host.script("asks", [{ tool: "read_session_context", args }, { say: "done" }]);
  const { sessionId: id } = await host.agent.start(host.turn("[[play:asks]]"));
  await host.next("tool-start");
  host.write("mine.txt", "my own\n");
  await host.next("done");
  expect(await host.agent.planTurnRestore(id, 0)).toMatchObject({ available: false });
});
