import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { delimiter, isAbsolute, join } from "node:path";
import type { Environment } from "../../harness/child/command/environment.ts";
import { isExecutable } from "../../harness/child/command/executable.ts";
import { resolveCommand } from "./windows-command.ts";

interface ServerCommand {
  command: string;
  args: readonly string[];
  cwd: string;
  env: Environment;
  /** Gives the program a process group of its own, so that everything it starts ends with it. */
  ownGroup: boolean;
}

/** Starts a connector's program, without a shell and without a window. */
export function startServerProcess(server: ServerCommand): ChildProcessWithoutNullStreams {
  const { command, args, verbatim = false } = resolveCommand(server.command, server.args, server.env);
  return spawn(command, args, {
    // Scripts on Windows start other programs by name, and would find those of the project first.
    env: { ...server.env, ...(process.platform === "win32" && { NoDefaultCurrentDirectoryInExePath: "1" }) },
    cwd: server.cwd,
    detached: server.ownGroup,
    windowsHide: true,
    windowsVerbatimArguments: verbatim,
    stdio: ["pipe", "pipe", "pipe"],
  });
}

/**
 * Whether the program is not on this machine. One that is given as a path may be in the project and counts as there.
 */
export function isMissingProgram(command: string, env: Environment): boolean {
  if (process.platform === "win32") {
    const found = resolveCommand(command, [], env);
    return !found.verbatim && !isExecutable(found.command);
  }
  if (command.includes("/")) return isAbsolute(command) && !isExecutable(command);
  return !(env.PATH ?? "").split(delimiter).some((folder) => isExecutable(join(folder, command)));
}

/** Sends the signal, unless the server has ended already. */
export function signalServer(
  { pid }: { readonly pid?: number | undefined },
  signal: "SIGTERM" | "SIGKILL",
  ownGroup: boolean,
): void {
  if (pid === undefined) return;
  for (const target of ownGroup ? [-pid, pid] : [pid]) {
    try {
      process.kill(target, signal);
    } catch {
      // The process is gone.
    }
  }
}
