import { type ChildProcess, spawn } from "node:child_process";
import { accessSync, constants, realpathSync, statSync } from "node:fs";
import { basename, delimiter, join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { Connection } from "./connection.ts";

export interface BrowserProcess {
  connection: Connection;
  /** Settles when the process has ended, with what it wrote last. */
  ended: Promise<string>;
  /** Asks the browser to close and ends the process by force when it does not. */
  close(): Promise<void>;
  kill(): void;
}

const CLOSE_LIMIT = 3000;
/** Some systems have only the name with the channel. */
const NAMES = [
  ...["chromium", "google-chrome", "microsoft-edge"],
  ...["google-chrome-stable", "microsoft-edge-stable", "chromium-browser"],
  ...["google-chrome-beta", "google-chrome-unstable", "microsoft-edge-beta", "microsoft-edge-dev"],
];

export function findBrowser(environment: NodeJS.ProcessEnv): string | undefined {
  const wanted = environment.VORQ_BROWSER_BIN;
  if (wanted) return isProgram(wanted) ? wanted : undefined;
  const folders = (environment.PATH ?? "").split(delimiter).filter(Boolean);
  const found = NAMES.flatMap((name) => folders.map((folder) => join(folder, name))).filter(isProgram);
  // A browser from a snap may not write to the hidden folders of the home folder, where its profile lies.
  return found.find((program) => basename(realpathSync(program)) !== "snap") ?? found[0];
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
    // Ctrl+C in a terminal is for the host, which closes the browser in order.
    detached: process.platform !== "win32",
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
  });
  const connection = new Connection(child.stdio[3] as Writable, child.stdio[4] as Readable);
  const ended = lastWords(child);
  return {
    connection,
    ended,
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
    // Not "close": a process of the browser's that outlives it may hold the streams open.
    child.on("exit", () => resolve(words.trim()));
  });
}
