import { randomUUID } from "node:crypto";
import { mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { withJsonFileLock } from "../../host/state/json-file.ts";
import { isRunning } from "../../host/state/running-process.ts";

/** For this long, a lock folder without an owner may be one that is just being created. */
const UNOWNED_FOR_MS = 30_000;

/**
 * Makes this process the only daemon for a folder, until the answered function is called. A daemon is recognised by
 * the workspace id on its command line.
 */
export function claimDaemon(lock: string, workspaceId: string): (() => void) | undefined {
  const owner = join(lock, "owner");
  const identity = `${process.pid}:${randomUUID()}`;
  const isClaimed = withJsonFileLock(`${lock}.json`, () => {
    if (isHeld(lock, owner, workspaceId)) return false;
    rmSync(lock, { recursive: true, force: true });
    mkdirSync(lock, { mode: 0o700 });
    writeFileSync(owner, identity, { flag: "wx", mode: 0o600 });
    return true;
  });
  if (!isClaimed) return undefined;
  return () =>
    withJsonFileLock(`${lock}.json`, () => {
      if (readOwner(owner) === identity) rmSync(lock, { recursive: true, force: true });
    });
}

function isHeld(lock: string, owner: string, workspaceId: string): boolean {
  const status = statSync(lock, { throwIfNoEntry: false });
  if (!status) return false;
  const pid = Number(readOwner(owner).split(":")[0]);
  if (Number.isInteger(pid) && pid > 1) return isRunning(pid) && isDaemonOf(workspaceId, pid);
  return Date.now() - status.mtimeMs < UNOWNED_FOR_MS;
}

/** After a power failure or a restart of the container, another process may have the same id. */
function isDaemonOf(workspaceId: string, pid: number): boolean {
  if (process.platform !== "linux") return true;
  try {
    return readFileSync(`/proc/${pid}/cmdline`, "utf8").includes(workspaceId);
  } catch {
    return false;
  }
}

function readOwner(owner: string): string {
  try {
    return readFileSync(owner, "utf8");
  } catch {
    return "";
  }
}
