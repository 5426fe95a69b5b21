/*
 * Lets an agent speak the engine's protocol with one tab. Attaching opens a session of its own on
 * the tab's view and hands it to the tab as its driver; from then on, events of that session and
 * of its child sessions reach the listeners. Commands go the other way, but page size, mouse
 * places and keyboard pass through the tab first, because it decides how its view is drawn.
 */
import type { ProtocolValue, Remove, TabDebugger } from "../contract.ts";
import type { Connection, Session } from "../engine/connection.ts";
import { Listeners } from "../listeners.ts";
import { timeAhead } from "../pages/keys.ts";
import type { PageSize, Tab } from "./tab.ts";

interface DebuggerEvents {
  message: { method: string; params: ProtocolValue; sessionId?: string };
  detach: undefined;
}

/** A separate protocol session on a tab's view, with the sessions that are opened through it. */
export class ViewDebugger implements TabDebugger {
  readonly #tab: Tab;
  readonly #events = new Listeners<DebuggerEvents>();
  #connection: Connection | undefined;
  #session: Session | undefined;

  constructor(tab: Tab) {
    this.#tab = tab;
  }

  get attached(): boolean {
    return this.#session !== undefined;
  }

  async attach(): Promise<void> {
    const view = this.#tab.page.view;
    if (!view) throw new Error("The tab is gone.");
    if (this.#session) return;
    const session = await view.connection.attach(view.targetId);
    this.#connection = view.connection;
    this.#session = session;
    this.#tab.drive(session);
    this.#hear(session, undefined);
    session.onEnd(() => {
      // The end of an earlier session must not clear a newer one.
      if (this.#session !== session) return;
      this.#session = undefined;
      this.#tab.drive(undefined);
      this.#events.tell("detach", undefined);
    });
  }

  detach(): void {
    // Changes no field here: the handler given to `onEnd` clears the session and tells the
    // listeners.
    const sessionId = this.#session?.id;
    if (sessionId) this.#connection?.browser.tell("Target.detachFromTarget", { sessionId });
  }

  async send(method: string, params: object = {}, sessionId?: string): Promise<ProtocolValue> {
    const session = sessionId ? this.#connection?.session(sessionId) : this.#session;
    // The connection stays set after the end, so a child session could still be found; without the
    // tab's own session it is refused too.
    if (!session || !this.#session) throw new Error("The tab is gone.");
    if (!sessionId) {
      // With the engine's own override, screenshots repeat the top left part as tiles, so the view itself is resized.
      if (method === "Emulation.setDeviceMetricsOverride") {
        const { width, height, scale = 1 } = params as Partial<PageSize>;
        // A width or height of 0, or a missing one, removes the size.
        this.#tab.pageSize = width && height ? { width, height, scale } : undefined;
        return {};
      }
      if (method === "Emulation.clearDeviceMetricsOverride") {
        this.#tab.pageSize = undefined;
        return {};
      }
      if (method === "Input.dispatchMouseEvent") params = unscaled(params, this.#tab.pageSize?.scale ?? 1);
    }
    if (/^Input\.dispatch(Key|Mouse|Touch)Event$/.test(method))
      params = { ...params, timestamp: timeAhead(1) };
    const act = () => session.sendAny(method, params) as Promise<ProtocolValue>;
    // Key input for a child session goes without the loan, while mouse and touch input borrows the
    // keyboard for child sessions too.
    return method.startsWith("Input.") && (!sessionId || /Mouse|Touch/.test(method))
      ? this.#tab.withKeyboard(act)
      : act();
  }

  onMessage(listener: (method: string, params: ProtocolValue, sessionId?: string) => void): Remove {
    return this.#events.on("message", ({ method, params, sessionId }) => listener(method, params, sessionId));
  }

  onDetach(listener: () => void): Remove {
    return this.#events.on("detach", listener);
  }

  #hear(session: Session, sessionId: string | undefined): void {
    session.onEverything((method, params) => {
      if (method === "Target.attachedToTarget") {
        const child = (params as { sessionId: string }).sessionId;
        // Listens to the child before its arrival is told, and in the same way to the child's own
        // children.
        if (this.#connection) this.#hear(this.#connection.session(child), child);
      }
      this.#events.tell("message", {
        method,
        params: (params ?? {}) as ProtocolValue,
        ...(sessionId && { sessionId }),
      });
    });
  }
}

/** Converts pixels of the scaled view to those of the page. */
function unscaled(params: object, scale: number): object {
  const changed: Record<string, unknown> = { ...params };
  for (const name of ["x", "y", "deltaX", "deltaY"]) {
    const value = changed[name];
    // At a scale of 0.5, an x of 100 becomes 200.
    if (typeof value === "number") changed[name] = value / scale;
  }
  return changed;
}
