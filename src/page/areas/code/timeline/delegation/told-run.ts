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
 * What a call tells of its delegated work by itself. A session that was branched off has no records of what was
 * delegated before.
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

/** A text of the answer, as far as it goes: the end of a long answer is cut. */
function toldText(output: string, key: string): string {
  const [, written = ""] =
    new RegExp(`"${key}":"((?:[^"\\\\]|\\\\(?:u[\\da-f]{4}|[^u]))*)`).exec(output) ?? [];
  return str(JSON.parse(`"${written}"`));
}
