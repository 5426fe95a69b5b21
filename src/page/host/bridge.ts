import { batch } from "@preact/signals";
import type { BridgePush } from "../../shared/protocol/bridge-push.ts";
import type { DesktopBootstrap } from "../../shared/protocol/ipc-protocol.ts";
import { isAppMethod } from "../../shared/protocol/method-tables.ts";
import type { BrowserApi, PageBridgeApi, TerminalApi } from "../../shared/protocol/page-bridge-api.ts";
import type { AnswerOf, HostMethod, ParamsOf } from "../../shared/protocol/requests.ts";
import type { ShellEvent } from "../../shared/protocol/shell-protocol.ts";
import { gather, nextFrame } from "./pushes.ts";

type WithoutParams = { [M in HostMethod]: undefined extends ParamsOf<M> ? M : never }[HostMethod];

interface HostRequest {
  <M extends WithoutParams>(method: M): Promise<AnswerOf<M>>;
  <M extends HostMethod>(method: M, params: ParamsOf<M>): Promise<AnswerOf<M>>;
}

/** The page's access to the host. */
export interface Host {
  readonly bootstrap: DesktopBootstrap;
  readonly request: HostRequest;
  /** Pushes reach the listener in order; those that arrive within one frame are delivered together. */
  onPush(listener: (push: BridgePush) => void): void;
  onShellEvent(listener: (event: ShellEvent) => void): void;
  readonly browser: BrowserApi;
  readonly terminal: TerminalApi;
  /** The path of a chosen or dropped file; "" when it is not on the disk. */
  filePath(file: File): Promise<string>;
  /** The bytes that an answer refers to by this number; they can be taken once. */
  takeBytes(id: number): ArrayBuffer | undefined;
  /** Delivers pushes that are still waiting for the next frame. */
  settle(): void;
}

export function connectHost(vorq: PageBridgeApi, afterFrame = nextFrame): Host {
  const listeners: ((push: BridgePush) => void)[] = [];
  const pushes = gather<BridgePush>((arrived) => {
    batch(() => {
      for (const push of arrived) for (const listener of listeners) deliver(push, listener);
    });
  }, afterFrame);
  // Subscribed at once, since pushes before the first subscriber are lost.
  vorq.onPush(pushes.take);

  return {
    bootstrap: vorq.bootstrap,
    request: ((method: HostMethod, params?: unknown) =>
      isAppMethod(method) ? vorq.app(method, params) : vorq.request(method, params)) as HostRequest,
    onPush: (listener) => {
      listeners.push(listener);
    },
    onShellEvent: (listener) => {
      vorq.onShellEvent((event) => batch(() => listener(event)));
    },
    browser: vorq.browser,
    terminal: vorq.terminal,
    filePath: (file) => vorq.filePath(file),
    takeBytes: (id) => vorq.takeBytes(id),
    settle: pushes.settle,
  };
}

/** An error with one push must not stop the others of its frame. */
function deliver(push: BridgePush, listener: (push: BridgePush) => void): void {
  try {
    listener(push);
  } catch (error) {
    console.error(error);
  }
}
