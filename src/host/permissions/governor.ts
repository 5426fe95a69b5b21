import type { PermissionRequest } from "../../shared/interactions/interaction-requests.ts";
import { t } from "../../shared/language/ui-language.ts";
import type { RuleOffer, RuleScope } from "../../shared/permissions/rule-offer.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { log } from "../diagnostics/log.ts";
import { PermissionJournal, type PermissionJournalRecord } from "./journal.ts";
import { permissionPattern } from "./patterns/ask-pattern.ts";
import {
  describePermissionPattern,
  isScopeAllowedForPattern,
  type PermissionPattern,
} from "./patterns/permission-pattern.ts";
import { evaluatePermissionPromotion, type PermissionPromotion } from "./promotion.ts";
import { resolveRepoRoot } from "./repository-root.ts";
import { createCachedRuleReader, evaluatePermission, type RuleVerdict } from "./rule-evaluation.ts";
import {
  addPermissionRule,
  hasRepositoryScope,
  type RuleDecision,
  type RuleLocations,
  type RuleWriteResult,
} from "./rule-files.ts";

const MAX_KNOWN_FOLDERS = 32;

interface GovernedAsk {
  request: PermissionRequest;
  /** The session's folder. */
  cwd: string;
  /** The shell command on the card. */
  command?: string;
}

interface PermissionEvaluation {
  decision: RuleVerdict["decision"];
  reason: RuleVerdict["reason"];
  pattern: PermissionPattern;
  repoRoot: string;
  /** The repository can have its own rules. */
  repoScope: boolean;
}

interface OfferedPromotion extends PermissionPromotion {
  /** The repository's file has this rule already, but it only counts once the person has approved the file. */
  isInRepository: boolean;
}

/** Answers requests by the stored rules, and learns from the person's answers which rules to offer. */
export interface PermissionGovernor {
  evaluate(ask: GovernedAsk): PermissionEvaluation;
  /** Returns at once; never fails. */
  record(answer: PermissionJournalRecord): void;
  promotion(asked: { pattern: PermissionPattern; repoRoot: string }): OfferedPromotion;
  /** A message, given once, that the rules have no effect because their file can't be read. */
  problem(cwd: string): string | undefined;
  /** Throws when the rule can't be stored. */
  write(rule: {
    pattern: PermissionPattern;
    repoRoot: string;
    scope: RuleScope;
    decision: RuleDecision;
  }): RuleWriteResult;
}

interface GovernorOptions extends Omit<RuleLocations, "repoRoot"> {
  journalFile?: string;
  /** While this answers true, no rule is applied. */
  suspended?: (ask: GovernedAsk) => boolean;
}

export function createPermissionGovernor(options: GovernorOptions = {}): PermissionGovernor {
  const { journalFile, suspended, ...files } = options;
  const reader = createCachedRuleReader(files);
  const journal = new PermissionJournal(journalFile === undefined ? undefined : () => journalFile);
  const roots = new Map<string, string>();
  const told = new Set<string>();

  function repoRootOf(cwd: string): string {
    const known = roots.get(cwd);
    if (known !== undefined) return known;
    if (roots.size > MAX_KNOWN_FOLDERS) roots.clear();
    const root = resolveRepoRoot(cwd);
    roots.set(cwd, root);
    return root;
  }

  return {
    evaluate(ask) {
      const repoRoot = repoRootOf(ask.cwd);
      const pattern = permissionPattern(ask.request, repoRoot, ask.command, ask.cwd);
      let repoScope = false;
      try {
        repoScope = hasRepositoryScope({ ...files, repoRoot });
        const { decision, reason } = evaluatePermission(pattern, reader.snapshot(repoRoot), {
          suspended: suspended?.(ask) ?? false,
        });
        return { decision, reason, pattern, repoRoot, repoScope };
      } catch (error) {
        log("permissions", "não foi possível ler as regras:", errorMessage(error));
        return { decision: "prompt", reason: "no-rule", pattern, repoRoot, repoScope };
      }
    },
    record: (answer) => journal.append(answer),
    promotion({ pattern: { key, ruleable }, repoRoot }) {
      const promotion = evaluatePermissionPromotion(journal.read(), { pattern: key, repoRoot, ruleable });
      const isInRepository = reader
        .snapshot(repoRoot)
        .repo.rules.some((rule) => rule.pattern === key && rule.decision === promotion.decision);
      return { ...promotion, isInRepository };
    },
    problem(cwd) {
      const { repo, user } = reader.snapshot(repoRootOf(cwd));
      const unreadable = [user, repo].find(({ file, corrupt }) => corrupt && !told.has(file));
      if (!unreadable) return undefined;
      told.add(unreadable.file);
      return t(
        `As regras de permissão em ${unreadable.file} não puderam ser lidas e não têm efeito.`,
        `The permission rules in ${unreadable.file} couldn't be read and have no effect.`,
      );
    },
    write({ pattern, repoRoot, scope, decision }) {
      return addPermissionRule({ ...files, repoRoot }, scope, pattern, decision);
    },
  };
}

/** The offer to turn a repeated answer into a rule; undefined when the rule could not be stored anywhere. */
export function describeRuleOffer(
  promotion: OfferedPromotion,
  pattern: PermissionPattern,
  repoScope = true,
): RuleOffer | undefined {
  const { qualifies, decision, streak, isInRepository } = promotion;
  if (!qualifies || !decision || !pattern.ruleable || promotion.pattern !== pattern.key) return undefined;
  const places: RuleScope[] = repoScope && !isInRepository ? ["repo", "user"] : ["user"];
  const scopes = places.filter((scope) => isScopeAllowedForPattern(pattern.key, scope));
  if (scopes.length === 0) return undefined;
  return { decision, pattern: describePermissionPattern(pattern.key), scopes, count: streak };
}
