import { readFileSync } from "node:fs";

/** Whether a process with this id is running, also one of another user. */
export function isRunning(processId: number): boolean {
  if (!Number.isSafeInteger(processId) || processId <= 1) return false;
  try {
    return process.kill(processId, 0) && !hasEnded(processId);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "EPERM";
  }
}

/**
 * Whether the process has ended but still has its id: the system keeps it until the parent asks for the exit code,
 * which in containers often never happens.
 */
function hasEnded(processId: number): boolean {
  if (process.platform !== "linux") return false;
  try {
    return /\) [ZX] [^)]*$/.test(readFileSync(`/proc/${processId}/stat`, "utf8"));
  } catch {
    return false;
  }
}
