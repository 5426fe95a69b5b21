import { createHash } from "node:crypto";
import { statSync } from "node:fs";
import { dirname, resolve } from "node:path";
import { brandId } from "../../shared/brand/brand-record.ts";
import { t } from "../../shared/language/ui-language.ts";
import {
  acquirePlace,
  JSON_LOCK_TIMEOUT_MS,
  type LockBroker,
  type LockCell,
  type LockPlace,
  PLACE_UNAVAILABLE,
  releasePlace,
  startLockBroker,
} from "./lock-broker.ts";
import { ensureDir } from "./state-directory.ts";
import { isTakenByOthers } from "./taken-by-others.ts";

/**
 * Below the ports that the system gives to servers and connections that ask for any: one of them would look like a lock
 * that is never released.
 */
const JSON_LOCK_PORT_FIRST = 32_768;
const JSON_LOCK_PORT_COUNT = 8192;
const JSON_LOCK_PORT_ATTEMPTS = 8;
const JSON_LOCK_PORT_STRIDE = 2039;

/** Refuses asynchronous operations: the lock ends when the operation returns, so the rest would run without it. */
export type Finished<T> = T extends PromiseLike<unknown> ? never : T;

/** The locks of this process. Only the thread that uses the state files changes them. */
const held = { identities: new Set<string>(), places: new Set<LockPlace>() };

/** Brokers of earlier locks, kept since a thread starts slowly. Each serves one lock at a time. */
const idleBrokers: LockBroker[] = [];

/** Whether another user's program keeps names of our locks. Then it is no use to wait long for one. */
let isDisturbed = false;
const DISTURBED_TIMEOUT_MS = 250;

/** Starts a broker in advance, so that the first lock need not wait for its thread. */
export function prepareFileLock(): void {
  idleBrokers.push(startLockBroker());
}

/**
 * Runs `operation` under the lock of `file`, and blocks the thread until that is free. The file need not exist: any
 * path can identify what is guarded. Locks of the same file may be nested.
 */
export function withJsonFileLock<T>(
  file: string,
  operation: () => Finished<T>,
  { ensureDirectory = true }: { ensureDirectory?: boolean } = {},
): T {
  const identity = lockIdentity(file);
  if (held.identities.has(identity)) return operation();
  if (ensureDirectory) ensureDir(dirname(file));

  const lock = acquireJsonLock(file);
  held.identities.add(identity);
  if (lock !== "shared") held.places.add(lock.place);
  const release = () => {
    held.identities.delete(identity);
    if (lock === "shared") return;
    held.places.delete(lock.place);
    releaseJsonLock(lock);
  };
  let result: T;
  try {
    result = operation();
  } catch (error) {
    try {
      release();
    } catch {
      // The lock's thread has ended. The operation's own error is the one to report.
    }
    throw error;
  }
  release();
  return result;
}

/**
 * The names or ports that stand for a file, the same in every process. Names are preferred, since ordinary servers
 * take ports. They include the folder's inode number, so that other users can't guess them.
 */
export function lockPlaces(file: string, platform: string = process.platform): LockPlace[] {
  if (platform !== "linux" && platform !== "win32") return jsonLockPorts(file);
  const { ino } = statSync(dirname(resolve(file)), { throwIfNoEntry: false }) ?? { ino: 0 };
  const name = createHash("sha256")
    .update(`${brandId()}-json-lock\0${ino}\0${lockIdentity(file)}`)
    .digest("hex");
  // On Linux a name that begins with a zero byte is no file and disappears with its process.
  return [platform === "linux" ? `\0${name}` : `\\\\.\\pipe\\${name}`];
}

/** The ports that stand for a file on systems without such names. */
export function jsonLockPorts(file: string): number[] {
  const digest = createHash("sha256")
    .update(`${brandId()}-json-lock\0${lockIdentity(file)}`)
    .digest();
  const start = digest.readUInt16BE(0);
  return Array.from(
    { length: JSON_LOCK_PORT_ATTEMPTS },
    (_, attempt) => JSON_LOCK_PORT_FIRST + ((start + attempt * JSON_LOCK_PORT_STRIDE) % JSON_LOCK_PORT_COUNT),
  );
}

interface JsonLock {
  place: LockPlace;
  cell: LockCell;
  broker: LockBroker;
}

/**
 * Takes the first place that the system permits. "shared" when this process already holds it for another file, or when
 * another user's program keeps it: otherwise that program could prevent every change to the file.
 */
export function acquireJsonLock(
  file: string,
  askFor = acquirePlace,
  timeoutMs = isDisturbed ? DISTURBED_TIMEOUT_MS : JSON_LOCK_TIMEOUT_MS,
): JsonLock | "shared" {
  let broker: LockBroker | undefined;
  try {
    for (const place of lockPlaces(file)) {
      if (held.places.has(place)) {
        if (broker) idleBrokers.push(broker);
        return "shared";
      }
      broker ??= idleBrokers.pop() ?? startLockBroker();
      const cell = askFor(broker, place, timeoutMs);
      if (cell !== PLACE_UNAVAILABLE) return { place, cell, broker };
    }
    throw new Error(t(`Não foi possível reservar ${file}.`, `Couldn't reserve ${file}.`));
  } catch (error) {
    void broker?.terminate();
    if (lockPlaces(file).some(isTakenByOthers)) {
      isDisturbed = true;
      return "shared";
    }
    if (timeoutMs < JSON_LOCK_TIMEOUT_MS) return acquireJsonLock(file, askFor, JSON_LOCK_TIMEOUT_MS);
    throw error;
  }
}

function releaseJsonLock({ cell, broker }: JsonLock): void {
  try {
    if (releasePlace(cell)) idleBrokers.push(broker);
    // This happens on a busy machine. The lock ends with its thread, and the operation was done under it.
    else void broker.terminate();
  } catch (error) {
    void broker.terminate();
    throw error;
  }
}

function lockIdentity(file: string): string {
  const path = resolve(file);
  return process.platform === "win32" ? path.toLowerCase() : path;
}
