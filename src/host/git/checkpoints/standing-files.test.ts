import { existsSync, linkSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../files/temporary-folder.fixture.ts";
import { TrashFolder } from "../../files/trash-folder.ts";
import { StandingFiles } from "./standing-files.ts";

/** Files have numbers as on Windows, which are too long for a `number`. */
vi.mock("node:fs", async (original) => {
  const fs = await original<typeof import("node:fs")>();
  const lstatSync = (path: string, options?: { bigint?: boolean }) => {
    const entry = fs.lstatSync(path, options);
    const long = (1n << 62n) + BigInt(entry?.ino ?? 0);
    return entry && Object.assign(entry, { ino: options?.bigint ? long : Number(long) });
  };
  return { ...fs, lstatSync };
});

test("a file that has its old name again stays, though it answers to the new one too", async () => {
  const root = temporaryFolder();
  const [before, after, stored] = [join(root, "readme.md"), join(root, "README.md"), join(root, "stored")];
  writeFileSync(after, "changed");
  writeFileSync(stored, "old");
  const standing = new StandingFiles(root, new TrashFolder(root));
  await standing.look(["readme.md", "README.md"], Number.POSITIVE_INFINITY);
  await standing.replace("readme.md", stored);
  // As on drives that ignore case.
  if (readFileSync(after, "utf8") !== "old") {
    rmSync(after);
    linkSync(before, after);
  }
  await standing.remove("README.md");
  expect(existsSync(before) && readFileSync(before, "utf8")).toBe("old");
});

test("a new file goes, also when its number is close to that of a file that was brought back", async () => {
  const root = temporaryFolder();
  for (const name of ["old", "stored", "new"]) writeFileSync(join(root, name), name);
  const standing = new StandingFiles(root, new TrashFolder(root));
  await standing.look(["old", "new"], Number.POSITIVE_INFINITY);
  await standing.replace("old", join(root, "stored"));
  await standing.remove("new");
  expect(existsSync(join(root, "new"))).toBe(false);
});

test("two files for which the trash has only one place are both in it", async () => {
  const root = temporaryFolder();
  const kept = join(root, "kept");
  // As on drives that ignore case, for files that differ only in that.
  class SmallTrash extends TrashFolder {
    override placeFor = () => kept;
  }
  const standing = new StandingFiles(root, new SmallTrash(root));
  for (const name of ["one", "other"]) writeFileSync(join(root, name), name);
  await standing.look(["one", "other"], Number.POSITIVE_INFINITY);
  for (const name of ["one", "other"]) await standing.remove(name);
  expect([kept, `${kept}~`].map((file) => readFileSync(file, "utf8"))).toEqual(["one", "other"]);
});
