import { uptime } from "node:os";
import { isRunning } from "../../../state/running-process.ts";

/** Whether the owner of a record, since `ownedAt`, may still be working on it. */
export type OwnerTest = (pid: number, ownerId: string, ownedAt: number) => boolean;

/**
 * If the process might still exist, it counts as alive. An owner from before the last restart is gone, although
 * another process may have its id now.
 */
export const subagentOwnerAlive: OwnerTest = (pid, _ownerId, ownedAt) =>
  ownedAt >= possibleSince(pid) && (pid <= 1 || isRunning(pid));

/** The earliest possible start of the process that has this id now. */
const possibleSince = (pid: number) =>
  pid === process.pid ? Math.floor(performance.timeOrigin) : Date.now() - uptime() * 1000;
