/** One run of a goal's verification command. */
export interface SessionGoalRun {
  outcome: "passed" | "failed";
  ranAt: number;
  durationMs: number;
  exitCode?: number;
}

export interface SessionGoalVerification {
  command: string;
  lastRun?: SessionGoalRun;
}

/** What the agent works toward for the whole session. */
export interface SessionGoal {
  version: 1;
  objective: string;
  status: "active" | "paused";
  verification?: SessionGoalVerification;
}
