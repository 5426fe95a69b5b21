import { ToolTally } from "./tool-tally.ts";

/** What is kept of a run beside what is shown of it. */
export class RunRecord {
  readonly tally = new ToolTally();
  /** The tool that runs now. */
  tool?: { callId: string; label: () => string; icon: string };
  /** The open cards that hold the run. */
  readonly pending = new Set<string>();
  /** Usage reports already counted, as "input:output". */
  readonly #usage: Set<string>;

  /** Usage that arrives after a run's end still belongs to it, so the record that follows goes on counting. */
  constructor(ended?: RunRecord) {
    this.#usage = ended ? ended.#usage : new Set();
  }

  /** The largest context that went in, and all that came out, in whatever order and how often the reports arrive. */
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
