import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { statSync } from "node:fs";
import { sep } from "node:path";
import type { Readable } from "node:stream";
import { StringDecoder } from "node:string_decoder";
import { setTimeout as sleep } from "node:timers/promises";
import { fileAt } from "../../../src/host/files/path-containment.ts";
import { openOutputPipes, startWithPipes } from "../../../src/host/streams/output-pipe.ts";
import { deferred } from "../../../src/host/waiting/deferred.ts";
import { asRecord, type JsonRecord } from "../../../src/shared/text/json-values.ts";
import { shellWord } from "../../../src/shared/text/shell-word.ts";
import { type ToolResult, textResult } from "../conversation/records.ts";
import type { CallSurroundings } from "./native-tools.ts";

/** Errors are usually at the beginning or the end of an output. */
const MAX_HEAD = 8_000;
const MAX_TAIL = 24_000;
/**
 * Some programs also colour what no terminal shows, and compilers clear the rest of the line after each colour. The model
 * would read more of these signs than words.
 */
const COLOURS = /\x1b\[[\d;:]*[mK]/g;
const MAX_WAIT_MS = 2 ** 31 - 1;
const REPORT_EVERY_MS = 100;
const DEFAULT_TIMEOUT_SECONDS = 600;
/** How long to wait for output after the command has ended. Programs that it left running keep the pipe open. */
const LAST_OUTPUT_MS = 250;
/** The time that a stopped command has to clean up. */
const LAST_WORK_MS = 1000;
/** The agent's own settings and keys are hidden from the commands that it runs. */
const PRIVATE = /^(?:VORQ_|PI_|OMP_|STANDIN_)/i;

/**
 * Told when a command starts a process group, when that group has ended, and when the command has ended and left others
 * of the group running, such as a server.
 */
export type CommandGuard = (change: "+" | "-" | "left", group: number) => void;

const onWindows = process.platform === "win32";

/** Gives git the editors of the person's own environment again. */
const OWN_EDITORS = ["VISUAL", "EDITOR"].map((name) => {
  const own = process.env[name];
  return own === undefined ? `unset ${name}` : `export ${name}=${shellWord(own)}`;
});

/**
 * Nobody could use the person's editor when git opens it for a message, and git would wait for it. The person can where
 * there is a terminal: in a tmux session that the agent has started, or in an application that it has opened. An editor
 * that the command itself names needs nobody, as in "EDITOR=true git rebase --continue".
 */
const NO_EDITOR = {
  // In one line, since "docker run --env-file" and others read the output of "env" line by line.
  GIT_EDITOR: [
    "edit() { unset GIT_EDITOR",
    "editor=$(git var GIT_EDITOR)",
    `persons=$(unset GIT_CONFIG_PARAMETERS; ${OWN_EDITORS.join("; ")}; git var GIT_EDITOR)`,
    `if [ -t 0 ] || [ "$editor" != "$persons" ]; then eval "$editor \\"\\$@\\""`,
    "else echo 'There is no editor here. GIT_EDITOR=true keeps the text as it is.' >&2",
    "false",
    "fi",
    "}",
    "edit",
  ].join("; "),
};

/** Waits for a line before it becomes the command. If this process is killed first, the command never starts. */
const WAITING = 'read -r go && exec bash -c "$0" </dev/null';
/**
 * The same for a command that looks for programs by their command lines. The one of its own shell must not contain it:
 * "pkill -f server.js; npm start" would end itself, and "while pgrep -f build.sh; do sleep 1; done" would never end.
 */
const SEEKING = `read -r go && exec bash -c 'eval "unset SEEKING; $SEEKING"' </dev/null`;

export async function runCommand(args: JsonRecord, surroundings: CallSurroundings): Promise<ToolResult> {
  const { cwd, signal, report, guard } = surroundings;
  const seconds = Number(args.timeout ?? DEFAULT_TIMEOUT_SECONDS);
  const command = String(args.command);
  const seeks = !onWindows && /\bp(?:kill|grep)\b/.test(command);
  const shellWords = seeks ? ["-c", SEEKING] : ["-c", WAITING, command];
  const [program, words] = onWindows ? [command, []] : ["sh", shellWords];
  const folder = fileAt(String(args.cwd ?? "."), cwd);
  // Without a folder the system would say that there is no shell.
  statSync(`${folder}${sep}.`);
  const { child, outputs, closed } = startWithPipes(await openOutputPipes(1), program, words, {
    shell: onWindows,
    cwd: folder,
    env: {
      ...publicEnvironment(),
      ...NO_EDITOR,
      ...(asRecord(args.env) as NodeJS.ProcessEnv | null),
      ...(seeks && { SEEKING: command }),
    },
    stdin: onWindows ? "ignore" : "pipe",
    // A separate process group, so that the command can be ended with everything that it has started.
    detached: !onWindows,
    windowsHide: true,
  });
  const output = collectOutput(outputs, report);
  const group = child.pid;
  if (group) guard("+", group);
  const mayBegin = !signal.aborted;
  child.stdin?.on("error", () => {}).end(mayBegin ? "\n" : "");
  let late = false;
  let timer: NodeJS.Timeout | undefined;
  const { promise: leftOpen, resolve: leave } = deferred<string>();
  const stop = () => {
    endGroup(child);
    clearTimeout(timer);
    // A program that was started with sudo goes on: it belongs to another user.
    timer = setTimeout(leave, 3 * LAST_WORK_MS, "can't be ended: still running");
  };
  const end = () => {
    if (group && hasWindow(group)) return leave(`still open after ${seconds} seconds`);
    late = true;
    stop();
  };
  timer = setTimeout(end, Math.min(seconds * 1000, MAX_WAIT_MS));
  signal.addEventListener("abort", stop, { once: true });
  try {
    const ending = await Promise.race([ended(child, closed), leftOpen]);
    const text = output().replace(COLOURS, "");
    if (group && !isAlive(-group)) guard("-", group);
    else if (group && !late && !signal.aborted) guard("left", group);
    // Only its shell has ended, with an error that would look like the command's.
    if (!mayBegin) signal.throwIfAborted();
    const hasEnded = child.exitCode !== null || child.signalCode !== null;
    const remark = late && hasEnded ? `ended after ${seconds} seconds` : ending;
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
function ended(child: ChildProcess, closed: Promise<unknown>): Promise<string | undefined> {
  return new Promise((resolveEnd, reject) => {
    child.on("error", reject);
    child.on("exit", (code, signal) => {
      const ending = code === 0 ? undefined : signal ? `ended by ${signal}` : `exit code ${code}`;
      void Promise.race([closed, sleep(LAST_OUTPUT_MS)]).then(() => resolveEnd(ending));
    });
  });
}

/** Collects the output, keeps the beginning and the end, and reports the output while the command runs. */
function collectOutput(streams: readonly Readable[], report: (output: string) => void): () => string {
  let head = "";
  let text = "";
  let dropped = 0;
  let waiting: NodeJS.Timeout | undefined;
  const whole = () => (dropped > 0 ? `${head}\n[${dropped} characters left out]\n${text}` : head + text);
  for (const stream of streams) {
    const decoder = new StringDecoder("utf8");
    stream.on("data", (chunk: Buffer) => {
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
    for (const stream of streams) if (!stream.destroyed) ignoreRest(stream);
    return whole();
  };
}

/** A server left in the background ends when it writes and nobody reads, so another process does, also after this one. */
function ignoreRest(stream: Readable): void {
  stream.removeAllListeners("data");
  if (onWindows) {
    stream.resume();
    return;
  }
  const reader = spawn("cat", {
    stdio: [stream, "ignore", "ignore"],
    detached: true,
    env: publicEnvironment(),
  });
  reader.on("error", () => {});
  reader.unref();
  stream.destroy();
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
    spawn("taskkill", ["/pid", String(pid), "/t", "/f"], { windowsHide: true }).on("error", () => {});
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

/**
 * Names those of the given process groups in which no program is connected to the person's screen. What they have written
 * in a window that the agent has opened for them would be gone with it. A browser that only runs tests has no window,
 * but may connect all the same.
 */
const WINDOWLESS = `
windowless() {
  screen=\${DISPLAY##*:}
  shown=$(ss -xpH 2>/dev/null | awk -v "screen=/(X\${screen%.*}|wayland-[0-9]+)$" '
    { ends[$6] = $0 }
    $5 ~ screen { others[$8] }
    END { for (other in others) print ends[other] }' | grep -o 'pid=[0-9]*' | cut -c5-)
  for group; do
    if ! pgrep -g "$group" | grep -qxF "$shown" ||
      grep -qszE '^--?headless' $(pgrep -g "$group" | sed 's|.*|/proc/&/cmdline|')
    then echo "$group"; fi
  done
}
`;

function hasWindow(group: number): boolean {
  if (onWindows) return false;
  const words = ["-c", `${WINDOWLESS} windowless "$1"`, "windowless", String(group)];
  return spawnSync("sh", words, { encoding: "utf8" }).stdout === "";
}

/**
 * Remembers process groups. Once its input closes, however this process ends, it ends the commands that still run. What
 * finished commands have left running ends with the workbench, whose process id is its argument. Each has time to save
 * what it holds. Those with a window stay, and so do long calculations that were started with "nohup", which has programs
 * ignore the end of their terminal (SIGHUP). One that has ended is forgotten with the next command, since the system gives
 * its number to other programs.
 */
const GUARD = `${WINDOWLESS}
running=" "
left=""
tell() { kill -s "$1" -- "-$2" 2>/dev/null; }
living() { for group; do tell 0 "$group" && echo "$group"; done; }
while read -r change group; do
  case $change in
    +) running="$running$group " ;;
    *) running="\${running%% $group *} \${running#* $group }" ;;
  esac
  case $change in left) left="$left $group" ;; esac
  left=$(living $left)
done
end() {
  [ "$1" ] || return
  groups=$(windowless "$@")
  for group in $groups; do tell TERM "$group"; done
  for second in 1 2 3 4 5 6 7 8 9 10; do
    groups=$(living $groups)
    [ "$groups" ] || return
    sleep 1
  done
  for group in $groups; do tell KILL "$group"; done
}
unprotected() {
  for group; do
    grep -qs '^SigIgn:.*[13579bdf]$' $(pgrep -g "$group" | sed 's|.*|/proc/&/status|') || echo "$group"
  done
}
end $running
while [ "$left" ] && kill -s 0 "$1" 2>/dev/null; do
  sleep 1
  left=$(living $left)
done
end $(unprotected $left)
`;

/**
 * The host may kill this process at any time, and the commands that it started must then end too. It also does so to
 * replace this process, for instance with other permissions: a server that the agent has started then goes on.
 */
export function createCommandGuard(): CommandGuard {
  let watcher: ChildProcess | undefined;
  return (change, group) => {
    if (onWindows) return;
    if (!watcher) {
      watcher = spawn("sh", ["-c", GUARD, "guard", String(process.ppid)], {
        stdio: ["pipe", "ignore", "ignore"],
        detached: true,
        env: publicEnvironment(),
      });
      // Without this watcher commands still run, but are only ended by an abort.
      watcher.on("error", () => {});
      watcher.stdin?.on("error", () => {});
      watcher.unref();
    }
    watcher.stdin?.write(`${change} ${group}\n`);
  };
}
