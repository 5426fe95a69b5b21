import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { isDirectory } from "../../host/files/is-directory.ts";

/** The program in a terminal, with its arguments, folder and environment. */
export interface ShellCommand {
  program: string;
  words: string[];
  /** The folder in which it starts. */
  folder: string;
  environment: Record<string, string>;
}

const ZSH = "/bin/zsh";

/** The person's own shell, in the wanted folder or, if that does not exist, in the home folder. */
export function localTerminal(
  wanted: string | undefined,
  { platform = process.platform, environment = process.env } = {},
): ShellCommand {
  return {
    program: shellProgram(platform, environment),
    // On other systems the desktop was started from a login session.
    words: platform === "darwin" ? ["-l"] : [],
    folder: wanted && isDirectory(wanted) ? wanted : homedir(),
    environment: terminalEnvironment(environment),
  };
}

function shellProgram(platform: NodeJS.Platform, { COMSPEC, SHELL }: NodeJS.ProcessEnv): string {
  if (platform === "win32") return COMSPEC || "powershell.exe";
  // The shell may have been uninstalled since the login.
  if (SHELL && (!SHELL.startsWith("/") || existsSync(SHELL))) return SHELL;
  return existsSync(ZSH) ? ZSH : "/bin/sh";
}

function terminalEnvironment(environment: NodeJS.ProcessEnv): Record<string, string> {
  const own = Object.entries(environment).flatMap(([name, value]) =>
    value === undefined ? [] : [[name, value]],
  );
  const { LC_ALL, LC_CTYPE, LANG } = environment;
  // An application started from an icon may have no language set, and programs would then refuse accents.
  const letters = process.platform === "darwin" ? "UTF-8" : "C.UTF-8";
  return {
    ...Object.fromEntries(own),
    ...(!(LC_ALL || LC_CTYPE || LANG) && { LC_CTYPE: letters }),
    TERM: "xterm-256color",
    COLORTERM: "truecolor",
  };
}
