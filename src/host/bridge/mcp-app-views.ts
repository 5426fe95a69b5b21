/*
 * Routes the app requests of pages to the agent and keeps a page from using views it did not open.
 * A read records its view under the page once the agent has answered; calling, cancelling and
 * disposing first look it up there. Running tool calls are held apart from the views, each with a
 * controller through which a cancel request or the disposal of the whole subsystem aborts it.
 * Leaving a page closes its recorded views and makes reads still under way fail.
 */
import { INTERACTION_LIMITS } from "../../shared/interactions/interaction-requests.ts";
import type { Requests } from "../../shared/protocol/requests.ts";
import { asRecord, type JsonRecord } from "../../shared/text/json-values.ts";
import { boundedUtf8Size } from "../../shared/text/utf8-size.ts";
import type { RunnerRouter } from "../runners/runner-router.ts";
import type { Subsystem } from "./subsystem.ts";

const MAX_VIEWS_PER_PAGE = 128;

interface View {
  sessionId: string;
  instanceId: string;
}

/** Notes which page has opened each view of a connector's app, and closes the views with the page's document. */
export class McpAppViews implements Subsystem {
  readonly #agent: RunnerRouter;
  /**
   * From page to view id to view. A page whose last view is forgotten loses its entry as well.
   */
  readonly #views = new Map<object, Map<string, View>>();
  /** Increased whenever a page is left, so that a view that opens after that is closed at once. */
  readonly #generations = new WeakMap<object, number>();
  /**
   * The calls still running, by the key from appCallKey.
   */
  readonly #calls = new Map<string, AbortController>();

  constructor(agent: RunnerRouter) {
    this.#agent = agent;
  }

  readonly requests = {
    "mcpApp/read": async (params, page) => {
      const view = { sessionId: appIdentity(params.sessionId), instanceId: appIdentity(params.instanceId) };
      // Noted before the wait, so that #record can tell whether the page was left meanwhile: 0
      // here and 1 there means that it was.
      const generation = this.#generations.get(page) ?? 0;
      const answer = await this.#agent.readMcpApp(view.sessionId, view.instanceId);
      this.#record(page, generation, answer.viewId, view);
      return answer;
    },
    "mcpApp/callTool": (params, page) => {
      this.#assertOwned(params, page);
      return this.#callTool(params);
    },
    "mcpApp/cancelTool": (params, page) => {
      this.#assertOwned(params, page);
      // This merely signals the abort; the key is freed when the call settles. A callId that is
      // not pending changes nothing.
      this.#calls.get(appCallKey(params))?.abort();
      return {};
    },
    "mcpApp/dispose": (params, page) => {
      const { sessionId, instanceId, viewId } = this.#assertOwned(params, page);
      // Forgotten first, so the page loses the view even if the agent throws while closing it.
      this.#forget(page, viewId);
      this.#agent.disposeMcpApp(sessionId, instanceId, viewId);
      return {};
    },
  } satisfies Requests;

  leave(page: object): void {
    // Raised even when no view is recorded, because the page's first one may still be opening.
    this.#generations.set(page, (this.#generations.get(page) ?? 0) + 1);
    const views = this.#views.get(page) ?? new Map<string, View>();
    this.#views.delete(page);
    for (const [viewId, { sessionId, instanceId }] of views) {
      try {
        this.#agent.disposeMcpApp(sessionId, instanceId, viewId);
      } catch {
        // An error with a view that is already gone must not keep the others open.
      }
    }
  }

  dispose(): void {
    // The keys are copied because leave deletes from this map.
    for (const page of [...this.#views.keys()]) this.leave(page);
    for (const call of this.#calls.values()) call.abort();
    this.#calls.clear();
  }

  async #callTool(params: JsonRecord): Promise<JsonRecord> {
    const args = asRecord(params.arguments);
    if (!args) throw new Error("Invalid MCP App tool arguments.");
    const key = appCallKey(params);
    if (this.#calls.has(key)) throw new Error("MCP App tool call is already pending.");
    const call = new AbortController();
    // Registered before anything is awaited, so a second request with the same key finds it and is
    // refused.
    this.#calls.set(key, call);
    try {
      return await this.#agent.callMcpAppTool(
        appIdentity(params.sessionId),
        appIdentity(params.instanceId),
        appIdentity(params.name),
        args,
        appIdentity(params.viewId),
        call.signal,
      );
    } finally {
      // Runs after success, failure and abort alike; otherwise the callId would stay refused as
      // pending.
      this.#calls.delete(key);
    }
  }

  /**
   * Both ids must match those noted at the read, besides the page. An unknown view and one of
   * another page give the same error, so the answer does not reveal which it was.
   */
  #assertOwned(params: JsonRecord, page: object): View & { viewId: string } {
    const viewId = appIdentity(params.viewId);
    const view = this.#views.get(page)?.get(viewId);
    if (view && view.sessionId === params.sessionId && view.instanceId === params.instanceId) {
      return { ...view, viewId };
    }
    throw new Error("MCP App view does not belong to this sender.");
  }

  #record(page: object, generation: number, viewId: string, view: View): void {
    const views = this.#views.get(page) ?? new Map<string, View>();
    const gone = (this.#generations.get(page) ?? 0) !== generation;
    // The limit is tested here and not before the read, as parallel reads could all pass an
    // earlier test. The agent has already opened the view by now, so it must be closed before the
    // error: with 128 recorded, the next one is closed again.
    if (gone || views.size >= MAX_VIEWS_PER_PAGE) {
      this.#agent.disposeMcpApp(view.sessionId, view.instanceId, viewId);
      throw new Error(gone ? "MCP App sender was closed." : "Too many MCP App views for this sender.");
    }
    views.set(viewId, view);
    this.#views.set(page, views);
  }

  #forget(page: object, viewId: string): void {
    const views = this.#views.get(page);
    views?.delete(viewId);
    if (views?.size === 0) this.#views.delete(page);
  }
}

/**
 * Blank text counts as invalid, but valid text is returned with its outer blanks, since ids are
 * compared exactly.
 */
function appIdentity(value: unknown): string {
  if (
    typeof value === "string" &&
    value.trim() !== "" &&
    boundedUtf8Size(value, INTERACTION_LIMITS.identityBytes) !== null
  ) {
    return value;
  }
  throw new Error("Invalid MCP App identity.");
}

function appCallKey({ sessionId, instanceId, viewId, callId }: JsonRecord): string {
  // The JSON array keeps the borders between the parts: "a","bc" and "ab","c" give different keys,
  // which plain joining would not. A missing part throws.
  return JSON.stringify([sessionId, instanceId, viewId, callId].map(appIdentity));
}
