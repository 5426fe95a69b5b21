import type { BridgePort } from "../contract.ts";
import type { PageDocument, PageEvent, PagePort, PageWindow } from "../frame/surrounding.ts";

declare const window: PageWindow;
declare const document: PageDocument;
declare const location: { protocol: string };
declare const toHost: (message: string) => void;
declare const MutationObserver: new (seen: () => void) => { observe(node: unknown, changes: object): void };
declare const atob: (text: string) => string;
declare const DecompressionStream: new (format: "deflate-raw") => object;
declare const Response: new (
  body: unknown,
) => { body: { pipeThrough(stream: object): unknown }; text(): Promise<string> };
declare const MessageChannel: new () => { port1: PagePort; port2: PagePort };

/**
 * From the page, as a JSON list of ["ready"], ["send", channel, value], ["request", id, channel, value], ["file", id]
 * and ["key", press], ["focus", focused]. To the page, likewise: ["reply", id, value], ["failed", id, text] and
 * ["message", channel, value].
 */
export type PageMessage = [kind: string, ...parts: unknown[]];

/**
 * The engine's protocol slows down with the square of a message's length. So long ones travel in pieces: each but the
 * last begins with "+", the last with ".". What fits into one goes as it is: a list, or what `packed` made of one.
 */
export function inPieces(text: string): string[] {
  const most = 32_000;
  if (text.length <= most) return [text];
  const pieces: string[] = [];
  for (let start = 0; start < text.length; ) {
    let end = start + most;
    // The two halves of a character stay together.
    if (/[\ud800-\udbff]/.test(text[end - 1] ?? "")) end++;
    pieces.push((end < text.length ? "+" : ".") + text.slice(start, end));
    start = end;
  }
  return pieces;
}

/** Puts the pieces together; answers nothing until the last one is there. */
export function joinPieces(): (piece: string) => string | undefined {
  let pieces: string[] = [];
  return (piece) => {
    if (!/^[+.]/.test(piece)) return piece;
    pieces.push(piece.slice(1));
    if (piece.startsWith("+")) return undefined;
    const whole = pieces.join("");
    pieces = [];
    return whole;
  };
}

/** The isolated world of a page, which its own scripts cannot see. It alone can reach the host. */
export function bridgeWorld(split: typeof inPieces, join: ReturnType<typeof joinPieces>): void {
  if (window !== window.top) return;
  const files = new Map<number, unknown>();
  let lastBytes = 0;
  /** Being unpacked: what comes after it waits for it. */
  let last: Promise<void> | undefined;
  const unpack = (message: string) => {
    const letters = atob(message.slice(1));
    const bytes = new Uint8Array(letters.length);
    for (let place = 0; place < bytes.length; place++) bytes[place] = letters.charCodeAt(place);
    return new Response(new Response(bytes).body.pipeThrough(new DecompressionStream("deflate-raw"))).text();
  };
  const { port1, port2 } = new MessageChannel();
  port1.onmessage = ({ data }) => {
    if (typeof data === "string") {
      for (const piece of split(data)) toHost(piece);
      return;
    }
    // A file has no text form: the host asks the engine for the path of the object itself.
    const { id, file } = data as { id: number; file: unknown };
    files.set(id, file);
    toHost(JSON.stringify([["file", id]]));
  };
  Object.assign(globalThis, {
    toPage(piece: string) {
      const message = join(piece);
      if (!message) return;
      const isPacked = !message.startsWith("[");
      if (!isPacked && !last) {
        port1.postMessage(message);
        return;
      }
      const turn = Promise.all([isPacked ? unpack(message) : message, last]).then(([text]) => {
        port1.postMessage(text);
        if (last === turn) last = undefined;
      });
      last = turn;
    },
    fileField: () => Object.assign(document.createElement("input"), { type: "file" }),
    async passBytes(file: { arrayBuffer(): Promise<ArrayBuffer> }) {
      const bytes = await file.arrayBuffer();
      const id = ++lastBytes;
      port1.postMessage({ id, bytes }, [bytes]);
      return id;
    },
    takeFile(id: number) {
      const file = files.get(id);
      files.delete(id);
      return file;
    },
  });
  toHost('[["ready"]]');
  window.postMessage("", "*", [port2]);
}

/** The page's own world, before its scripts: takes the port and hands it to the page bridge script. */
export function pageWorld(question: string, bridge: (port: BridgePort) => void): void {
  if (window !== window.top) return;
  const { prompt } = window;
  const { parse, stringify } = JSON;
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const listeners = new Map<string, Set<(value: unknown) => void>>();
  const files: unknown[] = [];
  const received = new Map<number, ArrayBuffer>();
  let texts: string[] = [];
  let port: PagePort | undefined;
  let lastId = 0;

  const receive = ([kind, key, value]: [string, number | string, unknown]) => {
    if (kind === "message") {
      for (const listener of [...(listeners.get(key as string) ?? [])]) {
        // Reported as any other uncaught failure; the next listener still gets the message.
        try {
          listener(value);
        } catch (error) {
          Promise.reject(error);
        }
      }
      return;
    }
    const call = waiting.get(key as number);
    waiting.delete(key as number);
    if (kind === "reply") call?.resolve(value);
    else call?.reject(new Error(value as string));
  };
  // The first message of all brings the port; the page's scripts do not run before it and never see it.
  const take = (event: PageEvent) => {
    port = event.ports[0];
    if (!port) return;
    event.stopImmediatePropagation();
    window.removeEventListener("message", take, true);
    port.onmessage = ({ data }) => {
      if (typeof data === "string") return parse(data).forEach(receive);
      const { id, bytes } = data as { id: number; bytes: ArrayBuffer };
      received.set(id, bytes);
    };
    flush();
  };
  // What is sent in one turn travels together.
  const flush = () => {
    if (!port) return;
    if (texts.length > 0) port.postMessage(`[${texts.join(",")}]`);
    texts = [];
    for (const file of files.splice(0)) port.postMessage(file);
  };
  window.addEventListener("message", take, true);

  // JSON has no `undefined`: a list would hold null in its place.
  const post = (...message: unknown[]) => {
    const text = stringify(message.at(-1) === undefined ? message.slice(0, -1) : message);
    if (texts.push(text) === 1) queueMicrotask(flush);
  };
  // Every combination that a browser would act on is cancelled already. What counts is whether the page used it.
  window.addEventListener(
    "keydown",
    (event) => {
      if (!event.isTrusted || !event.defaultPrevented) return;
      let used = false;
      const use = () => {
        used = true;
      };
      Object.defineProperties(event, {
        preventDefault: { value: use },
        defaultPrevented: { get: () => used },
      });
      const { key, code, ctrlKey, metaKey, shiftKey, altKey, repeat } = event;
      const press = { key, code, ctrlKey, metaKey, shiftKey, altKey, repeat, composing: false };
      setTimeout(() => used || post("key", press));
    },
    true,
  );
  const call = (send: (id: number) => void) =>
    new Promise<unknown>((resolve, reject) => {
      const id = ++lastId;
      waiting.set(id, { resolve, reject });
      send(id);
    });
  bridge({
    request: (channel, value) => call((id) => post("request", id, channel, value)),
    send: (channel, value) => post("send", channel, value),
    ask(channel) {
      const answer = prompt.call(window, question + channel);
      return answer ? parse(answer) : undefined;
    },
    listen(channel, listener) {
      const all = listeners.get(channel) ?? new Set();
      const entry = (value: unknown) => listener(value);
      listeners.set(channel, all.add(entry));
      return () => all.delete(entry);
    },
    filePath(file) {
      const path = call((id) => void files.push({ id, file }));
      flush();
      return path.then(String, () => "");
    },
    takeBytes(id) {
      const bytes = received.get(id);
      received.delete(id);
      return bytes;
    },
  });
}

/** Tells whether the page has the keyboard; no page can tell for another. */
export function reportFocus(): void {
  if (window !== window.top) return;
  let told = false;
  const tell = () => {
    const focused = document.hasFocus();
    if (focused !== told) toHost(JSON.stringify([["focus", focused]]));
    told = focused;
  };
  window.addEventListener("focus", tell);
  window.addEventListener("blur", () => {
    tell();
    // A frame of another site has it now, and nothing will tell when it leaves that frame.
    if (told) setTimeout(look, 200);
  });
  const look = () => {
    tell();
    if (told && document.activeElement !== document.body) setTimeout(look, 200);
  };
  tell();
}

/** Tells the page's title at once, which the engine itself does only now and then. */
export function reportTitle(): void {
  // What the engine shows in place of a page that failed has a title of its own.
  if (window !== window.top || location.protocol === "chrome-error:") return;
  // Also without a title: the one before it belonged to another document.
  let told: string | undefined;
  let lately = 0;
  const tell = () => {
    // Some pages change it without end, and every change is told to all windows.
    if (lately === 5) return;
    const title = document.title.slice(0, 1000);
    if (title === told) return;
    toHost(JSON.stringify([["title", title]]));
    told = title;
    lately++;
    if (lately > 1) return;
    setTimeout(() => {
      lately = 0;
      tell();
    }, 250);
  };
  document.addEventListener("DOMContentLoaded", () => {
    tell();
    const changes = { childList: true, characterData: true, subtree: true };
    new MutationObserver(tell).observe(document.head, changes);
  });
}
