import type { AgentSink, AgentStartOptions } from "../../../host/runners/session-runner.ts";
import type { RemoteConnection } from "../connection/connect.ts";
import { remoteSessionId } from "./session-ids.ts";
import type { SessionProgress } from "./session-progress.ts";
import type { RemoteSessionRecords } from "./session-records.ts";

const MOST_ADOPTED = 4096;

export interface PendingStart {
  readonly workspaceId: string;
  readonly options: AgentStartOptions;
  readonly controller: AbortController;
  connection?: RemoteConnection;
  /** Known once the host has named the session. */
  sessionId?: string;
}

/** The turns on their way to a host, and the sessions that have become of their drafts. */
export class PendingStarts {
  readonly #sink: AgentSink;
  readonly #records: RemoteSessionRecords;
  readonly #progress: SessionProgress;
  /** By draft id, and for a follow-up by session id too. */
  readonly #pending = new Map<string, PendingStart>();
  /** Each turn's session. The host tells it in three ways, any of which may come first. */
  readonly #adopted = new Map<string, string>();

  constructor(sink: AgentSink, records: RemoteSessionRecords, progress: SessionProgress) {
    this.#sink = sink;
    this.#records = records;
    this.#progress = progress;
  }

  get(draftOrSession: string): PendingStart | undefined {
    return this.#pending.get(draftOrSession);
  }

  /** Whether this very turn is on its way. */
  ofTurn(workspaceId: string, draftId: string, turnId: string): PendingStart | undefined {
    const pending = this.#pending.get(draftId);
    const isIt = pending?.workspaceId === workspaceId && pending.options.turnId === turnId;
    return isIt ? pending : undefined;
  }

  async during<Outcome>(pending: PendingStart, work: () => Promise<Outcome>): Promise<Outcome> {
    const { workspaceId, options } = pending;
    const { draftId, sessionId = draftId } = options;
    for (const key of [draftId, sessionId]) this.#pending.set(key, pending);
    const isNew = options.sessionId === undefined;
    if (isNew) this.#progress.noteOnItsWay(workspaceId, draftId, true);
    try {
      return await work();
    } finally {
      if (isNew) this.#progress.noteOnItsWay(workspaceId, draftId, false);
      for (const key of [draftId, sessionId]) {
        if (this.#pending.get(key) === pending) this.#pending.delete(key);
      }
    }
  }

  /** The draft is a session from now on. The same turn is adopted once, however often that is told. */
  adopt(workspaceId: string, draftId: string, innerId: string, turnId: string): string {
    const key = [workspaceId, draftId, turnId].join("\0");
    const known = this.#adopted.get(key);
    if (known !== undefined) {
      if (known === remoteSessionId(workspaceId, innerId)) return known;
      throw new Error("Remote turn identity changed after adoption.");
    }
    const pending = this.ofTurn(workspaceId, draftId, turnId);
    const id = this.#records.write(workspaceId, innerId, pending?.options);
    if (pending) pending.sessionId = id;
    this.#progress.adopt(draftId, id);
    this.#adopted.set(key, id);
    const [oldest = key] = this.#adopted.keys();
    if (this.#adopted.size > MOST_ADOPTED) this.#adopted.delete(oldest);
    this.#sink.adopted(draftId, id, turnId);
    this.#sink.sessionsChanged();
    if (pending?.controller.signal.aborted) {
      // The person cancelled before the session had a name: the host is told now, if it can be reached.
      pending.connection?.request("agent/cancel", { sessionId: innerId }).catch(() => undefined);
    }
    return id;
  }

  /** Gives up the starts that have not reached their host yet. */
  dispose(): void {
    for (const { connection, controller } of this.#pending.values()) if (!connection) controller.abort();
  }
}
