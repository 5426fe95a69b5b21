import type { SessionMeta } from "../../shared/protocol/agent-events.ts";
import type { BridgePush } from "../../shared/protocol/bridge-push.ts";
import type { PushEnvelope } from "../../shared/protocol/ipc-protocol.ts";
import { listChange } from "../../shared/protocol/session-list.ts";

const DEFAULT_ACK_TIMEOUT_MS = 30_000;
const DELIVERED = Promise.resolve();
/**
 * How often a page is looked at within the timeout, which may thus end a tenth too early. Asking the clock at each delivery
 * would cost more.
 */
const LOOKS = 10;

/** A page that receives pushes. `Key` is the page itself. */
export interface PushTarget<Key> {
  readonly key: Key;
  available(): boolean;
  /** May throw when the page is gone. */
  send(envelope: PushEnvelope): void;
  /** Called when the page missed pushes and gets them again. */
  tellMissed(): void;
  /** Reports when the page becomes unavailable and available again; answers a function that stops this. */
  watch(unavailable: (permanent: boolean) => void, available: () => void): () => void;
}

interface PendingDelivery {
  settled(): void;
  /** The number of the page's last look when it was sent. */
  sentAt: number;
}

interface Lane<Key> {
  target: PushTarget<Key>;
  accepting: boolean;
  pending: Map<number, PendingDelivery>;
  /** A single timer for all deliveries of a page, since there is a delivery for each word of an answer. */
  timer?: NodeJS.Timeout | undefined;
  looks: number;
  /** The list of sessions that the page has; undefined when it may have missed one. */
  sessions?: SessionMeta[] | undefined;
  stopWatching(): void;
}

/**
 * Sends every push to every open window, and tells the sender when all have taken it, so that agents don't run ahead
 * of the windows. A window that stops answering is left out until it answers again. Pushes are not stored for it: it
 * reads everything again.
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

  /** Settles when every window has acknowledged the push, timed out or gone away; never fails. */
  broadcast(push: BridgePush): Promise<unknown> {
    if (this.#disposed) return DELIVERED;
    const targets = this.#targets();
    const deliveries = targets.map((target) => this.#deliver(this.#laneOf(target), push));
    // Every page has a lane by now, so more lanes mean that a page is gone.
    if (this.#lanes.size > targets.length) {
      for (const [key, lane] of this.#lanes) {
        if (!targets.some((target) => target.key === key)) this.#close(lane, true);
      }
    }
    return deliveries.length > 1 ? Promise.all(deliveries) : (deliveries[0] ?? DELIVERED);
  }

  /** Watches a page from before its first push. */
  register(target: PushTarget<Key>): void {
    if (!this.#disposed) this.#laneOf(target);
  }

  acknowledge(sender: Key, deliveryId: unknown): void {
    const lane = this.#lanes.get(sender);
    if (!lane || !Number.isSafeInteger(deliveryId)) return;
    this.#settle(lane, deliveryId as number);
    // A late acknowledgement shows that the page works again.
    this.#return(lane);
  }

  /** Called when the page reports that it is listening. */
  recover(sender: Key): void {
    const lane = this.#lanes.get(sender);
    if (!lane) return;
    lane.sessions = undefined;
    this.#reopen(lane);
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
      looks: 0,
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
      lane.pending.set(deliveryId, { settled, sentAt: lane.looks });
      lane.timer ??= this.#lookAgain(lane);
      try {
        lane.target.send({ deliveryId, ...sinceLast(lane, push) });
      } catch {
        this.#close(lane, true);
      }
    });
  }

  /** Stops sending to a page once its oldest delivery has waited too long. */
  #look(lane: Lane<Key>): void {
    const [oldest] = lane.pending.values();
    lane.timer = undefined;
    lane.looks += 1;
    if (!oldest) return;
    if (lane.looks - oldest.sentAt >= LOOKS) this.#close(lane, false);
    else lane.timer = this.#lookAgain(lane);
  }

  #lookAgain(lane: Lane<Key>): NodeJS.Timeout {
    return setTimeout(() => this.#look(lane), this.#timeoutMs / LOOKS).unref();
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
    lane.sessions = undefined;
    clearTimeout(lane.timer);
    lane.timer = undefined;
    for (const deliveryId of [...lane.pending.keys()]) this.#settle(lane, deliveryId);
    if (!permanent) return;
    lane.stopWatching();
    if (this.#lanes.get(lane.target.key) === lane) this.#lanes.delete(lane.target.key);
  }

  #settle(lane: Lane<Key>, deliveryId: number): void {
    const delivery = lane.pending.get(deliveryId);
    if (!delivery) return;
    lane.pending.delete(deliveryId);
    delivery.settled();
  }
}

/** Replaces the list of sessions with its changes since the page last got it. */
function sinceLast(lane: Lane<unknown>, push: BridgePush): Omit<PushEnvelope, "deliveryId"> {
  if (push.kind !== "sessions-changed") return { push };
  const before = lane.sessions;
  lane.sessions = push.sessions;
  return before ? { push: { ...push, sessions: [] }, change: listChange(before, push.sessions) } : { push };
}
