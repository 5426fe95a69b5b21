import type { SessionTimeline } from "../../../../shared/protocol/agent-events.ts";

/** As many as the page shows side by side. */
const KEPT_HISTORIES = 4;

type History = Pick<SessionTimeline, "entries" | "usage">;

/** The histories that were read last, so that an unchanged conversation can be shown without starting a child. */
export class ReadHistories {
  readonly #kept = new Map<string, { stamp: string; history: History }>();

  /** `stamp` identifies one state of the conversation. */
  get(sessionId: string, stamp: string): History | undefined {
    const kept = this.#kept.get(sessionId);
    return kept?.stamp === stamp ? kept.history : undefined;
  }

  keep(sessionId: string, stamp: string, history: History): void {
    this.#kept.delete(sessionId);
    this.#kept.set(sessionId, { stamp, history });
    const [oldest = sessionId] = this.#kept.keys();
    if (this.#kept.size > KEPT_HISTORIES) this.#kept.delete(oldest);
  }

  forget(sessionId: string): void {
    this.#kept.delete(sessionId);
  }
}
