import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { devNull } from "node:os";
import { win32 } from "node:path";
import { promisify } from "node:util";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { windowsFolders, withoutOpenFolders } from "../../environment/folder-lists.ts";
import { fileText } from "../../files/file-text.ts";
import { openOutputPipes, startWithPipes } from "../../streams/output-pipe.ts";
import type { GitResult } from "./git-result.ts";
import { stopProcessTree } from "./stop-process-tree.ts";

export const TIMEOUT_MS = 10_000;
export const NETWORK_TIMEOUT_MS = 120_000;
const KILL_GRACE_MS = 2_000;
/** How long to wait for git's last output. */
const LAST_WORDS_MS = 300;
export const MAX_OUTPUT_BYTES = 8 * 1024 * 1024;
const MAX_LAST_BYTES = 64 * 1024;

export interface GitRunOptions {
  /** `TIMEOUT_MS` unless given. */
  timeoutMs?: number;
  /** Variables beyond those that every git gets. */
  environment?: Readonly<Record<string, string | undefined>>;
  /** Starts git in its own process group, so that everything it starts is stopped with it. */
  killProcessGroup?: boolean;
  /** Drops output beyond the limit while git continues. Implies a process group. */
  truncateStdout?: boolean;
  /** Git prints lines of files, which may be in another encoding than git's own words. */
  printsFiles?: boolean;
  /** What git reads. Of a list, such as of paths, each text ends with a NUL character, as `-z` expects it. */
  input?: string | readonly string[];
  /** The person has requested this action, so the repository's hooks and remotes may run. */
  chosen?: boolean;
  /**
   * The person's hooks run, which only `stop` ends, however long they take and however much they print. The last part
   * of their output is kept. Implies a process group.
   */
  runsHooks?: boolean;
  /** Stops git and everything it has started, as Ctrl+C would. Only with a process group. */
  stop?: AbortSignal | undefined;
  /** How long stopped programs may take to clean up. */
  graceMs?: number;
  /** Called with the process id as soon as git has started. */
  started?: (pid: number) => void;
}

const rules = (...settings: string[]) => settings.flatMap((setting) => ["-c", setting]);
/** Before version 2.36 every value of the first but an empty one names a program. */
const QUIET = rules("core.fsmonitor=", "safe.bareRepository=explicit");
/**
 * By default git does not flush new objects to the disk, and after a power failure an empty one makes the whole
 * repository unusable. Versions before 2.36 only know another setting, of which the later ones warn.
 */
let lasting = rules("core.fsync=committed", "core.fsyncMethod=batch");
/** Since version 2.54 settings can name hooks. */
let settingsNameHooks = false;
let gitKnown: Promise<unknown> | undefined;

async function askGit(...args: string[]): Promise<string> {
  const options = { timeout: TIMEOUT_MS, windowsHide: true };
  return (await promisify(execFile)(gitProgram(), args, options)).stdout;
}

async function askVersion(): Promise<void> {
  const stdout = await askGit("version");
  const [major = 0, minor = 0] = (/\d+\.\d+/.exec(stdout)?.[0] ?? "").split(".").map(Number);
  if (major === 2 && minor < 36) lasting = rules("core.fsyncObjectFiles=true");
  settingsNameHooks = major > 2 || minor >= 54;
}

/** Python would take the module that a filter of the person names from the repository, if that has one of this name. */
let ownModules: NodeJS.ProcessEnv = {};

async function askFilters(): Promise<void> {
  const filters = await askGit("config", "--get-regexp", "^filter\\.");
  if (/\bpy(?:thon)?[\d.]*(?:\.exe)?["']? (?:.* )?-m/i.test(filters)) ownModules = { PYTHONSAFEPATH: "1" };
}

const HOOKS_OFF = `core.hooksPath=${devNull}`;
const NO_HOOKS = ["-c", HOOKS_OFF];
const NO_SERVERS = {
  // Only newer versions of git know the second, which spares the attempt.
  ...{ GIT_ALLOW_PROTOCOL: "", GIT_NO_LAZY_FETCH: "1" },
  // The person's filter for large files starts the `ssh` that a repository names, and waits for its server.
  GIT_SSH_COMMAND: "false",
};

/** These change neither the index nor a branch, so git starts no hook. */
const ONLY_READS =
  /^(?:cat-file|check-(?:attr|ignore|ref-format)|config|diff-tree|for-each-ref|ls-(?:files|tree)|rev-parse|show|status)$/;

/** The command among git's arguments. */
const commandOf = (args: readonly string[]) =>
  args.find((word, place) => !word.startsWith("-") && args[place - 1] !== "-c") ?? "";

/**
 * Git compresses each new file in memory that it gives back after each. In a virtual machine, where memory is slow to get,
 * adding thousands of files took up to three times longer.
 */
const KEEPS_MEMORY = { MALLOC_TOP_PAD_: `${1024 * 1024}` };
const STORES_FILES = /^(?:add|update-index)$/;

/**
 * Arguments against the hooks that settings name, which another folder for hooks doesn't switch off. Throws when they
 * can't all be named.
 */
async function namedHooksOff(args: readonly string[], cwd: string): Promise<string[]> {
  if (!settingsNameHooks || ONLY_READS.test(commandOf(args))) return [];
  const { program, env } = quietGit([]);
  const question = ["config", "-z", "--name-only", "--get-regexp", "^hook\\."];
  const options = { cwd, env, timeout: TIMEOUT_MS, windowsHide: true };
  const { stdout } = await promisify(execFile)(program, question, options).catch((error) => {
    // Git's answer when there are none.
    if (error.code === 1) return { stdout: "" };
    throw error;
  });
  if (stdout.includes("\uFFFD")) throw new Error("Git's settings name a hook that is not text.");
  const hooks = stdout.split("\0").filter((name) => name.endsWith(".event"));
  // Unlike "-c", this also takes names with a "=". The variable is 0.
  return hooks.map((name) => `--config-env=${name.slice(0, -"event".length)}enabled=GIT_OPTIONAL_LOCKS`);
}

/**
 * On Windows a program is first searched in the working folder, so git needs its full path: a project must not
 * replace it.
 */
export function gitProgram(environment = process.env, platform: string = process.platform): string {
  if (platform !== "win32") return "git";
  const places = windowsFolders(environment).map((folder) => win32.join(folder, "git.exe"));
  // Where git isn't installed, a place without it: the mere name would start the project's.
  return places.find((file) => existsSync(file)) ?? places[0] ?? "git.exe";
}

/**
 * The program, arguments and environment with which everyone here starts git. A repository can name programs for git
 * to start: a monitor, hooks, or one that fetches missing objects. Merely opening it must not run any, so hooks and
 * remotes only take part in what the person has `chosen`. A folder that only looks like a repository is not accepted.
 */
export function quietGit(args: readonly string[], chosen = false, environment = ambientEnvironment()) {
  return {
    program: gitProgram(),
    args: [...QUIET, ...lasting, ...(chosen ? [] : NO_HOOKS), ...args],
    env: {
      ...(chosen ? environment : withoutOpenFolders(environment)),
      ...(chosen ? withEnglishWords(environment) : { LC_ALL: "C" }),
      GIT_TERMINAL_PROMPT: "0",
      GIT_OPTIONAL_LOCKS: "0",
      GIT_PAGER: "cat",
      ...(!chosen && { ...NO_SERVERS, ...ownModules }),
      ...(STORES_FILES.test(commandOf(args)) && KEEPS_MEMORY),
    },
  };
}

/**
 * Git's messages are read here, so they must be in English. The hooks that it starts still get the person's characters:
 * without them, some programs refuse files with accents.
 */
const withEnglishWords = ({ LC_ALL }: NodeJS.ProcessEnv) => ({
  ...{ LC_ALL: undefined, LC_MESSAGES: "C" },
  ...(LC_ALL && { LC_CTYPE: LC_ALL }),
});

/** Runs git and answers the result. Never throws. */
export async function runGit(
  args: readonly string[],
  cwd: string,
  options: GitRunOptions = {},
): Promise<GitResult> {
  const { timeoutMs = TIMEOUT_MS, runsHooks = false, stop: stopped } = options;
  const ownGroup = options.killProcessGroup === true || options.truncateStdout === true || runsHooks;
  const output = (isFiles = false) => (runsHooks ? new LastOutput() : new BoundedOutput(isFiles));
  const stdout = output(options.printsFiles);
  const stderr = output();
  let spawnError = "";
  let timedOut = false;
  let overflowed = false;

  // A git that can't be asked says itself below what is wrong.
  gitKnown ??= Promise.allSettled([askVersion(), askFilters()]);
  await gitKnown;
  let hooksOff: string[] = [];
  try {
    if (!options.chosen || args.includes(HOOKS_OFF)) hooksOff = await namedHooksOff(args, cwd);
  } catch (error) {
    return { ok: false, stdout: "", stderr: "", spawnError: errorMessage(error), timedOut, overflowed };
  }
  // Hooks may open their output by name.
  const pipes = runsHooks ? await openOutputPipes(2) : [];

  return new Promise((done) => {
    const finish = (succeeded: boolean, bySignal = false) =>
      done({
        stdout: stdout.text(),
        stderr: stderr.text(),
        spawnError,
        timedOut,
        overflowed,
        ...(stopped?.aborted && { stopped: true }),
        ...(bySignal && !timedOut && !overflowed && !stopped?.aborted && { died: true }),
        ...(options.truncateStdout && stdout.truncated ? { stdoutTruncated: true } : {}),
        ok: succeeded && spawnError === "" && !overflowed && !(ownGroup && timedOut),
      });

    let started: ReturnType<typeof startWithPipes>;
    try {
      const { program, args: all, env } = quietGit([...hooksOff, ...args], options.chosen);
      started = startWithPipes(pipes, program, all, {
        cwd,
        env: { ...env, ...options.environment },
        stdin: ownGroup && options.input === undefined ? "ignore" : "pipe",
        detached: ownGroup && process.platform !== "win32",
        windowsHide: true,
      });
    } catch (error) {
      // For instance a NUL character in an argument, a folder that is a file, or a list that is too long.
      spawnError = errorMessage(error);
      finish(false);
      return;
    }
    const { child: git, outputs, closed } = started;

    if (git.pid !== undefined) options.started?.(git.pid);
    let treeStop: Promise<void> | undefined;
    let killTimer: NodeJS.Timeout | undefined;
    // Processes that have left the group may keep the pipes open; the result does not wait for them.
    const dropOutput = () => {
      for (const output of outputs) output.destroy();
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
    const giveUp = () => stop(options.graceMs ?? KILL_GRACE_MS);
    const limit = () => {
      timedOut = true;
      giveUp();
    };
    const timer = runsHooks ? undefined : setTimeout(limit, timeoutMs).unref();
    if (stopped?.aborted) giveUp();
    else stopped?.addEventListener("abort", giveUp);

    let isOver = false;
    const take = (held: BoundedOutput | LastOutput, mayDrop: boolean) => (chunk: Buffer) => {
      if (isOver || held.add(chunk) || mayDrop) return;
      overflowed = true;
      stop(0);
    };
    outputs[0]?.on("data", take(stdout, options.truncateStdout === true));
    outputs[1]?.on("data", take(stderr, false));
    // Git may end without reading its input; its exit status tells the result.
    git.stdin?.on("error", () => {});
    const { input } = options;
    if (input !== undefined)
      git.stdin?.end(typeof input === "string" ? input : input.map((text) => `${text}\0`).join(""));

    git.on("error", (error) => {
      if (git.pid !== undefined) return;
      spawnError = error.message;
      clearTimeout(timer);
      finish(false);
    });
    const end = async () => {
      clearTimeout(timer);
      clearTimeout(killTimer);
      await treeStop;
      if (isOver) return;
      isOver = true;
      stopped?.removeEventListener("abort", giveUp);
      finish(git.exitCode === 0, git.signalCode !== null);
    };
    git.on("close", () => closed.then(end));
    // Programs that a hook left running keep the pipes open. Their output is still read, so that they can continue,
    // but the result does not wait for them.
    git.on("exit", () => {
      // `setImmediate` lets output be read that has arrived by then.
      setTimeout(() => setImmediate(end), LAST_WORDS_MS).unref();
    });
  });
}

/** Keeps the beginning of a stream. */
class BoundedOutput {
  truncated = false;
  private readonly chunks: Buffer[] = [];
  private room = MAX_OUTPUT_BYTES;
  private readonly isFiles: boolean;

  constructor(isFiles: boolean) {
    this.isFiles = isFiles;
  }

  /** False when data was dropped. */
  add(chunk: Buffer): boolean {
    if (this.room > 0) this.chunks.push(chunk.subarray(0, this.room));
    if (chunk.length > this.room) this.truncated = true;
    this.room = Math.max(0, this.room - chunk.length);
    return !this.truncated;
  }

  text(): string {
    const bytes = Buffer.concat(this.chunks);
    if (!this.isFiles) return bytes.toString("utf8");
    // A line that was cut may end within a character, which says nothing about its encoding.
    const whole = this.truncated ? bytes.lastIndexOf("\n") + 1 : bytes.length;
    return fileText(bytes.subarray(0, whole)) + bytes.toString("utf8", whole);
  }
}

/** Keeps the end of a stream, where errors are. */
class LastOutput {
  readonly truncated = false;
  #kept = Buffer.alloc(0);

  add(chunk: Buffer): true {
    this.#kept = Buffer.concat([this.#kept, chunk]).subarray(-MAX_LAST_BYTES);
    return true;
  }

  text(): string {
    const text = this.#kept.toString("utf8");
    // The first line is probably incomplete.
    return this.#kept.length < MAX_LAST_BYTES ? text : text.replace(/^[^\n]*(?=\n)/, "…");
  }
}

/** Variables that tie git to one repository or give paths a meaning; they are set in a terminal inside a hook. */
const REPOSITORY_VARIABLES = new Set([
  "GIT_DIR",
  "GIT_WORK_TREE",
  "GIT_INDEX_FILE",
  "GIT_COMMON_DIR",
  "GIT_OBJECT_DIRECTORY",
  "GIT_ALTERNATE_OBJECT_DIRECTORIES",
  "GIT_NAMESPACE",
  "GIT_PREFIX",
  "GIT_LITERAL_PATHSPECS",
  "GIT_GLOB_PATHSPECS",
  "GIT_NOGLOB_PATHSPECS",
  "GIT_ICASE_PATHSPECS",
]);

/** Without these variables, since only the folder decides which repository is used. */
function ambientEnvironment(): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(process.env).filter(([name]) => !REPOSITORY_VARIABLES.has(name)));
}
