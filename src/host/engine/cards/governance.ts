import type { PermissionRequest } from "../../../shared/interactions/interaction-requests.ts";
import type { OfferedRuleResult, RuleOffer } from "../../../shared/permissions/rule-offer.ts";
import type { RuleAnswer } from "../../../shared/protocol/agent-events.ts";
import { describeRuleOffer, type PermissionGovernor } from "../../permissions/governor.ts";
import type { PermissionJournalRecord } from "../../permissions/journal.ts";
import { describePermissionPattern } from "../../permissions/patterns/permission-pattern.ts";
import type { PermissionAnswerOptions } from "../../runners/session-runner.ts";
import { keepRefusal } from "../records/told.ts";
import type { Engine } from "../state/engine.ts";
import type { PermissionAsk } from "../state/sessions/card-table.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";

// Stored rules are applied before the person is asked, and the person's answers may become rules. A failure in either
// never stops or delays a request.

type Rule = NonNullable<PermissionAsk["rule"]>;

type Verdict = { decision: "allow" | "deny" } | { decision: "prompt"; rule?: Rule; offer?: RuleOffer };

interface CardAsk {
  request: PermissionRequest;
  command?: string;
  /** Whether a rule may approve this request; a rule that refuses always counts. */
  allowRule: boolean;
  /** Whether the answer may be offered as a rule. */
  offerable: boolean;
}

/** The rules' decision on a request that would otherwise become a card. */
export function govern(engine: Engine, session: LiveSession, ask: CardAsk): Verdict {
  const { governor } = engine;
  const evaluation = evaluate(governor, session, ask);
  if (!governor || !evaluation) return { decision: "prompt" };
  const { decision, pattern, repoRoot, repoScope } = evaluation;
  const rule = { pattern, repoRoot };
  const alwaysAsk = session.permissionMode === "always-ask";
  if (decision === "deny" || (decision === "allow" && ask.allowRule && !alwaysAsk)) {
    journalAnswer(governor, session.id, rule, decision, "rule");
    if (decision === "deny") keepRefusal(engine, session, ask.request);
    return { decision };
  }
  const offer = ask.offerable ? offerFor(governor, rule, repoScope) : undefined;
  // Don't offer a rule that would not be applied to this request.
  const isOffered = offer?.decision === "deny" || (ask.allowRule && !alwaysAsk);
  return { decision: "prompt", rule, ...(offer && isOffered && { offer }) };
}

/** A problem with the stored rules that the card has to mention. */
export function ruleProblem(governor: PermissionGovernor | undefined, cwd: string): string | undefined {
  try {
    return governor?.problem(cwd);
  } catch {
    return undefined;
  }
}

/** Whether a rule refuses a request that would otherwise be approved without a card. */
export function ruleDenies(
  engine: Engine,
  session: LiveSession,
  ask: Pick<CardAsk, "request" | "command">,
): boolean {
  const { governor } = engine;
  const evaluation = evaluate(governor, session, ask);
  if (!governor || evaluation?.decision !== "deny") return false;
  journalAnswer(governor, session.id, evaluation, "deny", "rule");
  keepRefusal(engine, session, ask.request);
  return true;
}

/** Logs a delivered answer of the person, and stores the rule that they chose with it. */
export function recordAnswer(
  governor: PermissionGovernor | undefined,
  sessionId: string,
  ask: PermissionAsk,
  decision: "allow" | "deny",
  { promote, origin = "human" }: PermissionAnswerOptions,
): RuleAnswer | undefined {
  if (governor && ask.rule) journalAnswer(governor, sessionId, ask.rule, decision, origin);
  return promote && { rule: storeRule(governor, ask, decision, promote.scope) };
}

function evaluate(
  governor: PermissionGovernor | undefined,
  { cwd }: LiveSession,
  { request, command }: Pick<CardAsk, "request" | "command">,
) {
  try {
    return governor?.evaluate({ request, cwd, ...(command !== undefined && { command }) });
  } catch {
    return undefined;
  }
}

function offerFor(governor: PermissionGovernor, rule: Rule, repoScope: boolean): RuleOffer | undefined {
  try {
    return describeRuleOffer(governor.promotion(rule), rule.pattern, repoScope);
  } catch {
    return undefined;
  }
}

function journalAnswer(
  governor: PermissionGovernor,
  sessionId: string,
  { pattern, repoRoot }: Rule,
  decision: "allow" | "deny",
  origin: PermissionJournalRecord["origin"],
): void {
  try {
    governor.record({
      ts: new Date().toISOString(),
      sessionId,
      tool: pattern.tool,
      repoRoot,
      normalizedPattern: pattern.key,
      decision,
      origin,
    });
  } catch {
    // Can be lost: the journal only serves to offer rules later.
  }
}

/** A rule is stored only as the card offered it. */
function storeRule(
  governor: PermissionGovernor | undefined,
  { rule, offer }: PermissionAsk,
  decision: "allow" | "deny",
  scope: "repo" | "user",
): OfferedRuleResult {
  const unavailable = { written: false, reason: "unavailable" } as const;
  if (!governor || !rule || offer?.decision !== decision || !offer.scopes.includes(scope)) return unavailable;
  try {
    const result = governor.write({ ...rule, scope, decision });
    if (!result.ok) {
      return result.reason === "no-repository" ? unavailable : { written: false, reason: result.reason };
    }
    const pattern = describePermissionPattern(rule.pattern.key);
    return { written: true, scope, decision, pattern, blessRequired: scope === "repo" };
  } catch {
    return unavailable;
  }
}
