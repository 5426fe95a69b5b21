import type { TrustedContinuation, TurnOutcome } from "./turn-run.ts";

/** Told by turns what becomes of the subagent results that they carry. */
export interface DeliveryLedger {
  /** The delivery to which this text belongs, while it is being handed over. */
  trusted(text: string): TrustedContinuation | undefined;
  /** A turn has taken the result. */
  admitted(deliveryId: string, turnId: string): void;
  /** The text is being sent to the child, so it must never be sent again. */
  dispatched(deliveryId: string, turnId: string): void;
  turnEnded(turn: { turnId: string; deliveryId?: string }, outcome: TurnOutcome, error?: string): void;
}

export const noDeliveries: DeliveryLedger = {
  trusted: () => undefined,
  admitted: () => {},
  dispatched: () => {},
  turnEnded: () => {},
};
