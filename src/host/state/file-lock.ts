import { createHash } from "node:crypto";
import { dirname, resolve } from "node:path";
import { brandId } from "../../shared/brand/brand-record.ts";
import { t } from "../../shared/language/ui-language.ts";
import {
  acquirePort,
  type LockBroker,
  type LockCell,
  PORT_UNAVAILABLE,
  releasePort,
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
const held = { identities: new Set<string>(), ports: new Set<number>() };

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
  if (lock !== "shared") held.ports.add(lock.port);
  try {
    return operation();
  } finally {
    held.identities.delete(identity);
    if (lock !== "shared") {
      held.ports.delete(lock.port);
      releaseJsonLock(lock);
    }
  }
}

/** The ports that stand for a file, the same in every process. */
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
  port: number;
  cell: LockCell;
  broker: LockBroker;
}

/** Takes the first port that the system gives to anybody; "shared" when this process holds it for another file. */
export function acquireJsonLock(file: string, askForPort = acquirePort): JsonLock | "shared" {
  let broker: LockBroker | undefined;
  try {
    for (const port of jsonLockPorts(file)) {
      if (held.ports.has(port)) {
        if (broker) idleBrokers.push(broker);
        return "shared";
      }
      broker ??= idleBrokers.pop() ?? startLockBroker();
      const cell = askForPort(broker, port);
      if (cell !== PORT_UNAVAILABLE) return { port, cell, broker };
    }
    throw new Error(
      t(`Nenhuma porta de lock disponível para ${file}.`, `No lock port available for ${file}.`),
    );
  } catch (error) {
    void broker?.terminate();
    throw error;
  }
}

function releaseJsonLock({ port, cell, broker }: JsonLock): void {
  try {
    releasePort(port, cell);
    idleBrokers.push(broker);
  } catch (error) {
    void broker.terminate();
    throw error;
  }
}

function lockIdentity(file: string): string {
  const path = resolve(file);
  return process.platform === "win32" ? path.toLowerCase() : path;
}
