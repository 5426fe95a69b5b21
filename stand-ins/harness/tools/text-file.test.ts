import { readFileSync, statSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../../src/host/files/temporary-folder.fixture.ts";
import { readTextFile, writeTextFile } from "./text-file.ts";

const disk = vi.hoisted(() => ({ isFull: false }));

/** A disk on which another program takes all room that becomes free. */
vi.mock("node:fs", async (original) => {
  const fs = await original<typeof import("node:fs")>();
  const full = () => Object.assign(new Error("no space left"), { code: "ENOSPC" });
  return {
    ...fs,
    writeFileSync(file: string, content: string) {
      if (!disk.isFull) return fs.writeFileSync(file, content);
      truncateSync(file, 0);
      throw full();
    },
    writeSync(descriptor: number, bytes: Buffer, offset: number, length: number, position: number) {
      const room = disk.isFull ? fs.fstatSync(descriptor).size - position : length;
      if (room <= 0) throw full();
      return fs.writeSync(descriptor, bytes, offset, Math.min(length, room), position);
    },
  };
});

test("a change for which the disk has no room leaves the file as it was", () => {
  const file = join(temporaryFolder(), "chapter.md");
  writeFileSync(file, "a whole chapter\n");
  const before = readTextFile(file);
  disk.isFull = true;
  expect(() => writeTextFile(file, "another beginning, and one more page\n", before)).toThrow(
    "no space left",
  );
  expect(readFileSync(file, "utf8")).toBe("a whole chapter\n");
  writeTextFile(file, "short\n", before);
  expect([readFileSync(file, "utf8"), statSync(file).size]).toEqual(["short\n", 6]);
});
