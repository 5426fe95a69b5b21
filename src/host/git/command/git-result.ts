/** The outcome of one git run. */
export interface GitResult {
  stdout: string;
  stderr: string;
  /** The system's message when git could not be started at all, else "". */
  spawnError: string;
  timedOut: boolean;
  overflowed: boolean;
  /** Present only when output was dropped while git ran on. */
  stdoutTruncated?: true;
  ok: boolean;
}
