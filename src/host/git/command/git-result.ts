/** The result of running git. */
export interface GitResult {
  stdout: string;
  stderr: string;
  /** The system's message when git could not be started, else "". */
  spawnError: string;
  timedOut: boolean;
  overflowed: boolean;
  /** Set only when the run was stopped on purpose. */
  stopped?: true;
  /** Set only when a signal has ended git that nobody here had sent. */
  died?: true;
  /** Set only when output was dropped while git continued. */
  stdoutTruncated?: true;
  ok: boolean;
}
