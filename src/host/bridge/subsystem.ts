import type { BridgePush } from "../../shared/protocol/bridge-push.ts";
import type { PageMethod } from "../../shared/protocol/method-tables.ts";
import type { Requests } from "../../shared/protocol/requests.ts";
import type { JsonRecord } from "../../shared/text/json-values.ts";
import type { AgentTools } from "../engine/state/engine.ts";
import type { RunnerOffer } from "../runners/runner-routes.ts";
import type { SessionKeeper } from "../sessions/kept/session-keeper.ts";
import type { SessionTools } from "../tools/session-tools.ts";

/** The parts of a subsystem, all of which are optional. */
export interface Subsystem {
  /** Handlers for pages' requests. */
  readonly requests?: Requests;
  /** Called before the usual handler; undefined passes the request on to that. */
  take?(method: PageMethod, params: JsonRecord): unknown;
  /** Tools for the agent of a session. */
  readonly tools?: SessionTools;
  /** Executors for tools whose calls the engine itself approves. */
  readonly carriesOut?: AgentTools;
  /** Runs sessions elsewhere. */
  readonly runner?: RunnerOffer;
  /** Keeps its data about sessions up to date when they are moved, copied or deleted. */
  readonly keeper?: SessionKeeper;
  /** Gets all messages that the host sends to pages. */
  hear?(push: BridgePush): void;
  /** Whether a frame inside a page may show this address, because the subsystem serves it for that. */
  servesFrame?(address: string): boolean;
  /**
   * Called when a document is gone that may have sent requests: its page was closed, crashed or shows another one.
   */
  leave?(page: object): void;
  /** Called and awaited before the window opens. */
  start?(): unknown;
  /** Whether the application has to continue without a window. */
  keepsAlive?(): boolean;
  /** Called and awaited at the end, also after a failed start. */
  dispose?(): unknown;
  /**
   * Awaited before an update and after `dispose` for as long as it takes, for work that must not be interrupted.
   * `impatience` is aborted when the person does not want to wait.
   */
  finish?(impatience: AbortSignal): Promise<unknown>;
}
