import type { TrustedContinuation, TurnOutcome } from "./turn-run.ts";

/** What turns tell of the subagent results that they carry. */
export interface DeliveryLedger {
  /** The delivery whose text is being handed over at this moment, if it is one. */
  trusted(text: string): TrustedContinuation | undefined;
  /** A turn has taken the result on. */
  admitted(deliveryId: string, turnId: string): void;
  /** The text goes to the child: it must never be sent again. */
  dispatched(deliveryId: string, turnId: string): void;
  turnEnded(turn: { turnId: string; deliveryId?: string }, outcome: TurnOutcome, error?: string): void;
}

export const noDeliveries: DeliveryLedger = {
  trusted: () => undefined,
  admitted: () => {},
  dispatched: () => {},
  turnEnded: () => {},
};
