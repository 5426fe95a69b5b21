import { execFileSync, spawn } from "node:child_process";

export interface Ended {
  code: number;
  output: string;
}

/** Runs a program to its end. Returns undefined when the program doesn't exist. */
export function runProgram(
  program: string,
  words: string[],
  environment: NodeJS.ProcessEnv,
  signal: AbortSignal,
): Promise<Ended | undefined> {
  return new Promise((resolve) => {
    const child = spawn(program, words, {
      env: inUtf8(environment),
      stdio: ["ignore", "pipe", "ignore"],
      signal,
    });
    let output = "";
    child.stdout.setEncoding("utf8").on("data", (text) => {
      output += text;
    });
    child.on("error", () => resolve(undefined));
    child.on("close", (code) => resolve({ code: code ?? 1, output }));
  });
}

/**
 * Ensures a UTF-8 locale. Without one, dialogs refuse texts with accents, and the browser never starts in a folder
 * with accents.
 */
export function inUtf8(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return process.platform !== "linux" || isUtf8(environment)
    ? environment
    : { ...environment, LC_ALL: "C.UTF-8" };
}

/** Asks the system too, since the named locale may not be installed, for instance in a container or over `ssh`. */
function isUtf8(environment: NodeJS.ProcessEnv): boolean {
  const named = environment.LC_ALL || environment.LC_CTYPE || environment.LANG || "";
  if (!/utf-?8/i.test(named)) return false;
  try {
    const options = { env: environment, stdio: "pipe", encoding: "utf8" } as const;
    return /utf-?8/i.test(execFileSync("locale", ["charmap"], options));
  } catch {
    // Some systems have no `locale` program.
    return true;
  }
}
