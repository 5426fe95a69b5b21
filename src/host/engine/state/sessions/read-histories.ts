import type { SessionTimeline } from "../../../../shared/protocol/agent-events.ts";

/** As many as stand side by side. */
const KEPT_HISTORIES = 4;

type History = Pick<SessionTimeline, "entries" | "usage">;

/** The histories read last. As long as a conversation has not changed, telling it again takes no child. */
export class ReadHistories {
  readonly #kept = new Map<string, { stamp: string; history: History }>();

  /** `stamp` tells one state of the conversation from the next. */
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
