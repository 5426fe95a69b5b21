import type { Session } from "../engine/connection.ts";
import { scriptText } from "../frame/surrounding.ts";
import { joinPieces, type PageMessage } from "./bridge-scripts.ts";
import { addScript, WORLD } from "./channels.ts";
import { limitContextMenu } from "./context-menu.ts";
import { guardKeys, returnKeys, stopWheelZoom } from "./keys.ts";
import { answerHere, hostOf, refuseOtherSchemes, refusePrinting } from "./navigation-guard.ts";
import { limitReports } from "./page-reports.ts";

interface World {
  session: Session;
  context: number;
  frameId: string;
  origin: string;
}

interface FrameScriptsOptions {
  /** Whether the page is a tab's, and not the workbench's. */
  isTab: boolean;
  receive(message: PageMessage, context: number): void;
  /** Further preparation of each frame, before it loads anything. */
  prepareFrame?(session: Session): void;
}

/** Runs the layer's scripts in a view and in its frames from other sites, and receives their messages. */
export class FrameScripts {
  /** Sessions of the view and of its frames from other sites. */
  readonly sessions = new Set<Session>();
  readonly #options: FrameScriptsOptions;
  /** The execution contexts of the scripts in a tab's frames. */
  #worlds: World[] = [];
  #driven = false;

  constructor(options: FrameScriptsOptions) {
    this.#options = options;
  }

  /** Whether a debugger controls the page. The page then always reports that it has the keyboard. */
  get driven(): boolean {
    return this.#driven;
  }

  set driven(driven: boolean) {
    this.#driven = driven;
    for (const { session, context } of this.#worlds) this.#tellDriven(session, context);
  }

  /**
   * The site that the scripts of a tab's frame belong to, even if the frame has no address of its own. Returns "" if
   * they belong to none.
   */
  siteOf(frameId: string): string {
    return hostOf(this.#worlds.findLast((world) => world.frameId === frameId)?.origin ?? "");
  }

  /** Call this before the session's frame loads anything. */
  prepare(session: Session): void {
    const { isTab, receive, prepareFrame } = this.#options;
    this.sessions.add(session);
    session.onEnd(() => this.sessions.delete(session));
    const join = joinPieces();
    session.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      const whole = name === "toHost" ? join(payload) : undefined;
      const messages: PageMessage[] = whole ? JSON.parse(whole) : [];
      for (const message of messages) receive(message, executionContextId);
    });
    if (isTab) this.#followWorlds(session);
    // Injected scripts only run with this.
    session.tell("Page.enable");
    // Without this, a binding is lost after the first document.
    session.tell("Runtime.enable");
    session.tell("Runtime.addBinding", { name: "toHost", executionContextName: WORLD });
    addScript(session, scriptText(limitReports));
    if (isTab) addScript(session, scriptText(answerHere));
    if (isTab) addScript(session, scriptText(refusePrinting));
    if (isTab) addScript(session, scriptText(returnKeys, "toHost"), WORLD);
    addScript(session, scriptText(guardKeys, "toHost", isTab), WORLD);
    addScript(session, scriptText(refuseOtherSchemes, "toHost"), WORLD);
    addScript(session, scriptText(stopWheelZoom), WORLD);
    addScript(session, scriptText(limitContextMenu), WORLD);
    prepareFrame?.(session);
  }

  #followWorlds(session: Session): void {
    const forget = (context?: number) => {
      const isGone = (world: World) =>
        world.session === session && (context === undefined || world.context === context);
      this.#worlds = this.#worlds.filter((world) => !isGone(world));
    };
    session.on("Runtime.executionContextCreated", ({ context }) => {
      if (context.name !== WORLD) return;
      const { frameId } = context.auxData as { frameId: string };
      this.#worlds.push({ session, context: context.id, frameId, origin: context.origin });
      if (this.#driven) this.#tellDriven(session, context.id);
    });
    session.on("Runtime.executionContextDestroyed", ({ executionContextId }) => forget(executionContextId));
    session.on("Runtime.executionContextsCleared", () => forget());
    session.onEnd(() => forget());
  }

  #tellDriven(session: Session, contextId: number): void {
    session.tell("Runtime.evaluate", { expression: `globalThis.driven = ${this.#driven}`, contextId });
  }
}
