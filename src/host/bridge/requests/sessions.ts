/*
 * Answers the requests about sessions, their transcripts and their subagents. Most of them read
 * the ids from the parameters and hand over to the agent service, while archiving and pinning
 * write to the registry and then announce the change. Searches and the candidates for context go
 * through the stored sessions themselves, so they are given the agent's test of which entries may
 * be seen.
 */
import { t } from "../../../shared/language/ui-language.ts";
import type { Requests } from "../../../shared/protocol/requests.ts";
import { required } from "../../../shared/protocol/required-param.ts";
import { normalizePermissionMode } from "../../../shared/settings/permission-modes.ts";
import { type JsonRecord, str } from "../../../shared/text/json-values.ts";
import { readKnownEntries } from "../../../shared/timeline/known-entries.ts";
import { readTimelinePart } from "../../../shared/timeline/timeline-part.ts";
import {
  readSessionContextCandidates,
  type SessionContextSearch,
} from "../../sessions/context/context-candidates.ts";
import { withSessionNames } from "../../sessions/kept/session-names.ts";
import type { SessionRegistryEntry } from "../../sessions/registry-entry.ts";
import { readRegistry, setSessionArchived, setSessionPinned } from "../../sessions/registry-store.ts";
import { searchSessions, transcriptSources } from "../../sessions/transcripts/transcript-search.ts";
import { writeFailure } from "../../state/state-directory.ts";
import type { BridgeServices } from "../bridge-services.ts";
import { opaqueRequired, readRoles } from "../request-params.ts";

export function sessionRequests(services: BridgeServices) {
  const { agent } = services;
  const session = (params: JsonRecord) => opaqueRequired(params.sessionId, "sessionId");
  // Wrapped in a function, so that it can be handed to the readers below and still be called on
  // the agent.
  const isAccessible = (entry: SessionRegistryEntry) => agent.isMemorySessionAccessible(entry);

  // Shared by archiving and pinning. The store function returns false for a session that it
  // doesn't find, and then the request fails before any change is announced.
  const place = (params: JsonRecord, store: (sessionId: string) => boolean) => {
    if (!store(session(params))) throw writeFailure(t("Sessão não encontrada.", "Session not found."));
    services.sessionsChanged();
    return {};
  };

  return {
    "sessions/list": (params: JsonRecord) => ({
      sessions: withSessionNames(agent.list(params.includeArchived === true)),
      withheld: agent.countWithheld(),
    }),
    "sessions/delete": async (params: JsonRecord) => {
      // Answered only when the agent has finished closing the session.
      await agent.close(session(params));
      return {};
    },
    "sessions/setArchived": (params: JsonRecord) =>
      place(params, (sessionId) => setSessionArchived(sessionId, params.archived === true)),
    "sessions/setPinned": (params: JsonRecord) =>
      place(params, (sessionId) => setSessionPinned(sessionId, params.pinned === true)),
    "sessions/timeline": (params: JsonRecord) =>
      agent.timeline(session(params), readTimelinePart(params.part)),
    "sessions/setModel": (params: JsonRecord) => {
      agent.setModel(session(params), str(params.model));
      return {};
    },
    "sessions/setModes": async (params: JsonRecord) => {
      // Any mode other than "plan" counts as "build", also a missing one.
      await agent.setModes(session(params), {
        mode: params.mode === "plan" ? "plan" : "build",
        permissionMode: normalizePermissionMode(params.permissionMode),
      });
      return {};
    },
    "sessions/contextCandidates": (params: JsonRecord) => {
      const { scope = "host", query } = params;
      // The default stands in for undefined only, so null is refused like any unknown scope.
      if (scope !== "workspace" && scope !== "host") throw new Error("Invalid task reference scope");
      if (query !== undefined && typeof query !== "string") throw new Error("Invalid task reference query");
      // Fields that weren't given are left out rather than set to undefined. An empty query is
      // still passed on, whereas an empty folder or session id counts as not given.
      const options: SessionContextSearch = {
        scope,
        ...(query !== undefined && { query }),
        ...(params.cwd ? { cwd: required(params.cwd, "cwd") } : {}),
        ...(params.sessionId ? { sessionId: session(params) } : {}),
      };
      return { sessions: readSessionContextCandidates(options, isAccessible) };
    },
    "sessions/search": async (params: JsonRecord) => {
      const roles = readRoles(params.roles);
      // Only a finite number is used as the limit, and its fraction is cut off: 7.9 becomes 7,
      // while "7" is ignored and leaves the search to its own limit. Without roles that option is
      // left out too.
      const results = await searchSessions(transcriptSources(isAccessible), str(params.query), {
        ...(Number.isFinite(params.limit) && { limit: Math.trunc(params.limit as number) }),
        ...(roles.length > 0 && { roles }),
        deep: params.deep === true,
      });
      // Read again, since a session may have been deleted or hidden during the search.
      const registry = readRegistry();
      // Entries that are gone or no longer accessible are dropped after the search has applied its
      // limit, so 10 results can become 9 although more would match.
      return {
        results: results.filter((result) => {
          const entry = registry.get(result.sessionId);
          return entry && isAccessible(entry);
        }),
      };
    },
    "subagents/runs": (params: JsonRecord) => ({ runs: agent.listSubagentRuns(session(params)) }),
    "subagents/details": (params: JsonRecord) =>
      agent.subagentDetails(
        session(params),
        opaqueRequired(params.runId, "runId"),
        readKnownEntries(params.known),
      ),
    "subagents/cancel": async (params: JsonRecord) => {
      // The run is looked up together with its session, so both ids are needed.
      await agent.cancelSubagent(session(params), opaqueRequired(params.runId, "runId"));
      return {};
    },
  } satisfies Requests;
}
