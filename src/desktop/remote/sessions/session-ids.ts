import { createHash } from "node:crypto";
import { isRegistryId } from "../../../host/sessions/registry-entry.ts";
import { INTERACTION_LIMITS } from "../../../shared/interactions/interaction-requests.ts";
import type { AgentEvent, SessionTimeline, SubagentDetails } from "../../../shared/protocol/agent-events.ts";
import type { SubagentRun } from "../../../shared/subagents/subagent-run.ts";

/** A window would stand still while it draws longer ones. Agents keep to half of it. */
const LONGEST_CARD = 2 * INTERACTION_LIMITS.aggregateBytes;
/** How many names of one host are remembered. */
const MOST_KNOWN = 10_000;

/** Control characters would take six times their length in the list of sessions. */
export const isInnerId = (id: unknown): id is string => isRegistryId(id) && !/[\u0000-\u001f]/.test(id);

/**
 * What a remote session is called on this desktop: always the same, and never as one of another workspace. Fails when
 * no session can be called as the host says.
 */
export function remoteSessionId(workspaceId: string, innerId: string): string {
  if (!isInnerId(innerId)) throw new Error("The remote host named an invalid session.");
  return `remote-${workspaceId}-${createHash("sha256").update(innerId).digest("hex")}`;
}

export const isSessionOf = (workspaceId: string, sessionId: string) =>
  sessionId.startsWith(`remote-${workspaceId}-`);

export type SessionNames = ReturnType<typeof sessionNames>;

/** Puts the desktop's names of sessions in place of the host's. */
export function sessionNames(workspaceId: string) {
  // Kept, since every part of an answer names its session.
  const known = new Map<string, string>();
  const name = (innerId: string) => {
    const id = known.get(innerId) ?? remoteSessionId(workspaceId, innerId);
    if (known.size < MOST_KNOWN) known.set(innerId, id);
    return id;
  };
  const run = (there: SubagentRun): SubagentRun => ({
    ...there,
    parentSessionId: name(there.parentSessionId),
    ...(there.childSessionId !== undefined && { childSessionId: name(there.childSessionId) }),
  });
  const card = <Card extends { sessionID: string }>(there: Card): Card => {
    if (JSON.stringify(there).length > LONGEST_CARD)
      throw new Error("The remote host asked too long a question.");
    return { ...there, sessionID: name(there.sessionID) };
  };
  const cards = ({ questions, permissions }: Pick<SessionTimeline, "questions" | "permissions">) => ({
    ...(questions && { questions: questions.map(card) }),
    ...(permissions && { permissions: permissions.map(card) }),
  });
  return {
    id: name,
    event(there: AgentEvent): AgentEvent {
      switch (there.type) {
        case "subagent-run":
          return { ...there, run: run(there.run) };
        case "question-asked":
          return { ...there, request: card(there.request) };
        case "permission-asked":
          return { ...there, request: card(there.request) };
        default:
          return there;
      }
    },
    timeline: (there: SessionTimeline): SessionTimeline => ({
      ...there,
      ...(there.runs && { runs: there.runs.map(run) }),
      ...cards(there),
    }),
    details: (there: SubagentDetails): SubagentDetails => ({
      ...there,
      run: run(there.run),
      ...cards(there),
    }),
  };
}
