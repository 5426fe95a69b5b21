import type { Protocol } from "devtools-protocol";
import type { KeyPress, Rect } from "../contract.ts";
import type { Session } from "../engine/connection.ts";
import { type Engine, NoFramePages, type WindowTarget } from "../engine/engine.ts";
import { Listeners } from "../listeners.ts";
import { addScript } from "../pages/channels.ts";
import { limitContextMenu } from "../pages/context-menu.ts";
import { watchResponse } from "../pages/heartbeat.ts";
import { guardKeys, returnKeys } from "../pages/keys.ts";
import type { StrayPress, View } from "../pages/shell-page.ts";
import { PATIENCE, within } from "../waiting.ts";
import { type DragStrip, type FrameCalls, framePage } from "./frame-page.ts";
import { OVERLAY_STYLE, type OverlayCalls, overlays } from "./overlays.ts";
import { scriptText } from "./surrounding.ts";

export const NO_TABS = "This browser cannot show other sites inside the window.";

/** The events of a frame page. */
interface FrameEvents {
  /** A new document has loaded, still without views: either the first one, or one that replaced it. */
  ready: undefined;
  bounds: { width: number; height: number };
  closing: Rect;
  /** The person closes the window, and the engine asks whether text in its tabs may be lost. */
  asksToClose: undefined;
  focus: boolean;
  key: KeyPress;
  /** A key press that arrived while the keyboard moved from one view to another. */
  stray: StrayPress;
  dark: boolean;
  workAreas: Rect[];
  notification: number;
  /** The frame page hangs or has crashed, and with it the window. */
  fails: undefined;
  gone: undefined;
}

type FrameView = View & { id: string };

/** Without a frame page, its script runs in an isolated world of the page itself, hidden from the page's scripts. */
const PLAIN_WORLD = "frame";

/** Who ends the browser ends this page too, maybe a moment before. */
const CRASHES_ALONE_AFTER = 500;

/** The host's side of a window's frame page. */
export class Frame {
  readonly engine: Engine;
  readonly targetId: string;
  readonly #session: Session;
  readonly #events = new Listeners<FrameEvents>();
  #views = 0;
  #context = 0;
  /** The size of the page in the window. */
  size = { width: 0, height: 0 };

  readonly overlays: OverlayCalls = {
    menu: (...values) => this.#evaluate("overlays.menu", values),
    ask: (...values) => this.#evaluate("overlays.ask", values),
  };

  private constructor(engine: Engine, target: WindowTarget) {
    this.engine = engine;
    this.targetId = target.targetId;
    this.#session = target.session;
  }

  /** Opens an empty window. Fails when a step takes longer than `limit` milliseconds. */
  static async open(engine: Engine, limit: number, bounds?: Protocol.Browser.Bounds): Promise<Frame> {
    const frame = new Frame(engine, await engine.openWindow(limit));
    // The browser shows the new window at once, in the size of the last one.
    if (bounds) frame.place(bounds).catch(() => {});
    const session = frame.#session;
    const events = frame.#events;
    events.on("bounds", (size) => {
      frame.size = size;
    });
    const { plain } = engine;
    const ready = new Promise<void>((resolve) => {
      session.on("Runtime.bindingCalled", ({ name: binding, payload, executionContextId }) => {
        if (binding !== "toShell") return;
        for (const [name, value] of JSON.parse(payload) as [keyof FrameEvents, never][]) {
          if (name === "ready") frame.#context = executionContextId;
          // Without a frame page, each document of the page itself sends "ready" again.
          if (name !== "ready" || !plain) events.tell(name, value);
          if (name === "ready") resolve();
        }
      });
    });
    const source = [
      scriptText(framePage, plain),
      scriptText(overlays, OVERLAY_STYLE),
      ...(plain
        ? []
        : [
            scriptText(guardKeys, "toShell", true),
            scriptText(returnKeys, "toShell"),
            scriptText(limitContextMenu),
          ]),
    ].join("\n");
    session.on("Page.javascriptDialogOpening", ({ type }) => {
      if (type === "beforeunload") events.tell("asksToClose", undefined);
    });
    session.tell("Runtime.enable");
    session.tell("Page.enable");
    if (plain) {
      session.tell("Runtime.addBinding", { name: "toShell", executionContextName: PLAIN_WORLD });
      addScript(session, source, PLAIN_WORLD);
      await session.caughtUp();
      session.tell("Page.reload");
    } else {
      session.tell("Runtime.addBinding", { name: "toShell" });
      addScript(session, source);
      session.tell("Runtime.evaluate", { expression: source });
    }
    await within(ready, limit, "Opening a window").catch((error) => {
      frame.close();
      throw error;
    });
    if (!plain) {
      if (!(await frame.call("holdsViews"))) throw new NoFramePages();
      const fail = () => events.tell("fails", undefined);
      session.onEnd(watchResponse(session, (event) => event === "unresponsive" && fail(), PATIENCE));
      session.on("Inspector.targetCrashed", () => setTimeout(fail, CRASHES_ALONE_AFTER));
      session.tell("Inspector.enable");
    }
    engine.targets.onGone(frame.targetId, () => events.tell("gone", undefined));
    return frame;
  }

  on<E extends keyof FrameEvents>(event: E, listener: (value: FrameEvents[E]) => void): () => void {
    return this.#events.on(event, listener);
  }

  call<Name extends keyof FrameCalls>(
    name: Name,
    ...values: Parameters<FrameCalls[Name]>
  ): Promise<Awaited<ReturnType<FrameCalls[Name]>>> {
    return this.#evaluate(`frame.${name}`, values);
  }

  /** Calls a function and ignores its result. */
  tell<Name extends keyof FrameCalls>(name: Name, ...values: Parameters<FrameCalls[Name]>): void {
    this.#evaluate(`frame.${name}`, values).catch(() => {});
  }

  /** The view of the window's own page, still empty. */
  async showPage(strip?: DragStrip): Promise<FrameView> {
    return this.engine.plain ? this.#wholeWindow() : this.#view(await this.call("showPage", strip));
  }

  /** Adds another view above the page, still empty. */
  async addView(partition: string): Promise<FrameView> {
    if (this.engine.plain) throw new Error(NO_TABS);
    const id = `${this.targetId}-view-${++this.#views}`;
    await this.call("addView", id, partition);
    return this.#view(id);
  }

  async #view(id: string): Promise<FrameView> {
    const { connection, targets } = this.engine;
    // Looks for the view by its address, since the browser doesn't always report its type.
    const { targetId } = await targets.find(
      (target) => target.url.endsWith(`#${id}`),
      PATIENCE,
      "Opening a page",
    );
    return {
      id,
      connection,
      targets,
      targetId,
      session: await connection.attach(targetId),
      // The protocol's own reload would reload the frame page and remove all views.
      reload: () => this.tell("reloadView", id),
      focus: () => this.call("focusView", id).catch(() => {}),
      zoom: (step) => this.tell("zoomView", id, step),
    };
  }

  /** Without a frame page the window itself is the only view. */
  async #wholeWindow(): Promise<FrameView> {
    const { connection, targets } = this.engine;
    const session = await connection.attach(this.targetId);
    return {
      id: "",
      connection,
      targets,
      targetId: this.targetId,
      session,
      reload: () => session.tell("Page.reload"),
      focus: async () => this.activate(),
      zoom: (step) => this.tell("zoomView", "", step),
    };
  }

  async bounds(): Promise<Protocol.Browser.Bounds> {
    const { bounds } = await this.engine.browser.send("Browser.getWindowForTarget", {
      targetId: this.targetId,
    });
    return bounds;
  }

  /** Moves, resizes or changes the state of the window. A call can't set both the state and a size. */
  async place(bounds: Protocol.Browser.Bounds): Promise<void> {
    const { windowId } = await this.engine.browser.send("Browser.getWindowForTarget", {
      targetId: this.targetId,
    });
    await this.engine.browser.send("Browser.setWindowBounds", { windowId, bounds });
  }

  activate(): void {
    this.engine.browser.tell("Target.activateTarget", { targetId: this.targetId });
  }

  /** Answers the engine's question in the person's place, so that the window closes. */
  letClose(): void {
    this.#session.tell("Page.handleJavaScriptDialog", { accept: true });
  }

  close(): void {
    this.engine.browser.tell("Target.closeTarget", { targetId: this.targetId });
  }

  async #evaluate<Answer>(callee: string, values: unknown[]): Promise<Answer> {
    // Encoded twice, since a few characters are valid in JSON but not in a script.
    const list = JSON.stringify(JSON.stringify(values));
    const { result, exceptionDetails } = await this.#session.send("Runtime.evaluate", {
      expression: `${callee}(...JSON.parse(${list}))`,
      contextId: this.#context,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value as Answer;
  }
}
