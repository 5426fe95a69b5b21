import type { SessionRegistry } from "../../../host/sessions/registry-entry.ts";
import { isSubagentRunTerminal } from "../../../shared/prompts/subagent-names.ts";
import type { AgentEvent } from "../../../shared/protocol/agent-events.ts";
import type { SubagentRun } from "../../../shared/subagents/subagent-run.ts";
import type { RemoteWorkspaces } from "../workspaces/workspaces.ts";
import { isSessionOf, remoteSessionId } from "./session-ids.ts";

/** What goes on in remote sessions, as far as their hosts have told it here. */
export class SessionProgress {
  readonly #kept: Pick<RemoteWorkspaces, "working" | "noteWork">;
  /** Ids of sessions, and of drafts until they are sessions. */
  readonly #running: Set<string>;
  /** By session, then by the run's own id; the one that was told of last is the last. */
  readonly #runs = new Map<string, Map<string, SubagentRun>>();
  /** By session, the ids of the runs that are not over. Some go on after their session's turn. */
  readonly #openRuns = new Map<string, Set<string>>();
  /** By session, the open cards, each with what is told if its host no longer has it. */
  readonly #cards = new Map<string, Map<string, AgentEvent>>();

  constructor(kept: Pick<RemoteWorkspaces, "working" | "noteWork">) {
    this.#kept = kept;
    this.#running = new Set(kept.working());
  }

  note(id: string, event: AgentEvent): void {
    if (event.type === "subagent-run") {
      this.#noteRun(id, event.run);
      this.#keep(id);
    }
    if (event.type === "question-asked") {
      const requestID = event.request.id;
      this.#noteCard(id, requestID, { type: "question-resolved", requestID, rejected: true });
    }
    if (event.type === "permission-asked") {
      const requestID = event.request.id;
      const end = { type: "permission-resolved", requestID, reply: "reject", withdrawn: true } as const;
      this.#noteCard(id, requestID, end);
    }
    if (event.type === "question-resolved" || event.type === "permission-resolved") {
      this.#cards.get(id)?.delete(event.requestID);
    }
    if (event.type === "status" && event.status === "running") this.#begin(id);
    else if (event.type === "status" || event.type === "done") this.noteStopped(id);
  }

  isRunning(id: string): boolean {
    return this.#running.has(id);
  }

  /** Whether the session or one of its subagents works, or waits for an answer. */
  isAtWork(id: string): boolean {
    return this.#running.has(id) || (this.#openRuns.get(id)?.size ?? 0) > 0;
  }

  atWorkIn(workspaceId: string): string[] {
    const known = new Set([...this.#running, ...this.#openRuns.keys()]);
    return [...known].filter((session) => isSessionOf(workspaceId, session) && this.isAtWork(session));
  }

  /** The running ones. Those that are gone from the registry are forgotten, unless they are only starting. */
  active(registry: SessionRegistry, isStarting: (id: string) => boolean): Set<string> {
    for (const id of this.#running) if (!registry.has(id) && !isStarting(id)) this.noteStopped(id);
    return new Set(this.#running);
  }

  runs(id: string): SubagentRun[] {
    return [...(this.#runs.get(id)?.values() ?? [])];
  }

  /** The open cards by their ids, each with what is told if its host no longer has it. */
  cards(id: string): [requestId: string, end: AgentEvent][] {
    return [...(this.#cards.get(id) ?? [])];
  }

  /** Takes over what the host has answered. Answers the runs that have ended unheard. */
  noteRuns(id: string, runs: SubagentRun[]): SubagentRun[] {
    const open = this.#openRuns.get(id);
    const ended = runs.filter((run) => isSubagentRunTerminal(run.status) && open?.delete(run.id));
    this.#runs.delete(id);
    this.#openRuns.delete(id);
    for (const run of runs) this.#noteRun(id, run);
    this.#keep(id);
    return ended;
  }

  adopt(draftId: string, id: string): void {
    if (this.#running.delete(draftId)) this.#begin(id);
  }

  /**
   * If this program ends before the host has named a new session, the next start asks that host: it may have begun, and
   * its request would stand in the console as if it were unsent.
   */
  noteOnItsWay(workspaceId: string, draftId: string, isOnItsWay: boolean): void {
    this.#kept.noteWork(remoteSessionId(workspaceId, draftId), isOnItsWay);
  }

  noteStopped(id: string): void {
    this.#running.delete(id);
    this.#keep(id);
  }

  forget(id: string): void {
    this.#openRuns.delete(id);
    this.noteStopped(id);
    this.#runs.delete(id);
    this.#cards.delete(id);
  }

  #noteRun(id: string, run: SubagentRun): void {
    const runs = this.#runs.get(id) ?? new Map<string, SubagentRun>();
    runs.delete(run.id);
    this.#runs.set(id, runs.set(run.id, run));
    const open = this.#openRuns.get(id) ?? new Set<string>();
    if (isSubagentRunTerminal(run.status)) open.delete(run.id);
    else open.add(run.id);
    this.#openRuns.set(id, open);
  }

  #noteCard(id: string, requestId: string, end: AgentEvent): void {
    const cards = this.#cards.get(id) ?? new Map<string, AgentEvent>();
    this.#cards.set(id, cards.set(requestId, end));
  }

  #begin(id: string): void {
    this.#running.add(id);
    this.#keep(id);
  }

  /** The next start of this program asks the host how it stands with what was at work there. */
  #keep(id: string): void {
    this.#kept.noteWork(id, this.isAtWork(id));
  }
}
