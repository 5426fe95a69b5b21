import { asArray, asNumber, asRecord, asString, str } from "../../../shared/text/json-values.ts";
import type { ProtocolValue, Remove, TabDebugger } from "../../../shell/contract.ts";

const MAX_CONSOLE_ENTRIES = 80;
const MAX_CONSOLE_TEXT = 2000;
const MAX_DIALOGS = 4;
const OBJECTS = "agent";
/** Only frames: workers of the page are none of the agent's business. */
const FRAMES = {
  autoAttach: true,
  waitForDebuggerOnStart: false,
  flatten: true,
  filter: [{ type: "iframe", exclude: false }, { exclude: true }],
};

export interface ConsoleEntry {
  level: string;
  text: string;
  /** In milliseconds since 1970. */
  timestamp: number;
}

/** A question or notice of a page in the browser's own dialog, and whether somebody agreed. */
export interface PageDialog {
  type: string;
  text: string;
  accepted: boolean;
}

/** A frame as far as scripts in it need to know it. */
export interface FrameWorld {
  /** Absent: the page's own. */
  sessionId?: string | undefined;
  contextId: number;
}

const PAGE_CHANGED = "Browser frame changed; read the page again";

/** The connection to one tab's page. Everything that is sent fails as soon as the action is given up. */
export class ProtocolLink {
  readonly #debugger: TabDebugger;
  /** Fails when the present action may not go on. */
  readonly #ensureActive: (signal: AbortSignal) => void;
  readonly #removers: Remove[];
  #isReady = false;
  /** Frames of other sites have protocol sessions of their own, by frame id. */
  readonly frameSessions = new Map<string, string>();
  readonly frameParents = new Map<string, string>();
  readonly #prepared = new Set<string>();
  #console: ConsoleEntry[] = [];
  /** Of the present action. */
  #dialogs: PageDialog[] = [];

  /** `changed` is told of everything after which references to the page no longer hold. */
  constructor(tab: TabDebugger, ensureActive: (signal: AbortSignal) => void, changed: () => void) {
    this.#debugger = tab;
    this.#ensureActive = ensureActive;
    this.#removers = [
      tab.onMessage((method, params) => this.#receive(method, params) && changed()),
      tab.onDetach(() => {
        this.#forget();
        changed();
      }),
    ];
  }

  get console(): readonly ConsoleEntry[] {
    return this.#console;
  }

  get dialogs(): readonly PageDialog[] {
    return this.#dialogs;
  }

  /** File choosers that the agent opens are never shown; `release` gives them back to the person. */
  async connect(signal: AbortSignal): Promise<void> {
    this.#ensureActive(signal);
    this.#dialogs = [];
    if (!this.#isReady) {
      await this.#debugger.attach();
      await this.command("Page.enable", {}, signal);
      await this.command("Runtime.enable", {}, signal);
      await this.command("Target.setAutoAttach", FRAMES, signal);
      this.#isReady = true;
    }
    await this.command("Page.setInterceptFileChooserDialog", { enabled: true }, signal);
  }

  release(): void {
    if (this.#isReady) this.#tell("Page.setInterceptFileChooserDialog", { enabled: false });
  }

  /** As long as it is connected the page takes the agent for the one at the keyboard. */
  disconnect(): void {
    this.#debugger.detach();
  }

  dispose(): void {
    for (const remove of this.#removers) remove();
    this.#debugger.detach();
    this.#forget();
  }

  async command(
    method: string,
    params: object,
    signal: AbortSignal,
    sessionId?: string,
  ): Promise<ProtocolValue> {
    this.#ensureActive(signal);
    const answer = await this.#debugger.send(method, params, sessionId);
    this.#ensureActive(signal);
    return answer;
  }

  /** Events that belong together: none of them waits for the one before. They may well end the page. */
  async input(
    method: string,
    events: readonly object[],
    signal: AbortSignal,
    sessionId?: string,
  ): Promise<void> {
    this.#ensureActive(signal);
    await Promise.all(events.map((event) => this.#debugger.send(method, event, sessionId)));
  }

  /** Runs a function in a frame, in a world that the page's own scripts don't see. */
  async run<Values extends unknown[], Answer>(
    frame: FrameWorld,
    script: (...values: Values) => Answer,
    values: Values,
    signal: AbortSignal,
  ): Promise<Answer> {
    const expression = `(${script})(${values.map((value) => JSON.stringify(value)).join(", ")})`;
    const call = { expression, contextId: frame.contextId, returnByValue: true, awaitPromise: true };
    const answer = await this.command("Runtime.evaluate", call, signal, frame.sessionId);
    const problem = asRecord(answer.exceptionDetails);
    if (problem) {
      const exception = asRecord(problem.exception);
      throw new Error(
        asString(exception?.value) ??
          asString(exception?.description) ??
          asString(problem.text) ??
          PAGE_CHANGED,
      );
    }
    return asRecord(answer.result)?.value as Answer;
  }

  /** Calls a function on an element in which a frame stands. */
  async callOn<This, Values extends unknown[], Answer>(
    owner: { objectId: string; sessionId?: string | undefined },
    script: (this: This, ...values: Values) => Answer,
    values: Values,
    signal: AbortSignal,
  ): Promise<Answer> {
    const call = {
      objectId: owner.objectId,
      functionDeclaration: String(script),
      arguments: values.map((value) => ({ value })),
      returnByValue: true,
    };
    const answer = await this.command("Runtime.callFunctionOn", call, signal, owner.sessionId);
    if (answer.exceptionDetails) throw new Error(PAGE_CHANGED);
    return asRecord(answer.result)?.value as Answer;
  }

  /** A world for the agent's scripts; the same one for the life of the frame's document. */
  async world(frameId: string, sessionId: string | undefined, signal: AbortSignal): Promise<FrameWorld> {
    if (sessionId && !this.#prepared.has(sessionId)) {
      for (const method of ["Page.enable", "Runtime.enable"])
        await this.command(method, {}, signal, sessionId);
      this.#prepared.add(sessionId);
    }
    const world = { frameId, worldName: OBJECTS };
    const { executionContextId } = await this.command("Page.createIsolatedWorld", world, signal, sessionId);
    return { sessionId, contextId: Number(executionContextId) };
  }

  /** The element in which a frame stands, in the world of the frame around it. */
  async ownerOf(frameId: string, parent: FrameWorld, signal: AbortSignal): Promise<string> {
    const { sessionId, contextId } = parent;
    const { backendNodeId } = await this.command("DOM.getFrameOwner", { frameId }, signal, sessionId);
    const wanted = { backendNodeId, executionContextId: contextId, objectGroup: OBJECTS };
    const { object } = await this.command("DOM.resolveNode", wanted, signal, sessionId);
    return str(asRecord(object)?.objectId);
  }

  /** Lets go of the elements that earlier readings got hold of. */
  releaseOwners(): void {
    for (const sessionId of [undefined, ...this.#prepared]) {
      this.#tell("Runtime.releaseObjectGroup", { objectGroup: OBJECTS }, sessionId);
    }
  }

  #tell(method: string, params: object, sessionId?: string): void {
    // Nothing hangs on the answer: a frame or tab that is gone needs none of it.
    this.#debugger.send(method, params, sessionId).catch(() => {});
  }

  #forget(): void {
    this.#isReady = false;
    this.frameSessions.clear();
    this.frameParents.clear();
    this.#prepared.clear();
    this.#console = [];
  }

  /** Answers whether the page's frames are others now. */
  #receive(method: string, params: ProtocolValue): boolean {
    switch (method) {
      case "Target.attachedToTarget": {
        const target = asRecord(params.targetInfo);
        if (target?.type !== "iframe") return false;
        this.frameSessions.set(str(target.targetId), str(params.sessionId));
        this.#tell("Target.setAutoAttach", FRAMES, str(params.sessionId));
        return true;
      }
      case "Target.detachedFromTarget":
        for (const [frameId, sessionId] of this.frameSessions) {
          if (sessionId === params.sessionId) this.frameSessions.delete(frameId);
        }
        this.#prepared.delete(str(params.sessionId));
        return true;
      case "Page.frameAttached":
        this.frameParents.set(str(params.frameId), str(params.parentFrameId));
        return true;
      case "Page.frameNavigated": {
        const frame = asRecord(params.frame);
        if (frame?.parentId) this.frameParents.set(str(frame.id), str(frame.parentId));
        return true;
      }
      case "Page.frameDetached":
        // One that moves into another process keeps its place.
        if (params.reason !== "swap") this.frameParents.delete(str(params.frameId));
        return true;
      case "Page.javascriptDialogOpening": {
        const dialog = { type: str(params.type), text: str(params.message), accepted: false };
        this.#dialogs = [...this.#dialogs.slice(1 - MAX_DIALOGS), dialog];
        return false;
      }
      case "Page.javascriptDialogClosed": {
        const last = this.#dialogs.at(-1);
        if (last) last.accepted = params.result === true;
        return false;
      }
      case "Runtime.consoleAPICalled":
        this.#log(str(params.type) || "log", consoleText(params.args), asNumber(params.timestamp));
        return false;
      case "Runtime.exceptionThrown": {
        const details = asRecord(params.exceptionDetails);
        const description = asString(asRecord(details?.exception)?.description);
        this.#log("error", description ?? asString(details?.text) ?? "Page exception", null);
        return false;
      }
      default:
        return false;
    }
  }

  #log(level: string, text: string, timestamp: number | null): void {
    const entry = { level, text: text.slice(0, MAX_CONSOLE_TEXT), timestamp: timestamp ?? Date.now() };
    this.#console = [...this.#console.slice(1 - MAX_CONSOLE_ENTRIES), entry];
  }
}

function consoleText(args: unknown): string {
  const texts = (asArray(args) ?? []).map((argument) => {
    const { value, description } = asRecord(argument) ?? {};
    if (typeof value === "string") return value;
    return value === undefined ? str(description) : JSON.stringify(value);
  });
  return texts.join(" ");
}
