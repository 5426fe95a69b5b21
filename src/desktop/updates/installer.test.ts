/*
 * Runs the Linux install script for real on small shell-script applications, then checks from a
 * log and the folder's contents which version ran and what is left. A `sleep` child plays the
 * application that has to end, so killing it is what lets a launched script go on. The concurrent
 * tests share only `root` and `started`, and `install` gives each of them its own folders. The
 * macOS test passes in a `run` that imitates the system's programs, and the Windows test looks
 * only at the text of the script.
 */
import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import { type Installation, installTarget } from "./install-location.ts";
import { installerId, windowsScript } from "./install-scripts.ts";
import { prepareUpdate } from "./installer.ts";
import type { RunProgram } from "./mac-programs.ts";

/**
 * Everything on disk lies below this folder, so one removal at the end covers all tests.
 */
const root = mkdtempSync(join(tmpdir(), "installer-"));
/**
 * Process ids as text, collected by `runs`. It is a set because polling reads the same log lines
 * again and again.
 */
const started = new Set<string>();
afterAll(() => {
  // The programs that the install script starts are not children of this process, so they are
  // ended by id. `spawnSync` does not throw when some of them are already gone.
  spawnSync("kill", [...started]);
  rmSync(root, { recursive: true, force: true });
});

/**
 * Makes a test fail if code for Linux calls a macOS program after all.
 */
const nobody: RunProgram = () => Promise.reject(new Error("not on this system"));

/** An application in one file, which notes that it runs, and a release of it. */
function install(name: string, release: string) {
  const folder = join(root, name);
  mkdirSync(folder);
  const log = join(folder, "log.txt");
  // `$$` reaches the shell as it is and becomes the process id. `exec` lets `sleep` take over that
  // same process, so the logged id still names what runs later.
  const program = (version: string, ending = "exec sleep 30") =>
    `#!/bin/sh\necho "${version} $$" >> "${log}"\n${ending}\n`;
  // The space and the apostrophe would break a script that did not quote its paths.
  const appImage = join(folder, "it's here.AppImage");
  writeFileSync(appImage, program("old"), { mode: 0o755 });
  const workFolder = mkdtempSync(join(root, "work-"));
  const downloadFolder = join(workFolder, "release-1");
  mkdirSync(downloadFolder);
  const download = join(downloadFolder, "new.AppImage");
  // The download is not executable, so the new version can only start if `prepareUpdate` gives the
  // staged copy the mode of the installed file.
  writeFileSync(download, program("new", release), { mode: 0o600 });
  const running: ChildProcess = spawn("sleep", ["30"]);
  const installation: Installation = {
    ...{ platform: "linux", appPath: "/app", execPath: "/usr/bin/node", appId: "com.example.app", appImage },
  };
  // Answers the versions in the order in which they started: the lines "new 41" and "old 42" give
  // ["new", "old"]. It also notes each id for the clean-up at the end, so a test that never calls
  // it leaves its programs to run out by themselves.
  const runs = () =>
    existsSync(log)
      ? readFileSync(log, "utf8")
          .trim()
          .split("\n")
          .map((line) => {
            const [version = "", pid] = line.split(" ");
            if (pid) started.add(pid);
            return version;
          })
      : [];
  return { folder, appImage, workFolder, download, running, installation, runs };
}

test.concurrent("once the application has ended, the new one takes its place and starts", async () => {
  const { folder, appImage, workFolder, download, running, installation, runs } = install(
    "good",
    "exec sleep 30",
  );
  const options = { ...installation, download, workFolder, version: "2.0.0", pid: running.pid ?? 0 };
  const update = await prepareUpdate(options, nobody);
  await update.launch();
  // The second call is refused before it touches anything, so the first script goes on
  // undisturbed.
  await expect(update.launch()).rejects.toThrow("already started");
  // After the launch the files belong to the script. This call must change nothing, or the rest of
  // the test would fail.
  await update.cleanUp();
  // The old application is still running here, so its file must not have been replaced yet.
  expect(readFileSync(appImage, "utf8")).toContain("old $$");
  running.kill();
  await once(running, "exit");
  // The work folder vanishes through the script, not through this process, so its absence shows
  // that the script has got as far as clearing up.
  await vi.waitFor(() => expect(existsSync(workFolder)).toBe(false), { timeout: 15_000 });
  expect(runs()).toEqual(["new"]);
  expect(readFileSync(appImage, "utf8")).toContain("new $$");
  expect(readdirSync(folder).sort()).toEqual(["it's here.AppImage", "log.txt"]);
});

test.concurrent("a release that does not start gives way to the old one", async () => {
  const { folder, appImage, workFolder, download, running, installation, runs } = install("broken", "exit 1");
  const options = { ...installation, download, workFolder, version: "2.0.0", pid: running.pid ?? 0 };
  await (await prepareUpdate(options, nobody)).launch();
  running.kill();
  // The broken release writes its log line before it exits with 1, so both starts show up, in this
  // order.
  await vi.waitFor(() => expect(runs()).toEqual(["new", "old"]), { timeout: 15_000 });
  await vi.waitFor(() => expect(readdirSync(folder).sort()).toEqual(["it's here.AppImage", "log.txt"]), {
    timeout: 10_000,
  });
  expect(readFileSync(appImage, "utf8")).toContain("old $$");
});

test.concurrent("an application that takes too long to end is not updated, but opens again", async () => {
  const { folder, appImage, workFolder, download, running, installation, runs } = install("late", "");
  const options = { ...installation, download, workFolder, version: "2.0.0", pid: running.pid ?? 0 };
  const update = await prepareUpdate(options, nobody);
  // `prepareUpdate` makes its script folder with the prefix "install-" and random letters after
  // it, so the name has to be looked up.
  const [scripts = ""] = readdirSync(workFolder).filter((name) => name.startsWith("install-"));
  const script = join(workFolder, scripts, "install.sh");
  // Lowers the script's limit from 120 to 1 so that the wait runs out within the test. This has to
  // happen before `launch`, which is when the shell reads the file.
  writeFileSync(script, readFileSync(script, "utf8").replaceAll(" 120 ]", " 1 ]"));
  await update.launch();
  // No log.txt means that nothing has been started, and the staging folder is gone although the
  // application still runs.
  await vi.waitFor(() => expect(readdirSync(folder)).toEqual(["it's here.AppImage"]), { timeout: 10_000 });
  running.kill();
  // Only now that the old process has ended may the old version open again.
  await vi.waitFor(() => expect(runs()).toEqual(["old"]), { timeout: 10_000 });
  expect(readFileSync(appImage, "utf8")).toContain("old $$");
});

test("what can't be replaced is told before anything is fetched", async () => {
  const { folder, appImage, installation, running, download, workFolder } = install("places", "");
  running.kill();
  const link = join(folder, "link.AppImage");
  symlinkSync(appImage, link);
  // Lays a change over an installation that is otherwise valid, so the refusal comes from that
  // change. The error's name is checked too, since callers can tell a bad location from other
  // failures by it.
  const fails = (change: Partial<Installation>, message: string, run = nobody) =>
    expect(installTarget({ ...installation, ...change }, run)).rejects.toThrow(
      expect.objectContaining({ name: "UpdateLocationError", message: expect.stringContaining(message) }),
    );
  await fails({ appImage: undefined }, "require running the installed AppImage");
  await fails({ appImage: link }, "not a symbolic link");
  await fails({ platform: "freebsd" }, "not supported on this operating system");
  const mac = { platform: "darwin" as const, appPath: "/Volumes/App/A.app/Contents/Resources/app" };
  await fails({ ...mac, execPath: "/usr/bin/node" }, "require an installed macOS application");
  const bundle = join(folder, "A.app");
  mkdirSync(join(bundle, "Contents/Resources"), { recursive: true });
  const inside = { execPath: `${bundle}/Contents/MacOS/A`, appPath: `${bundle}/Contents/Resources/app` };
  // The only case in which a program gets asked: the paths fit together, so the bundle's
  // identifier is read and turns out to be another one.
  await fails({ ...mac, ...inside }, "identifier does not match", async () => "com.example.other\n");
  await fails(
    { platform: "win32", execPath: "C:\\App\\a.exe", appPath: "D:\\app" },
    "installed Windows application",
  );
  // The download and the installed file are the same here, which is refused before any folder is
  // made. The listing below therefore shows no "install-" folder.
  const same = { ...installation, download: appImage, workFolder, version: "2.0.0", pid: 1 };
  await expect(prepareUpdate(same, nobody)).rejects.toThrow("cannot overwrite the running application");
  expect(readdirSync(workFolder)).toEqual(["release-1"]);
  expect(existsSync(download)).toBe(true);
});

test("on a Mac the application comes out of a disk image, checked before and after", async () => {
  const { folder, installation, running, download, workFolder } = install("mac", "");
  running.kill();
  const bundle = join(folder, "A.app");
  mkdirSync(join(bundle, "Contents/Resources"), { recursive: true });
  const seen: string[] = [];
  let versionInside = "1.4.0";
  const run: RunProgram = async (program, words) => {
    // The mount folder is the fifth word of `hdiutil attach`. For other calls this position holds
    // something else or nothing, and `volume` is not used.
    const [first = "", , , , volume = ""] = words;
    seen.push(`${program.split("/").at(-1)} ${first}`);
    // Two applications lie in the image, so the right one has to be found by its identifier.
    if (first === "attach") for (const name of ["A.app", "Helper.app"]) mkdirSync(join(volume, name));
    // Removes the folder itself, as no real volume is there to unmount. The later attempt to
    // remove it again fails and is ignored.
    if (first === "detach") rmSync(join(words[1] ?? ""), { recursive: true });
    if (program.endsWith("ditto")) mkdirSync(words[1] ?? "");
    // `PlistBuddy` gets its question as the second word, for example "Print
    // :CFBundleShortVersionString".
    if (words[1]?.includes("ShortVersion")) return `${versionInside}\n`;
    return words.at(-1)?.includes("Helper") ? "com.example.helper" : "com.example.app";
  };
  // The release's version carries a "v" that the bundle's "1.4.0" lacks; the two must still count
  // as equal.
  const options = {
    ...{ ...installation, download, workFolder, version: "v1.4.0", pid: 1, platform: "darwin" as const },
    ...{ execPath: `${bundle}/Contents/MacOS/A`, appPath: `${bundle}/Contents/Resources/app` },
  };
  const update = await prepareUpdate(options, run);
  // The property list reads are left out because the identifiers are read side by side. What
  // remains shows a signature check on each side of the copy, and the detach at the end.
  expect(seen.filter((call) => !call.startsWith("PlistBuddy"))).toEqual([
    ...["hdiutil attach", "codesign --verify", expect.stringMatching(/^ditto /), "codesign --verify"],
    "hdiutil detach",
  ]);
  // Nothing was launched, so this removes the script folder and the staged copy. The listings at
  // the end would otherwise show them.
  await update.cleanUp();
  versionInside = "1.4.1";
  await expect(prepareUpdate(options, run)).rejects.toThrow("version does not match");
  // Neither the first, cleaned-up update nor the second, failed one may leave a staging folder
  // beside the application.
  expect(readdirSync(folder).sort()).toEqual(["A.app", "it's here.AppImage"]);
  expect(readdirSync(workFolder)).toEqual(["release-1"]);
});

test("on Windows the release's own installer runs, for whoever it was installed for", () => {
  // This is the form of a version 5 UUID, which is derived from a name, so the same application id
  // gives the same result each time.
  expect(installerId("com.example.app")).toMatch(
    /^[0-9a-f]{8}-[0-9a-f]{4}-5[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/,
  );
  const script = windowsScript({
    ...{
      target: "C:\\Ana's Apps\\A",
      executable: "C:\\Ana's Apps\\A\\a.exe",
      appId: "com.example.app",
      pid: 7,
    },
    ...{
      download: "C:\\t\\w\\release-1\\s.exe",
      workFolder: "C:\\t\\w",
      scriptFolder: "C:\\t\\w\\install-1",
    },
    readyFile: "C:\\t\\w\\install-1\\ready",
  });
  // PowerShell writes an apostrophe inside a single-quoted string as two.
  expect(script).toContain("$folder = 'C:\\Ana''s Apps\\A'");
  expect(script).toContain(`'Software\\${installerId("com.example.app")}'`);
  // The inner folder has to go first, since the outer one is not empty before that.
  expect(script).toContain("Remove-Empty 'C:\\t\\w\\release-1'\nRemove-Empty 'C:\\t\\w'");
});
