/*
 * Turns known events into records with an account, a session and cleaned properties, and queues
 * them for delivery. `capture` uses the account and sitting of the moment, while `snapshot` fixes
 * both for work that reports later; the two meet in #record, which keeps errors from the caller.
 * Consent guards both paths: switching it off empties the queue, and any change silences the
 * snapshots taken before.
 */
import { brandId } from "../../shared/brand/brand-record.ts";
import { AnalyticsSession, analyticsInstallationId, analyticsUuidV7 } from "./analytics-session.ts";
import { EventDelivery, type SendBatch } from "./event-delivery.ts";
import {
  type AnalyticsIdentity,
  type AnalyticsProperties,
  type AnalyticsSink,
  type BoundAnalyticsSink,
  isAnalyticsEventName,
  NOOP_ANALYTICS,
} from "./events.ts";
import { type AnalyticsConfig, gatewayCapture } from "./gateway-capture.ts";
import { type SafeProperties, safeString, sanitizeAnalyticsProperties } from "./property-rules.ts";

const SHUTDOWN_MS = 2000;
const MAX_SHUTDOWN_MS = 10_000;
const MAX_ID = 512;

export interface CaptureOptions {
  config: AnalyticsConfig | null | undefined;
  surface: string;
  appVersion: string;
  enabled?: boolean;
  now?: () => number;
  installationId?: () => string;
  /** Called once, when the first batch is to go out. */
  connect?: (config: AnalyticsConfig) => Promise<SendBatch>;
}

/** The account, organization and team of an event. Events contain no other data that identifies the person. */
interface Principal {
  userId: string;
  organizationId: string | null;
  teamId: string | null;
}

/**
 * A blank address or key counts as missing. The shared NOOP_ANALYTICS is returned itself, so
 * callers can recognize it by comparison.
 */
export function createAnalytics(options: CaptureOptions): AnalyticsSink {
  const { config } = options;
  if (!config?.serverURL?.trim() || !config.captureKey?.trim()) return NOOP_ANALYTICS;
  return new CaptureAnalytics(config, options);
}

/** Records known events, with nothing in them that a person wrote, and delivers them to the gateway. */
class CaptureAnalytics implements AnalyticsSink {
  readonly #now: () => number;
  readonly #readInstallationId: () => string;
  readonly #context: SafeProperties;
  readonly #delivery: EventDelivery;
  readonly #session = new AnalyticsSession();
  /**
   * Empty until the first event is recorded, then kept for as long as this object lives.
   */
  #installationId = "";
  #principal: Principal | null = null;
  #enabled: boolean;
  /** Increases with every change of consent; sinks bound before that stop recording. */
  #consentEpoch = 0;

  constructor(config: AnalyticsConfig, options: CaptureOptions) {
    this.#now = options.now ?? Date.now;
    this.#readInstallationId = options.installationId ?? analyticsInstallationId;
    // Consent has to be explicit: leaving the option out means off.
    this.#enabled = options.enabled === true;
    // Passed as a function, so that constructing the analytics does not open a connection.
    this.#delivery = new EventDelivery(() => (options.connect ?? gatewayCapture)(config));
    this.#context = {
      analytics_source: "vrq-code",
      analytics_service: "vrq-code",
      analytics_surface: options.surface,
      brand_id: brandId(),
      app_version: safeString(options.appVersion, 128) ?? "unknown",
      os: process.platform,
      arch: process.arch,
    };
  }

  capture(event: string, properties: AnalyticsProperties = {}): void {
    if (!this.#enabled || !isAnalyticsEventName(event)) return;
    // The session is passed as a function so that it is read inside the try block of #record.
    this.#record(event, properties, this.#principal, () => this.#session.current(this.#now()));
  }

  identify(identity: AnalyticsIdentity | null): void {
    const principal = normalizedIdentity(identity);
    // Compared before the new value is stored. A change of user, organization or team starts a new
    // sitting, a change of name does not.
    if (!isSamePrincipal(principal, this.#principal)) this.#session.reset();
    this.#principal = principal;
  }

  setEnabled(enabled: boolean): void {
    // Repeating the current value must not raise the epoch, or it would silence sinks that are
    // still valid.
    if (enabled === this.#enabled) return;
    this.#enabled = enabled;
    this.#consentEpoch++;
    this.#session.reset();
    if (!enabled) this.#delivery.discard();
  }

  snapshot(): BoundAnalyticsSink {
    // A sink taken without consent stays silent, even if consent is given later.
    if (!this.#enabled) return NOOP_ANALYTICS;
    const principal = this.#principal;
    // Taking a snapshot counts as activity; what the sink records afterwards does not prolong the
    // sitting.
    const sessionId = this.#session.current(this.#now());
    const epoch = this.#consentEpoch;
    return {
      capture: (event, properties = {}) => {
        // An equal epoch also proves that recording is still enabled, since it was enabled at the
        // snapshot and every change raises the number.
        if (epoch !== this.#consentEpoch || !isAnalyticsEventName(event)) return;
        this.#record(event, properties, principal, () => sessionId);
      },
    };
  }

  shutdown(timeoutMs = SHUTDOWN_MS): Promise<void> {
    // NaN and Infinity become 2000. After that the range applies: -5 gives 0, and 60000 gives
    // 10000.
    const limit = Number.isFinite(timeoutMs) ? Math.trunc(timeoutMs) : SHUTDOWN_MS;
    return this.#delivery.close(Math.min(Math.max(limit, 0), MAX_SHUTDOWN_MS));
  }

  #record(
    eventName: string,
    properties: AnalyticsProperties,
    principal: Principal | null,
    sessionId: () => string,
  ): void {
    try {
      // Read with the first event, not at construction, so no installation file is needed while
      // nothing is recorded.
      this.#installationId ||= this.#installation();
      const timestamp = new Date(this.#now());
      // The event id is made from the same time as the timestamp, so the two agree. Without an
      // account the installation stands in as distinctId.
      this.#delivery.add({
        eventId: analyticsUuidV7(timestamp.getTime()),
        eventName,
        timestamp,
        distinctId: principal?.userId ?? this.#installationId,
        properties: {
          ...this.#context,
          $session_id: sessionId(),
          ...(principal && { user_id: principal.userId }),
          ...(principal?.organizationId && { active_organization_id: principal.organizationId }),
          ...(principal?.teamId && { active_team_id: principal.teamId }),
          ...sanitizeAnalyticsProperties(properties),
        },
      });
    } catch {
      // A failure to record must not reach the caller.
    }
  }

  #installation(): string {
    try {
      // An unusable id is replaced by a new one, which #record then keeps for the rest of the run.
      return safeString(this.#readInstallationId(), MAX_ID) ?? analyticsUuidV7();
    } catch {
      // Without the file, every run counts as an installation of its own.
      return analyticsUuidV7();
    }
  }
}

/** Keeps the ids alone: names and addresses stay on this machine. */
function normalizedIdentity(identity: AnalyticsIdentity | null): Principal | null {
  const userId = safeString(identity?.userId, MAX_ID);
  // Without a usable user id there is no account, even if a team or organization is given.
  if (userId === null) return null;
  return {
    userId,
    organizationId: safeString(identity?.organization?.id, MAX_ID),
    teamId: safeString(identity?.team?.id, MAX_ID),
  };
}

/**
 * Two missing accounts are equal, because both sides read as undefined; a missing one and a
 * present one differ by user id.
 */
function isSamePrincipal(left: Principal | null, right: Principal | null): boolean {
  return (
    left?.userId === right?.userId &&
    left?.organizationId === right?.organizationId &&
    left?.teamId === right?.teamId
  );
}
