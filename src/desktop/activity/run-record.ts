import { ToolTally } from "./tool-tally.ts";

/** Data about a run that is not shown itself. */
export class RunRecord {
  readonly tally = new ToolTally();
  /** The running tools, by call. */
  readonly tools = new Map<string, { label: () => string; icon: string }>();
  /** The open cards for which the run waits. */
  readonly pending = new Set<string>();
  /** Usage reports already counted, as "input:output". */
  readonly #usage: Set<string>;

  /** `ended`: the record of the last run, to continue its count when usage arrives after the end. */
  constructor(ended?: RunRecord) {
    this.#usage = ended ? ended.#usage : new Set();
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
