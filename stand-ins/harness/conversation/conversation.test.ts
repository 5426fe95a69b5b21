import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { Conversation } from "./conversation.ts";
import type { ToolResultMessage } from "./records.ts";

/** As for a file of more than 512 MB, which is too long for a text. */
vi.mock("node:fs", async (load) => {
  const fs = await load<typeof import("node:fs")>();
  const readFileSync = (file: string, encoding?: string) => {
    if (encoding) throw new Error("Cannot create a string longer than 0x1fffffe8 characters");
    return fs.readFileSync(file);
  };
  return { ...fs, readFileSync };
});

test("a conversation with more pictures than fit into a text is opened, and shown without them", () => {
  const folder = mkdtempSync(join(tmpdir(), "conversation-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const picture = { type: "image" as const, data: "iVBORw0KGgo=", mimeType: "image/png" };
  const message: ToolResultMessage = {
    ...{ role: "toolResult", toolCallId: "1", toolName: "read", content: [picture] },
    ...{ isError: false, timestamp: 1 },
  };
  const written = Conversation.create(folder, folder);
  written.append(message);
  const opened = Conversation.open(written.file);
  expect(opened.modelMessages()).toEqual([message]);
  expect(opened.page(1, undefined)?.messages).toEqual([{ ...message, content: [{ ...picture, data: "" }] }]);
});

test("going back to a request between two summaries keeps the first", () => {
  const folder = mkdtempSync(join(tmpdir(), "conversation-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const written = Conversation.create(folder, folder);
  for (const content of ["One", "Two", "Three", "Four"])
    written.append({ role: "user", content, timestamp: 1 });
  written.compact("About one", 1, 0);
  written.compact("About one to three", 3, 0);
  const opened = Conversation.open(written.file);
  const branch = opened.branch(folder, opened.entries[2]?.id ?? "");
  expect(branch?.modelMessages().map(({ content }) => content)).toEqual(["About one", "Two"]);
});

test("the size that a server tells counts only with that of the request", () => {
  const folder = mkdtempSync(join(tmpdir(), "conversation-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const conversation = Conversation.create(folder, folder);
  const answer = (input: number) =>
    conversation.append({
      ...{ role: "assistant", content: [], model: "m", provider: "p", stopReason: "stop", timestamp: 1 },
      usage: { input, output: 20, cacheRead: 0, cacheWrite: 0 },
    });
  answer(0);
  expect(conversation.toldTokens()).toBeUndefined();
  answer(100);
  expect(conversation.toldTokens()).toBe(120);
});
