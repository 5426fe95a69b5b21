import type { BridgePush } from "../../shared/protocol/bridge-push.ts";
import type { PushEnvelope } from "../../shared/protocol/ipc-protocol.ts";

const DEFAULT_ACK_TIMEOUT_MS = 30_000;

/** One window's page as a receiver of pushes. `Key` is the page itself. */
export interface PushTarget<Key> {
  readonly key: Key;
  available(): boolean;
  /** May throw when the page is gone. */
  send(envelope: PushEnvelope): void;
  /** The page was left out for a while and takes part again. */
  tellMissed(): void;
  /** Follows the page's life; answers the function that ends the watch. */
  watch(unavailable: (permanent: boolean) => void, available: () => void): () => void;
}

interface PendingDelivery {
  settled(): void;
  timer: NodeJS.Timeout;
}

interface Lane<Key> {
  target: PushTarget<Key>;
  accepting: boolean;
  pending: Map<number, PendingDelivery>;
  stopWatching(): void;
}

/**
 * Carries every push to every open window and tells the sender when all have taken it, so that a window which
 * keeps up paces the agent. A window that stops answering is left out until it answers again; nothing is kept
 * for it, it reads what it missed.
 */
export class PushDelivery<Key> {
  readonly #targets: () => PushTarget<Key>[];
  readonly #timeoutMs: number;
  readonly #lanes = new Map<Key, Lane<Key>>();
  #lastDeliveryId = 0;
  #disposed = false;

  constructor(targets: () => PushTarget<Key>[], timeoutMs = DEFAULT_ACK_TIMEOUT_MS) {
    this.#targets = targets;
    this.#timeoutMs = timeoutMs;
  }

  /** Settles, and never fails, once every window has acknowledged, timed out or gone away. */
  async broadcast(push: BridgePush): Promise<void> {
    if (this.#disposed) return;
    const targets = this.#targets();
    const keys = new Set(targets.map((target) => target.key));
    for (const [key, lane] of this.#lanes) {
      if (!keys.has(key)) this.#close(lane, true);
    }
    await Promise.all(targets.map((target) => this.#deliver(this.#laneOf(target), push)));
  }

  /** Watches a page from before its first push on. */
  register(target: PushTarget<Key>): void {
    if (!this.#disposed) this.#laneOf(target);
  }

  acknowledge(sender: Key, deliveryId: unknown): void {
    const lane = this.#lanes.get(sender);
    if (!lane || !Number.isSafeInteger(deliveryId)) return;
    this.#settle(lane, deliveryId as number);
    // A late answer shows that the page lives again.
    this.#return(lane);
  }

  /** The page says that it listens. */
  recover(sender: Key): void {
    const lane = this.#lanes.get(sender);
    if (lane) this.#reopen(lane);
  }

  dispose(): void {
    this.#disposed = true;
    for (const lane of [...this.#lanes.values()]) this.#close(lane, true);
  }

  #laneOf(target: PushTarget<Key>): Lane<Key> {
    const known = this.#lanes.get(target.key);
    if (known) {
      known.target = target;
      return known;
    }
    const lane: Lane<Key> = {
      target,
      accepting: target.available(),
      pending: new Map(),
      stopWatching: () => {},
    };
    this.#lanes.set(target.key, lane);
    lane.stopWatching = target.watch(
      (permanent) => this.#close(lane, permanent),
      () => this.#return(lane),
    );
    return lane;
  }

  #deliver(lane: Lane<Key>, push: BridgePush): Promise<void> | undefined {
    if (!lane.accepting || !lane.target.available()) return undefined;
    const deliveryId = ++this.#lastDeliveryId;
    return new Promise((settled) => {
      const timer = setTimeout(() => this.#close(lane, false), this.#timeoutMs);
      timer.unref();
      lane.pending.set(deliveryId, { settled, timer });
      try {
        lane.target.send({ deliveryId, push });
      } catch {
        this.#close(lane, true);
      }
    });
  }

  #return(lane: Lane<Key>): void {
    const wasLeftOut = !lane.accepting;
    this.#reopen(lane);
    if (wasLeftOut && lane.accepting) lane.target.tellMissed();
  }

  #reopen(lane: Lane<Key>): void {
    if (!this.#disposed && lane.target.available()) lane.accepting = true;
  }

  #close(lane: Lane<Key>, permanent: boolean): void {
    lane.accepting = false;
    for (const deliveryId of [...lane.pending.keys()]) this.#settle(lane, deliveryId);
    if (!permanent) return;
    lane.stopWatching();
    if (this.#lanes.get(lane.target.key) === lane) this.#lanes.delete(lane.target.key);
  }

  #settle(lane: Lane<Key>, deliveryId: number): void {
    const delivery = lane.pending.get(deliveryId);
    if (!delivery) return;
    lane.pending.delete(deliveryId);
    clearTimeout(delivery.timer);
    delivery.settled();
  }
}
