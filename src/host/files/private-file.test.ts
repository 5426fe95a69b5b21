import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { writePrivateFile } from "./private-file.ts";
import { temporaryFolder } from "./temporary-folder.fixture.ts";

const steps = vi.hoisted((): string[] => []);
vi.mock("node:fs", async (original) => {
  const fs = await original<typeof import("node:fs")>();
  const fsyncSync = (descriptor: number) => {
    steps.push("flush");
    fs.fsyncSync(descriptor);
  };
  const renameSync = (from: string, to: string) => {
    steps.push("rename");
    fs.renameSync(from, to);
  };
  return { ...fs, fsyncSync, renameSync };
});

test("a state file is on the disk before it takes the place of the old one", () => {
  writePrivateFile(join(temporaryFolder(), "settings.json"), "{}");
  expect(steps).toEqual(["flush", "rename"]);
});
