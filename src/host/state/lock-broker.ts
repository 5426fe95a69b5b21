import { Worker } from "node:worker_threads";
import { t } from "../../shared/language/ui-language.ts";

const JSON_LOCK_TIMEOUT_MS = 5000;
const JSON_LOCK_RELEASE_TIMEOUT_MS = 2000;

/**
 * A loopback address that nobody else uses. On 127.0.0.1 the system gives the same ports to ordinary connections
 * and servers, and each that lives long would block a file for as long. macOS has no other than 127.0.0.1.
 */
export const LOCK_ADDRESS = process.platform === "darwin" ? "127.0.0.1" : "127.86.79.82";

/** The system refuses the port to everybody, which is another answer than a port that somebody holds. */
export const PORT_UNAVAILABLE = 6;

// What the cell shared with a broker can hold; the script below knows them by number.
const WAITING = 0;
const HELD = 1;
const TIMED_OUT = 2;
const RELEASED = 4;
const RELEASE_REQUESTED = 5;

/** A thread that listens on a port for as long as a lock lasts, while the thread that wants the lock blocks. */
export type LockBroker = Worker;
export type LockCell = Int32Array;

export function startLockBroker(): LockBroker {
  // Loader flags of this process would make the new thread wait for the one that is about to block.
  const broker = new Worker(BROKER_SCRIPT, { eval: true, execArgv: [], env: {} });
  broker.unref();
  // A broker that fails to start never answers; the time-out reports it.
  broker.on("error", () => {});
  return broker;
}

/** Blocks until the broker listens on `port`, and answers the cell to release it with. */
export function acquirePort(
  broker: LockBroker,
  port: number,
  timeoutMs = JSON_LOCK_TIMEOUT_MS,
): LockCell | typeof PORT_UNAVAILABLE {
  const cell = new Int32Array(new SharedArrayBuffer(4));
  broker.postMessage({ address: LOCK_ADDRESS, port, cell, timeoutMs });
  const waited = Atomics.wait(cell, 0, WAITING, timeoutMs + 1000);
  const state = Atomics.load(cell, 0);
  if (waited === "timed-out" || state === TIMED_OUT) {
    throw new Error(t(`Tempo esgotado aguardando a porta ${port}.`, `Timed out waiting for port ${port}.`));
  }
  if (state === PORT_UNAVAILABLE) return PORT_UNAVAILABLE;
  if (state !== HELD) {
    throw new Error(t(`Não foi possível adquirir a porta ${port}.`, `Couldn't acquire port ${port}.`));
  }
  return cell;
}

/** Blocks until the broker has closed the port. */
export function releasePort(port: number, cell: LockCell): void {
  if (Atomics.compareExchange(cell, 0, HELD, RELEASE_REQUESTED) !== HELD) {
    throw new Error(
      t(`O lock da porta ${port} foi comprometido.`, `The lock on port ${port} was compromised.`),
    );
  }
  Atomics.notify(cell, 0);
  const waited = Atomics.wait(cell, 0, RELEASE_REQUESTED, JSON_LOCK_RELEASE_TIMEOUT_MS);
  if (waited === "timed-out" || Atomics.load(cell, 0) !== RELEASED) {
    throw new Error(t(`Não foi possível liberar a porta ${port}.`, `Couldn't release port ${port}.`));
  }
}

// A text and not a module: it must run from the sources and from any bundle alike.
const BROKER_SCRIPT = `
const { createServer } = require("node:net");
const { parentPort } = require("node:worker_threads");

parentPort.on("message", ({ address, port, cell, timeoutMs }) => {
  const deadline = Date.now() + timeoutMs;
  const answer = (state) => {
    Atomics.store(cell, 0, state);
    Atomics.notify(cell, 0);
  };
  const attempt = (host) => {
    const server = createServer();
    server.once("error", ({ code }) => {
      if (code === "EADDRINUSE" && Date.now() < deadline) setTimeout(attempt, 10, host);
      else if (code === "EADDRINUSE") answer(2);
      // Some containers have the usual address only, for every process alike.
      else if (code === "EADDRNOTAVAIL" && host !== "127.0.0.1") attempt("127.0.0.1");
      else if (code === "EACCES" || code === "EADDRNOTAVAIL") answer(6);
      else answer(3);
    });
    server.listen({ host, port, exclusive: true }, () => {
      answer(1);
      Atomics.wait(cell, 0, 1);
      server.close(() => answer(4));
    });
  };
  attempt(address);
});
`;
