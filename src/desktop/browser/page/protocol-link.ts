import { setTimeout as pause } from "node:timers/promises";
import { asArray, asNumber, asRecord, asString, str } from "../../../shared/text/json-values.ts";
import type { ProtocolValue, Remove, TabDebugger } from "../../../shell/contract.ts";

const MAX_CONSOLE_ENTRIES = 80;
const MAX_CONSOLE_TEXT = 2000;
const MAX_DIALOGS = 4;
const OBJECTS = "agent";
/** A page that hangs takes no input. */
const INPUT_LIMIT_MS = 1000;
/** Only frames: the agent does not need the page's workers. */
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

/** A dialog of the page, and whether it was accepted. */
export interface PageDialog {
  type: string;
  text: string;
  accepted: boolean;
}

/** A frame, with what is needed to run scripts in it. */
export interface FrameWorld {
  /** Absent for the page's own session. */
  sessionId?: string | undefined;
  contextId: number;
}

const PAGE_CHANGED = "Browser frame changed; read the page again";

/** The connection to a tab's page. All calls fail as soon as the action is cancelled. */
export class ProtocolLink {
  readonly #debugger: TabDebugger;
  /** Throws when the present action was cancelled or interrupted. */
  readonly #ensureActive: (signal: AbortSignal) => void;
  readonly #removers: Remove[];
  #isReady = false;
  /** The input that the page has not taken yet. */
  #input: Promise<unknown> | undefined;
  /** The protocol sessions of frames from other sites, by frame id. */
  readonly frameSessions = new Map<string, string>();
  readonly frameParents = new Map<string, string>();
  readonly #prepared = new Set<string>();
  #console: ConsoleEntry[] = [];
  /** The dialogs during the present action. */
  #dialogs: PageDialog[] = [];

  /** `changed` is called after everything that makes references to the page invalid. */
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

  /** Connects. File dialogs opened by the agent are not shown; `release` lets the page open them again. */
  async connect(signal: AbortSignal): Promise<void> {
    // A click that was given up may still be on its way: the agent would see the page as it was before.
    if (this.#input) await Promise.race([this.#input, pause(INPUT_LIMIT_MS)]);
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

  /** While connected, the page treats the agent's input as the person's, so disconnect when it is done. */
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

  /** Sends related events without waiting for each. They may end the page. */
  async input(
    method: string,
    events: readonly object[],
    signal: AbortSignal,
    sessionId?: string,
  ): Promise<void> {
    this.#ensureActive(signal);
    const taken = Promise.all(events.map((event) => this.#debugger.send(method, event, sessionId)));
    const input = taken
      .catch(() => {})
      .then(() => {
        if (this.#input === input) this.#input = undefined;
      });
    this.#input = input;
    await taken;
  }

  /** Runs a function in a frame, hidden from the page's own scripts. Its arguments may contain functions. */
  async run<Values extends unknown[], Answer>(
    frame: FrameWorld,
    script: (...values: Values) => Answer,
    values: Values,
    signal: AbortSignal,
  ): Promise<Answer> {
    const expression = `(${script})(${values.map(asCode).join(", ")})`;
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

  /** Calls a function on a frame's element. */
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

  /** The environment for the agent's scripts in a frame; the same as long as the frame's document exists. */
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

  /** A frame's element in the page around it. */
  async ownerOf(frameId: string, parent: FrameWorld, signal: AbortSignal): Promise<string> {
    const { sessionId, contextId } = parent;
    const { backendNodeId } = await this.command("DOM.getFrameOwner", { frameId }, signal, sessionId);
    const wanted = { backendNodeId, executionContextId: contextId, objectGroup: OBJECTS };
    const { object } = await this.command("DOM.resolveNode", wanted, signal, sessionId);
    return str(asRecord(object)?.objectId);
  }

  /** Releases the elements held by earlier readings. */
  releaseOwners(): void {
    for (const sessionId of [undefined, ...this.#prepared]) {
      this.#tell("Runtime.releaseObjectGroup", { objectGroup: OBJECTS }, sessionId);
    }
  }

  #tell(method: string, params: object, sessionId?: string): void {
    // The answer does not matter: a frame or tab that is gone needs no release.
    this.#debugger.send(method, params, sessionId).catch(() => {});
  }

  #forget(): void {
    this.#isReady = false;
    this.frameSessions.clear();
    this.frameParents.clear();
    this.#prepared.clear();
    this.#console = [];
  }

  /** Handles an event; answers whether the page's frames have changed. */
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
        // A frame that moves to another process keeps its place.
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

const asCode = (value: unknown) => (typeof value === "function" ? String(value) : JSON.stringify(value));

function consoleText(args: unknown): string {
  const texts = (asArray(args) ?? []).map((argument) => {
    const { value, description } = asRecord(argument) ?? {};
    if (typeof value === "string") return value;
    return value === undefined ? str(description) : JSON.stringify(value);
  });
  return texts.join(" ");
}
