import type { ChildProcess } from "node:child_process";
import { cutUtf8 } from "../../shared/text/cut-text.ts";
import { openOutputPipes, startWithPipes } from "../streams/output-pipe.ts";

/** How long streams may stay open once their process was stopped. */
const STOP_GRACE_MS = 250;

export type HookRunStatus =
  "success" | "failed" | "timeout" | "output-limit" | "cancelled" | "unavailable" | "changed";

export interface HookOutcome {
  status: HookRunStatus;
  exitCode?: number;
  output?: string;
}

interface HookProcessLimits {
  signal?: AbortSignal | undefined;
  timeoutMs: number;
  maxOutputBytes: number;
  /** Text for the process's standard input. */
  input?: string;
}

/** Runs a program without the host's environment and ends everything that it started. Never fails. */
export async function runHookProcess(
  command: string,
  args: readonly string[],
  environment: Record<string, string>,
  cwd: string,
  { signal, timeoutMs, maxOutputBytes, input = "" }: HookProcessLimits,
): Promise<HookOutcome> {
  if (signal?.aborted) return { status: "cancelled" };
  const pipes = await openOutputPipes(1);
  return new Promise((resolve) => {
    let started: ReturnType<typeof startWithPipes>;
    try {
      const options = { cwd, env: environment, detached: true, stdin: "pipe" } as const;
      started = startWithPipes(pipes, command, args, options);
    } catch {
      return resolve({ status: "unavailable" });
    }
    const { child, outputs, closed } = started;
    const chunks: Buffer[] = [];
    let size = 0;
    let reason: HookRunStatus | undefined;
    let isFinished = false;
    let grace: NodeJS.Timeout | undefined;

    const finish = (exitCode: number | null) => {
      if (isFinished) return;
      isFinished = true;
      clearTimeout(timer);
      clearTimeout(grace);
      signal?.removeEventListener("abort", cancel);
      kill(child);
      for (const stream of [child.stdin, ...outputs]) stream?.destroy();
      // Cut after decoding, which can make the text longer.
      const output = cutUtf8(Buffer.concat(chunks).toString("utf8"), maxOutputBytes);
      resolve({
        status: reason ?? (exitCode === 0 ? "success" : "failed"),
        ...(exitCode !== null && { exitCode }),
        ...(output !== "" && { output }),
      });
    };
    const stop = (why: HookRunStatus) => {
      if (reason || isFinished) return;
      reason = why;
      kill(child);
      grace = setTimeout(() => finish(child.exitCode), STOP_GRACE_MS);
    };
    const cancel = () => stop("cancelled");
    const timer = setTimeout(() => stop("timeout"), timeoutMs);
    if (signal?.aborted) cancel();
    else signal?.addEventListener("abort", cancel, { once: true });

    const collect = (chunk: Buffer) => {
      if (size < maxOutputBytes) chunks.push(chunk.subarray(0, maxOutputBytes - size));
      size += chunk.length;
      if (size > maxOutputBytes) stop("output-limit");
    };
    for (const output of outputs) output.on("data", collect);
    // The program may end without reading its input.
    child.stdin?.on("error", () => {}).end(input);
    child.on("error", () => {
      if (child.pid !== undefined) return;
      reason = "unavailable";
      finish(null);
    });
    // Programs that it left running would keep the streams open.
    child.on("exit", () => kill(child));
    child.on("close", (exitCode) => closed.then(() => finish(exitCode)));
  });
}

/** Kills the process's group, and the process itself in case it has left the group. */
function kill(child: ChildProcess): void {
  const { pid } = child;
  if (pid === undefined) return;
  try {
    process.kill(-pid, "SIGKILL");
  } catch {
    // The group is gone.
  }
  child.kill("SIGKILL");
}
