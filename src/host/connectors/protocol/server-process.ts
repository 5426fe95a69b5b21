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

type ServerProcess = ChildProcessWithoutNullStreams;

/**
 * Starts a connector's program, without a shell and without a window. Without free file descriptors there are no pipes:
 * the caller fails at once, and nobody else would hear the error that comes later.
 */
export function startServerProcess(server: ServerCommand): ServerProcess {
  const { command, args, verbatim = false } = resolveCommand(server.command, server.args, server.env);
  return spawn(command, args, {
    // Scripts on Windows start other programs by name, and would find those of the project first.
    env: { ...server.env, ...(process.platform === "win32" && { NoDefaultCurrentDirectoryInExePath: "1" }) },
    cwd: server.cwd,
    detached: server.ownGroup,
    windowsHide: true,
    windowsVerbatimArguments: verbatim,
    stdio: ["pipe", "pipe", "pipe"],
  }).on("error", () => {});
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

/** How long a program may take to end by itself. */
const END_MS = 1000;
/**
 * Package runners install a connector when it first starts, and tidy up when they are told to end. Killed in the middle,
 * they would leave it broken for good, also for other programs.
 */
const INSTALLER_END_MS = 30_000;

/** Servers that were told to end and may still be there, each with the text that `kill` takes for it. */
const ending = new Map<ServerProcess, string>();
// The system's shell kills them when the workbench quits before their time is up. On Windows they have ended at once.
process.once("exit", () => {
  if (ending.size === 0 || process.platform === "win32") return;
  const wait = 'while kill -s 0 -- "$server" && [ $left -gt 0 ]; do sleep 1; left=$((left - 1)); done';
  const script = `left=${INSTALLER_END_MS / 1000}; for server do ${wait}; kill -s KILL -- "$server"; done`;
  spawn("sh", ["-c", script, "sh", ...ending.values()], { detached: true, stdio: "ignore" });
});

/** Tells the server to end, and kills it if it doesn't. One that has never answered may be an installer. */
export function endServer(server: ServerProcess, ownGroup: boolean, hasAnswered: boolean): void {
  signalServer(server, "SIGTERM", ownGroup);
  const isInstaller = !hasAnswered && server.exitCode === null && server.signalCode === null;
  if (server.pid !== undefined) ending.set(server, `${ownGroup ? "-" : ""}${server.pid}`);
  const kill = () => {
    signalServer(server, "SIGKILL", ownGroup);
    ending.delete(server);
  };
  const timer = setTimeout(kill, isInstaller ? INSTALLER_END_MS : END_MS);
  timer.unref();
  server.stdin.destroy();
  if (isInstaller) {
    // It might fail if nobody read what it says.
    for (const stream of [server.stdout, server.stderr]) stream.removeAllListeners("data").resume();
    server.once("exit", () => {
      clearTimeout(timer);
      if (ownGroup) kill();
      ending.delete(server);
    });
    return;
  }
  // Programs that the server has started may outlive it in its process group, so there the timer stays.
  if (!ownGroup) {
    server.once("exit", () => {
      clearTimeout(timer);
      ending.delete(server);
    });
  }
  for (const stream of [server.stdout, server.stderr]) stream.destroy();
}

/** Sends the signal to the server, and with `ownGroup` to all that it has started, also when it has ended itself. */
export function signalServer(
  { pid, exitCode, signalCode }: Pick<ServerProcess, "pid" | "exitCode" | "signalCode">,
  signal: "SIGTERM" | "SIGKILL",
  ownGroup: boolean,
): void {
  if (pid === undefined) return;
  // Another program may have the number of a server that has ended.
  const isThere = exitCode === null && signalCode === null;
  for (const target of [...(ownGroup ? [-pid] : []), ...(isThere ? [pid] : [])]) {
    try {
      process.kill(target, signal);
    } catch {
      // It is gone, or runs as another user, as with sudo. Then it ends when its input does.
    }
  }
}
