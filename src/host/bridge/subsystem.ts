import type { BridgePush } from "../../shared/protocol/bridge-push.ts";
import type { PageMethod } from "../../shared/protocol/method-tables.ts";
import type { Requests } from "../../shared/protocol/requests.ts";
import type { JsonRecord } from "../../shared/text/json-values.ts";
import type { AgentTools } from "../engine/state/engine.ts";
import type { HarnessOffer } from "../harness/harness-routes.ts";
import type { SessionKeeper } from "../sessions/kept/session-keeper.ts";
import type { SessionTools } from "../tools/session-tools.ts";

/** What one subsystem brings along. Whatever it leaves out, it does not need. */
export interface Subsystem {
  /** The requests of pages that it answers. */
  readonly requests?: Requests;
  /** Answers a request in place of whoever else would; undefined when it has no part in it. */
  take?(method: PageMethod, params: JsonRecord): unknown;
  /** What it offers the agent of a session. */
  readonly tools?: SessionTools;
  /** Carries out tools that the engine itself watches over. */
  readonly carriesOut?: AgentTools;
  /** Runs sessions elsewhere. */
  readonly harness?: HarnessOffer;
  /** Keeps something of sessions. */
  readonly keeper?: SessionKeeper;
  /** Hears what the host tells its pages. */
  hear?(push: BridgePush): void;
  /** Whether a frame inside a page may show this address: it is one of those that the subsystem serves for that. */
  servesFrame?(address: string): boolean;
  /** The document that asked is gone: its page was closed, went down or shows another one. */
  leave?(page: object): void;
  /** Awaited before the window opens. */
  start?(): unknown;
  /** Whether the application goes on without a window. */
  keepsAlive?(): boolean;
  /** Awaited at quit, and when the start failed. */
  dispose?(): unknown;
}
