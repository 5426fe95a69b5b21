/*
 * Keeps one record per tool call id and sums the records into the counts of a turn. Start and end
 * events may come in either order, since an end for an unknown id creates the record itself. A
 * repeated start or end changes nothing, so the counts don't depend on how often an event is seen.
 */
import { changesFiles } from "../../../shared/activity-texts/tool-texts.ts";
import { INTERACTION_LIMITS } from "../../../shared/interactions/interaction-requests.ts";
import { boundedUtf8Size } from "../../../shared/text/utf8-size.ts";
import type { AnalyticsProperties } from "../events.ts";

const MAX_CALLS = 1024;
const SHELL_TOOLS = new Set(["bash", "shell", "exec", "execute", "command", "run_command", "terminal"]);

interface ToolCall {
  family: "edit" | "shell" | "other";
  ended: boolean;
  failed: boolean;
}

/** The tool calls of a turn: each is counted once, whether its start or its end was seen first. */
export class ToolCalls {
  readonly #calls = new Map<string, ToolCall>();

  start(callId: string, name: string): ToolCall | undefined {
    // A full map refuses new ids only: calls that are already in it can still end.
    if (!isTrackable(callId) || this.#calls.has(callId) || this.#calls.size >= MAX_CALLS) return undefined;
    const call: ToolCall = { family: callFamily(name), ended: false, failed: false };
    this.#calls.set(callId, call);
    return call;
  }

  /** False for a call that is not counted, or has ended before. */
  end(callId: string, name: string, failed: boolean): boolean {
    // The name given here decides the family only if no start was recorded.
    const call = this.#calls.get(callId) ?? this.start(callId, name);
    if (!call || call.ended) return false;
    call.ended = true;
    call.failed = failed;
    return true;
  }

  counts(): AnalyticsProperties {
    const calls = [...this.#calls.values()];
    // An edit counts once it has ended well, but a shell command counts from its start, even if it
    // fails.
    const edits = calls.filter(({ family, ended, failed }) => family === "edit" && ended && !failed);
    return {
      tool_call_count: calls.length,
      tool_failure_count: calls.filter(({ ended, failed }) => ended && failed).length,
      edit_tool_call_count: edits.length,
      command_count: calls.filter(({ family }) => family === "shell").length,
    };
  }
}

function callFamily(name: string): ToolCall["family"] {
  // A name such as " Bash " becomes "bash" and is found in the set.
  const folded = name.trim().toLowerCase();
  if (changesFiles(folded)) return "edit";
  return SHELL_TOOLS.has(folded) ? "shell" : "other";
}

export function isTrackable(id: string): boolean {
  return id !== "" && boundedUtf8Size(id, INTERACTION_LIMITS.identityBytes) !== null;
}
