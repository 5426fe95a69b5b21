import { createHash } from "node:crypto";
import type { SkillInvocationMetadata } from "../../../shared/prompts/skill-envelope.ts";
import type { AgentIntent } from "../../../shared/protocol/agent-events.ts";
import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";
import {
  ANALYTICS_EVENTS,
  type AnalyticsProperties,
  type BoundAnalyticsSink,
  recordEvent,
} from "../events.ts";

// Properties of what started a turn beside a plain message: a skill, or an action of the page with an intent.

/** Skills that come with the product are named; of all others only a digest leaves the machine. */
export function skillAnalyticsProperties(
  skill: SkillInvocationMetadata | null | undefined,
  context: { delivery: "start" | "steer"; mode: AgentMode },
): AnalyticsProperties | null {
  if (!skill) return null;
  const named = skill.source === "builtin";
  return {
    skill_id: named ? skill.id : createHash("sha256").update(skill.id, "utf8").digest("hex"),
    skill_id_kind: named ? "stable" : "sha256",
    skill_source: skill.source,
    skill_provider: skill.provider,
    skill_scope: skill.scope,
    invocation_form: skill.invocationForm,
    delivery: context.delivery,
    mode: context.mode,
  };
}

/** The counts of an intent were checked when the page's request was read. */
export function captureIntent(
  intent: AgentIntent | undefined,
  identity: AnalyticsProperties,
  sink: BoundAnalyticsSink,
): void {
  if (intent === "implement-plan") {
    recordEvent(sink, ANALYTICS_EVENTS.planImplementationStarted, identity);
    return;
  }
  switch (intent?.kind) {
    case "pull-request-create":
      recordEvent(sink, ANALYTICS_EVENTS.pullRequestCreateRequested, {
        ...identity,
        creation_mode: intent.creationMode,
      });
      return;
    case "pull-request-review-address":
      recordEvent(sink, ANALYTICS_EVENTS.pullRequestReviewAddressRequested, {
        ...identity,
        review_comment_count: intent.reviewCommentCount,
      });
      return;
    case "pull-request-checks-fix":
      recordEvent(sink, ANALYTICS_EVENTS.pullRequestChecksFixRequested, {
        ...identity,
        failed_check_count: intent.failedCheckCount,
        run_count: intent.runCount,
        logs_available: intent.logsAvailable,
      });
      return;
    default:
  }
}
