/*
 * Finds GitHub's command-line client and runs it without prompts, colours or a pager, so that its
 * output can be parsed. A run never rejects: a missing program, a failure and a timeout all
 * resolve with `ok: false`. The path is looked up anew for each run, so a changed search path
 * takes effect at once.
 */
import { execFile } from "node:child_process";
import { accessSync, constants, statSync } from "node:fs";
import { delimiter, isAbsolute, join } from "node:path";

const TIMEOUT_MS = 15_000;
const KILL_GRACE_MS = 2000;
const MAX_OUTPUT_BYTES = 8 * 1024 * 1024;
/** Its usual folders on macOS, where applications don't get the terminal's search path. */
const MAC_FOLDERS = ["/opt/homebrew/bin", "/usr/local/bin"];

interface GhResult {
  stdout: string;
  stderr: string;
  ok: boolean;
}

/** Runs GitHub's own command-line client in a folder. */
export type RunGh = (args: readonly string[], cwd: string) => Promise<GhResult>;

/**
 * The client's path, or undefined. Only absolute folders are searched, so that a project can't replace the program.
 */
export function githubExecutable(
  environment: NodeJS.ProcessEnv = process.env,
  platform = process.platform,
  isExecutable = executableFile,
): string | undefined {
  const folders = (environment.PATH ?? "").split(platform === "win32" ? ";" : delimiter).filter(isAbsolute);
  if (platform === "darwin") folders.push(...MAC_FOLDERS);
  const name = platform === "win32" ? "gh.exe" : "gh";
  // The search path's order decides; the macOS folders come last.
  return folders.map((folder) => join(folder, name)).find(isExecutable);
}

export const runGh: RunGh = (args, cwd) => {
  const program = githubExecutable();
  if (program === undefined) return Promise.resolve({ stdout: "", stderr: "", ok: false });
  return new Promise((done) => {
    const child = execFile(
      program,
      args,
      {
        cwd,
        maxBuffer: MAX_OUTPUT_BYTES,
        windowsHide: true,
        env: {
          ...process.env,
          LC_ALL: "C",
          GH_PROMPT_DISABLED: "1",
          GH_NO_UPDATE_NOTIFIER: "1",
          GH_PAGER: "cat",
          CLICOLOR: "0",
        },
      },
      (error, stdout, stderr) => {
        clearTimeout(stop);
        clearTimeout(kill);
        // The output is passed on even after a failure, because some callers read it whatever the
        // exit status.
        done({ stdout, stderr, ok: error === null });
      },
    );
    // The client is asked to end after 15 seconds and killed after 17 if it still runs. Both
    // timers are unreferenced, so they don't keep the process alive.
    const stop = setTimeout(() => child.kill("SIGTERM"), TIMEOUT_MS).unref();
    const kill = setTimeout(() => child.kill("SIGKILL"), TIMEOUT_MS + KILL_GRACE_MS).unref();
  });
};

function executableFile(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    // Folders can pass the check for execution too, so the path must also be a file.
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
