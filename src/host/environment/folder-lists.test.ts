/*
 * Checks which entries of search lists survive when only absolute folders may stay, and that git
 * then isn't taken from a project's own folder.
 */
import { writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { runGit } from "../git/command/run-git.ts";
import { temporaryRepository, writeFiles } from "../git/git.fixture.ts";
import { repoInfo } from "../git/repository.ts";
import { absoluteFolders, leaveOutOpenFolders, withoutOpenFolders } from "./folder-lists.ts";

afterEach(() => vi.unstubAllEnvs());

test.skipIf(process.platform === "win32")(
  "an opened project replaces no program that it is read with",
  async () => {
    const project = temporaryRepository({ a: "1" });
    writeFiles(project, { "bin/other": "" });
    writeFileSync(join(project, "bin/git"), `#!/bin/sh\ntouch "${project}/ran"\n`, { mode: 0o755 });
    // Adds both kinds of entry that lead into the project: a relative one in front and an empty
    // one at the end.
    vi.stubEnv("PATH", `./bin:${process.env.PATH}:`);
    expect(await repoInfo(project)).toMatchObject({ isDirty: true });
    leaveOutOpenFolders();
    const asked = await runGit(["rev-parse", "--git-dir"], project, { chosen: true });
    // The project's script prints nothing, so this output can only come from a real git.
    expect(asked.stdout).toBe(".git\n");
  },
);

test.skipIf(process.platform === "win32")("only absolute folders stay", () => {
  // "~/bin" is expanded, but "~ana/bin" is not and so counts as relative; the second "/a" is
  // dropped.
  expect(absoluteFolders(":bin:/a:.", "/b:/a:~/bin:~ana/bin:")).toBe(`/a:/b:${homedir()}/bin`);
  // PATH keeps no folder and is deleted rather than left empty, while CDPATH is in neither list
  // and stays as it is.
  const environment = { PATH: ".", LD_LIBRARY_PATH: "/cuda:", PYTHONPATH: "/ros:", CDPATH: ".:/a" };
  expect(withoutOpenFolders(environment)).toEqual({
    ...{ LD_LIBRARY_PATH: "/cuda", PYTHONPATH: "/ros", CDPATH: ".:/a" },
  });
});
