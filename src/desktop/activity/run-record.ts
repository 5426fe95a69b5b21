import type { Activity } from "./activity.ts";
import { ToolTally } from "./tool-tally.ts";

/** Data about a run that is not shown itself. */
export class RunRecord {
  readonly tally = new ToolTally();
  /** The running tools, by call. */
  readonly tools = new Map<string, { label: () => string; icon: string }>();
  /** The open cards for which the session waits, and whether they belong to a subagent: it may outlast the run. */
  readonly pending = new Map<string, boolean>();
  /** What the session shows once these are answered. Absent while the agent itself is at work. */
  after: Pick<Activity, "state" | "label" | "icon"> | undefined;
  /** Usage reports already counted, as "input:output". */
  readonly #usage: Set<string>;

  /** `last`: the record so far. Its count is continued when usage arrives after the end, but not by a new run. */
  constructor(last?: RunRecord, isNewRun = false) {
    this.#usage = last && !isNewRun ? last.#usage : new Set();
    for (const [card, isSubagents] of last?.pending ?? []) if (isSubagents) this.pending.set(card, true);
  }

  /** The tool that is shown: the last one started. */
  get tool() {
    return [...this.tools.values()].at(-1);
  }

  /** Counts the largest input and the sum of all outputs; the order and repetition of reports don't matter. */
  countTokens(usage: { inputTokens: number; outputTokens: number }): number {
    this.#usage.add(`${Math.max(0, usage.inputTokens)}:${Math.max(0, usage.outputTokens)}`);
    let largestInput = 0;
    let output = 0;
    for (const known of this.#usage) {
      const [input = 0, out = 0] = known.split(":").map(Number);
      largestInput = Math.max(largestInput, input);
      output += out;
    }
    return largestInput + output;
  }
}
