import { join } from "node:path";
import { readJsonResult, writeJson } from "../../host/state/json-file.ts";
import { storeRoot, writeFailure } from "../../host/state/state-directory.ts";
import type { TurnStatus } from "../../shared/protocol/agent-events.ts";
import { asRecord, asString, type JsonRecord } from "../../shared/text/json-values.ts";

/** The outcome of a turn that a desktop has requested. */
export interface StartReceipt {
  draftId: string;
  turnId: string;
  sessionId?: string;
  accepted?: true;
  failed?: true;
  /** How the turn ended; absent while it runs, and when this program ended before it. */
  ended?: TurnStatus;
}

const ENDS: readonly TurnStatus[] = ["done", "error", "cancelled", "idle"];
const MOST = 4000;
const LEFT = 3000;

/**
 * Stores which turns were accepted, so that a desktop whose connection broke during a start can ask, also after a
 * restart of this program. That keeps a turn from running twice.
 */
export class StartReceipts {
  readonly #file = join(storeRoot(), "remote-starts.json");
  readonly #receipts: Map<string, StartReceipt>;
  readonly #isKept: (sessionId: string) => boolean;

  /** `isKept`: whether a session still exists. */
  constructor(isKept: (sessionId: string) => boolean) {
    this.#isKept = isKept;
    const read = readJsonResult(this.#file);
    const stored = read.status === "ok" ? asRecord(read.value) : {};
    if (read.status === "corrupt" || !stored) {
      throw new Error("The remote start history is damaged. Restore it before submitting another turn.");
    }
    const receipts = Object.entries(stored).flatMap(([turnId, value]) =>
      parseReceipt(turnId, asRecord(value)),
    );
    this.#receipts = new Map(receipts.map((receipt) => [receipt.turnId, receipt]));
  }

  get(turnId: string): StartReceipt | undefined {
    return this.#receipts.get(turnId);
  }

  all(): Iterable<StartReceipt> {
    return this.#receipts.values();
  }

  /** Throws when the receipt can't be stored; it still counts until the end of this process. */
  record(receipt: StartReceipt): void {
    this.#receipts.set(receipt.turnId, receipt);
    if (this.#receipts.size > MOST) this.#trim();
    if (!writeJson(this.#file, Object.fromEntries(this.#receipts))) {
      throw writeFailure("Could not persist the remote start receipt.");
    }
  }

  /** Adds the outcome of a known turn. */
  complete(turnId: string, outcome: Partial<StartReceipt>): void {
    const receipt = this.#receipts.get(turnId);
    if (receipt) this.record({ ...receipt, ...outcome });
  }

  /**
   * Removes the oldest. A session's latest one stays as long as the session, since it tells how the session ended; if
   * all of them stayed, the file would some day be too large to be written.
   */
  #trim(): void {
    const all = [...this.#receipts.values()];
    const latest = new Map(all.map(({ sessionId, turnId }) => [sessionId, turnId]));
    for (const { sessionId, turnId } of all.slice(0, -LEFT)) {
      const isNeeded = sessionId !== undefined && latest.get(sessionId) === turnId && this.#isKept(sessionId);
      if (!isNeeded) this.#receipts.delete(turnId);
    }
  }
}

function parseReceipt(turnId: string, value: JsonRecord | null): StartReceipt[] {
  const { draftId, sessionId, accepted, failed } = value ?? {};
  const ended = ENDS.find((status) => status === value?.ended);
  const isSound =
    typeof draftId === "string" &&
    value?.turnId === turnId &&
    (sessionId === undefined || typeof sessionId === "string");
  if (!isSound) return [];
  return [
    {
      ...{ draftId, turnId },
      ...(asString(sessionId) && { sessionId: String(sessionId) }),
      ...(accepted === true && { accepted }),
      ...(failed === true && { failed }),
      ...(ended && { ended }),
    },
  ];
}
