export interface TokenUsage {
  /** What went into the model for one call, cache reads and writes included. */
  inputTokens: number;
  /** What came out, reasoning included. */
  outputTokens: number;
  /** The model's context window. */
  contextLimit: number;
  /** Input and output of all calls of the session so far. */
  totalTokens?: number;
}
