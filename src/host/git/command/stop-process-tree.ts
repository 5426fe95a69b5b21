import { type ChildProcess, execFile } from "node:child_process";
import { setTimeout as wait } from "node:timers/promises";

const TASKKILL_TIMEOUT_MS = 10_000;
const LOOK_MS = 50;

/**
 * Stops a process and everything it has started. Except on Windows, the process must lead its own group: the group is
 * asked to end, and what is left after the grace time is killed.
 */
export async function stopProcessTree(
  child: ChildProcess,
  graceMs: number,
  platform = process.platform,
  run: typeof execFile = execFile,
): Promise<void> {
  const { pid } = child;
  if (pid === undefined) return;
  if (platform === "win32") {
    await new Promise<void>((done) => {
      run("taskkill", ["/PID", String(pid), "/T", "/F"], { timeout: TASKKILL_TIMEOUT_MS }, () => done());
    });
    child.kill("SIGKILL");
    return;
  }
  if (graceMs > 0) {
    // The same signal as Ctrl+C: hooks that have set aside the person's other changes restore them then.
    signalGroup(pid, "SIGINT");
    const end = performance.now() + graceMs;
    while (performance.now() < end && signalGroup(pid, 0)) await wait(LOOK_MS);
  }
  signalGroup(pid, "SIGKILL");
}

/** Sends a signal to a group; false when the group no longer exists. */
function signalGroup(leader: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(-leader, signal);
  } catch {
    return false;
  }
}
