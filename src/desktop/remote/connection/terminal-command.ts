import type { RemoteTarget } from "../../../shared/sessions/remote-target.ts";
import type { RemoteCommand } from "./client-process.ts";
import { buildRemoteCommand, dockerContext } from "./target-command.ts";

/** The host must still fit this before a shell opens there. */
export interface RemoteTerminalGuard {
  node: string;
  identityFile: string;
  serverId: string;
}

/** Marks the processes of one terminal in a container, which outlive the client that began them. */
const TOKEN_VARIABLE = "VORQ_REMOTE_TERMINAL_TOKEN";

// biome-ignore-start lint/suspicious/noTemplateCurlyInString: the shell's own
const LOGIN_SHELL = 'cd "$1" && exec "${SHELL:-/bin/sh}" -l';
const GUARDED_LOGIN_SHELL = '"$1" -e "$2" "$3" "$4" "$5" && cd "$5" && exec "${SHELL:-/bin/sh}" -l';
// biome-ignore-end lint/suspicious/noTemplateCurlyInString: the shell's own

/** Runs there: lets the shell start only on the server and in the folder that were connected. */
const GUARD_PROGRAM = `
const fs = require("fs");
const [identityFile, serverId, root] = process.argv.slice(1);
try {
  const owner = fs.statSync(identityFile).uid;
  const isOurs = !process.getuid || process.getuid() === owner;
  const identity = JSON.parse(fs.readFileSync(identityFile, "utf8"));
  if (isOurs && identity.serverId === serverId && fs.realpathSync(root) === root) process.exit(0);
} catch {}
console.error("The remote identity or folder changed. Reattach the workspace before opening a terminal.");
process.exit(1);`;

/** Runs in a container: ends all processes that carry the token. */
const CLEAN_UP_PROGRAM = `
const fs = require("fs");
const [token] = process.argv.slice(1);
if (!/^[0-9a-f]{64}$/.test(token)) process.exit(2);
const stop = (signal) => {
  for (const name of fs.readdirSync("/proc")) {
    if (!/^[0-9]+$/.test(name) || Number(name) <= 1) continue;
    try {
      const environment = fs.readFileSync("/proc/" + name + "/environ", "utf8").split("\\0");
      if (environment.includes("${TOKEN_VARIABLE}=" + token)) process.kill(Number(name), signal);
    } catch {}
  }
};
stop("SIGTERM");
setTimeout(() => stop("SIGKILL"), 500);`;

/** The program of this machine that shows a login shell in a folder of the target. */
export function buildRemoteTerminalCommand(
  target: RemoteTarget,
  root: string,
  token?: string,
  guard?: RemoteTerminalGuard,
): RemoteCommand {
  if (!isPlainPath(root)) throw new Error("A remote terminal requires a canonical absolute folder.");
  if (token !== undefined) validateTerminalToken(token);
  const shell = [
    ...(token === undefined ? [] : ["env", `${TOKEN_VARIABLE}=${token}`]),
    ...(guard ? guardedShell(guard, root) : ["sh", "-c", LOGIN_SHELL, "sh", root]),
  ];
  switch (target.kind) {
    case "ssh": {
      const { command, args } = buildRemoteCommand(target, shell);
      return { command, args: ["-tt", ...args.slice(1)] };
    }
    case "wsl":
      return {
        command: "wsl.exe",
        args: ["--distribution", target.distribution, "--cd", root, "--exec", ...shell],
      };
    case "docker":
      if (!/^[0-9a-f]{64}$/.test(target.container)) {
        throw new Error("Attach the Docker container before opening a remote terminal.");
      }
      return {
        command: "docker",
        args: [...dockerContext(target), "exec", "-it", "--workdir", root, target.container, ...shell],
      };
  }
}

export function validateTerminalToken(token: string): void {
  if (!/^[0-9a-f]{64}$/.test(token)) throw new Error("Invalid remote terminal ownership token.");
}

export const stopTerminalCommand = (node: string, token: string) => [node, "-e", CLEAN_UP_PROGRAM, token];

function guardedShell({ node, identityFile, serverId }: RemoteTerminalGuard, root: string): string[] {
  if (!isPlainPath(node) || !isPlainPath(identityFile) || serverId === "" || hasControls(serverId)) {
    throw new Error("Invalid remote terminal identity guard.");
  }
  return ["sh", "-c", GUARDED_LOGIN_SHELL, "sh", node, GUARD_PROGRAM, identityFile, serverId, root];
}

const isPlainPath = (path: string) => path.startsWith("/") && !hasControls(path);
const hasControls = (text: string) => /[\u0000-\u001f\u007f]/.test(text);
