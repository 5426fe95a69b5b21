import type { BridgePush } from "../shared/protocol/bridge-push.ts";
import type { PushEnvelope } from "../shared/protocol/ipc-protocol.ts";
import type { Unsubscribe } from "../shared/protocol/page-bridge-api.ts";

/** Hands each push to the page and acknowledges it once every subscriber has returned, also when one failed. */
export class PushReceiver {
  readonly #acknowledge: (deliveryId: number) => void;
  readonly #subscribers = new Set<(push: BridgePush) => void>();

  constructor(acknowledge: (deliveryId: number) => void) {
    this.#acknowledge = acknowledge;
  }

  receive(envelope: PushEnvelope): void {
    for (const subscriber of this.#subscribers) {
      try {
        subscriber(envelope.push);
      } catch (error) {
        // One subscriber's fault must keep neither the others nor the host waiting.
        console.error(error);
      }
    }
    this.#acknowledge(envelope.deliveryId);
  }

  subscribe(subscriber: (push: BridgePush) => void): Unsubscribe {
    this.#subscribers.add(subscriber);
    return () => this.#subscribers.delete(subscriber);
  }
}
