import { execFile } from "node:child_process";

const MAX_OUTPUT_BYTES = 64 * 1024 * 1024;

/** Runs a program without a shell. The status is −1 when it did not start, took too long or printed too much. */
export type RunCommand = (
  program: string,
  words: readonly string[],
  limitMs: number,
) => Promise<{ status: number; stdout: string }>;

export const runCommand: RunCommand = (program, words, timeout) =>
  new Promise((resolve) => {
    const options = { encoding: "utf8", maxBuffer: MAX_OUTPUT_BYTES, timeout, windowsHide: true } as const;
    execFile(program, words, options, (error, stdout) => {
      const status = error ? (typeof error.code === "number" ? error.code : -1) : 0;
      resolve({ status, stdout });
    });
  });
