import type { SessionScope, SessionUser } from "../../shared/settings/settings.ts";

/** Everything that is ever recorded; no other name leaves the program. */
export const ANALYTICS_EVENTS = Object.freeze({
  appStarted: "vrq_code_app_started",
  agentTurnCompleted: "vrq_code_agent_turn_completed",
  planCreated: "vrq_code_plan_created",
  planImplementationStarted: "vrq_code_plan_implementation_started",
  skillInvoked: "vrq_code_skill_invoked",
  permissionResolved: "vrq_code_permission_resolved",
  questionResolved: "vrq_code_question_resolved",
  reviewOpened: "vrq_code_review_opened",
  sessionBranched: "vrq_code_session_branched",
  rewindApplied: "vrq_code_rewind_applied",
  chatTurnCompleted: "vrq_code_chat_turn_completed",
  pullRequestOpened: "vrq_code_pull_request_opened",
  pullRequestCreateRequested: "vrq_code_pull_request_create_requested",
  pullRequestReviewAddressRequested: "vrq_code_pull_request_review_address_requested",
  pullRequestChecksFixRequested: "vrq_code_pull_request_checks_fix_requested",
});

export type AnalyticsEventName = (typeof ANALYTICS_EVENTS)[keyof typeof ANALYTICS_EVENTS];

export const isAnalyticsEventName = (value: unknown): value is AnalyticsEventName =>
  (Object.values(ANALYTICS_EVENTS) as unknown[]).includes(value);

export type AnalyticsProperties = Record<string, string | number | boolean | null | undefined>;

/** The account that the events belong to. */
export interface AnalyticsIdentity {
  userId: string;
  email?: string;
  name?: string;
  organization?: AnalyticsScope;
  team?: AnalyticsScope;
}

interface AnalyticsScope {
  id: string;
  name?: string;
}

/** Where events are recorded. Recording never fails and never delays the caller. */
export interface AnalyticsSink {
  capture(event: string, properties?: AnalyticsProperties): void;
  /** Null when no account is signed in. */
  identify?(identity: AnalyticsIdentity | null): void;
  setEnabled(enabled: boolean): void;
  /** Stops recording, and delivers what it can within the time. */
  shutdown(timeoutMs?: number): Promise<void>;
  /** A sink whose events belong to the account of this moment, even when they are recorded later. */
  snapshot?(): BoundAnalyticsSink;
}

export type BoundAnalyticsSink = Pick<AnalyticsSink, "capture">;

export const NOOP_ANALYTICS: AnalyticsSink = Object.freeze({
  capture() {},
  identify() {},
  setEnabled() {},
  async shutdown() {},
});

/** Take it before waiting for something, so that a sign-out meanwhile does not move the event to another account. */
export function boundSink(sink: Pick<AnalyticsSink, "capture" | "snapshot">): BoundAnalyticsSink {
  try {
    return sink.snapshot?.() ?? sink;
  } catch {
    return NOOP_ANALYTICS;
  }
}

/** Records an event without ever failing: analytics must not disturb the work that they observe. */
export function recordEvent(
  sink: BoundAnalyticsSink,
  event: AnalyticsEventName,
  properties?: AnalyticsProperties,
): void {
  try {
    sink.capture(event, properties);
  } catch {
    // Only the event is lost.
  }
}

export function analyticsIdentityFromSessionUser(user: SessionUser | null): AnalyticsIdentity | null {
  if (!user?.id) return null;
  const organization = analyticsScope(user.organization);
  const team = analyticsScope(user.team);
  return {
    userId: user.id,
    ...(user.email && { email: user.email }),
    ...(user.name && { name: user.name }),
    ...(organization && { organization }),
    ...(team && { team }),
  };
}

function analyticsScope(scope: SessionScope | undefined): AnalyticsScope | null {
  if (!scope?.id) return null;
  return { id: scope.id, ...(scope.name && { name: scope.name }) };
}
