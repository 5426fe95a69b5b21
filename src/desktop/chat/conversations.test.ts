import { appendFileSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { temporaryStore } from "../../host/files/temporary-folder.fixture.ts";
import type { ChatMessage } from "../../shared/chat/chat.ts";
import { foldLog, type LogLine, messageLine } from "./conversation-log.ts";
import { Conversations } from "./conversations.ts";

/** The simulated free space on the disk, in bytes. */
const disk = vi.hoisted(() => ({ room: Number.POSITIVE_INFINITY }));
vi.mock("node:fs", async (original) => {
  const fs = await original<typeof import("node:fs")>();
  const writeSync = (file: number, bytes: Buffer, from: number) => {
    const taken = Math.min(bytes.length - from, disk.room);
    if (taken === 0) throw new Error("ENOSPC");
    disk.room -= taken;
    return fs.writeSync(file, bytes, from, taken);
  };
  return { ...fs, writeSync };
});

let root: string;
beforeEach(() => {
  root = temporaryStore();
});

const message = (id: string, content = id): ChatMessage => ({
  id,
  role: "user",
  content,
  createdAt: 5,
  attachments: [],
});
const said = (id: string) => JSON.stringify(messageLine(message(id)));
const cut = (fromMessageId: string) => JSON.stringify({ type: "truncate", fromMessageId, at: 6 });
const piece = (messageId: string, text: string) => JSON.stringify({ type: "piece", messageId, text, at: 7 });

test.each([
  [[said("a"), said("b"), cut("b")], ["a"]],
  [[said("a"), cut("nobody")], ["a"]],
  [[said("a"), said("b"), cut("a"), said("a2"), said("b2"), cut("a2"), said("a3")], ["a3"]],
  [
    [said("a"), piece("b", "half "), piece("b", "way")],
    ["a", "half way"],
  ],
  [
    [said("a"), piece("b", "half "), said("b"), piece("b", "late")],
    ["a", "b"],
  ],
  [
    [said("a"), piece("b", "half "), cut("b"), said("c")],
    ["a", "c"],
  ],
  [['{"type":"mess', "[]", said("a"), '{"type":"message","message":{"id":"b"}}', '{"type":"new"}'], ["a"]],
])("the log %j tells %j", (lines, contents) => {
  const conversation = foldLog("id", lines.join("\n"));
  expect(conversation?.messages.map(({ content }) => content)).toEqual(contents);
});

test("the list follows the logs, whoever changed them", () => {
  const created = (id: string, createdAt: number): LogLine => ({ type: "created", id, createdAt });
  const conversations = new Conversations();
  conversations.append("a", created("a", 1));
  conversations.append("b", created("b", 2));
  const titles = (from = conversations) =>
    from.list().map(({ id, title, updatedAt }) => [id, title, updatedAt]);
  expect(titles()).toEqual([
    ["b", "Nova conversa", 2],
    ["a", "Nova conversa", 1],
  ]);
  conversations.append("a", { type: "title", title: "Mine", at: 3 });
  const log = join(root, "conversations", "b.jsonl");
  appendFileSync(log, `${JSON.stringify({ type: "title", title: "Theirs", at: 4 })}\n`);
  conversations.append("b", messageLine(message("m")));
  const expected = [
    ["b", "Theirs", 5],
    ["a", "Mine", 3],
  ];
  expect(titles()).toEqual(expected);
  expect(titles(new Conversations())).toEqual(expected);
  conversations.remove("b");
  expect(titles()).toEqual(expected.slice(1));
  expect(conversations.append("../b", created("b", 1))).toBe(false);
});

test("a full disk takes a whole change or nothing, and a line that was cut off takes no other along", () => {
  const conversations = new Conversations();
  conversations.append("a", { type: "created", id: "a", createdAt: 1 }, messageLine(message("one")));
  const log = join(root, "conversations", "a.jsonl");
  const before = readFileSync(log, "utf8");
  disk.room = 80;
  const edit = [{ type: "truncate", fromMessageId: "one", at: 2 }, messageLine(message("two"))] as const;
  expect(conversations.append("a", ...edit)).toBe(false);
  expect(readFileSync(log, "utf8")).toBe(before);

  disk.room = Number.POSITIVE_INFINITY;
  appendFileSync(log, '{"type":"message","mess');
  conversations.append("a", messageLine(message("three")));
  expect(conversations.read("a")?.messages.map(({ id }) => id)).toEqual(["one", "three"]);
});
