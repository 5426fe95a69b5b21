import type { PermissionJournalRecord } from "./journal.ts";

const PERMISSION_PROMOTION_THRESHOLD = 3;

/** How consistently a person has answered requests of one pattern in one repository. */
export interface PermissionPromotion {
  threshold: number;
  pattern: string;
  repoRoot: string;
  qualifies: boolean;
  /** The latest answer. */
  decision?: "allow" | "deny";
  /** How many times in a row the latest answer was given. */
  streak: number;
}

interface PromotionQuery {
  pattern: string;
  repoRoot: string;
  ruleable: boolean;
  threshold?: number;
}

/** `journal` is sorted by time. */
export function evaluatePermissionPromotion(
  journal: readonly PermissionJournalRecord[],
  { pattern, repoRoot, ruleable, threshold: wanted = PERMISSION_PROMOTION_THRESHOLD }: PromotionQuery,
): PermissionPromotion {
  const threshold = Math.max(1, wanted);
  const asked = { threshold, pattern, repoRoot };
  if (!ruleable || pattern === "") return { ...asked, qualifies: false, streak: 0 };
  const answers = journal.filter(
    (record) =>
      record.origin === "human" && record.normalizedPattern === pattern && record.repoRoot === repoRoot,
  );
  const decision = answers.at(-1)?.decision;
  if (decision === undefined) return { ...asked, qualifies: false, streak: 0 };
  const streak = answers.length - 1 - answers.findLastIndex((record) => record.decision !== decision);
  return { ...asked, qualifies: streak >= threshold, decision, streak };
}
