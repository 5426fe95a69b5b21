/*
 * Checks which conversation file a stored session entry leads to, and that removing a conversation
 * touches that file alone. The store lies in a temporary folder through VORQ_STORE_ROOT, which
 * takes effect at once when it changes within a test.
 */
import { existsSync, mkdirSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { temporaryFolder } from "../../files/temporary-folder.fixture.ts";
import { removeConversation } from "./transcript-cleanup.ts";
import { transcriptFolder, transcriptOf } from "./transcript-file.ts";

let root: string;
beforeEach(() => {
  root = temporaryFolder();
  vi.stubEnv("VORQ_STORE_ROOT", join(root, "store"));
  mkdirSync(transcriptFolder(), { recursive: true });
});
afterEach(() => vi.unstubAllEnvs());

const entry = (ompSessionFile?: string) => ({
  ...{ cwd: "/", title: "", createdAt: 0, updatedAt: 0 },
  raw: { ompSessionFile },
});

test("a conversation is found again after the state folder has moved", () => {
  const file = join(transcriptFolder(), "a.jsonl");
  writeFileSync(file, "");
  renameSync(join(root, "store"), join(root, "moved"));
  // The variable still names the old store here, so the stored path comes back unchanged although
  // the file has moved away.
  expect(transcriptOf(entry(file).raw)).toBe(file);
  vi.stubEnv("VORQ_STORE_ROOT", join(root, "moved"));
  expect(transcriptOf(entry(file).raw)).toBe(join(transcriptFolder(), "a.jsonl"));
});

test("only the session's own conversation is removed", () => {
  const [own, other] = ["own.jsonl", "other.jsonl"].map((name) => join(transcriptFolder(), name));
  for (const file of [own, other]) writeFileSync(String(file), "");
  // An entry that names no file returns before anything is deleted.
  removeConversation(entry());
  removeConversation(entry(own));
  expect([own, other].map((file) => existsSync(String(file)))).toEqual([false, true]);
});
