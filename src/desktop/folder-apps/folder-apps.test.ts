/*
 * Runs `FolderApps` against a temporary folder that stands for the search path and the home folder
 * alike, with small shell scripts as the installed programs. `on` pairs a fake shell with a chosen
 * platform, so the Linux and Mac branches are both exercised without regard to the real system. A
 * started script writes its arguments to `seen` in the same folder, which is how a test learns
 * what was passed. What goes to the system's file manager is collected in `opened` instead.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { temporaryFolder } from "../../host/files/temporary-folder.fixture.ts";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { createFakeShell } from "../../shell/fake-shell.ts";
import { FolderApps } from "./folder-apps.ts";

let folder: string;
beforeEach(() => {
  folder = temporaryFolder();
  setLanguage("en");
});

/**
 * Mode 0o755 is what makes the script count as an application; the file `cursor` below, written
 * without it, is not listed.
 */
const program = (name: string, text: string) =>
  writeFileSync(join(folder, name), `#!/bin/sh\n${text}\n`, { mode: 0o755 });

function on(platform: NodeJS.Platform) {
  const opened: string[] = [];
  const openPath = async (path: string) => {
    opened.push(path);
    // An empty string is the answer for success; other text would be thrown as an error by
    // `#launch`.
    return "";
  };
  const { system } = createFakeShell({ system: { openPath, fileIcon: async (path) => `data:${path}` } });
  const machine = { platform, environment: { PATH: folder }, home: folder, searchLimitMs: 60_000 };
  const apps = new FolderApps(system, machine);
  return { apps, opened };
}

test("applications are programs on the search path, and the file manager is always there", async () => {
  const { apps, opened } = on("linux");
  // A folder named like a program and a file without the executable bit must both be passed over.
  mkdirSync(join(folder, "code"));
  writeFileSync(join(folder, "cursor"), "not executable");
  program("zed", `printf %s "$1" > '${folder}/seen'`);
  expect(apps.iconOf("zed")).toBeUndefined();
  expect(await apps.list()).toEqual([
    { id: "zed", name: "Zed", icon: `data:${folder}/zed` },
    { id: "files", name: "File manager", icon: null },
  ]);
  expect(apps.iconOf("zed")).toBe(`data:${folder}/zed`);
  // The blank, `&` and `$HOME` would be split or expanded if the path went through a shell on its
  // way to the program.
  const project = join(folder, "a & b $HOME");
  mkdirSync(project);
  await apps.open("zed", project);
  // `open` settles when the process has started, not when it has ended, so the file may not be
  // written yet.
  await vi.waitFor(() => expect(readFileSync(join(folder, "seen"), "utf8")).toBe(project));
  await apps.open("files", project);
  expect(opened).toEqual([project]);
});

test("only folders are opened, in the first application when the wanted one is gone", async () => {
  const { apps, opened } = on("linux");
  const refused = vi.spyOn(console, "error").mockImplementation(() => {});
  for (const path of ["", join(folder, "gone"), join(folder, "file")]) {
    writeFileSync(join(folder, "file"), "");
    await apps.open("files", path);
  }
  // Three paths, two messages: the empty one is dropped silently, the absent one and the plain
  // file are reported.
  expect(refused).toHaveBeenCalledTimes(2);
  refused.mockRestore();
  expect(opened).toEqual([]);
  // No program lies in the folder, so the file manager is the first application found and takes
  // over for `vscode`.
  await apps.open("vscode", folder);
  expect(opened).toEqual([folder]);
});

test("on a Mac the system's index knows where an application lies", async () => {
  const { apps } = on("darwin");
  const bundle = join(folder, "Code.app");
  mkdirSync(bundle);
  // Answers with the bundle only if the third argument contains the identifier followed by a
  // quotation mark; other searches fail with exit code 1.
  program("mdfind", `case "$3" in *com.microsoft.VSCode\\"*) echo '${bundle}';; *) exit 1;; esac`);
  program("open", `printf '%s\\n' "$@" > '${folder}/seen'`);
  mkdirSync(join(folder, "Applications/Warp.app"), { recursive: true });
  expect((await apps.list()).map(({ name }) => name)).toEqual(["VS Code", "Finder", "Warp"]);
  await apps.open("vscode", folder);
  // One argument per line shows that the bundle and the folder arrive as separate arguments after
  // `-a`.
  await vi.waitFor(() =>
    expect(readFileSync(join(folder, "seen"), "utf8")).toBe(`-a\n${bundle}\n${folder}\n`),
  );
});
