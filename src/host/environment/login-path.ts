import { execFile } from "node:child_process";
import { delimiter } from "node:path";

const BEGINNING = "=== path ===";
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
    const shell = execFile(
      SHELL || "/bin/sh",
      ["-l", "-i", "-c", script],
      { timeout, killSignal: "SIGKILL" },
      (_, printed) => {
        const lines = printed.split("\n");
        const found = lines.includes(BEGINNING) ? lines[lines.lastIndexOf(BEGINNING) + 1] : "";
        const folders = [...(found ?? "").split(delimiter), ...PATH.split(delimiter)];
        settle([...new Set(folders.filter((folder) => folder !== ""))].join(delimiter));
      },
    );
    shell.stdin?.end();
  });
}
