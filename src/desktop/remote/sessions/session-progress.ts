import type { SessionRegistry } from "../../../host/sessions/registry-entry.ts";
import type { AgentEvent } from "../../../shared/protocol/agent-events.ts";
import type { SubagentRun } from "../../../shared/subagents/subagent-run.ts";
import { isSessionOf } from "./session-ids.ts";

/** What goes on in remote sessions, as far as their hosts have told it here. */
export class SessionProgress {
  /** Drafts too, until they are sessions. */
  readonly #running = new Set<string>();
  readonly #runs = new Map<string, SubagentRun[]>();

  note(id: string, event: AgentEvent): void {
    if (event.type === "subagent-run") {
      const others = this.runs(id).filter((run) => run.id !== event.run.id);
      this.#runs.set(id, [...others, event.run]);
    }
    if (event.type === "status" && event.status === "running") this.#running.add(id);
    else if (event.type === "status" || event.type === "done") this.#running.delete(id);
  }

  isRunning(id: string): boolean {
    return this.#running.has(id);
  }

  worksIn(workspaceId: string): boolean {
    return [...this.#running].some((session) => isSessionOf(workspaceId, session));
  }

  /** The running ones. Those that are gone from the registry are forgotten, unless they are only starting. */
  active(registry: SessionRegistry, isStarting: (id: string) => boolean): Set<string> {
    for (const id of this.#running) if (!registry.has(id) && !isStarting(id)) this.#running.delete(id);
    return new Set(this.#running);
  }

  runs(id: string): SubagentRun[] {
    return this.#runs.get(id) ?? [];
  }

  noteRuns(id: string, runs: SubagentRun[]): void {
    this.#runs.set(id, runs);
  }

  adopt(draftId: string, id: string): void {
    if (this.#running.delete(draftId)) this.#running.add(id);
  }

  noteStopped(id: string): void {
    this.#running.delete(id);
  }

  forget(id: string): void {
    this.#running.delete(id);
    this.#runs.delete(id);
  }
}
