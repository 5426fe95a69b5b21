import { InactiveTurnError } from "../../../runners/turn-errors.ts";
import { deferred } from "../../../waiting/deferred.ts";
import { closingSession, shuttingDown } from "../../messages.ts";
import { FailClosedValueLedger } from "./closed-session-ledger.ts";

/** Tells after a wait whether work on the session may go on. */
export interface SessionPermit {
  /** Throws when the host is shutting down or the session was closed since, even if closing is finished. */
  checkOpen(): void;
  /** Like `checkOpen`, but throws also when the session was cancelled since. */
  check(): void;
  /** Whether the session was neither closed nor cancelled since. */
  holds(): boolean;
}

/** Keeps track of closes, cancellations and the shutdown, which end the right to work on a session. */
export class SessionAuthority {
  readonly #closes = new FailClosedValueLedger<number>();
  readonly #closing = new Map<string, Promise<void>>();
  readonly #cancellations = new Map<string, number>();
  readonly #retiring = new Map<string, Promise<void>>();
  #disposed = false;

  get disposed(): boolean {
    return this.#disposed;
  }

  ensureRunning(): void {
    if (this.#disposed) throw new Error(shuttingDown());
  }

  permit(id: string): SessionPermit {
    const closes = this.#closes.get(id);
    const cancellations = this.#cancellations.get(id);
    const isOpen = () => !this.#closes.saturated && !this.#closing.has(id) && this.#closes.get(id) === closes;
    const checkOpen = () => {
      this.ensureRunning();
      if (!isOpen()) throw new Error(closingSession());
    };
    return {
      checkOpen,
      check: () => {
        checkOpen();
        if (this.#cancellations.get(id) !== cancellations) throw new InactiveTurnError();
      },
      holds: () => !this.#disposed && isOpen() && this.#cancellations.get(id) === cancellations,
    };
  }

  /** False for an id that was ever closed, and while a close or a cancellation works on it. */
  isUnused(id: string): boolean {
    return (
      !this.#closes.saturated &&
      this.#closes.get(id) === undefined &&
      !this.#closing.has(id) &&
      !this.#retiring.has(id)
    );
  }

  isClosing(id: string): boolean {
    return this.#closing.has(id);
  }

  /** Runs `close`; while it runs, further calls get the same promise. */
  close(id: string, close: () => Promise<void>): Promise<void> {
    const running = this.#closing.get(id);
    if (running) return running;
    this.#closes.set(id, (this.#closes.get(id) ?? 0) + 1);
    return publishedWhile(this.#closing, id, close);
  }

  noteCancellation(id: string): void {
    this.#cancellations.set(id, (this.#cancellations.get(id) ?? 0) + 1);
  }

  /** The cancellation that is stopping a child of this session. */
  retirement(id: string): Promise<void> | undefined {
    return this.#retiring.get(id);
  }

  /** Runs `work`, which stops a child of this session. */
  retire(id: string, work: () => Promise<void>): Promise<void> {
    return publishedWhile(this.#retiring, id, work);
  }

  dispose(): void {
    this.#disposed = true;
  }

  /** Forgets all closes, when no work is left that they could forbid. */
  clear(): void {
    this.#closes.clear();
    this.#closing.clear();
  }
}

/** Puts the promise into `map` before `work` begins, since its first step may already look for it. */
function publishedWhile(
  map: Map<string, Promise<void>>,
  id: string,
  work: () => Promise<void>,
): Promise<void> {
  const { promise: published, resolve: follow } = deferred();
  map.set(id, published);
  follow(
    work().finally(() => {
      if (map.get(id) === published) map.delete(id);
    }),
  );
  return published;
}
