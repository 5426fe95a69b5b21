import { spawn } from "node:child_process";

export interface Ended {
  code: number;
  output: string;
}

/** Runs a program to its end. Answers nothing when there is no such program. */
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
 * In any other encoding, that of a session without a language too, dialogs refuse words with accents, and the browser
 * never gets ready in a folder with accents.
 */
export function inUtf8(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const locale = environment.LC_ALL || environment.LC_CTYPE || environment.LANG || "";
  return process.platform !== "linux" || /utf-?8/i.test(locale)
    ? environment
    : { ...environment, LC_ALL: "C.UTF-8" };
}
