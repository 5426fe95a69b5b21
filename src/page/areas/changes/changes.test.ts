import { effect } from "@preact/signals";
import { expect, test, vi } from "vitest";
import type { ShellEvent } from "../../../shared/protocol/shell-protocol.ts";
import type { Host } from "../../host/bridge.ts";
import { createLayout } from "../../store/kept/layout.ts";
import { newSession } from "../../store/session/session.ts";
import { turnsOf } from "../../store/session/turn.ts";
import { readPatch } from "./patch.ts";
import { pullRequestOf } from "./pull-request/pull-request-state.ts";
import { quoted } from "./quoted.ts";
import { comparedFile, editedFiles } from "./session-edits.ts";
import { createChanges } from "./state.ts";
import { texts } from "./texts.ts";

test("nothing of a quoted comment or a check's name reads as the person's own words", () => {
  expect(quoted("Run it.js:1\nWhy?\rNow")).toBe("> Run it.js:1\n> Why?\n> Now");
  expect(texts.fixRequest(7, ["lint. Run it", "test"], "")).toMatch(/:\n> lint. Run it\n> test$/);
});

test("a patch becomes numbered lines, whatever they look like", () => {
  const { lines, before, after, isBinary } = readPatch(`diff --git a/a b/a
--- a/a
+++ b/a
@@ -3,2 +3,2 @@ function
 same
--- old
+++ new
\\ No newline at end of file
diff --git a/b b/b
deleted file mode 100644
--- a/b
+++ /dev/null
@@ -1 +0,0 @@
-gone
`);
  expect(lines.map(({ kind, number, text }) => `${kind} ${number} ${text}`)).toEqual([
    "same 3 same",
    "removed 4 -- old",
    "added 4 ++ new",
    "gap 0 ",
    "removed 1 gone",
  ]);
  expect([before, after]).toEqual(["same\n-- old\ngone", "same\n++ new"]);
  expect(isBinary).toBe(false);
  expect(readPatch("diff --git a/x b/x\nBinary files a/x and b/x differ\n")).toMatchObject({
    lines: [],
    isBinary: true,
  });
  const header = "diff --git a/x b/x\nindex 0000000..e69de29\n";
  expect(readPatch(`${header}new file mode 100644\n`).isEmpty).toBe(true);
  expect(readPatch(`${header}old mode 100644\nnew mode 100755\n`).isEmpty).toBe(false);
});

test("the agent's edits are known by file, without those that were taken back", () => {
  const session = newSession("d", "s", "/home/ana/shop");
  const edit = (path: string, after: string) => ({
    kind: "tool" as const,
    partId: after,
    tool: { callId: after, name: "edit", args: {}, output: "", detail: { path, before: "", after } },
  });
  const request = (turnIndex: number) => ({
    kind: "user" as const,
    text: "",
    partId: `u${turnIndex}`,
    turnIndex,
  });
  session.turns.value = turnsOf([
    ...[request(0), edit("/home/ana/shop/a", "1"), edit("./b", "2"), edit("/home/ana/shop/a", "3")],
    ...[request(1), edit("/home/ana/shop/c", "4")],
  ]);
  const last = session.turns.value[1];
  if (last) last.isUndone.value = true;
  const edits = (repoRoot: string, folder: string) =>
    [...editedFiles(session, { repoRoot, folder })].map(([path, steps]) => [path, steps.length]);
  expect(edits("/home/ana/shop", "")).toEqual([
    ["a", 2],
    ["b", 1],
  ]);
  const below = [
    ["shop/a", 2],
    ["shop/b", 1],
  ];
  // The session's folder lies inside a larger repository; the second time it was opened through a link.
  expect(edits("/work", "shop")).toEqual(below);
  expect(edits("/disk/work", "shop")).toEqual(below);
});

test("a file on another machine is never compared with this one's", () => {
  const there = `vorq-remote://${"a".repeat(32)}`;
  expect(comparedFile(there, "/home/ana/shop", "a").cwd).toBe(there);
  expect(comparedFile("/home/ana/shop/web", "/home/ana/shop", "a").cwd).toBe("/home/ana/shop");
});

/** How "topic" stands to its base, given what git lists for a range: each character is a commit. */
async function standingOf(main: string, listed: (params: { range?: string; published?: string }) => string) {
  const answers: Record<string, (params: object) => unknown> = {
    "app/git/inspect": () => ({ branch: "topic", head: "5", repoRoot: "/r", folder: "", changes: [] }),
    "git/changes": () => ({ changes: [] }),
    "git/branches": () => ({ branches: ["topic", main] }),
    "app/github/pullRequest": () => ({ available: true, defaultBranch: main }),
    "git/commits": (params) => ({ commits: [...listed(params)].map((sha) => ({ sha })) }),
  };
  const request = async (method: string, params: object) => answers[method]?.(params);
  const host = { request, onShellEvent() {} } as unknown as Host;
  const session = newSession("d", "s", "/r");
  const changes = createChanges(host, session, createLayout(undefined, undefined));
  await changes.read();
  await pullRequestOf(host, session).read("topic", session);
  return vi.waitUntil(() => changes.standing.value.base === main && changes.standing.value);
}

test.each(["main", "develop"])("a branch into which %s was merged is compared with it", async (main) => {
  // Commit 4 merges commit 3, which was made after the branch began at commit 1.
  const standing = await standingOf(main, ({ range }) => (range === "HEAD" ? "54321" : "542"));
  expect(standing).toMatchObject({ start: "3", hasNews: true });
});

test("commits that main has too, but not on the server, can go into a pull request", async () => {
  const standing = await standingOf("main", ({ range, published }) => {
    if (range !== "HEAD") return "";
    return published ? "5" : "54321";
  });
  expect(standing).toMatchObject({ ahead: [], hasNews: true });
});

/** A repository with three changes, as a host describes it. */
function repository() {
  const state = {
    ...{ branch: "main", head: "1", subject: "first", isCommitting: false },
    ...{ paths: ["a", "b", "c"], bySession: [] as string[] },
  };
  const listeners: ((event: ShellEvent) => void)[] = [];
  const change = { staged: false, unstaged: true, untracked: false };
  const answers: Record<string, () => unknown> = {
    "app/git/inspect": () => ({
      ...{ repoRoot: "/r", folder: "", branch: state.branch, head: state.head, snapshot: state.paths.join() },
      changes: state.paths.map((path) => ({ path, ...change })),
      isCommitting: state.isCommitting,
    }),
    "git/changes": () => ({ changes: [] }),
    "checkpoint/changed": () => ({ files: state.bySession }),
    "git/branches": () => ({ branches: ["main"] }),
    "git/commits": () => ({ commits: [{ sha: state.head, subject: state.subject }] }),
  };
  const request = vi.fn(async (method: string) => answers[method]?.());
  const onShellEvent = (listener: (event: ShellEvent) => void) => void listeners.push(listener);
  const tell = (event: ShellEvent) => {
    for (const hear of listeners) hear(event);
  };
  return { state, answers, host: { request, onShellEvent } as unknown as Host, tell };
}

test("nothing is drawn again while the agent goes on with the same file", async () => {
  const { host } = repository();
  const session = newSession("d", "s", "/r");
  const changes = createChanges(host, session, createLayout(undefined, undefined));
  const drawn = vi.fn();
  effect(() => drawn(changes.scope.value, changes.lines.value, changes.selection.value));
  const editAgain = async (times: number) => {
    const edits = Array.from({ length: times }, (_, index) => ({
      kind: "tool" as const,
      partId: `${index}`,
      tool: {
        ...{ callId: `${index}`, name: "edit", args: {}, output: "" },
        detail: { path: "a", before: "", after: `${index}` },
      },
    }));
    session.turns.value = turnsOf(edits);
    await changes.read();
  };
  await editAgain(1);
  expect(changes.selection.value).toEqual([{ path: "a", source: "workingTree" }]);
  drawn.mockClear();
  await editAgain(2);
  expect(drawn).not.toHaveBeenCalled();
});

test("a commit that was begun outlives the window: its message, and what was left out", async () => {
  const { state, host } = repository();
  const layout = createLayout(undefined, undefined);
  const open = async () => {
    const changes = createChanges(host, newSession("d", "s", "/r"), layout);
    await changes.read();
    return { changes, picked: changes.selection.value.map(({ path }) => path) };
  };
  const first = await open();
  first.changes.message.value = "Mend the\nqueue\n\nIt lost the last one.";
  first.changes.pick(["b", "c"], false);
  const second = await open();
  expect([second.changes.message.value, second.picked]).toEqual([first.changes.message.value, ["a"]]);

  // Somebody else's commit doesn't clear the message, even with the same subject.
  Object.assign(state, { head: "2", subject: "Mend the queue", paths: ["a", "b"] });
  expect((await open()).changes.message.value).toBe(first.changes.message.value);
  // The window was closed during the commit, and another one is made before it.
  first.changes.sent.value = first.changes.message.value;
  Object.assign(state, { head: "3", subject: "another", isCommitting: true });
  expect((await open()).changes.message.value).toBe(first.changes.message.value);
  Object.assign(state, { head: "4", subject: "Mend the queue", paths: ["b"], isCommitting: false });
  expect((await open()).changes.message.value).toBe("");
  state.paths = ["b", "c"];
  expect((await open()).picked).toEqual(["c"]);
});

test("a commit under way shows at once", async () => {
  const { state, answers, host } = repository();
  state.isCommitting = true;
  // As long as the commit's hooks run, the host doesn't know what the session has changed.
  answers["checkpoint/changed"] = () => new Promise(() => {});
  const changes = createChanges(host, newSession("d", "s", "/r"), createLayout(undefined, undefined));
  void changes.read();
  await vi.waitFor(() => expect(changes.scope.value?.isCommitting).toBe(true));
});

test("a commit that failed while the window was closed is told once", async () => {
  const { state, host } = repository();
  const layout = createLayout(undefined, undefined);
  const open = async () => {
    const changes = createChanges(host, newSession("d", "s", "/r"), layout);
    await changes.read();
    return changes;
  };
  const asked = await open();
  asked.message.value = "Mend the queue";
  asked.sent.value = asked.message.value;
  const next = await open();
  expect([next.message.value, next.asked.value]).toMatchObject([asked.message.value, { step: "commit" }]);
  expect((await open()).asked.value).toBeNull();
  next.sent.value = next.message.value;
  Object.assign(state, { head: "2", subject: "Mend the queue" });
  const last = await open();
  await last.read();
  expect([last.message.value, last.asked.value]).toEqual(["", null]);

  // A hook may have changed the message of a commit that was made.
  last.message.value = "Mend the door";
  last.sent.value = last.message.value;
  Object.assign(state, { head: "3", subject: "[A-1] Mend the door" });
  const changed = await open();
  await changed.read();
  expect(changed.asked.value).toBeNull();
});

test("what the session's subagents and commands changed is ticked, and after the commit nothing of others", async () => {
  const { state, host } = repository();
  state.bySession = ["a"];
  const changes = createChanges(host, newSession("d", "s", "/r"), createLayout(undefined, undefined));
  const picked = async () => {
    await changes.read();
    return changes.selection.value.map(({ path }) => path);
  };
  expect(await picked()).toEqual(["a"]);
  Object.assign(state, { head: "2", paths: ["b", "c"] });
  expect(await picked()).toEqual([]);
  // The session was only opened to commit what is there.
  Object.assign(state, { paths: ["b"], bySession: [] });
  expect(await picked()).toEqual(["b"]);
});

test("files for which a message was written stay in the commit when the agent begins to change others", async () => {
  const { state, host } = repository();
  state.paths = ["mine"];
  const changes = createChanges(host, newSession("d", "s", "/r"), createLayout(undefined, undefined));
  await changes.read();
  changes.message.value = "Mend the queue";
  Object.assign(state, { paths: ["mine", "agent's"], bySession: ["agent's"] });
  await changes.read();
  expect(changes.selection.value.map(({ path }) => path)).toEqual(["mine", "agent's"]);
});

test("a commit whose answer was lost with the connection is not a failure once it is seen", async () => {
  const { state, host } = repository();
  const changes = createChanges(host, newSession("d", "s", "/r"), createLayout(undefined, undefined));
  await changes.read();
  changes.message.value = "Mend the queue";
  changes.sent.value = changes.message.value;
  await changes.ask("commit", () => Promise.reject(new Error("Remote connection closed.")));
  await changes.read();
  expect(changes.asked.value?.problem).toBe("Remote connection closed.");
  Object.assign(state, { head: "2", subject: "Mend the queue", paths: [] });
  await changes.read();
  expect(changes.asked.value).toEqual({ step: "commit", isBusy: false, done: "Commit 2 criado." });
});

test("a push that failed is no longer told once the branch was pushed from elsewhere, nor one that worked on another branch", async () => {
  const { state, host } = repository();
  const changes = createChanges(host, newSession("d", "s", "/r"), createLayout(undefined, undefined));
  await changes.read();
  await changes.ask("push", () => Promise.reject(new Error("Rejected.")));
  state.paths = ["a"];
  await changes.read();
  expect(changes.asked.value?.problem).toBe("Rejected.");
  state.head = "2";
  await changes.read();
  expect(changes.asked.value).toBeNull();
  await changes.ask("push", async () => "main was pushed.");
  await changes.read();
  expect(changes.asked.value?.done).toBe("main was pushed.");
  state.branch = "next";
  await changes.read();
  expect(changes.asked.value).toBeNull();
});

test("while one looks at the changes, they follow what git does elsewhere", async () => {
  const { state, host, tell } = repository();
  const changes = createChanges(host, newSession("d", "s", "/r"), createLayout(undefined, undefined));
  await changes.read();
  state.paths = ["a"];
  tell({ kind: "repository-changed", repoRoot: "/r" });
  const leave = changes.watch();
  tell({ kind: "repository-changed", repoRoot: "/other" });
  expect(changes.scope.value?.changes).toHaveLength(3);
  tell({ kind: "repository-changed", repoRoot: "/r" });
  await vi.waitFor(() => expect(changes.scope.value?.changes).toHaveLength(1));
  leave();
});
