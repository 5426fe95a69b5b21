import { readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { temporaryFolder } from "../../../src/host/files/temporary-folder.fixture.ts";
import { readTextFile, writeTextFile } from "./text-file.ts";

const disk = vi.hoisted(() => ({ isFull: false, flushes: true }));

/** A disk on which another program takes all room that becomes free, or one that can't flush. */
vi.mock("node:fs", async (original) => {
  const fs = await original<typeof import("node:fs")>();
  const full = () => Object.assign(new Error("no space left"), { code: "ENOSPC" });
  return {
    ...fs,
    fsyncSync(descriptor: number) {
      if (!disk.flushes) throw Object.assign(new Error("invalid argument"), { code: "EINVAL" });
      fs.fsyncSync(descriptor);
    },
    writeSync(descriptor: number, bytes: Buffer, offset: number, length: number, position: number) {
      const room = disk.isFull ? fs.fstatSync(descriptor).size - position : length;
      if (room <= 0) throw full();
      return fs.writeSync(descriptor, bytes, offset, Math.min(length, room), position);
    },
  };
});

afterEach(() => void Object.assign(disk, { isFull: false, flushes: true }));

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

test("files on a drive that can't flush are created and changed all the same", () => {
  const file = join(temporaryFolder(), "chapter.md");
  disk.flushes = false;
  writeTextFile(file, "one\n");
  writeTextFile(file, "two\n", readTextFile(file));
  expect(readFileSync(file, "utf8")).toBe("two\n");
});

test("what somebody else has written since the file was read is not written over", () => {
  const file = join(temporaryFolder(), "chapter.md");
  writeFileSync(file, "one\n");
  const before = readTextFile(file);
  writeFileSync(file, "two\n");
  expect(() => writeTextFile(file, "one, changed\n", before)).toThrow("try again");
  expect(readFileSync(file, "utf8")).toBe("two\n");
});
