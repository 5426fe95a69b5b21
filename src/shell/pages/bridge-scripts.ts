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
) => { body: { pipeThrough(stream: object): { getReader(): { read(): Promise<{ value?: Uint8Array }> } } } };
declare const MessageChannel: new () => { port1: PagePort; port2: PagePort };

/**
 * Messages from the page are a JSON list of ["ready"], ["send", channel, value], ["request", id, channel, value],
 * ["file", id], ["key", press], ["focus", focused], ["download"] and ["print"]. Messages to the page are a list of
 * ["reply", id, value], ["failed", id, text] and ["message", channel, value].
 */
export type PageMessage = [kind: string, ...parts: unknown[]];

/**
 * Splits a long message, since the engine's protocol gets slower with the square of a message's length. Each piece
 * but the last begins with "+", the last with ".". A message that fits into one piece is sent unchanged: a list, or
 * the result of `packed`.
 */
export function inPieces(text: string): string[] {
  const most = 32_000;
  if (text.length <= most) return [text];
  const pieces: string[] = [];
  for (let start = 0; start < text.length; ) {
    let end = start + most;
    // Don't separate the two halves of a character.
    if (/[\ud800-\udbff]/.test(text[end - 1] ?? "")) end++;
    pieces.push((end < text.length ? "+" : ".") + text.slice(start, end));
    start = end;
  }
  return pieces;
}

/** Joins the pieces; returns undefined until the last one has arrived. */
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

/** Runs in the page's isolated world, which the page's own scripts can't see. Only this world can reach the host. */
export function bridgeWorld(split: typeof inPieces, join: ReturnType<typeof joinPieces>): void {
  if (window !== window.top) return;
  const files = new Map<number, unknown>();
  let lastBytes = 0;
  const { port1, port2 } = new MessageChannel();
  port1.onmessage = ({ data }) => {
    if (typeof data === "string") {
      for (const piece of split(data)) toHost(piece);
      return;
    }
    // A file can't be sent as text, so the host asks the engine for the path of this object.
    const { id, file } = data as { id: number; file: unknown };
    files.set(id, file);
    toHost(JSON.stringify([["file", id]]));
  };
  Object.assign(globalThis, {
    toPage(piece: string) {
      const message = join(piece);
      if (message) port1.postMessage(message);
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

/** Runs in the page's own world before its scripts: receives the port and passes it to the page bridge script. */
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
  /** The message being unpacked; later messages wait for it. */
  let last: Promise<void> | undefined;

  const receive = ([kind, key, value]: [string, number | string, unknown]) => {
    if (kind === "message") {
      for (const listener of [...(listeners.get(key as string) ?? [])]) {
        // Report it like any uncaught error, and still call the next listener.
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
  // Long messages are unpacked here and not in the other world, since it would then have to copy all of their text.
  const unpack = async (message: string) => {
    const letters = atob(message.slice(1));
    const bytes = new Uint8Array(letters.length);
    for (let place = 0; place < bytes.length; place++) bytes[place] = letters.charCodeAt(place);
    const pieces = new Response(bytes).body.pipeThrough(new DecompressionStream("deflate-raw")).getReader();
    const decoder = new TextDecoder();
    let text = "";
    // Asking for the whole text at once takes the browser twice as long.
    for (let piece = await pieces.read(); piece.value; piece = await pieces.read()) {
      text += decoder.decode(piece.value, { stream: true });
    }
    return text;
  };
  const read = (message: string) => {
    const isPacked = !message.startsWith("[");
    if (!isPacked && !last) {
      parse(message).forEach(receive);
      return;
    }
    const turn = Promise.all([isPacked ? unpack(message) : message, last]).then(([text]) => {
      if (last === turn) last = undefined;
      parse(text).forEach(receive);
    });
    last = turn;
  };
  // The very first message brings the port. It arrives before the page's scripts run, so they never see it.
  const take = (event: PageEvent) => {
    port = event.ports[0];
    if (!port) return;
    event.stopImmediatePropagation();
    window.removeEventListener("message", take, true);
    port.onmessage = ({ data }) => {
      if (typeof data === "string") return read(data);
      const { id, bytes } = data as { id: number; bytes: ArrayBuffer };
      received.set(id, bytes);
    };
    flush();
  };
  // Messages sent in the same turn are combined.
  const flush = () => {
    if (!port) return;
    if (texts.length > 0) port.postMessage(`[${texts.join(",")}]`);
    texts = [];
    for (const file of files.splice(0)) port.postMessage(file);
  };
  window.addEventListener("message", take, true);

  // JSON has no `undefined`, and would turn it into null inside a list.
  const post = (...message: unknown[]) => {
    const text = stringify(message.at(-1) === undefined ? message.slice(0, -1) : message);
    if (texts.push(text) === 1) queueMicrotask(flush);
  };
  // Another script has already cancelled all key combinations that the browser would act on. This finds out whether
  // the page itself used the press.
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

/** Reports whether the page has the keyboard. Each page can only know this about itself. */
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
    // A frame of another site has the focus now. No event tells when it loses it, so look again.
    if (told) setTimeout(look, 200);
  });
  const look = () => {
    tell();
    if (told && document.activeElement !== document.body) setTimeout(look, 200);
  };
  tell();
}

/** Reports the page's title at once, since the engine does so only occasionally. */
export function reportTitle(): void {
  // Ignore the title of the engine's own error page.
  if (window !== window.top || location.protocol === "chrome-error:") return;
  // Report an empty title too, since the last one belonged to another document.
  let told: string | undefined;
  let lately = 0;
  const tell = () => {
    // Some pages change their title constantly, and every change is sent to all windows.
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
