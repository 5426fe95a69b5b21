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
    const child = spawn(program, words, { env: environment, stdio: ["ignore", "pipe", "ignore"], signal });
    let output = "";
    child.stdout.setEncoding("utf8").on("data", (text) => {
      output += text;
    });
    child.on("error", () => resolve(undefined));
    child.on("close", (code) => resolve({ code: code ?? 1, output }));
  });
}
