import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { quietGit, TIMEOUT_MS } from "./run-git.ts";

const MAX_BYTES = 64 * 1024 * 1024;

/** Git without the quiet arguments, which hide the repository's own settings: for what starts nothing by them. */
export const plainGit = (args: string[], environment?: NodeJS.ProcessEnv) => ({
  ...quietGit([], false, environment),
  args,
});

/**
 * All that git answers, split at its NUL characters, or an error: for questions on which safety depends. Names may
 * consist of any bytes. Those that aren't text stay different from all others, but `systemName` refuses them.
 */
export async function wholeAnswer(
  { program, args, env }: ReturnType<typeof quietGit>,
  cwd: string,
  timeout = TIMEOUT_MS,
  input = "",
): Promise<string[]> {
  const answer = promisify(execFile)(program, args, {
    ...{ cwd, env, timeout, killSignal: "SIGKILL", windowsHide: true },
    ...{ encoding: "buffer", maxBuffer: MAX_BYTES },
  });
  // Git may end without reading it.
  answer.child.stdin?.on("error", () => {}).end(input);
  const { stdout } = await answer;
  const text = stdout.toString("utf8");
  return text.includes("\uFFFD") ? stdout.toString("latin1").split("\0").map(readBytes) : text.split("\0");
}

/** Reads bytes as text, or else each one above ASCII as half a character, which no text contains. */
function readBytes(bytes: string): string {
  const text = Buffer.from(bytes, "latin1").toString("utf8");
  if (Buffer.from(text).toString("latin1") === bytes) return text;
  return bytes.replace(/[\x80-\xff]/g, (byte) => String.fromCharCode(0xdc00 + byte.charCodeAt(0)));
}

/** A name for the system or for git. One that isn't text would reach them as another name, so it is refused. */
export function systemName(name: string): string {
  if (/\p{Surrogate}/u.test(name)) throw new Error("Git named something that is not text.");
  return name;
}

export interface GitSetting {
  name: string;
  value: string;
  /** The setting comes from the repository itself. */
  isOwn: boolean;
}

/** Where settings come from that are the person's. */
const PERSONS_SCOPES = ["system", "global", "command"];

/** All settings that git uses in this folder, the strongest last. */
export async function gitSettings(
  folder: string,
  environment?: NodeJS.ProcessEnv,
  timeout?: number,
): Promise<GitSetting[]> {
  const list = plainGit(["config", "--list", "--show-scope", "-z"], environment);
  const pieces = (await wholeAnswer(list, folder, timeout)).values();
  const settings: GitSetting[] = [];
  for (const scope of pieces) {
    const [name = "", ...value] = (pieces.next().value ?? "").split("\n");
    if (name !== "") settings.push({ name, value: value.join("\n"), isOwn: !PERSONS_SCOPES.includes(scope) });
  }
  return settings;
}
