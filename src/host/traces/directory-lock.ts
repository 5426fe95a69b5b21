import { randomUUID } from "node:crypto";
import { lstatSync, mkdirSync, rmSync, type Stats, writeFileSync } from "node:fs";
import { join } from "node:path";
import { asRecord } from "../../shared/text/json-values.ts";
import { isRunning } from "../state/running-process.ts";
import { readBounded } from "./trace-directory.ts";

const MAX_LOCK_AGE_MS = 5000;
const MAX_OWNER_BYTES = 256;

/** Somebody else holds the traces at this moment. */
export class ExecutionTraceBusyError extends Error {}

// The locks of this very process. A restarted container may have the process id of the one that crashed.
const held = new Set<string>();

/** Runs `action` while no other process touches the traces, or throws at once. Not to be nested. */
export function locked<Result>(directory: string, action: () => Result): Result {
  const lock = join(directory, ".lock");
  if (held.has(lock)) throw busy();
  takeLock(lock);
  const mine = lstatSync(lock);
  held.add(lock);
  const owner = JSON.stringify({ pid: process.pid, token: randomUUID() });
  let isOwned = false;
  try {
    writeFileSync(join(lock, "owner"), owner, { flag: "wx", mode: 0o600 });
    isOwned = true;
    return action();
  } finally {
    held.delete(lock);
    releaseLock(lock, mine, isOwned ? owner : null);
  }
}

function takeLock(lock: string): void {
  if (createFolder(lock)) return;
  const found = statusOf(lock);
  if (!found) throw new ExecutionTraceBusyError("Execution trace lock was released");
  if (!found.isDirectory()) throw new Error("Unsafe trace lock");
  if (!isOld(found) || !isAbandoned(lock)) throw busy();
  // Whoever creates this folder clears the lock away; another one finds the storage busy.
  const reap = join(lock, "reap");
  if (!createFolder(reap)) {
    const rival = statusOf(reap);
    if (rival && isOld(rival)) rmSync(reap, { recursive: true, force: true });
    throw busy();
  }
  const current = statusOf(lock);
  if (!current || !isSameFolder(current, found)) {
    rmSync(reap, { recursive: true, force: true });
    throw busy();
  }
  rmSync(lock, { recursive: true, force: true });
  if (!createFolder(lock)) throw busy();
}

function isAbandoned(lock: string): boolean {
  let record: unknown;
  try {
    record = JSON.parse(readBounded(join(lock, "owner"), MAX_OWNER_BYTES));
  } catch {
    return true;
  }
  if (record === null) return true;
  const pid = typeof record === "number" ? record : asRecord(record)?.pid;
  if (!Number.isInteger(pid) || (pid as number) <= 0) return false;
  return pid === process.pid || !isRunning(pid as number);
}

/** Leaves a lock alone that has gone to somebody else. */
function releaseLock(lock: string, mine: Stats, owner: string | null): void {
  try {
    if (!isSameFolder(lstatSync(lock), mine)) return;
    if (owner !== null && readBounded(join(lock, "owner"), MAX_OWNER_BYTES) !== owner) return;
    rmSync(lock, { recursive: true, force: true });
  } catch {
    // What is left of it is cleared away once it is old.
  }
}

/** False when it exists already, or what it belongs into has just gone. */
function createFolder(path: string): boolean {
  try {
    mkdirSync(path, { mode: 0o700 });
    return true;
  } catch (error) {
    if (["EEXIST", "ENOENT"].includes((error as NodeJS.ErrnoException).code ?? "")) return false;
    throw error;
  }
}

function statusOf(path: string): Stats | null {
  return lstatSync(path, { throwIfNoEntry: false }) ?? null;
}

const isOld = ({ mtimeMs }: Stats) => Date.now() - mtimeMs > MAX_LOCK_AGE_MS;
const isSameFolder = (one: Stats, other: Stats) => one.dev === other.dev && one.ino === other.ino;
const busy = () => new ExecutionTraceBusyError("Execution trace storage is busy");
