import { brand } from "../../shared/brand/brand-record.ts";
import type { SessionUser } from "../../shared/settings/settings.ts";
import { type CaptureOptions, createAnalytics } from "./capture-client.ts";
import {
  ANALYTICS_EVENTS,
  type AnalyticsSink,
  analyticsIdentityFromSessionUser,
  type BoundAnalyticsSink,
  boundSink,
  NOOP_ANALYTICS,
  recordEvent,
} from "./events.ts";

type ReadUser = () => SessionUser | null;
type Execution = "local" | "cloud";

/** What chat mode reports of one answer. */
export interface ChatTurnReport {
  outcome: "completed" | "failed" | "cancelled";
  durationMs: number;
  model: string;
  /** Of the last message that the person sent. */
  attachmentCount: number;
  /** Present when the provider reported them. */
  inputTokens?: number;
  outputTokens?: number;
}

export interface ChatAnalyticsSink {
  capture(report: ChatTurnReport): void;
  /** A sink bound to the account that is signed in now. */
  snapshot(): ChatAnalyticsSink;
}

/** The desktop's events; a sink that does nothing when the person asked not to be tracked. */
export function createDesktopAnalytics(
  appVersion: string,
  replaced: Partial<CaptureOptions> & { environment?: NodeJS.ProcessEnv } = {},
): AnalyticsSink {
  const { environment = process.env, ...options } = replaced;
  return createAnalytics({
    config: brand().analytics,
    surface: "desktop",
    appVersion,
    enabled: environment.DO_NOT_TRACK !== "1",
    ...options,
  });
}

/** Attributes every event to the account that is validated at that moment, and ignores other callers' `identify`. */
export function refreshingDesktopAnalytics(analytics: AnalyticsSink, readUser: ReadUser): AnalyticsSink {
  if (analytics === NOOP_ANALYTICS) return analytics;
  const refreshIdentity = (): boolean => {
    try {
      analytics.identify?.(analyticsIdentityFromSessionUser(readUser()));
      return true;
    } catch {
      // An event without a known account is not recorded.
      return false;
    }
  };
  return {
    capture: (event, properties) => {
      if (refreshIdentity()) analytics.capture(event, properties);
    },
    identify: () => void refreshIdentity(),
    snapshot: () => (refreshIdentity() ? boundSink(analytics) : NOOP_ANALYTICS),
    setEnabled: (enabled) => analytics.setEnabled(enabled),
    shutdown: (timeoutMs) => analytics.shutdown(timeoutMs),
  };
}

export function desktopChatAnalyticsSink(
  analytics: Pick<AnalyticsSink, "capture" | "snapshot">,
): ChatAnalyticsSink {
  return {
    capture: (report) => captureDesktopChatTurn(analytics, report),
    snapshot: () => desktopChatAnalyticsSink(boundSink(analytics)),
  };
}

function captureDesktopChatTurn(analytics: BoundAnalyticsSink, report: ChatTurnReport): void {
  const { inputTokens, outputTokens } = report;
  recordEvent(analytics, ANALYTICS_EVENTS.chatTurnCompleted, {
    outcome: report.outcome,
    duration_ms: report.durationMs,
    model: report.model,
    attachment_count: report.attachmentCount,
    input_tokens: inputTokens,
    output_tokens: outputTokens,
    ...(inputTokens !== undefined &&
      outputTokens !== undefined && { total_tokens: inputTokens + outputTokens }),
  });
}

export function captureDesktopPullRequestCreateRequested(
  analytics: BoundAnalyticsSink,
  creationMode: "manual" | "draft" | "ready",
): void {
  recordEvent(analytics, ANALYTICS_EVENTS.pullRequestCreateRequested, {
    execution: "local",
    creation_mode: creationMode,
  });
}

export function captureDesktopPullRequestOpened(
  analytics: BoundAnalyticsSink,
  execution: Execution,
  target: "existing" | "create_form",
): void {
  recordEvent(analytics, ANALYTICS_EVENTS.pullRequestOpened, { execution, pull_request_target: target });
}
