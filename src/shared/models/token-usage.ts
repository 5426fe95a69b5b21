export interface TokenUsage {
  /** The model's input in one call, including cache reads and writes. */
  inputTokens: number;
  /** The model's output, including reasoning. */
  outputTokens: number;
  /** The model's context window. */
  contextLimit: number;
  /** Input and output of all calls of the session so far. */
  totalTokens?: number;
}
