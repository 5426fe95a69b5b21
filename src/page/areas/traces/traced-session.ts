import type { ExecutionTraceSummary } from "../../../shared/traces/execution-trace.ts";
import { wasNamed } from "../../store/sessions/known-sessions.ts";
import type { Workbench } from "../../store/workbench.ts";
import { texts } from "./texts.ts";

/** The session's title; for a subagent's run, that of the parent's session. */
export function titleOf(workbench: Workbench, item: ExecutionTraceSummary): string {
  const title = sessionOf(workbench, item)?.title ?? texts.unknownSession();
  return item.parentSessionId ? texts.subagentOf(title) : title;
}

/** The traced session, or undefined when it was deleted. */
export function sessionOf({ sessions }: Workbench, { sessionId, parentSessionId }: ExecutionTraceSummary) {
  const traced = parentSessionId ?? sessionId;
  const all = [...sessions.list.value, ...sessions.archived.value];
  return all.find((meta) => meta.id === traced || wasNamed(meta, traced));
}
