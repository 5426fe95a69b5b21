import { readFileSync } from "node:fs";
import { basename, join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryRepository, writeFiles } from "../git.fixture.ts";
import { captureCheckpoint } from "./checkpoint-capture.ts";
import { applyRestore } from "./checkpoint-restore.ts";
import { planRestore } from "./restore-plan.ts";

const steps = vi.hoisted((): string[] => []);
vi.mock("../../files/private-file.ts", async (original) => {
  const files = await original<typeof import("../../files/private-file.ts")>();
  const flushed = async (path: string) => {
    await files.flushed(path);
    steps.push(`flush ${basename(path)}`);
  };
  return { ...files, flushed };
});
vi.mock("node:fs", async (original) => {
  const fs = await original<typeof import("node:fs")>();
  const renameSync = (from: string, to: string) => {
    if (to.endsWith("notes.txt")) steps.push(`rename ${basename(to)}`);
    fs.renameSync(from, to);
  };
  return { ...fs, renameSync };
});

test("a file that an undo brings back is on the disk before it takes its place", async () => {
  const root = temporaryRepository({ "notes.txt": "mine\n" });
  const before = await captureCheckpoint(root, "session", "1");
  if (!before) throw new Error("no checkpoint");
  writeFiles(root, { "notes.txt": "its\n" });
  await applyRestore(before, await planRestore(before, ["notes.txt"]));
  expect(readFileSync(join(root, "notes.txt"), "utf8")).toBe("mine\n");
  expect(steps).toEqual(["flush notes.txt", "rename notes.txt"]);
});
