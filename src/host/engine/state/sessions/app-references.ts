import type { McpAppInstance } from "../../../../shared/timeline/timeline-item.ts";

const MAX_SESSIONS = 128;
const MAX_CALLS = 128;

/** The app instance that each tool call of a connector has opened, by session and call; the oldest are dropped. */
export class AppReferences {
  readonly #sessions = new Map<string, Map<string, McpAppInstance>>();

  remember(sessionId: string, callId: string, app: McpAppInstance): void {
    let calls = this.#sessions.get(sessionId);
    if (!calls) {
      calls = new Map();
      dropOldest(this.#sessions, MAX_SESSIONS);
      this.#sessions.set(sessionId, calls);
    }
    dropOldest(calls, MAX_CALLS);
    calls.set(callId, app);
  }

  of(sessionId: string): ReadonlyMap<string, McpAppInstance> {
    return this.#sessions.get(sessionId) ?? new Map();
  }

  forget(sessionId: string): void {
    this.#sessions.delete(sessionId);
  }

  clear(): void {
    this.#sessions.clear();
  }
}

/** Makes room for one more entry. */
function dropOldest(map: Map<string, unknown>, limit: number): void {
  const [oldest] = map.keys();
  if (map.size >= limit && oldest !== undefined) map.delete(oldest);
}
