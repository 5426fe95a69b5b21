import { randomUUID } from "node:crypto";
import type {
  AgentStartResult,
  ContinuationPolicy,
  SessionRunner,
} from "../../host/runners/session-runner.ts";
import { asRecord, type JsonRecord } from "../../shared/text/json-values.ts";
import type { FolderSessions } from "../folder-sessions.ts";
import { MAX_IDENTITY, requiredText } from "../requests/params.ts";
import { readStartOptions } from "./start-options.ts";
import type { StartReceipt, StartReceipts } from "./start-receipts.ts";

interface TurnStartsOptions {
  root: string;
  engine: SessionRunner;
  sessions: FolderSessions;
  receipts: StartReceipts;
  /** Throws when no provider here offers this model; "" means the default. */
  assertReady: ((model: string) => void) | undefined;
}

/** Starts each turn only once, even if a desktop that lost its connection asks for it again. */
export class TurnStarts {
  readonly #options: TurnStartsOptions;
  readonly #cancelled = new Set<string>();

  constructor(options: TurnStartsOptions) {
    this.#options = options;
  }

  async start(value: unknown, signal: AbortSignal): Promise<AgentStartResult> {
    const { root, engine, sessions, receipts, assertReady } = this.#options;
    const params = asRecord(value);
    if (!params) throw new Error("Invalid agent start options.");
    const turnId = requiredText(params.turnId, "turn identity", MAX_IDENTITY);
    const isCancelled = () => signal.aborted || this.#cancelled.has(turnId);
    const refuseCancelled = () => {
      if (isCancelled()) throw new Error("The remote start was cancelled.");
    };
    const refuseKnown = () => {
      if (!receipts.get(turnId)) return;
      throw new Error(
        "This remote turn was already submitted. Reload the session before sending another message.",
      );
    };
    refuseCancelled();
    refuseKnown();
    const options = await readStartOptions(params, root, (named) => sessions.own(named));
    // The same request may have arrived again while the files were checked.
    refuseKnown();
    refuseCancelled();

    const { draftId, sessionId, model } = options;
    // Whoever goes on with a session has chosen its model before.
    assertReady?.(model || sessions.all().get(sessionId ?? "")?.model || "");
    receipts.record({ draftId, turnId, ...(sessionId !== undefined && { sessionId }) });
    try {
      const result = await engine.start(options);
      receipts.complete(turnId, { sessionId: result.sessionId, ...outcomeOf(result) });
      if (isCancelled()) await engine.cancel(result.sessionId);
      return result;
    } catch (error) {
      receipts.complete(turnId, { failed: true });
      throw error;
    }
  }

  /** The receipt for a turn and the draft from which it was started. */
  receipt(params: JsonRecord): StartReceipt | undefined {
    const turnId = requiredText(params.turnId, "turn identity", MAX_IDENTITY);
    const draftId = requiredText(params.draftId, "draft identity", MAX_IDENTITY);
    const receipt = this.#options.receipts.get(turnId);
    if (receipt && receipt.draftId !== draftId) throw new Error("The draft does not own this remote turn.");
    return receipt;
  }

  async cancelDraft(params: JsonRecord): Promise<void> {
    const { engine, receipts } = this.#options;
    const receipt = this.receipt(params);
    // The start request itself may not have arrived yet.
    this.#cancelled.add(String(params.turnId));
    if (!receipt) return;
    // A new session is known by its draft until it has begun.
    const idOf = ({ sessionId, draftId }: StartReceipt) => (receipt.sessionId ? sessionId : draftId);
    const id = idOf(receipt);
    // A desktop that was away may tell it when the session has long gone on with another turn.
    const ofSession = [...receipts.all()].filter((other) => idOf(other) === id);
    if (id !== undefined && ofSession.at(-1) === receipt) await engine.cancel(id);
  }

  /** Starts a turn for a background result, whether a desktop is connected or not. */
  async goOn(sessionId: string, prompt: string, policy: ContinuationPolicy) {
    const { engine, sessions, receipts } = this.#options;
    const entry = sessions.all().get(sessionId);
    if (!entry || entry.subagent) return { accepted: false };
    const turnId = `remote-host-turn-${randomUUID()}`;
    const { mode, permissionMode, model, scheduledRunId } = policy;
    const result = await engine.start({
      ...{ draftId: sessionId, sessionId, turnId, cwd: entry.cwd, prompt, mode, permissionMode },
      ...(model && { model }),
      ...(scheduledRunId && { scheduledRunId }),
    });
    receipts.record({ draftId: sessionId, sessionId, turnId, ...outcomeOf(result) });
    return { accepted: result.accepted !== false, turnId };
  }
}

const outcomeOf = ({ accepted }: AgentStartResult): Pick<StartReceipt, "accepted" | "failed"> =>
  accepted === false ? { failed: true } : { accepted: true };
