import { isRunning } from "../../../state/running-process.ts";

/** Whether the owner of a record may still be at work on it. */
export type OwnerTest = (pid: number, ownerId: string) => boolean;

/** Only a process that surely is gone counts as dead, and the first of a container is not told from one of another. */
export const subagentOwnerAlive: OwnerTest = (pid) => pid <= 1 || isRunning(pid);
