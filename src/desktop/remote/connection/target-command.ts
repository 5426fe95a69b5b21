import { homedir } from "node:os";
import { join } from "node:path";
import { parseRemoteTarget, type RemoteTarget } from "../../../shared/sessions/remote-target.ts";
import { shellWord } from "../../../shared/text/shell-word.ts";
import type { RemoteCommand } from "./client-process.ts";

/**
 * The command asks no questions, since the person couldn't answer them, and lends the host nothing of this machine.
 */
const SSH_OPTIONS = [
  "BatchMode=yes",
  "StrictHostKeyChecking=yes",
  "ConnectTimeout=15",
  "ServerAliveInterval=15",
  "ServerAliveCountMax=3",
  "ForwardAgent=no",
  "GSSAPIDelegateCredentials=no",
  "ClearAllForwardings=yes",
  "SendEnv=-*",
  "ControlMaster=no",
  "ControlPath=none",
  "ForwardX11=no",
  "PermitLocalCommand=no",
  // Overrides a command that the client's configuration starts at each login, like a terminal multiplexer.
  "RemoteCommand=none",
  // Errors only: the host's banner would stand before the reason of every failure.
  "LogLevel=ERROR",
];

/** The local program that runs `argv` on the target. No field of the target can pass for an option. */
export function buildRemoteCommand(wanted: RemoteTarget, argv: readonly string[]): RemoteCommand {
  const target = parseRemoteTarget(wanted);
  const script = argv.map(quotePosix).join(" ");
  switch (target.kind) {
    case "ssh":
      return { command: "ssh", args: [...sshArguments(target), forLoginShell(script)] };
    case "wsl":
      return {
        command: "wsl.exe",
        args: ["--distribution", target.distribution, "--exec", "sh", "-c", script],
      };
    case "docker":
      return {
        command: "docker",
        args: [...dockerContext(target), "exec", "-i", target.container, "sh", "-c", script],
      };
  }
}

/**
 * The person's own shell reads the command first, and shells differ in what quotes, backslashes, "!" and line feeds mean
 * inside quotes. So `sh` gets the script without these signs, as "?" and their octal numbers, and writes them out again.
 * `tr` makes a backslash of each "?": it stands third in both of its ranges.
 */
function forLoginShell(script: string): string {
  const octal = (sign: string) =>
    [...Buffer.from(sign)].map((byte) => `?0${byte.toString(8).padStart(3, "0")}`).join("");
  const coded = script.replace(/[^\w ./:,-]/gu, octal);
  return `exec sh -c 'eval "exec $(printf %b "$(printf %s "$0" | LC_ALL=C tr "=-@" "Z-]")")"' '${coded}'`;
}

/** As one word of a shell's command line, whatever it holds. */
export function quotePosix(value: string): string {
  if (value.includes("\0")) throw new Error("Remote argument contains a null byte");
  return shellWord(value);
}

export function dockerContext({ context }: Extract<RemoteTarget, { kind: "docker" }>): string[] {
  return context === undefined ? [] : ["--context", context];
}

function sshArguments({ host, user, port, identityFile }: Extract<RemoteTarget, { kind: "ssh" }>): string[] {
  return [
    "-T",
    // Each piece of an answer comes with the same long ids: compressed, a slow line carries twenty times as many.
    // "Compression=yes" would keep clients that can't compress from connecting.
    "-C",
    ...SSH_OPTIONS.flatMap((option) => ["-o", option]),
    ...(port === undefined ? [] : ["-p", String(port)]),
    ...(user === undefined ? [] : ["-l", user]),
    ...(identityFile === undefined ? [] : ["-i", keyFile(identityFile)]),
    "--",
    // The client doesn't know the brackets that set an address apart from a port.
    host.replace(/^\[(.*)\]$/, "$1"),
  ];
}

const keyFile = (path: string) => (path.startsWith("~/") ? join(homedir(), path.slice(2)) : path);
