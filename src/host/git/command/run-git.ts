import { type ChildProcess, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { devNull } from "node:os";
import { win32 } from "node:path";
import type { GitResult } from "./git-result.ts";
import { stopProcessTree } from "./stop-process-tree.ts";

export const TIMEOUT_MS = 10_000;
export const NETWORK_TIMEOUT_MS = 120_000;
const KILL_GRACE_MS = 2_000;
export const MAX_OUTPUT_BYTES = 8 * 1024 * 1024;

export interface GitRunOptions {
  /** Git leads a process group of its own, and what it starts is stopped with it. */
  killProcessGroup?: boolean;
  /** Output past its limit is dropped while git runs on. Implies a process group. */
  truncateStdout?: boolean;
  /** In bytes; only with a process group. */
  stdoutLimit?: number;
  /** What git reads from its standard input. */
  input?: string;
  /** The person chose this very action, so the repository's hooks and remotes take part. */
  chosen?: boolean;
  /** How long what is stopped may take to tidy up. */
  graceMs?: number;
  /** Told which process runs, as soon as it does. */
  started?: (pid: number) => void;
}

/**
 * A repository can name programs that git starts, and one that was merely opened must not run any: a monitor, hooks,
 * or what fetches a missing object. A folder that only looks like a repository is none.
 */
const QUIET = ["core.fsmonitor=false", "safe.bareRepository=explicit"].flatMap((rule) => ["-c", rule]);
const NO_HOOKS = ["-c", `core.hooksPath=${devNull}`];

/**
 * Windows looks for a program in the folder it works in before anywhere else, and a project must not bring a git of
 * its own.
 */
export function gitProgram(environment = process.env, platform: string = process.platform): string {
  if (platform !== "win32") return "git";
  const folders = (environment.PATH ?? environment.Path ?? "")
    .split(";")
    .filter((folder) => win32.isAbsolute(folder));
  return folders.map((folder) => win32.join(folder, "git.exe")).find((file) => existsSync(file)) ?? "git.exe";
}

/** Runs git and answers how it went. Never throws. */
export function runGit(
  args: readonly string[],
  cwd: string,
  timeoutMs = TIMEOUT_MS,
  extraEnv: Readonly<Record<string, string | undefined>> = {},
  options: GitRunOptions = {},
): Promise<GitResult> {
  const ownGroup = options.killProcessGroup === true || options.truncateStdout === true;
  const stdout = new BoundedOutput(ownGroup ? heldLimit(options.stdoutLimit) : MAX_OUTPUT_BYTES);
  const stderr = new BoundedOutput(MAX_OUTPUT_BYTES);
  let spawnError = "";
  let timedOut = false;
  let overflowed = false;

  return new Promise((done) => {
    const finish = (succeeded: boolean) =>
      done({
        stdout: stdout.text(),
        stderr: stderr.text(),
        spawnError,
        timedOut,
        overflowed,
        ...(options.truncateStdout && stdout.truncated ? { stdoutTruncated: true } : {}),
        ok: succeeded && spawnError === "" && !overflowed && !(ownGroup && timedOut),
      });

    let git: ChildProcess;
    try {
      git = spawn(gitProgram(), [...QUIET, ...(options.chosen ? [] : NO_HOOKS), ...args], {
        cwd,
        env: {
          ...ambientEnvironment(),
          LC_ALL: "C",
          GIT_TERMINAL_PROMPT: "0",
          GIT_OPTIONAL_LOCKS: "0",
          GIT_PAGER: "cat",
          ...(!options.chosen && { GIT_ALLOW_PROTOCOL: "" }),
          ...extraEnv,
        },
        stdio: [ownGroup && options.input === undefined ? "ignore" : "pipe", "pipe", "pipe"],
        detached: ownGroup && process.platform !== "win32",
        windowsHide: true,
      });
    } catch (error) {
      // A NUL in an argument, a folder that is a file or a list that is too long.
      spawnError = error instanceof Error ? error.message : String(error);
      finish(false);
      return;
    }

    if (git.pid !== undefined) options.started?.(git.pid);
    let treeStop: Promise<void> | undefined;
    let killTimer: NodeJS.Timeout | undefined;
    // What left the group, or was never in one, may hold the pipes open: the result does not wait for it.
    const dropOutput = () => {
      git.stdout?.destroy();
      git.stderr?.destroy();
    };
    const stop = (graceMs: number) => {
      if (ownGroup) {
        treeStop ??= stopProcessTree(git, graceMs).then(dropOutput);
      } else if (killTimer === undefined) {
        git.kill("SIGTERM");
        killTimer = setTimeout(() => {
          git.kill("SIGKILL");
          dropOutput();
        }, KILL_GRACE_MS);
        killTimer.unref();
      }
    };
    const timer = setTimeout(() => {
      timedOut = true;
      stop(options.graceMs ?? KILL_GRACE_MS);
    }, timeoutMs);
    timer.unref();

    git.stdout?.on("data", (chunk: Buffer) => {
      if (stdout.add(chunk) || options.truncateStdout) return;
      overflowed = true;
      stop(0);
    });
    git.stderr?.on("data", (chunk: Buffer) => {
      if (stderr.add(chunk)) return;
      overflowed = true;
      stop(0);
    });
    // Git may end without reading its input; its exit status tells what that means.
    git.stdin?.on("error", () => {});
    if (options.input !== undefined) git.stdin?.end(options.input);

    git.on("error", (error) => {
      if (git.pid !== undefined) return;
      spawnError = error.message;
      clearTimeout(timer);
      finish(false);
    });
    git.on("close", async (status, signal) => {
      clearTimeout(timer);
      clearTimeout(killTimer);
      await treeStop;
      finish(status === 0 && signal === null);
    });
  });
}

function heldLimit(limit: number | undefined): number {
  if (limit === undefined || !Number.isFinite(limit)) return MAX_OUTPUT_BYTES;
  return Math.min(Math.max(Math.floor(limit), 1), MAX_OUTPUT_BYTES);
}

/** Keeps the first bytes of a stream, up to a limit. */
class BoundedOutput {
  truncated = false;
  private readonly chunks: Buffer[] = [];
  private room: number;

  constructor(limit: number) {
    this.room = limit;
  }

  /** False when something had to be dropped. */
  add(chunk: Buffer): boolean {
    if (this.room > 0) this.chunks.push(chunk.subarray(0, this.room));
    if (chunk.length > this.room) this.truncated = true;
    this.room = Math.max(0, this.room - chunk.length);
    return !this.truncated;
  }

  text(): string {
    return Buffer.concat(this.chunks).toString("utf8");
  }
}

/** What ties git to one repository; a terminal in the middle of a hook has them set. */
const REPOSITORY_VARIABLES = new Set([
  "GIT_DIR",
  "GIT_WORK_TREE",
  "GIT_INDEX_FILE",
  "GIT_COMMON_DIR",
  "GIT_OBJECT_DIRECTORY",
  "GIT_ALTERNATE_OBJECT_DIRECTORIES",
  "GIT_NAMESPACE",
  "GIT_PREFIX",
]);

/** The folder alone says which repository is meant. */
function ambientEnvironment(): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(process.env).filter(([name]) => !REPOSITORY_VARIABLES.has(name)));
}
