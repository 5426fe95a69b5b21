// Runs in every page of the application before the page's own scripts. `port` is provided by the shell layer.
import {
  APP_CHANNEL,
  BOOTSTRAP_CHANNEL,
  type DesktopBootstrap,
  type IpcRequest,
  PUSH_ACK_CHANNEL,
  PUSH_CHANNEL,
  PUSH_READY_CHANNEL,
  type PushEnvelope,
  REQUEST_CHANNEL,
  SHELL_CHANNEL,
} from "../shared/protocol/ipc-protocol.ts";
import type { BrowserApi, PageBridgeApi, TerminalApi } from "../shared/protocol/page-bridge-api.ts";
import type { ShellEvent } from "../shared/protocol/shell-protocol.ts";
import { asRecord } from "../shared/text/json-values.ts";
import { PushReceiver } from "./push-receiver.ts";

/** The page's end of the messages between page and host. */
export interface BridgePort {
  request(channel: string, value?: unknown): Promise<unknown>;
  send(channel: string, value?: unknown): void;
  /** Blocks the page until the host has answered. */
  ask(channel: string): unknown;
  listen(channel: string, listener: (value: unknown) => void): () => void;
  filePath(file: File): Promise<string>;
  takeBytes(id: number): ArrayBuffer | undefined;
}

/**
 * May be missing at run time, for example when a test imports this module, so its use below is
 * guarded.
 */
declare const port: BridgePort | undefined;

/**
 * Connects the page's API to one port. Creating it already has effects: it blocks for the
 * bootstrap data, starts listening for pushes and for the terminal and browser streams, and
 * reports that it is ready. It should therefore be called once for a port.
 */
export function createPageBridge(port: BridgePort): PageBridgeApi {
  const bootstrap = port.ask(BOOTSTRAP_CHANNEL) as DesktopBootstrap;
  const receiver = new PushReceiver((deliveryId) => port.send(PUSH_ACK_CHANNEL, deliveryId));
  port.listen(PUSH_CHANNEL, (envelope) => receiver.receive(envelope as PushEnvelope));
  // Must come after `listen`: it tells the host that pushes can be received, and one sent before
  // there is a listener could be lost.
  port.send(PUSH_READY_CHANNEL);

  let lastId = 0;
  const call = async (channel: string, method: string, params: unknown) => {
    // Taken before the first wait, so calls running at the same time get different numbers. The
    // first is 1, and both request channels share the count.
    const id = ++lastId;
    const reply = asRecord(await port.request(channel, { id, method, params } satisfies IpcRequest));
    // A reply that is no record, carries another id or has no boolean `ok` is rejected before its
    // content is used. Request 3 answered with id 4 fails here.
    if (reply?.id !== id || typeof reply.ok !== "boolean") {
      throw new Error("Invalid response from the main process.");
    }
    // A refusal becomes a rejected promise with the host's text, or a general message if `error`
    // is no string.
    if (!reply.ok) throw new Error(typeof reply.error === "string" ? reply.error : "Request failed.");
    return reply.result;
  };

  return {
    request: (method, params) => call(REQUEST_CHANNEL, method, params),
    app: (method, params) => call(APP_CHANNEL, method, params),
    onPush: (listener) => receiver.subscribe(listener),
    bootstrap,
    // Each subscriber gets a listener of its own on the port, unlike the streams below, which
    // share one.
    onShellEvent: (listener) => port.listen(SHELL_CHANNEL, (event) => listener(event as ShellEvent)),
    // A file without a path is no error for the page: a rejection becomes "".
    filePath: (file) => port.filePath(file as File).catch(() => ""),
    takeBytes: (id) => port.takeBytes(id),
    terminal: terminalApi(port),
    browser: browserApi(port),
  };
}

function terminalApi(port: BridgePort): TerminalApi {
  const channel = (name: string) => `vorq:terminal/${name}`;
  return {
    // Only spawning waits for an answer. The other terminal calls are sent one way, so their
    // callers learn nothing of a failure here.
    spawn: (request) => port.request(channel("spawn"), request) as ReturnType<TerminalApi["spawn"]>,
    write: (id, data) => port.send(channel("write"), { id, data }),
    resize: (id, cols, rows) => port.send(channel("resize"), { id, cols, rows }),
    kill: (id) => port.send(channel("kill"), { id }),
    ack: (id, bytes) => port.send(channel("ack"), { id, bytes }),
    onData: stream(port, channel("data")),
    onExit: stream(port, channel("exit")),
  };
}

function browserApi(port: BridgePort): BrowserApi {
  const channel = (name: string) => `vorq:browser/${name}`;
  const request =
    <Answer>(name: string) =>
    (value?: unknown) =>
      port.request(channel(name), value) as Promise<Answer>;
  const send = (name: string) => (value?: unknown) => port.send(channel(name), value);
  // Takes no argument, so a value passed by accident, such as a click event, never reaches the
  // port.
  const command = (name: string) => () => port.send(channel(name));
  return {
    getState: request("state/get"),
    setContext: send("context"),
    automationState: request("automation/get"),
    automationControl: request("automation/control"),
    onAutomationState: stream(port, channel("automation/state")),
    setBounds: send("bounds"),
    setVisible: send("visible"),
    navigate: request("navigate"),
    back: command("back"),
    forward: command("forward"),
    reload: command("reload"),
    stop: command("stop"),
    focus: command("focus"),
    openExternal: request("open-external"),
    openSystem: request("open-system"),
    importProfiles: request("import/profiles"),
    importCookies: request("import/cookies"),
    clearData: request("data/clear"),
    history: request("history/list"),
    removeHistory: request("history/remove"),
    defaultBrowser: request("default/get"),
    onState: stream(port, channel("state")),
    onShortcut: stream(port, channel("shortcut")),
  };
}

/** Listens to the channel from the beginning and passes messages on to all subscribers. */
function stream<Message>(port: BridgePort, channel: string) {
  // As a set, it holds a function subscribed twice only once, and one unsubscribe removes it.
  const subscribers = new Set<(message: Message) => void>();
  // Registered when the bridge is built, not at the first subscription. A message that arrives
  // while there are no subscribers is not kept for later ones.
  port.listen(channel, (value) => {
    for (const subscriber of subscribers) subscriber(value as Message);
  });
  return (subscriber: (message: Message) => void) => {
    subscribers.add(subscriber);
    // Removes only this subscriber; the listener on the port stays for the others.
    return () => {
      subscribers.delete(subscriber);
    };
  };
}

// `typeof` is needed because naming an undeclared variable directly would throw. Without a port
// the module only exports its function.
if (typeof port !== "undefined") {
  // A property defined this way can't be reassigned or deleted, so the page's later scripts can't
  // replace the bridge.
  Object.defineProperty(globalThis, "vorq", {
    value: Object.freeze(createPageBridge(port)),
    enumerable: true,
  });
}
