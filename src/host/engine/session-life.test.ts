/*
 * Takes one session through its whole life against files on disk, checking events, conversation
 * and folder after each stage. The first test is a single chain: each stage relies on the session
 * id, turn numbers and files left by the ones before, so stages can't be reordered or run alone.
 * Awaiting `host.next` before acting makes sure that the turn has got far enough. The second test
 * covers a cancel during an open permission request.
 */
import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { readRegistry } from "../sessions/registry-store.ts";
import { RealHost } from "./real-host.fixture.ts";

let host: RealHost;
beforeEach(async () => {
  host = await RealHost.open();
});
afterEach(() => host.close());

test("the life of a session", async () => {
  const { cwd } = host;
  // Mixed line ends, an empty line and no final newline: comparing the whole text later shows that
  // the edit changed one word and nothing else.
  host.write("notes.txt", "a blue house\r\n\r\nno end of line");

  // Start, stream, tool.
  const before = host.read("notes.txt");
  const { sessionId: id } = await host.agent.start(host.turn("replace blue with green in notes.txt", 0));
  expect(host.agent.list()).toMatchObject([
    { id, status: "running", title: "replace blue with green in notes.txt" },
  ]);
  expect(await host.next("tool-end")).toMatchObject({ name: "read", isError: false });
  expect(await host.next("assistant-delta")).toMatchObject({ text: expect.any(String) });
  // A person's message starts with its turn index, here 0, while tools and answers start with a
  // word. The digit filter further down depends on this.
  const first = ["0: replace blue with green in notes.txt", "read: done", "edit: done", "assistant"];
  expect(await host.conversation(id)).toEqual(first);
  expect(host.read("notes.txt")).toBe(before.replace("blue", "green"));

  // Follow up, and a permission that the person gives.
  const command = "run `cat notes.txt > copy.txt`";
  await host.agent.start({ ...host.turn(command, 1), sessionId: id });
  const asked = await host.next("permission-asked");
  expect(asked.request.description).toBe("cat notes.txt > copy.txt");
  // This has to come before the reply: the unanswered request keeps turn 1 running, which is why
  // another start is refused.
  await expect(host.agent.start({ ...host.turn("too soon", 2), sessionId: id })).rejects.toThrow(
    "already processing",
  );
  await host.agent.replyPermission(id, asked.request.id, "once");
  const second = [...first, `1: ${command}`, "bash: done", "assistant"];
  expect(await host.conversation(id)).toEqual(second);
  expect(host.read("copy.txt")).toBe(host.read("notes.txt"));

  // Steer: the script waits for the message, which is added to the conversation.
  host.script("wait", [{ say: "I wait" }, { wait: "steer" }, { say: "Thanks" }]);
  await host.agent.start({ ...host.turn("[[play:wait]]", 2), sessionId: id });
  await host.next("assistant-delta");
  await host.agent.steer(id, "here it is", { turnIndex: 3 });
  expect((await host.conversation(id)).filter((line) => /^\d/.test(line))).toEqual([
    first[0],
    `1: ${command}`,
    "2: [[play:wait]]",
    "3: here it is",
  ]);

  // Cancel: the turn ends at once, and the next one goes on from what is there.
  host.script("long", [{ say: "It takes long" }, { wait: 60_000 }]);
  await host.agent.start({ ...host.turn("[[play:long]]", 4), sessionId: id });
  await host.next("assistant-delta");
  await host.agent.cancel(id);
  // Checked as soon as `cancel` settles, so the script's wait of 60 seconds isn't sat out.
  expect(host.events.map(({ event }) => event).slice(-2)).toEqual([
    { type: "status", status: "cancelled" },
    { type: "done" },
  ]);
  host.events = [];

  // The host is killed and starts again: the session opens as it was.
  await host.restart();
  await host.agent.start({ ...host.turn("create late.txt with one more", 5), sessionId: id });
  const all = await host.conversation(id);
  expect(all.slice(0, second.length)).toEqual(second);
  // The last three lines belong to turn 5, so this slice holds the three of the cancelled turn 4:
  // its message, the partial answer and a note.
  expect(all.slice(-6, -3)).toEqual(["4: [[play:long]]", "assistant", "note"]);
  expect(host.read("late.txt")).toBe("one more");

  // Branch: a second conversation up to an earlier message; the first one stays.
  const fork = await host.agent.branch(id, 1, true);
  // Branching at turn 1 keeps what came before that message, the four entries of turn 0.
  expect((await host.agent.timeline(fork.sessionId)).entries).toHaveLength(first.length);
  expect((await host.agent.timeline(id)).entries).toHaveLength(all.length);
  // Otherwise the fork would still be listed when the list is compared with `moved` alone.
  await host.agent.close(fork.sessionId);

  // Rewind with the files: both are those of the moment before the second message.
  host.write("mine.txt", "written by the person");
  // `arrayContaining` tolerates further names, so this doesn't prove that mine.txt is spared;
  // reading it after the rewind does.
  expect(await host.agent.planTurnRestore(id, 1)).toEqual({
    asOf: expect.any(String),
    available: true,
    restored: [],
    deleted: expect.arrayContaining(["copy.txt", "late.txt"]),
    replacedGo: "to-trash",
  });
  const rewound = await host.agent.rewindTurn(id, 1, true);
  expect(rewound).toMatchObject({ forked: true, mode: "build", restore: { failed: [] } });
  const moved = rewound.sessionId ?? "";
  expect([existsSync(join(cwd, "copy.txt")), existsSync(join(cwd, "late.txt"))]).toEqual([false, false]);
  // The green edit stays because turn 0 made it, before the point of the rewind.
  expect([host.read("notes.txt"), host.read("mine.txt")]).toEqual([
    before.replace("blue", "green"),
    "written by the person",
  ]);
  expect(host.agent.list().map((session) => session.id)).toEqual([moved]);
  expect((await host.agent.timeline(moved)).entries).toHaveLength(first.length);

  // And once more, to the very beginning.
  await host.agent.restoreTurn(moved, 0);
  expect(host.read("notes.txt")).toBe(before);

  // Close: nothing is left of it.
  const file = String(readRegistry().get(moved)?.raw?.ompSessionFile);
  expect(existsSync(file)).toBe(true);
  await host.agent.close(moved);
  expect([existsSync(file), host.agent.list()]).toEqual([false, []]);
  // Git prints nothing when no ref matches, so empty output means that the session's checkpoints
  // are gone.
  expect(
    execFileSync("git", ["for-each-ref", `refs/vorq/checkpoint/${moved}`], { cwd, encoding: "utf8" }),
  ).toBe("");
});

test("an agent that is stopped while a card waits takes no further step", async () => {
  const command = { tool: "bash", args: { command: "npm test" }, ask: "confirm" };
  // The second step would create late.txt if the script went on after the cancel.
  host.script("steps", [command, { tool: "write", args: { path: "late.txt", content: "late" } }]);
  const { sessionId: id } = await host.agent.start(host.turn("[[play:steps]]"));
  await host.next("permission-asked");
  await host.agent.cancel(id);
  expect(existsSync(join(host.cwd, "late.txt"))).toBe(false);
});
