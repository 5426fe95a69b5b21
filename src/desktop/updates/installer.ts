/*
 * Turns a downloaded release into a staged copy and a script, then hands both to a detached
 * process that outlives this one. Paths and target are checked before anything is created; after
 * that each new folder goes into `made`, from which `cleanUp` or a failure removes it. On Windows
 * there is no staged copy, since the script gets the download itself. `launch` starts the script
 * and polls for its ready file, and once that file exists `made` is emptied, so nothing here
 * deletes what the script still needs.
 */
import { spawn } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import {
  chmod,
  constants,
  copyFile,
  lstat,
  mkdir,
  mkdtemp,
  open,
  readFile,
  realpath,
  rm,
  stat,
  writeFile,
} from "node:fs/promises";
import { basename, dirname, isAbsolute, join, win32 } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { errorMessage } from "../../shared/text/error-message.ts";
import { ensure } from "./ensure.ts";
import { assertSafePath, type Installation, installTarget, UpdateLocationError } from "./install-location.ts";
import { shellScript, windowsScript } from "./install-scripts.ts";
import { copyFromDiskImage, type RunProgram } from "./mac-programs.ts";

const READY_LIMIT_MS = 15_000;
const LOOK_MS = 50;
/**
 * The script puts this in front of a message about the installed location, and `startScript` turns
 * such a message into an `UpdateLocationError`.
 */
const LOCATION_MARK = "UPDATE_LOCATION:";

interface InstallOptions extends Installation {
  /** The release's file, verified. */
  download: string;
  /** Holds the download, and belongs to this update alone. */
  workFolder: string;
  /**
   * Compared on macOS alone, with the version inside the disk image's bundle.
   */
  version: string;
  /**
   * The process whose end the script waits for.
   */
  pid: number;
}

export interface PreparedUpdate {
  /** Settles when the script waits for the application to end. From then on the script owns all files. */
  launch(): Promise<void>;
  /** Removes what was prepared, unless it was launched. */
  cleanUp(): Promise<void>;
}

/** Lays the release ready beside the installed one, with a script that puts it there once the application has ended. */
export async function prepareUpdate(options: InstallOptions, run: RunProgram): Promise<PreparedUpdate> {
  const { platform, download, workFolder, pid } = options;
  // Zero and negative numbers can address whole process groups on POSIX systems, so they must not
  // reach the script.
  ensure(Number.isSafeInteger(pid) && pid > 0, "The application process ID is invalid.");
  for (const path of [download, workFolder]) {
    assertSafePath(path);
    // The rule follows the given platform and not the host, so `C:\t\w` counts as absolute for
    // win32 anywhere.
    const isWhole = platform === "win32" ? win32.isAbsolute(path) : isAbsolute(path);
    ensure(isWhole, "Update files must use absolute paths.");
  }
  const target = await installTarget(options, run);
  ensure((await lstat(download)).isFile(), "The downloaded update is not a file.");
  // Both paths are resolved first, so a download that leads to the installed file through a link
  // is caught as well.
  ensure(
    (await realpath(download)) !== (await realpath(target)),
    "The update cannot overwrite the running application before it exits.",
  );

  // Folders that this process still has to remove. The work folder is not among them because it
  // belongs to the caller.
  const made: string[] = [];
  const cleanUp = async () => {
    // `splice(0)` empties the list while handing it over, so a second call finds nothing to do.
    for (const path of made.splice(0)) await rm(path, { recursive: true, force: true });
  };
  const makeFolder = async (prefix: string) => {
    const folder = await mkdtemp(prefix);
    made.push(folder);
    return folder;
  };
  try {
    await mkdir(workFolder, { recursive: true, mode: 0o700 });
    const scriptFolder = await makeFolder(join(workFolder, "install-"));
    const handover = {
      ...{ target, download, workFolder, scriptFolder, pid },
      readyFile: join(scriptFolder, "ready"),
    };
    let command: string[];
    if (platform === "win32") {
      const script = join(scriptFolder, "install.ps1");
      const text = windowsScript({ ...handover, executable: options.execPath, appId: options.appId });
      // Without the mark, letters beyond ASCII would be misread.
      await writeFile(script, `\uFEFF${text}`, { mode: 0o600 });
      command = powerShell(script);
    } else {
      // Lies in the target's own directory, so that moving the staged copy into place need not
      // cross file systems. For `/opt/A.AppImage` the name starts with `/opt/.A.AppImage-update-`.
      const stageRoot = await makeFolder(join(dirname(target), `.${basename(target)}-update-`));
      const staged = join(stageRoot, basename(target));
      if (platform === "darwin") {
        const image = { path: download, appId: options.appId, version: options.version };
        await copyFromDiskImage(run, image, workFolder, staged);
      } else {
        // Fails if the goal exists instead of overwriting it.
        await copyFile(download, staged, constants.COPYFILE_EXCL);
        // The download need not be executable. The mask keeps the plain permission bits and drops
        // the file type and special bits.
        await chmod(staged, (await stat(target)).mode & 0o777);
      }
      const script = join(scriptFolder, "install.sh");
      // Nothing lies at `backup` yet; the script only gets the path.
      const stage = { stageRoot, staged, backup: join(stageRoot, "previous") };
      const system = platform === "darwin" ? "darwin" : "linux";
      await writeFile(script, shellScript({ ...handover, ...stage, platform: system }), { mode: 0o700 });
      command = ["/bin/sh", script];
    }
    let isLaunched = false;
    return {
      cleanUp,
      async launch() {
        ensure(!isLaunched, "The update installer has already started.");
        // Set before the wait, so a second call is refused even while the first is pending. It
        // stays set when the start fails, but `made` is then still full and `cleanUp` works.
        isLaunched = true;
        await startScript(command, scriptFolder, handover.readyFile);
        made.length = 0;
      },
    };
  } catch (error) {
    await cleanUp();
    throw error;
  }
}

function powerShell(script: string): string[] {
  // An empty variable falls back too, which `??` would not do. The full path avoids a search
  // through PATH.
  const folder = process.env.SystemRoot || "C:\\Windows";
  const program = win32.join(folder, "System32\\WindowsPowerShell\\v1.0\\powershell.exe");
  return [program, "-NoProfile", "-NonInteractive", "-ExecutionPolicy", "Bypass", "-File", script];
}

/** It goes on when this process ends. */
async function startScript(
  [program = "", ...words]: string[],
  folder: string,
  readyFile: string,
): Promise<void> {
  const logFile = join(folder, "install.log");
  const log = await open(logFile, "a", 0o600);
  try {
    // Output goes to a file and not to a pipe, since a pipe would lose its reader when this
    // process ends.
    const child = spawn(program, words, {
      cwd: folder,
      detached: true,
      env: startEnvironment(),
      stdio: ["ignore", log.fd, log.fd],
      windowsHide: true,
    });
    // A failed spawn and an early exit both arrive as events, so they are stored here for the loop
    // to throw. `??=` keeps the first reason.
    let failure: Error | undefined;
    child.once("error", (error) => {
      failure = error;
    });
    child.once("exit", (code) => {
      failure ??= new Error(`The update helper exited before it was ready (${code}).`);
    });
    const limit = Date.now() + READY_LIMIT_MS;
    // The ready file is looked for first, so a script that has written it counts as started even
    // if it has ended since.
    while (!existsSync(readyFile)) {
      if (Date.now() > limit) {
        child.kill("SIGKILL");
        failure ??= new Error("The update helper did not become ready.");
      }
      if (failure) throw failure;
      await pause(LOOK_MS);
    }
    // Otherwise the child would keep this process alive, while the script waits for this very
    // process to end.
    child.unref();
  } catch (error) {
    // What the script printed says more than the general error, so it becomes the message when
    // there is any.
    const said = (await readFile(logFile, "utf8").catch(() => "")).trim();
    const message = said || errorMessage(error);
    throw message.startsWith(LOCATION_MARK)
      ? new UpdateLocationError(message.slice(LOCATION_MARK.length))
      : new Error(message, { cause: error });
  } finally {
    await log.close();
  }
}

/**
 * The new version starts in the environment that this one started in: what this one has set for its children points
 * to the old files.
 */
function startEnvironment(): NodeJS.ProcessEnv {
  if (process.platform !== "linux") return process.env;
  // Linux keeps the environment as it was at the start here, with a zero character after each
  // entry.
  const entries = readFileSync("/proc/self/environ", "utf8").split("\0").filter(Boolean);
  // Splits at the first equals sign only: "A=b=c" gives "A" and "b=c". The limit of 2 drops the
  // empty rest.
  return Object.fromEntries(entries.map((entry) => entry.split(/=(.*)/s, 2)));
}
