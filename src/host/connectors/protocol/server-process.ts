import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import type { Environment } from "../../harness/child/command/environment.ts";
import { resolveCommand } from "./windows-command.ts";

interface ServerCommand {
  command: string;
  args: readonly string[];
  cwd?: string;
  env: Environment;
  /** With a group of its own, whatever the program starts ends with it. */
  ownGroup: boolean;
}

/** Starts a connector's program, without a shell and without a window. */
export function startServerProcess(server: ServerCommand): ChildProcessWithoutNullStreams {
  const { command, args, verbatim = false } = resolveCommand(server.command, server.args, server.env);
  return spawn(command, args, {
    // Scripts of Windows start others by their names, and would find the project's first.
    env: { ...server.env, ...(process.platform === "win32" && { NoDefaultCurrentDirectoryInExePath: "1" }) },
    ...(server.cwd !== undefined && { cwd: server.cwd }),
    detached: server.ownGroup,
    windowsHide: true,
    windowsVerbatimArguments: verbatim,
    stdio: ["pipe", "pipe", "pipe"],
  });
}

/** One that has ended already is none of our business any more. */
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
      // It is gone.
    }
  }
}
