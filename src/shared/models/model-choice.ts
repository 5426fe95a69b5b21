/** In ascending order, which all lists of levels have. */
export const THOUGHT_LEVELS = ["off", "minimal", "low", "medium", "high", "xhigh", "max"] as const;
export type ThoughtLevel = (typeof THOUGHT_LEVELS)[number];

export interface ModelChoice {
  id: string;
  thoughtLevels: ThoughtLevel[];
  /** Absent when unknown. */
  supportsImages?: boolean;
}
