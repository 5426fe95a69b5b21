import type { BridgePush } from "../../shared/protocol/bridge-push.ts";
import type { DesktopAuthSession } from "../account/desktop-auth-session.ts";
import type { AnalyticsSink } from "../analytics/events.ts";
import type { SkillAnalyticsProvenance } from "../analytics/skill-provenance.ts";
import type { RunnerRouter } from "../runners/runner-router.ts";
import type { TurnAdmission } from "./turn-admission.ts";

/** The bridge's services for subsystems. */
export interface BridgeServices {
  /** Created after the subsystems, since it includes their parts: only available from their `start` on. */
  readonly agent: RunnerRouter;
  readonly auth: DesktopAuthSession;
  readonly analytics: AnalyticsSink;
  readonly skills: SkillAnalyticsProvenance;
  push(push: BridgePush): unknown;
  sessionsChanged(): void;
  refreshModels(): Promise<void>;
  refreshBudgets(force: boolean): Promise<void>;
  /** Settles when all work is done that must not be interrupted. `impatience` stops that work. */
  finish(impatience: AbortSignal): Promise<void>;
  /** Only for the scheduler, so that no page can claim that a turn was scheduled. */
  startScheduledRun: TurnAdmission["startScheduledRun"];
  cancelScheduledRun: TurnAdmission["cancelScheduledRun"];
}
