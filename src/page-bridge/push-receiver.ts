import type { SessionMeta } from "../shared/protocol/agent-events.ts";
import type { BridgePush } from "../shared/protocol/bridge-push.ts";
import type { PushEnvelope } from "../shared/protocol/ipc-protocol.ts";
import type { Unsubscribe } from "../shared/protocol/page-bridge-api.ts";
import { changedList } from "../shared/protocol/session-list.ts";

/** Passes each push to the page, and acknowledges it once all subscribers have returned or failed. */
export class PushReceiver {
  readonly #acknowledge: (deliveryId: number) => void;
  readonly #subscribers = new Set<(push: BridgePush) => void>();
  #sessions: SessionMeta[] = [];

  constructor(acknowledge: (deliveryId: number) => void) {
    this.#acknowledge = acknowledge;
  }

  receive(envelope: PushEnvelope): void {
    const push = this.#whole(envelope);
    for (const subscriber of this.#subscribers) {
      try {
        subscriber(push);
      } catch (error) {
        // Don't let one subscriber's error keep the others or the host waiting.
        console.error(error);
      }
    }
    this.#acknowledge(envelope.deliveryId);
  }

  #whole({ push, change }: PushEnvelope): BridgePush {
    if (push.kind !== "sessions-changed") return push;
    this.#sessions = change ? changedList(this.#sessions, change) : push.sessions;
    return { ...push, sessions: this.#sessions };
  }

  subscribe(subscriber: (push: BridgePush) => void): Unsubscribe {
    this.#subscribers.add(subscriber);
    return () => this.#subscribers.delete(subscriber);
  }
}
