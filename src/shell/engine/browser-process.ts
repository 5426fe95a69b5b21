import { type ChildProcess, spawn } from "node:child_process";
import { accessSync, constants, readFileSync, realpathSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { basename, delimiter, join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { Connection } from "./connection.ts";

export interface BrowserProcess {
  connection: Connection;
  /** Settles when the process has ended, with its last output. */
  ended: Promise<string>;
  /** Whether somebody else has ended the process, rather than a crash or `kill`. */
  wasStopped(): boolean;
  /** Asks the browser to close, and kills the process if it doesn't. */
  close(): Promise<void>;
  kill(): void;
}

const CLOSE_LIMIT = 3000;
/** How a browser ends when people and programs end it. With a window it takes SIGTERM for a wish to quit. */
const STOPPED = new Set<unknown>([0, "SIGTERM", "SIGKILL", "SIGINT", "SIGHUP"]);
const LONGEST_SCRIPT = 10_000;
/** Some systems have the program only under a name with the release channel. */
const NAMES = [
  ...["chromium", "google-chrome", "microsoft-edge"],
  ...["google-chrome-stable", "microsoft-edge-stable", "chromium-browser"],
  ...["google-chrome-beta", "google-chrome-unstable", "microsoft-edge-beta", "microsoft-edge-dev"],
];

export function findBrowser(
  environment: NodeJS.ProcessEnv,
  platform: string = process.platform,
): string | undefined {
  const wanted = environment.VORQ_BROWSER_BIN;
  if (wanted) return isProgram(wanted) ? wanted : undefined;
  const folders = (environment.PATH ?? "").split(delimiter).filter(Boolean);
  const inPath = NAMES.flatMap((name) => folders.map((folder) => join(folder, name)));
  const found = [...inPath, ...usualPlaces(environment, platform)].filter(isProgram);
  return found.find((program) => snapOf(program) === undefined) ?? found[0];
}

/** On macOS and Windows, browsers are not in the search path. */
function usualPlaces(environment: NodeJS.ProcessEnv, platform: string): string[] {
  const inFolders = (folders: (string | undefined)[], programs: string[]) =>
    programs.flatMap((program) => folders.flatMap((folder) => (folder ? join(folder, program) : [])));
  if (platform === "darwin") {
    const names = ["Chromium", "Google Chrome", "Microsoft Edge"];
    const programs = names.map((name) => `Applications/${name}.app/Contents/MacOS/${name}`);
    return inFolders([environment.HOME, "/"], programs);
  }
  if (platform !== "win32") return [];
  const { LOCALAPPDATA, ProgramFiles, "ProgramFiles(x86)": olderPrograms } = environment;
  return inFolders(
    [ProgramFiles, olderPrograms, LOCALAPPDATA],
    [
      "Chromium/Application/chrome.exe",
      "Google/Chrome/Application/chrome.exe",
      "Microsoft/Edge/Application/msedge.exe",
    ],
  );
}

/** A browser installed as a snap can't write to hidden folders in the home folder, only to its own folder there. */
export function snapFolder(program: string, environment: NodeJS.ProcessEnv): string | undefined {
  const snap = snapOf(program);
  return snap && join(environment.HOME || homedir(), "snap", snap, "common");
}

/** The name of the snap that a program belongs to, either directly or through a script that starts it. */
function snapOf(program: string): string | undefined {
  if (basename(realpathSync(program)) === "snap") return basename(program);
  if (statSync(program).size > LONGEST_SCRIPT) return undefined;
  return /\/snap\/bin\/([\w-]+)/.exec(readFileSync(program, "latin1"))?.[1];
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

export function startBrowser(
  program: string,
  switches: string[],
  environment: NodeJS.ProcessEnv,
): BrowserProcess {
  const child = spawn(program, ["--remote-debugging-pipe", ...switches], {
    env: environment,
    // Keeps Ctrl+C in a terminal from ending the browser: the host closes it in an orderly way.
    detached: process.platform !== "win32",
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
  });
  const connection = new Connection(child.stdio[3] as Writable, child.stdio[4] as Readable);
  const ended = lastWords(child);
  return {
    connection,
    ended,
    wasStopped: () => !child.killed && STOPPED.has(child.exitCode ?? child.signalCode),
    async close() {
      const force = setTimeout(() => child.kill("SIGKILL"), CLOSE_LIMIT);
      connection.browser.tell("Browser.close");
      await ended;
      clearTimeout(force);
    },
    kill: () => void child.kill("SIGKILL"),
  };
}

function lastWords(child: ChildProcess): Promise<string> {
  let words = "";
  child.stderr?.on("data", (text) => {
    words = (words + text).slice(-2000);
  });
  return new Promise((resolve) => {
    child.on("error", (error) => resolve(error.message));
    // The "close" event might not come, since a child process of the browser can keep the streams open.
    child.on("exit", () => resolve(words.trim()));
  });
}
