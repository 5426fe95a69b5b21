import { readFileSync } from "node:fs";

/** Whether a process of this number runs, whoever it belongs to. */
export function isRunning(processId: number): boolean {
  if (!Number.isSafeInteger(processId) || processId <= 1) return false;
  try {
    return process.kill(processId, 0) && !hasEnded(processId);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "EPERM";
  }
}

/** The system keeps the number of a process until its parent has asked how it ended. In containers often nobody does. */
function hasEnded(processId: number): boolean {
  if (process.platform !== "linux") return false;
  try {
    return /\) [ZX] [^)]*$/.test(readFileSync(`/proc/${processId}/stat`, "utf8"));
  } catch {
    return false;
  }
}
