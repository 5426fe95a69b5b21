import { setTimeout as pause } from "node:timers/promises";
import type { AgentStartResult } from "../../../host/runners/session-runner.ts";
import { asArray, asRecord, asString, type JsonRecord } from "../../../shared/text/json-values.ts";
import type { RemoteConnection } from "../connection/connect.ts";

const RECEIPT_DELAYS_MS = [0, 100, 250, 500, 1000, 2000, 4000, 8000];
/** A lost host is often back soon. Giving up at once would make the person send the turn a second time. */
const RECONNECT_DELAYS_MS = [0, 1000, 2000, 4000, 8000];
/** A turn may run for long on a host that is out of reach, and the person can stop the waiting. */
const START_DELAYS_MS = [...RECONNECT_DELAYS_MS, 15_000, 30_000, 60_000, 60_000];

interface LostStart {
  draftId: string;
  turnId: string;
  signal: AbortSignal;
  host: LostHost;
}

export interface LostHost {
  /** False once the person has ended the connection. */
  isWanted(): boolean;
  reconnect(): Promise<RemoteConnection>;
}

/**
 * Finds out what happened to a turn whose answer was lost with the connection; undefined when the host never accepted
 * it.
 */
export async function recoverStart(start: LostStart): Promise<AgentStartResult | undefined> {
  const { draftId, turnId, signal, host } = start;
  const connection = await connectAgain(host, signal, START_DELAYS_MS);
  if (!connection) return undefined;
  const sessions = await connection.request("agent/sessions", undefined, signal).catch(() => []);
  let receipt = (asArray(sessions) ?? [])
    .map(asRecord)
    .find((session) => session?.draftId === draftId && session.turnId === turnId);
  for (const delay of RECEIPT_DELAYS_MS) {
    if (receipt?.failed === true || isTaken(receipt)) break;
    await pauseUnlessCancelled(delay, signal);
    try {
      receipt = asRecord(await connection.request("agent/startReceipt", { draftId, turnId }, signal));
    } catch (error) {
      if (signal.aborted) throw error;
      break;
    }
  }
  const sessionId = asString(receipt?.sessionId);
  return sessionId && receipt?.failed !== true && isTaken(receipt) ? { sessionId } : undefined;
}

export async function connectAgain(
  host: LostHost,
  signal?: AbortSignal,
  delays: readonly number[] = RECONNECT_DELAYS_MS,
): Promise<RemoteConnection | undefined> {
  for (const delay of delays) {
    await pauseUnlessCancelled(delay, signal);
    if (!host.isWanted()) break;
    try {
      return await host.reconnect();
    } catch (error) {
      if (signal?.aborted) throw error;
    }
  }
  return undefined;
}

const isTaken = (receipt: JsonRecord | null | undefined) =>
  receipt?.accepted === true && asString(receipt.sessionId) !== null;

async function pauseUnlessCancelled(ms: number, signal: AbortSignal | undefined): Promise<void> {
  try {
    // Even without a delay, so that the workspace first lets go of a closed connection.
    await pause(ms, undefined, signal && { signal });
  } catch {
    throw turnCancelled();
  }
}

export const turnCancelled = () => new DOMException("Remote turn cancelled.", "AbortError");
