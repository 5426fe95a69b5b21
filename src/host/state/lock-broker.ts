import { Worker } from "node:worker_threads";
import { t } from "../../shared/language/ui-language.ts";

export const JSON_LOCK_TIMEOUT_MS = 5000;
const JSON_LOCK_RELEASE_TIMEOUT_MS = 2000;

/** A place at which only one process can listen: a name, or a port on systems without such names. */
export type LockPlace = string | number;

/** The system lets no one listen at this place; different from a place that another process holds. */
export const PLACE_UNAVAILABLE = 6;

// The values of the cell shared with a broker; the script below uses the numbers.
const WAITING = 0;
const HELD = 1;
const TIMED_OUT = 2;
const RELEASED = 4;
const RELEASE_REQUESTED = 5;

/**
 * A thread that listens at a place while a lock is held. The thread that wants the lock is blocked and can't do that
 * itself.
 */
export type LockBroker = Worker;
export type LockCell = Int32Array;

export function startLockBroker(): LockBroker {
  // With this process's loader flags, the new thread would wait for this one, which is about to block.
  const broker = new Worker(BROKER_SCRIPT, { eval: true, execArgv: [], env: {} });
  broker.unref();
  // A broker that fails to start never answers; the time-out reports it.
  broker.on("error", () => {});
  return broker;
}

/** Blocks until the broker listens at `place`, and answers the cell to release it with. */
export function acquirePlace(
  broker: LockBroker,
  place: LockPlace,
  timeoutMs = JSON_LOCK_TIMEOUT_MS,
): LockCell | typeof PLACE_UNAVAILABLE {
  const cell = new Int32Array(new SharedArrayBuffer(4));
  const listen = typeof place === "string" ? { path: place } : { host: "127.0.0.1", port: place };
  broker.postMessage({ listen, cell, timeoutMs });
  const waited = Atomics.wait(cell, 0, WAITING, timeoutMs + 1000);
  const state = Atomics.load(cell, 0);
  if (waited === "timed-out" || state === TIMED_OUT) {
    throw new Error(t("Tempo esgotado aguardando o arquivo.", "Timed out waiting for the file."));
  }
  if (state === PLACE_UNAVAILABLE) return PLACE_UNAVAILABLE;
  if (state !== HELD) {
    throw new Error(t("Não foi possível reservar o arquivo.", "Couldn't reserve the file."));
  }
  return cell;
}

/** Blocks until the broker has stopped listening. False when that takes too long. */
export function releasePlace(cell: LockCell, timeoutMs = JSON_LOCK_RELEASE_TIMEOUT_MS): boolean {
  if (Atomics.compareExchange(cell, 0, HELD, RELEASE_REQUESTED) !== HELD) {
    throw new Error(t("A reserva do arquivo foi comprometida.", "The file's lock was compromised."));
  }
  Atomics.notify(cell, 0);
  Atomics.wait(cell, 0, RELEASE_REQUESTED, timeoutMs);
  return Atomics.load(cell, 0) === RELEASED;
}

// A text and not a module, so that it runs from the sources and from any bundle.
const BROKER_SCRIPT = `
const { createServer } = require("node:net");
const { parentPort } = require("node:worker_threads");

parentPort.on("message", ({ listen, cell, timeoutMs }) => {
  const deadline = Date.now() + timeoutMs;
  const answer = (state) => {
    Atomics.store(cell, 0, state);
    Atomics.notify(cell, 0);
  };
  const attempt = () => {
    const server = createServer();
    server.once("error", ({ code }) => {
      if (code === "EADDRINUSE" && Date.now() < deadline) setTimeout(attempt, 10);
      else if (code === "EADDRINUSE") answer(2);
      else if (code === "EACCES" || code === "EADDRNOTAVAIL") answer(6);
      else answer(3);
    });
    server.listen({ ...listen, exclusive: true }, () => {
      answer(1);
      Atomics.wait(cell, 0, 1);
      server.close(() => answer(4));
    });
  };
  attempt();
});
`;
