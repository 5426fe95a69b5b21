import type { SubagentRun } from "../../../shared/subagents/subagent-run.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { HarnessChild } from "../../harness/child/harness-child.ts";
import { InactiveTurnError, ScheduledSessionBusyError } from "../../runners/turn-errors.ts";
import type { SubagentDeliveryReceipt, SubagentResultDelivery } from "../../subagents/runs/manager-state.ts";
import { deliveryMarker } from "../../subagents/runs/result-delivery.ts";
import { storedMode, storedPermissionMode } from "../records/stored-modes.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import type { DeliveryLedger } from "../state/turns/delivery-ledger.ts";
import type { TrustedContinuation, TurnOutcome } from "../state/turns/turn-run.ts";
import { ensureFree } from "../turn/start/follow-up.ts";
import { steerTurn } from "../turn/steer.ts";
import { StoredResults } from "./stored-result.ts";

/** A result that a turn of the parent carries. */
interface Dispatch {
  turnId: string;
  /** The agent that was sent the text: while it lives, it may still add it to the conversation. */
  sentTo?: HarnessChild;
}

const notNow: SubagentDeliveryReceipt = { accepted: false };
const withParent: SubagentDeliveryReceipt = { accepted: false, pending: true };

/**
 * Brings results of background subagents into their parent's conversation, either into the running turn or as a turn
 * of their own. A result counts as delivered once the stored conversation holds it. It is sent again only when no
 * agent can have it any more.
 */
export class ResultDeliveries implements DeliveryLedger {
  readonly #engine: Engine;
  readonly #stored: StoredResults;
  readonly #attempts = new Map<string, Promise<SubagentDeliveryReceipt>>();
  readonly #dispatches = new Map<string, Dispatch>();
  readonly #failures = new Map<string, string>();
  /** The texts that are being handed over, so that no other message can pass for a result. */
  readonly #trusted = new Map<string, TrustedContinuation>();

  constructor(engine: Engine) {
    this.#engine = engine;
    this.#stored = new StoredResults(engine);
  }

  /** Delivers a result; while an attempt runs, further calls get the same promise. */
  deliver(delivery: SubagentResultDelivery): Promise<SubagentDeliveryReceipt> {
    const { id } = delivery.run.delivery;
    const running = this.#attempts.get(id);
    if (running) return running;
    const attempt = this.#deliver(delivery).finally(() => this.#attempts.delete(id));
    this.#attempts.set(id, attempt);
    return attempt;
  }

  trusted(text: string): TrustedContinuation | undefined {
    return this.#trusted.get(text);
  }

  admitted(deliveryId: string, turnId: string): void {
    this.#dispatches.set(deliveryId, { turnId });
  }

  dispatched(deliveryId: string, turnId: string): void {
    const session = this.#sessionOf(turnId);
    this.#dispatches.set(deliveryId, { turnId, ...(session && { sentTo: session.child }) });
  }

  turnEnded(
    { turnId, deliveryId }: { turnId: string; deliveryId?: string },
    outcome: TurnOutcome,
    error?: string,
  ) {
    // If the agent refused the turn's prompt, it does not have the text.
    const isSent = this.#sessionOf(turnId)?.run?.sent !== false;
    for (const [id, dispatch] of this.#dispatches) {
      if (dispatch.turnId !== turnId) continue;
      if (!dispatch.sentTo || (id === deliveryId && !isSent)) this.#dispatches.delete(id);
      if (outcome === "error") {
        this.#failures.set(id, error ?? "The continuation failed before durable acceptance.");
      }
    }
  }

  #sessionOf(turnId: string): LiveSession | undefined {
    return this.#engine.table.all().find(({ run }) => run?.turnId === turnId);
  }

  async #deliver({ run, prompt, isAuthorized }: SubagentResultDelivery): Promise<SubagentDeliveryReceipt> {
    const { authority, registry } = this.#engine;
    const { parentSessionId, delivery } = run;
    const permit = authority.permit(parentSessionId);
    const holds = () => permit.holds() && registry.getEntry(parentSessionId) !== undefined && isAuthorized();
    const stored = () => this.#stored.has(parentSessionId, deliveryMarker(delivery.id));
    if (!holds()) return notNow;
    // Check first: the host may have ended right after the result reached the conversation.
    if (await stored()) return holds() ? this.#accepted(delivery.id) : notNow;
    if (!holds()) return notNow;
    const waiting = this.#waiting(delivery.id);
    if (waiting) return waiting;

    const text = prompt.trim();
    const { scheduledRunId } = run.policy;
    this.#trusted.set(text, {
      deliveryId: delivery.id,
      authorized: holds,
      ...(scheduledRunId !== undefined && { scheduledRunId }),
    });
    try {
      const isTaken = await this.#handOver(run, text);
      if (!isTaken || !holds()) return notNow;
      const failure = this.#failure(delivery.id);
      if (failure) return failure;
      return (await stored()) ? this.#accepted(delivery.id) : withParent;
    } catch (error) {
      // Another turn is about to begin and may take the result.
      if (error instanceof ScheduledSessionBusyError) return withParent;
      this.#failures.set(delivery.id, errorMessage(error));
      return this.#failure(delivery.id) ?? notNow;
    } finally {
      this.#trusted.delete(text);
    }
  }

  #accepted(id: string): SubagentDeliveryReceipt {
    const dispatch = this.#dispatches.get(id);
    this.#dispatches.delete(id);
    return { accepted: true, ...(dispatch && { turnId: dispatch.turnId }) };
  }

  /** The answer while an agent may still have the text; undefined when it can be sent. */
  #waiting(id: string): SubagentDeliveryReceipt | undefined {
    const dispatch = this.#dispatches.get(id);
    // The conversation does not hold the text, and the agent that had it is gone.
    if (dispatch?.sentTo?.alive === false) this.#dispatches.delete(id);
    return this.#failure(id) ?? (this.#dispatches.has(id) ? withParent : undefined);
  }

  /**
   * The failure of the turn that carried the result. It is reported once, unless an agent may still have the text.
   */
  #failure(id: string): SubagentDeliveryReceipt | undefined {
    const error = this.#failures.get(id);
    if (error === undefined) return undefined;
    if (this.#dispatches.has(id)) return { accepted: false, error, pending: true };
    this.#failures.delete(id);
    return { accepted: false, error };
  }

  /** Sends the text to the parent; false when the parent can't take it now. */
  async #handOver(run: SubagentRun, text: string): Promise<boolean> {
    const { table, sink, registry } = this.#engine;
    const { parentSessionId, delivery, policy } = run;
    const { mode, permissionMode, scheduledRunId } = policy;
    const session = table.current(parentSessionId);
    const turn = session?.run;
    if (session && turn) {
      const isSamePolicy =
        session.mode === mode &&
        session.permissionMode === permissionMode &&
        turn.scheduledRunId === scheduledRunId;
      if (!isSamePolicy) return false;
      try {
        const request = { prompt: text, mode, permissionMode, shownTurn: undefined, literal: false };
        await steerTurn(this.#engine, parentSessionId, request);
        return true;
      } catch (error) {
        if (!(error instanceof InactiveTurnError)) throw error;
        // The turn is over. The next attempt will find out whether its agent had the text.
        if (this.#dispatches.get(delivery.id)?.sentTo) return true;
      }
    }
    // Asked first, since this is tried again until the session is free, and a refused start counts as a failed run.
    ensureFree(this.#engine, parentSessionId);
    // The session's present modes: the person may have restricted them since the subagent began. A scheduled run has its
    // own.
    const entry = registry.getEntry(parentSessionId);
    const modes =
      scheduledRunId === undefined
        ? { mode: storedMode(entry) ?? mode, permissionMode: storedPermissionMode(entry) }
        : { mode, permissionMode, scheduledRunId };
    const receipt = await sink.continuation?.(parentSessionId, text, { deliveryId: delivery.id, ...modes });
    return receipt?.accepted === true;
  }
}
