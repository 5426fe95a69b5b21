import { createHash } from "node:crypto";
import { statSync } from "node:fs";
import { dirname, resolve } from "node:path";
import { brandId } from "../../shared/brand/brand-record.ts";
import { t } from "../../shared/language/ui-language.ts";
import {
  acquirePlace,
  type LockBroker,
  type LockCell,
  type LockPlace,
  PLACE_UNAVAILABLE,
  releasePlace,
  startLockBroker,
} from "./lock-broker.ts";
import { ensureDir } from "./state-directory.ts";

const JSON_LOCK_PORT_FIRST = 49_152;
const JSON_LOCK_PORT_COUNT = 16_384;
const JSON_LOCK_PORT_ATTEMPTS = 8;
const JSON_LOCK_PORT_STRIDE = 2039;

/** A lock ends when its operation returns, so work that goes on afterwards would run without it. */
export type Finished<T> = T extends PromiseLike<unknown> ? never : T;

/** The locks of this process. Only the thread that uses the state files touches them. */
const held = { identities: new Set<string>(), places: new Set<LockPlace>() };

/** A broker serves one lock at a time; those of earlier locks are kept, since a thread takes long to start. */
const idleBrokers: LockBroker[] = [];

/** Spares the first lock the wait for its thread. */
export function prepareFileLock(): void {
  idleBrokers.push(startLockBroker());
}

/**
 * Runs `operation` while no other process holds the lock of `file`. Blocks the thread until then. The file need
 * not exist; any path can stand for what is to be guarded. Locks of the same file may be nested.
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
      // The thread that held the lock was ended. Why the operation failed is what counts.
    }
    throw error;
  }
  release();
  return result;
}

/**
 * What stands for a file, the same in every process. Ordinary servers take ports and no names. The number of the
 * folder is part of the name, so that it can't be guessed by other users, who would lock the owner out.
 */
export function lockPlaces(file: string, platform: string = process.platform): LockPlace[] {
  if (platform !== "linux" && platform !== "win32") return jsonLockPorts(file);
  const { ino } = statSync(dirname(resolve(file)), { throwIfNoEntry: false }) ?? { ino: 0 };
  const name = createHash("sha256")
    .update(`${brandId()}-json-lock\0${ino}\0${lockIdentity(file)}`)
    .digest("hex");
  // On Linux a zero byte begins a name that is no file, and goes with its process.
  return [platform === "linux" ? `\0${name}` : `\\\\.\\pipe\\${name}`];
}

/** The ports that stand for a file where the system knows no names. */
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

/** Takes the first place that the system gives to anybody; "shared" when this process holds it for another file. */
export function acquireJsonLock(file: string, askFor = acquirePlace): JsonLock | "shared" {
  let broker: LockBroker | undefined;
  try {
    for (const place of lockPlaces(file)) {
      if (held.places.has(place)) {
        if (broker) idleBrokers.push(broker);
        return "shared";
      }
      broker ??= idleBrokers.pop() ?? startLockBroker();
      const cell = askFor(broker, place);
      if (cell !== PLACE_UNAVAILABLE) return { place, cell, broker };
    }
    throw new Error(t(`Não foi possível reservar ${file}.`, `Couldn't reserve ${file}.`));
  } catch (error) {
    void broker?.terminate();
    throw error;
  }
}

function releaseJsonLock({ cell, broker }: JsonLock): void {
  try {
    if (releasePlace(cell)) idleBrokers.push(broker);
    // On a busy machine. The lock goes with its thread, and what was done under it is done all the same.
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
