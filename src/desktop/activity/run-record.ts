import type { Activity } from "./activity.ts";
import { ToolTally } from "./tool-tally.ts";

interface RunningTool {
  label: () => string;
  icon: string;
}

/** Usage reports, each counted once. */
interface Tokens {
  /** As "input:output". */
  readonly reports: Set<string>;
  largestInput: number;
  output: number;
}

/** Data about a run that is not shown itself. */
export class RunRecord {
  readonly tally = new ToolTally();
  /** The running tools, by call. */
  readonly #tools = new Map<string, RunningTool>();
  /** The calls in the order of their beginnings, also some that have ended. */
  readonly #begun: string[] = [];
  /** The open cards for which the session waits, and whether they belong to a subagent: it may outlast the run. */
  readonly pending = new Map<string, boolean>();
  /** The subagents at work. Those in the background may outlast the run, too. */
  readonly subagents: Set<string>;
  /** What the session shows once both are done with. Absent while the agent itself is at work. */
  after: Pick<Activity, "state" | "label" | "icon"> | undefined;
  readonly #tokens: Tokens;

  /** `last`: the record so far. Its count is continued when usage arrives after the end, but not by a new run. */
  constructor(last?: RunRecord, isNewRun = false) {
    this.#tokens = last && !isNewRun ? last.#tokens : { reports: new Set(), largestInput: 0, output: 0 };
    this.subagents = last?.subagents ?? new Set();
    for (const [card, isSubagents] of last?.pending ?? []) if (isSubagents) this.pending.set(card, true);
  }

  /** The tool that is shown: the last one started. */
  get tool(): RunningTool | undefined {
    for (let last = this.#begun.at(-1); last !== undefined; last = this.#begun.at(-1)) {
      const tool = this.#tools.get(last);
      if (tool) return tool;
      this.#begun.pop();
    }
    return undefined;
  }

  begin(callId: string, tool: RunningTool): void {
    this.#tools.set(callId, tool);
    this.#begun.push(callId);
  }

  /** False when the tool was not running. */
  end(callId: string): boolean {
    return this.#tools.delete(callId);
  }

  /** Counts the largest input and the sum of all outputs; the order and repetition of reports don't matter. */
  countTokens(usage: { inputTokens: number; outputTokens: number }): number {
    const [input, output] = [Math.max(0, usage.inputTokens), Math.max(0, usage.outputTokens)];
    const report = `${input}:${output}`;
    const tokens = this.#tokens;
    if (!tokens.reports.has(report)) {
      tokens.reports.add(report);
      tokens.largestInput = Math.max(tokens.largestInput, input);
      tokens.output += output;
    }
    return tokens.largestInput + tokens.output;
  }
}
