export type RuleScope = "repo" | "user";

/** The offer to store a repeated answer as a rule. */
export interface RuleOffer {
  decision: "allow" | "deny";
  /** Readable, such as `cmd git status`. */
  pattern: string;
  scopes: RuleScope[];
  /** How many equal answers in a row were seen. */
  count: number;
}

/** Whether an accepted offer was stored. */
export type OfferedRuleResult =
  | {
      written: true;
      scope: RuleScope;
      decision: "allow" | "deny";
      pattern: string;
      /** The rules of a repository have no effect until the person has approved their file. */
      blessRequired: boolean;
    }
  | { written: false; reason: "unavailable" | "not-ruleable" | "scope-refused" | "exists" };
