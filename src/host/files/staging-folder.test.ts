/*
 * Fills a folder with leftovers named by prefix, process id and a random part, then checks which
 * of them are gone once `stagingPlace` has been called.
 */
import { spawnSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { mkdirSync, readdirSync, utimesSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { expect, test } from "vitest";
import { stagingPlace } from "./staging-folder.ts";
import { temporaryFolder } from "./temporary-folder.fixture.ts";

test("what a killed process has left goes, what somebody works at stays", () => {
  const folder = temporaryFolder();
  const place = (owner: number | undefined, prefix = ".new-") => {
    const name = `${prefix}${owner}-${randomUUID()}`;
    mkdirSync(join(folder, name));
    writeFileSync(join(folder, name, "part"), "half");
    return name;
  };
  // `spawnSync` returns after the process has ended, so its id belongs to nobody.
  const { pid: dead } = spawnSync(process.execPath, ["--version"]);
  place(dead);
  const earlierLife = place(process.pid);
  // Dated 1970, before this process began: its id matches, but an earlier process must have made
  // it.
  utimesSync(join(folder, earlierLife), 1, 1);
  const kept = [place(process.ppid), place(process.pid), place(dead, "skill-"), ".new-thing"];
  mkdirSync(join(folder, ".new-thing"));

  const mine = stagingPlace(folder, ".new-");
  // Throws if the place already exists, so the name must be unused.
  mkdirSync(mine);
  expect(readdirSync(folder).sort()).toEqual([...kept, basename(mine)].sort());
});
