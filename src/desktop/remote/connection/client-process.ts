import { type ChildProcessWithoutNullStreams, execFile, spawn } from "node:child_process";

/** A program of this machine that carries something out on another one. */
export interface RemoteCommand {
  command: string;
  args: string[];
}

export type ClientProcess = ChildProcessWithoutNullStreams;

export interface ExecOptions {
  signal?: AbortSignal | undefined;
  input?: string | Uint8Array;
  timeoutMs?: number;
}

const EXEC_TIMEOUT_MS = 30_000;
const KILL_AFTER_MS = 1000;
const MAX_OUTPUT_CHARACTERS = 1_048_576;
const KEPT_ERROR_CHARACTERS = 8192;

/** The variables of this machine's environment that a client gets: the others are none of the host's business. */
const PASSED_ON = new Set(
  `PATH HOME USER LOGNAME SHELL USERPROFILE HOMEDRIVE HOMEPATH SYSTEMROOT WINDIR COMSPEC PATHEXT PROGRAMDATA
  PROGRAMFILES PROGRAMFILES(X86) APPDATA LOCALAPPDATA TEMP TMP TMPDIR TERM COLORTERM LANG LC_ALL LC_CTYPE
  SSH_AUTH_SOCK XDG_CONFIG_HOME XDG_RUNTIME_DIR`.split(/\s+/),
);
const PASSED_ON_TO_DOCKER = new Set([
  "DOCKER_CONFIG",
  "DOCKER_CONTEXT",
  "DOCKER_HOST",
  "DOCKER_TLS_VERIFY",
  "DOCKER_CERT_PATH",
]);

export function remoteClientEnvironment(
  kind: "ssh" | "wsl" | "docker" = "ssh",
  environment: NodeJS.ProcessEnv = process.env,
): Record<string, string> {
  const isPassedOn = (name: string) =>
    PASSED_ON.has(name.toUpperCase()) || (kind === "docker" && PASSED_ON_TO_DOCKER.has(name.toUpperCase()));
  return Object.fromEntries(
    Object.entries(environment).filter(
      (pair): pair is [string, string] => pair[1] !== undefined && isPassedOn(pair[0]),
    ),
  );
}

export const remoteCancelled = () => new DOMException("Remote operation cancelled", "AbortError");

/** Clients that lead a process group of their own: what they started ends with them. */
const leaders = new WeakSet<ClientProcess>();
const stopping = new WeakSet<ClientProcess>();

/** Hears the error itself: without free file descriptors there are no pipes, and the caller fails before it listens. */
export function spawnCommand({ command, args }: RemoteCommand): ClientProcess {
  const leads = process.platform !== "win32";
  const child = spawn(command, args, {
    env: remoteClientEnvironment(command === "docker" ? "docker" : "ssh"),
    stdio: ["pipe", "pipe", "pipe"],
    windowsHide: true,
    detached: leads,
  }).on("error", () => {});
  if (leads) leaders.add(child);
  return child;
}

/** Asks a client to end, and a second later ends it. */
export function stopProcess(child: ClientProcess): void {
  const leads = leaders.has(child);
  const hasEnded = child.exitCode !== null || child.signalCode !== null;
  if (stopping.has(child) || (!leads && hasEnded)) return;
  stopping.add(child);
  signalClient(child, "SIGTERM", leads);
  const timer = setTimeout(() => signalClient(child, "SIGKILL", leads), KILL_AFTER_MS).unref();
  // A group's timer stays: what its leader leaves behind has to end too.
  if (!leads) child.once("close", () => clearTimeout(timer));
}

function signalClient(child: ClientProcess, signal: "SIGTERM" | "SIGKILL", leads: boolean): void {
  const { pid } = child;
  if (leads && pid !== undefined) {
    try {
      process.kill(-pid, signal);
      return;
    } catch {
      // The group is gone.
    }
  }
  if (process.platform === "win32" && pid !== undefined) {
    execFile("taskkill", ["/pid", String(pid), "/T", "/F"], { windowsHide: true }, (error) => {
      if (error) child.kill(signal);
    });
    return;
  }
  child.kill(signal);
}

/** What a client prints until it ends well. */
export function collectProcess(
  child: ClientProcess,
  { signal, input, timeoutMs = EXEC_TIMEOUT_MS }: ExecOptions = {},
): Promise<string> {
  return new Promise((resolve, reject) => {
    let output = "";
    let errors = "";
    let isOver = false;
    const end = (settle: () => void) => {
      if (isOver) return;
      isOver = true;
      clearTimeout(timer);
      signal?.removeEventListener("abort", cancel);
      stopProcess(child);
      settle();
    };
    const fail = (error: Error) => end(() => reject(error));
    const cancel = () => fail(remoteCancelled());
    const timer = setTimeout(() => fail(new Error("Remote command timed out")), timeoutMs).unref();

    child.stdout.setEncoding("utf8").on("data", (text: string) => {
      output += text;
      if (output.length > MAX_OUTPUT_CHARACTERS) {
        fail(new Error("Remote command output exceeded its limit"));
      }
    });
    child.stderr.setEncoding("utf8").on("data", (text: string) => {
      errors = (errors + text).slice(-KEPT_ERROR_CHARACTERS);
    });
    child.on("error", fail);
    child.stdin.on("error", (error: NodeJS.ErrnoException) => {
      // A closed pipe is no failure: the command has read as much as it wanted.
      if (error.code !== "EPIPE") fail(error);
    });
    child.on("close", (code) => {
      if (code === 0) end(() => resolve(output));
      else {
        // A host that refuses the login may say so in the normal output.
        const reason = errors.trim() || output.trim().slice(-KEPT_ERROR_CHARACTERS);
        fail(new Error(`Remote command failed (${code ?? "disconnected"}): ${reason}`));
      }
    });
    if (signal?.aborted) {
      cancel();
      return;
    }
    signal?.addEventListener("abort", cancel, { once: true });
    child.stdin.end(input);
  });
}
