import { execFile } from "node:child_process";
import { absoluteFolders } from "./folder-lists.ts";

const BEGINNING = "=== path ===";
const ANSWER = new RegExp(`^${BEGINNING}\n(.*)\n`, "m");
const ANSWER_WITHIN_MS = 5000;

/**
 * The person's search path from their login shell. Neither a command over ssh nor an application that is started from
 * its icon reads the files in which most people set it, so the agent would miss programs that they have in a terminal.
 * These files may print text, fail or never end.
 */
export function loginPath(
  { SHELL, PATH = "" }: NodeJS.ProcessEnv,
  timeout = ANSWER_WITHIN_MS,
): Promise<string> {
  const script = `echo; echo '${BEGINNING}'; printenv PATH`;
  return new Promise((settle) => {
    let printed = "";
    const answer = () => settle(absoluteFolders(ANSWER.exec(printed)?.[1] ?? "", PATH));
    const options = { timeout, killSignal: "SIGKILL" } as const;
    const shell = execFile(SHELL || "/bin/sh", ["-l", "-i", "-c", script], options, answer);
    shell.stdout?.on("data", (piece) => {
      printed += piece;
      // Doesn't wait for the end: a program that the files have started in the background may keep the output open.
      if (ANSWER.test(printed)) answer();
    });
    shell.stdin?.end();
  });
}
