/*
 * Connects the channels of the shell with the host: requests from pages go in, replies and pushes
 * go out. `reply` checks a message, calls the host and turns every outcome into an `IpcReply`.
 * Pushes run through `PushDelivery`, which sees each window as a target made by `pushTarget`. Both
 * sides share `readyPages`: a page enters it by reporting that it listens, and leaves it when its
 * document is gone.
 */
import type { BridgePush } from "../../shared/protocol/bridge-push.ts";
import {
  APP_CHANNEL,
  BOOTSTRAP_CHANNEL,
  type DesktopBootstrap,
  type IpcReply,
  PUSH_ACK_CHANNEL,
  PUSH_CHANNEL,
  PUSH_READY_CHANNEL,
  REQUEST_CHANNEL,
  SHELL_CHANNEL,
} from "../../shared/protocol/ipc-protocol.ts";
import { isAppMethod, isRequestMethod } from "../../shared/protocol/method-tables.ts";
import type { ShellEvent } from "../../shared/protocol/shell-protocol.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { asRecord } from "../../shared/text/json-values.ts";
import type { Page, Remove, Sender, Shell, ShellWindow } from "../../shell/contract.ts";
import { PushDelivery, type PushTarget } from "./push-delivery.ts";

/** Methods that frames inside a page can't call, by the beginning of their name. */
const MAIN_FRAME_ONLY = { "mcpApp/": "MCP App", "app/remote/": "Workspace", "app/documents/": "Workspace" };

export interface IpcServices {
  shell: Shell;
  host: {
    handle(method: string, params: unknown, page: object): Promise<unknown>;
    /** Called when the document in a page is gone. */
    leave(page: object): void;
  };
  /** Whether the page gets pushes. Pages that do can slow down the agents. */
  takesPushes(page: Page): boolean;
  bootstrap(): DesktopBootstrap;
}

export interface IpcRouter {
  /** Settles when every window has taken the push or is unavailable. */
  broadcast(push: BridgePush): Promise<unknown>;
  broadcastShell(event: ShellEvent): void;
  dispose(): void;
}

/** Handles all messages between host and pages, except those for terminals and browser tabs. */
export function createIpcRouter({ shell, host, takesPushes, bootstrap }: IpcServices): IpcRouter {
  // Being in this set means that the current document listens for pushes; a reloaded page has to
  // report again.
  const readyPages = new WeakSet<Page>();
  const leave = (page: Page) => {
    readyPages.delete(page);
    host.leave(page);
  };
  // Makes a new target at each call. That is harmless, since `PushDelivery` recognises a page by
  // its `key` and only swaps the target.
  const targetOf = (window: ShellWindow) => pushTarget(window, (page) => readyPages.has(page), leave);
  const delivery = new PushDelivery<Page>(() => shell.windows().map(targetOf));

  const reply = async (
    { page, mainFrame }: Sender,
    raw: unknown,
    isKnown: (method: unknown) => method is string,
  ): Promise<IpcReply> => {
    const request = asRecord(raw);
    // The id is taken before the checks so that a refusal can still be matched to its request: 1.5
    // is refused but echoed, and anything but a number gives -1.
    const id = typeof request?.id === "number" ? request.id : -1;
    if (!request || !Number.isSafeInteger(request.id) || !isKnown(request.method)) {
      return { id, ok: false, error: "Invalid request." };
    }
    const { method, params } = request;
    try {
      const bound = Object.entries(MAIN_FRAME_ONLY).find(([area]) => method.startsWith(area));
      // Needs both: the top frame as sender, and a page that belongs to a window of the shell.
      if (bound && !(mainFrame && shell.windowOf(page))) {
        throw new Error(`${bound[1]} requests require the application main frame.`);
      }
      // The `await` inside `try` matters: without it a rejection by the host would escape the
      // `catch` and the page would get no reply in words.
      return { id, ok: true, result: await host.handle(method, params, page) };
    } catch (error) {
      return { id, ok: false, error: errorMessage(error) };
    }
  };

  const removers: Remove[] = [
    shell.channels.listen(PUSH_ACK_CHANNEL, ({ page }, deliveryId) => delivery.acknowledge(page, deliveryId)),
    shell.channels.listen(PUSH_READY_CHANNEL, ({ page }) => {
      const window = shell.windowOf(page);
      // A page refused here never becomes ready, so broadcasts skip it without waiting.
      if (!window || window.destroyed || !takesPushes(page)) return;
      // Must come before the next two calls, because both ask `available`, which looks into this
      // set.
      readyPages.add(page);
      delivery.register(targetOf(window));
      // After a reload the lane already exists and is closed; this opens it again and makes the
      // next list of sessions a whole one.
      delivery.recover(page);
    }),
    shell.channels.handle(REQUEST_CHANNEL, (from, value) => reply(from, value, isRequestMethod)),
    shell.channels.handle(APP_CHANNEL, (from, value) => reply(from, value, isAppMethod)),
    shell.channels.answer(BOOTSTRAP_CHANNEL, bootstrap),
  ];

  return {
    broadcast: (push) => delivery.broadcast(push),
    broadcastShell(event) {
      // Goes to every window, ready or not, and waits for no acknowledgement.
      for (const window of shell.windows()) window.page.send(SHELL_CHANNEL, event);
    },
    dispose() {
      for (const remove of removers) remove();
      // Settles the deliveries still pending, so nobody is left waiting for a broadcast after the
      // listeners are removed.
      delivery.dispose();
    },
  };
}

function pushTarget(
  window: ShellWindow,
  isReady: (page: Page) => boolean,
  leave: (page: Page) => void,
): PushTarget<Page> {
  const { page } = window;
  return {
    key: page,
    available: () => isReady(page) && !window.destroyed && !page.destroyed,
    send: (envelope) => page.send(PUSH_CHANNEL, envelope),
    tellMissed: () => page.send(SHELL_CHANNEL, { kind: "missed" } satisfies ShellEvent),
    watch(unavailable, available) {
      // Forgets the page first, so that `available` is already false when the lane closes and a
      // late acknowledgement can't open it again. `permanent` decides whether the lane is dropped
      // or kept for a reload.
      const gone = (permanent: boolean) => () => {
        leave(page);
        unavailable(permanent);
      };
      // A closed window or destroyed page is final, while a crash or a new document may be
      // followed by a fresh report. An unresponsive page keeps its document, so it is only paused
      // and the host is not told.
      const removers = [
        window.on("closed", gone(true)),
        page.on("destroyed", gone(true)),
        page.on("rendererGone", gone(false)),
        page.on("navigationStart", ({ mainFrame, sameDocument }) => {
          // Moves within the document and navigations of inner frames leave the listening code in
          // place.
          if (mainFrame && !sameDocument) gone(false)();
        }),
        page.on("unresponsive", () => unavailable(false)),
        page.on("responsive", available),
      ];
      return () => {
        for (const remove of removers) remove();
      };
    },
  };
}
