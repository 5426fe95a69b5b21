/** In ascending order; every list of levels keeps it. */
export const THOUGHT_LEVELS = ["off", "minimal", "low", "medium", "high", "xhigh", "max"] as const;
export type ThoughtLevel = (typeof THOUGHT_LEVELS)[number];

export interface ModelChoice {
  id: string;
  thoughtLevels: ThoughtLevel[];
  /** Absent when the model does not say. */
  supportsImages?: boolean;
}
