import type { ExecutionTraceSummary } from "../../../shared/traces/execution-trace.ts";
import type { Workbench } from "../../store/workbench.ts";
import { texts } from "./texts.ts";

/** The session by its name; a subagent's run by that of the session which sent it. */
export function titleOf(workbench: Workbench, item: ExecutionTraceSummary): string {
  const title = sessionOf(workbench, item)?.title ?? texts.unknownSession();
  return item.parentSessionId ? texts.subagentOf(title) : title;
}

/** Nothing once it is deleted, or goes on as another one since a request was edited. */
export function sessionOf({ sessions }: Workbench, { sessionId, parentSessionId }: ExecutionTraceSummary) {
  const all = [...sessions.list.value, ...sessions.archived.value];
  return all.find(({ id }) => id === (parentSessionId ?? sessionId));
}
