import { randomUUID } from "node:crypto";
import {
  type BigIntStats,
  chmodSync,
  closeSync,
  constants,
  fchmodSync,
  fstatSync,
  lstatSync,
  mkdirSync,
  openSync,
  readFileSync,
} from "node:fs";
import { join, resolve } from "node:path";
import { writePrivateFile } from "../files/private-file.ts";

// Windows has neither flag; there only the comparison of the found file with the opened one protects.
const NO_FOLLOW = (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

/** The folder of all traces, closed to other users with all its parents. */
export function traceDirectory(root: () => string): string {
  let directory = resolve(root());
  privateDirectory(directory);
  for (const name of ["diagnostics", "execution-traces"]) {
    directory = join(directory, name);
    privateDirectory(directory);
  }
  return directory;
}

/** Reads a file in the folder; throws when it was replaced by another one. */
export function readBounded(path: string, maximum: number): string {
  const found = regularFile(path);
  const descriptor = openSync(path, constants.O_RDONLY | NO_FOLLOW);
  try {
    const opened = fstatSync(descriptor, { bigint: true });
    if (!isPlainFile(opened) || !isSameFile(opened, found) || opened.size > maximum) {
      throw new Error("Unsafe or oversized trace file");
    }
    fchmodSync(descriptor, 0o600);
    return readFileSync(descriptor, "utf8");
  } finally {
    closeSync(descriptor);
  }
}

export function writeAtomic(path: string, value: object): void {
  writePrivateFile(path, JSON.stringify(value), `${path}.${randomUUID()}.tmp`);
}

/** Opens a trace's event log for writing. A new one must not exist yet. */
export function openEventLog(path: string, isNew: boolean): number {
  const create = isNew ? constants.O_CREAT | constants.O_EXCL : 0;
  return openSync(path, constants.O_RDWR | NO_FOLLOW | create, 0o600);
}

/** The status of a regular file without a second name; throws for anything else. */
export function regularFile(path: string): BigIntStats {
  const status = lstatSync(path, { bigint: true });
  if (!isPlainFile(status)) throw new Error("Unsafe trace file");
  return status;
}

export const isPlainFile = (status: BigIntStats) => status.isFile() && status.nlink === 1n;

export type FileIdentity = Pick<BigIntStats, "dev" | "ino" | "birthtimeNs">;

export function isSameFile(one: FileIdentity, other: FileIdentity): boolean {
  return one.dev === other.dev && one.ino === other.ino && one.birthtimeNs === other.birthtimeNs;
}

function privateDirectory(path: string): void {
  mkdirSync(path, { recursive: true, mode: 0o700 });
  if (!lstatSync(path).isDirectory()) throw new Error("Unsafe trace directory");
  if (process.platform === "win32") {
    // On Windows a folder can't be opened as a file.
    chmodSync(path, 0o700);
    return;
  }
  const descriptor = openSync(path, constants.O_RDONLY | constants.O_DIRECTORY | NO_FOLLOW);
  try {
    fchmodSync(descriptor, 0o700);
  } finally {
    closeSync(descriptor);
  }
}
