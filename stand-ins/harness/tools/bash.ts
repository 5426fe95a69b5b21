import { type ChildProcess, spawn } from "node:child_process";
import { StringDecoder } from "node:string_decoder";
import { fileAt } from "../../../src/host/files/path-containment.ts";
import { asRecord, type JsonRecord } from "../../../src/shared/text/json-values.ts";
import { type ToolResult, textResult } from "../conversation/records.ts";
import type { CallSurroundings } from "./native-tools.ts";

/** Errors are usually at the beginning or the end of an output. */
const MAX_HEAD = 8_000;
const MAX_TAIL = 24_000;
const MAX_WAIT_MS = 2 ** 31 - 1;
const REPORT_EVERY_MS = 100;
const DEFAULT_TIMEOUT_SECONDS = 600;
/** How long to wait for output after the command has ended. Programs that it left running keep the pipe open. */
const LAST_OUTPUT_MS = 250;
/** The time that a stopped command has to clean up. */
const LAST_WORK_MS = 1000;
/** The agent's own settings and keys are hidden from the commands that it runs. */
const PRIVATE = /^(?:VORQ_|PI_|OMP_|STANDIN_)/i;

/** Told when a command starts a process group, and when that group has ended. */
export type CommandGuard = (change: "+" | "-", group: number) => void;

const onWindows = process.platform === "win32";

export async function runCommand(args: JsonRecord, surroundings: CallSurroundings): Promise<ToolResult> {
  const { cwd, signal, report, guard } = surroundings;
  const seconds = Number(args.timeout ?? DEFAULT_TIMEOUT_SECONDS);
  const child = spawn(String(args.command), {
    shell: onWindows || "bash",
    cwd: fileAt(String(args.cwd ?? "."), cwd),
    env: { ...publicEnvironment(), ...(asRecord(args.env) as NodeJS.ProcessEnv | null) },
    stdio: ["ignore", "pipe", "pipe"],
    // A separate process group, so that the command can be ended with everything that it has started.
    detached: !onWindows,
    windowsHide: true,
  });
  const output = collectOutput(child, report);
  const group = child.pid;
  if (group) guard("+", group);
  const stop = () => endGroup(child);
  let late = false;
  const timer = setTimeout(
    () => {
      late = true;
      stop();
    },
    Math.min(seconds * 1000, MAX_WAIT_MS),
  );
  signal.addEventListener("abort", stop, { once: true });
  try {
    const ending = await ended(child);
    const text = output();
    if (group && !isAlive(-group)) guard("-", group);
    const remark = late ? `ended after ${seconds} seconds` : ending;
    if (!remark) return textResult(text || "(no output)");
    return {
      ...textResult(`${text}${text === "" || text.endsWith("\n") ? "" : "\n"}[${remark}]`),
      isError: true,
    };
  } finally {
    clearTimeout(timer);
    signal.removeEventListener("abort", stop);
  }
}

/** Resolves to an error text, or to undefined. */
function ended(child: ChildProcess): Promise<string | undefined> {
  return new Promise((resolveEnd, reject) => {
    child.on("error", reject);
    child.on("exit", (code, signal) => {
      const ending = code === 0 ? undefined : signal ? `ended by ${signal}` : `exit code ${code}`;
      const wait = setTimeout(() => resolveEnd(ending), LAST_OUTPUT_MS);
      child.on("close", () => {
        clearTimeout(wait);
        resolveEnd(ending);
      });
    });
  });
}

/** Collects both streams, keeps the beginning and the end, and reports the output while the command runs. */
function collectOutput(child: ChildProcess, report: (output: string) => void): () => string {
  let head = "";
  let text = "";
  let dropped = 0;
  let waiting: NodeJS.Timeout | undefined;
  const whole = () => (dropped > 0 ? `${head}\n[${dropped} characters left out]\n${text}` : head + text);
  for (const stream of [child.stdout, child.stderr]) {
    const decoder = new StringDecoder("utf8");
    stream?.on("data", (chunk: Buffer) => {
      const line = text.lastIndexOf("\n") + 1;
      text = text.slice(0, line) + lastStates(text.slice(line) + decoder.write(chunk));
      const room = head === "" ? MAX_HEAD : 0;
      if (text.length > room + 2 * MAX_TAIL) {
        head += text.slice(0, room);
        dropped += text.length - room - MAX_TAIL;
        text = text.slice(-MAX_TAIL);
      }
      waiting ??= setTimeout(() => {
        waiting = undefined;
        report(whole());
      }, REPORT_EVERY_MS);
    });
  }
  return () => {
    clearTimeout(waiting);
    // Keep reading the pipe and ignore the data: a server left in the background would end if it were closed.
    for (const stream of [child.stdout, child.stderr]) stream?.removeAllListeners("data").resume();
    return whole();
  };
}

/** Of lines that a program has written again and again, such as a progress bar, only the last state is kept. */
function lastStates(text: string): string {
  if (!text.includes("\r")) return text;
  const lines = text.split("\n");
  // A carriage return at the end may belong to a line end.
  return lines.map((line) => line.slice(line.lastIndexOf("\r", line.length - 2) + 1)).join("\n");
}

function publicEnvironment(): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(process.env).filter(([name]) => !PRIVATE.test(name)));
}

function endGroup({ pid }: ChildProcess): void {
  if (!pid) return;
  if (onWindows) {
    spawn("taskkill", ["/pid", String(pid), "/t", "/f"], { windowsHide: true });
    return;
  }
  const tell = (signal: NodeJS.Signals) => {
    try {
      process.kill(-pid, signal);
    } catch {
      // The command has just ended by itself.
    }
  };
  // SIGTERM first: git, for instance, then removes its lock.
  tell("SIGTERM");
  setTimeout(() => tell("SIGKILL"), LAST_WORK_MS).unref();
}

function isAlive(target: number): boolean {
  try {
    process.kill(target, 0);
    return true;
  } catch {
    return false;
  }
}

/** Remembers process groups and ends them once its input closes, however this process ends. */
const GUARD = `
groups=" "
while read -r change group; do
  case $change in
    +) groups="$groups$group " ;;
    -) groups="\${groups%% $group *} \${groups#* $group }" ;;
  esac
done
for group in $groups; do kill -s KILL -- "-$group" 2>/dev/null; done
`;

/** The host may kill this process at any time, and the commands that it started must then end too. */
export function createCommandGuard(): CommandGuard {
  let watcher: ChildProcess | undefined;
  return (change, group) => {
    if (onWindows) return;
    if (!watcher) {
      watcher = spawn("sh", ["-c", GUARD], { stdio: ["pipe", "ignore", "ignore"], detached: true });
      // Without this watcher commands still run, but are only ended by an abort.
      watcher.on("error", () => {});
      watcher.stdin?.on("error", () => {});
      watcher.unref();
    }
    watcher.stdin?.write(`${change} ${group}\n`);
  };
}
