import type { BridgePush } from "../../shared/protocol/bridge-push.ts";
import type { AuthSession } from "../account/host-auth-session.ts";
import type { AnalyticsSink } from "../analytics/events.ts";
import type { SkillAnalyticsProvenance } from "../analytics/skill-provenance.ts";
import type { HarnessRouter } from "../harness/harness-router.ts";
import type { TurnAdmission } from "./turn-admission.ts";

/** What subsystems need of the bridge. */
export interface BridgeServices {
  /** Made with what the subsystems bring: it stands from their `start` on. */
  readonly agent: HarnessRouter;
  readonly auth: AuthSession;
  readonly analytics: AnalyticsSink;
  readonly skills: SkillAnalyticsProvenance;
  push(push: BridgePush): unknown;
  sessionsChanged(): void;
  refreshModels(): Promise<void>;
  refreshBudgets(force: boolean): Promise<void>;
  /** Fails for a session that belongs to another account or project. */
  assertMemorySessionAccess(sessionId: string): void;
  /** For the scheduler alone: no page can claim that a turn was scheduled. */
  startScheduledRun: TurnAdmission["startScheduledRun"];
  cancelScheduledRun: TurnAdmission["cancelScheduledRun"];
}
