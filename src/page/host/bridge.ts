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

/** The host as the page's state sees it. */
export interface Host {
  readonly bootstrap: DesktopBootstrap;
  readonly request: HostRequest;
  /** Pushes reach the listener in order, those of one frame together. */
  onPush(listener: (push: BridgePush) => void): void;
  onShellEvent(listener: (event: ShellEvent) => void): void;
  readonly browser: BrowserApi;
  readonly terminal: TerminalApi;
  /** Where a picked or dropped file lies; "" for one that has no place on disk. */
  filePath(file: File): Promise<string>;
  /** Bytes that an answer names by their number, once. */
  takeBytes(id: number): ArrayBuffer | undefined;
  /** Carries out the pushes that have arrived but wait for their frame. */
  settle(): void;
}

export function connectHost(vorq: PageBridgeApi, afterFrame = nextFrame): Host {
  const listeners: ((push: BridgePush) => void)[] = [];
  const pushes = gather<BridgePush>((arrived) => {
    batch(() => {
      for (const push of arrived) for (const listener of listeners) deliver(push, listener);
    });
  }, afterFrame);
  // At once: what comes before the first subscriber is lost.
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

/** One push that cannot be carried out must not take the others of its frame with it. */
function deliver(push: BridgePush, listener: (push: BridgePush) => void): void {
  try {
    listener(push);
  } catch (error) {
    console.error(error);
  }
}
