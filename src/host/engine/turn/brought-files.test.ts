/*
 * Merges a branch in a real repository with a reftable log and expects the one file that came with
 * it; where git can't create such a repository, nothing is checked.
 */
import { spawnSync } from "node:child_process";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../files/temporary-folder.fixture.ts";
import { commitAll, git, writeFiles } from "../../git/git.fixture.ts";
import { newWork } from "../state/turns/turn-work.ts";
import { broughtMeanwhile } from "./brought-files.ts";

test("what a merge has brought is known also where git keeps its log in tables", async () => {
  const root = temporaryFolder();
  const { status } = spawnSync("git", ["init", "--quiet", "--ref-format=reftable", root]);
  // Older versions of git only keep it in files.
  if (status !== 0) return;
  for (const [name, value] of Object.entries({ name: "Ana", email: "ana@example.test" }))
    git(root, "config", `user.${name}`, value);
  // Git stamps its log with this date, which sets the preparing moves apart in time from the
  // merge, made after the stub is removed.
  vi.stubEnv("GIT_COMMITTER_DATE", "2026-01-01T12:00:00Z");
  writeFiles(root, { a: "1" });
  commitAll(root, "first");
  git(root, "switch", "--quiet", "--create", "theirs");
  writeFiles(root, { b: "1" });
  commitAll(root, "second");
  git(root, "switch", "--quiet", "-");
  vi.unstubAllEnvs();
  const work = newWork();
  git(root, "merge", "--quiet", "theirs");
  expect([...(await broughtMeanwhile(root, "HEAD", work))]).toEqual(["b"]);
});
