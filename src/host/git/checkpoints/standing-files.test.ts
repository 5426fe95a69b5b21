import { existsSync, linkSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../files/temporary-folder.fixture.ts";
import { StandingFiles } from "./standing-files.ts";

test("a file that has its old name again stays, though it answers to the new one too", async () => {
  const root = temporaryFolder();
  const [before, after, stored] = [join(root, "readme.md"), join(root, "README.md"), join(root, "stored")];
  writeFileSync(after, "changed");
  writeFileSync(stored, "old");
  const standing = new StandingFiles(root);
  await standing.look(["readme.md", "README.md"], Number.POSITIVE_INFINITY);
  await standing.replace("readme.md", stored);
  // As on drives that ignore case.
  if (readFileSync(after, "utf8") !== "old") {
    rmSync(after);
    linkSync(before, after);
  }
  standing.remove("README.md");
  expect(existsSync(before) && readFileSync(before, "utf8")).toBe("old");
});
