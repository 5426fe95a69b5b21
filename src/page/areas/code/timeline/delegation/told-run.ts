import { RUN_STATES, type SubagentRun } from "../../../../../shared/subagents/subagent-run.ts";
import { str } from "../../../../../shared/text/json-values.ts";
import type { ToolItem } from "../../../../store/session/turn.ts";

export interface ToldRun {
  agent: string;
  status: SubagentRun["status"];
  assignment: string;
  result: string;
  error: string;
}

/**
 * The information about delegated work in the tool call itself. A session that branched off has no other record of
 * earlier work.
 */
export function toldRun({ args, result }: ToolItem): ToldRun | null {
  const output = result.value?.output ?? "";
  if (!output.startsWith('{"runId":"')) return null;
  const status = toldText(output, "status");
  return {
    agent: toldText(output, "agent"),
    status: RUN_STATES.find((state) => state === status) ?? "completed",
    assignment: str(args.assignment) || str(args.message),
    result: toldText(output, "result"),
    error: toldText(output, "error"),
  };
}

/** A text in the answer; it may be incomplete, since long answers are cut. */
function toldText(output: string, key: string): string {
  const [, written = ""] =
    new RegExp(`"${key}":"((?:[^"\\\\]|\\\\(?:u[\\da-f]{4}|[^u]))*)`).exec(output) ?? [];
  return str(JSON.parse(`"${written}"`));
}
