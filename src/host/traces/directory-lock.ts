import { randomUUID } from "node:crypto";
import { lstatSync, mkdirSync, rmSync, type Stats, writeFileSync } from "node:fs";
import { join } from "node:path";
import { asRecord } from "../../shared/text/json-values.ts";
import { isRunning } from "../state/running-process.ts";
import { readBounded } from "./trace-directory.ts";

const MAX_LOCK_AGE_MS = 5000;
const MAX_OWNER_BYTES = 256;

/** Another process is using the traces. */
export class ExecutionTraceBusyError extends Error {}

// The locks of this process. They are noted because after a crash, a restarted container may have the same process
// id.
const held = new Set<string>();

/** Runs `action` while no other process uses the traces; throws at once when one does. Must not be nested. */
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
  // Only the process that creates this folder removes the abandoned lock; others report that the storage is busy.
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

/** Releases the lock, unless another process has taken it over. */
function releaseLock(lock: string, mine: Stats, owner: string | null): void {
  try {
    if (!isSameFolder(lstatSync(lock), mine)) return;
    if (owner !== null && readBounded(join(lock, "owner"), MAX_OWNER_BYTES) !== owner) return;
    rmSync(lock, { recursive: true, force: true });
  } catch {
    // The remains are removed later, when they are old enough.
  }
}

/** False when the folder exists already or its parent has just been removed. */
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
