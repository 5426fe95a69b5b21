import type { Readable, Writable } from "node:stream";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
type Params<M extends keyof Commands> = Commands[M]["paramsType"];

interface Message {
  id?: number;
  method?: string;
  params?: unknown;
  sessionId?: string;
  result?: unknown;
  error?: { message: string; data?: string };
}

interface PendingCall {
  method: string;
  session: Session;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** The browser refused a command, or ended before answering it. */
class ProtocolError extends Error {
  readonly method: string;
  constructor(method: string, message: string) {
    super(message);
    this.method = method;
  }
}

/** Nothing that is asked of the browser takes more. What a page puts into an event has no limit of its own. */
const MAX_BYTES = 16 * 1024 * 1024;
/** The beginning that is kept of a longer message. An address of a page has up to two million characters. */
const BEGINNING_BYTES = 4 * 1024 * 1024;

const DETACHED = "Target.detachedFromTarget";

const beginning = (pieces: readonly Buffer[]) =>
  pieces
    .slice(0, 2)
    .map((piece) => piece.toString("latin1", 0, 80))
    .join("");

/** Leaves out what a request sends, such as a whole file in a form. No text can contain these marks: it escapes quotes. */
function withoutBody(message: Buffer): Buffer | undefined {
  const start = message.indexOf(',"postData');
  const end = start < 0 ? -1 : message.indexOf(',"initialPriority":', start);
  return end < 0 ? undefined : Buffer.concat([message.subarray(0, start), message.subarray(end)]);
}

/** An error in one listener must not affect the others or later messages. */
function guarded(what: string, act: () => void): void {
  try {
    act();
  } catch (error) {
    console.error(`[shell] a listener of ${what} failed:`, error);
  }
}

/** Speaks the DevTools protocol over a pipe: each message is JSON, ended by a zero byte. */
export class Connection {
  readonly browser: Session;
  readonly closed: Promise<void>;
  readonly #output: Writable;
  readonly #sessions = new Map<string, Session>();
  readonly #pending = new Map<number, PendingCall>();
  #lastCall = 0;
  #open = true;

  constructor(toBrowser: Writable, fromBrowser: Readable) {
    this.#output = toBrowser;
    this.browser = new Session(this, undefined);
    // Writing fails when the browser has just ended. The end of the other stream reports that already.
    toBrowser.on("error", () => {});
    // Large messages arrive in many pieces, which are joined only once.
    let pieces: Buffer[] = [];
    let size = 0;
    let begun = 0;
    let isCut = false;
    const add = (piece: Buffer) => {
      size += piece.length;
      pieces.push(piece);
      if (size <= BEGINNING_BYTES) begun = pieces.length;
      // A longer message loses its middle as it arrives.
      while (size > MAX_BYTES) {
        size -= pieces.splice(begun, 1)[0]?.length ?? size;
        isCut = true;
      }
    };
    fromBrowser.on("data", (chunk: Buffer) => {
      let start = 0;
      for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
        add(chunk.subarray(start, end));
        start = end + 1;
        const [message, isWhole] = [pieces, !isCut];
        pieces = [];
        size = 0;
        begun = 0;
        isCut = false;
        guarded("a message", () => this.#read(message, isWhole));
      }
      if (start < chunk.length) add(chunk.subarray(start));
    });
    this.closed = new Promise((resolve) => {
      const end = () => {
        this.#end();
        resolve();
      };
      fromBrowser.on("close", end);
      fromBrowser.on("error", end);
    });
  }

  get open(): boolean {
    return this.#open;
  }

  /**
   * Skips events unparsed that nobody hears. Some contain all that a page logs or sends, and would keep the host busy.
   */
  #read(pieces: readonly Buffer[], isWhole: boolean): void {
    const start = beginning(pieces);
    const event = /^\{"method":"([^"]*)"/.exec(start)?.[1];
    if (event && event !== DETACHED) {
      const end = pieces.slice(-2).map((piece) => piece.subarray(-80).toString("latin1"));
      const id = /"sessionId":"([^"]*)"\}$/.exec(end.join(""))?.[1];
      if (id !== undefined && !this.#sessions.get(id)?.hears(event)) return;
    }
    const message = pieces.length === 1 ? pieces[0] : Buffer.concat(pieces);
    const text = (event?.startsWith("Fetch.") && message && withoutBody(message)) || (isWhole && message);
    if (text) this.#receive(JSON.parse(String(text)) as Message);
    else this.#refuse(Number(/^\{"id":(\d+)/.exec(start)?.[1]));
  }

  /** Drops a message that is too long. Only a call waits for one. */
  #refuse(id: number): void {
    const call = this.#pending.get(id);
    this.#pending.delete(id);
    call?.reject(new ProtocolError(call.method, "The browser's answer is too long."));
  }

  /** The session with an id from `Target.attachToTarget` or `Target.attachedToTarget`. */
  session(id: string): Session {
    const known = this.#sessions.get(id);
    if (known) return known;
    const session = new Session(this, id);
    this.#sessions.set(id, session);
    return session;
  }

  async attach(targetId: string): Promise<Session> {
    const { sessionId } = await this.browser.send("Target.attachToTarget", { targetId, flatten: true });
    return this.session(sessionId);
  }

  call(session: Session, method: string, params: object | undefined): Promise<unknown> {
    if (!this.#open || session.ended) {
      return Promise.reject(new ProtocolError(method, "The browser page is gone."));
    }
    const id = ++this.#lastCall;
    const { id: sessionId } = session;
    this.#output.write(`${JSON.stringify({ id, method, params, ...(sessionId && { sessionId }) })}\0`);
    return new Promise((resolve, reject) => {
      this.#pending.set(id, { method, session, resolve, reject });
    });
  }

  #receive(message: Message): void {
    if (message.id !== undefined) {
      const call = this.#pending.get(message.id);
      this.#pending.delete(message.id);
      if (message.error) {
        const { message: text, data } = message.error;
        call?.reject(new ProtocolError(call.method, data ? `${text} ${data}` : text));
      } else call?.resolve(message.result);
      return;
    }
    const { method = "", params } = message;
    if (method === DETACHED) {
      const { sessionId } = params as { sessionId: string };
      this.#endSession(this.#sessions.get(sessionId));
    }
    const session = message.sessionId ? this.#sessions.get(message.sessionId) : this.browser;
    session?.hear(method, params);
  }

  #endSession(session: Session | undefined): void {
    if (!session?.id) return;
    this.#sessions.delete(session.id);
    this.#rejectCalls((call) => call.session === session);
    session.end();
  }

  #end(): void {
    if (!this.#open) return;
    this.#open = false;
    this.#rejectCalls(() => true);
    for (const session of [...this.#sessions.values(), this.browser]) session.end();
    this.#sessions.clear();
  }

  #rejectCalls(which: (call: PendingCall) => boolean): void {
    for (const [id, call] of this.#pending) {
      if (!which(call)) continue;
      this.#pending.delete(id);
      call.reject(new ProtocolError(call.method, "The browser page is gone."));
    }
  }
}

/** A protocol session with a page, a frame or, without an id, the browser itself. */
export class Session {
  readonly id: string | undefined;
  readonly #connection: Connection;
  readonly #listeners = new Map<string, Set<(params: never) => void>>();
  readonly #everything = new Set<(method: string, params: unknown) => void>();
  readonly #ends = new Set<() => void>();
  #ended = false;

  constructor(connection: Connection, id: string | undefined) {
    this.#connection = connection;
    this.id = id;
  }

  get ended(): boolean {
    return this.#ended;
  }

  hears(event: string): boolean {
    return this.#everything.size > 0 || (this.#listeners.get(event)?.size ?? 0) > 0;
  }

  send<M extends keyof Commands>(method: M, ...params: Params<M>): Promise<Commands[M]["returnType"]> {
    return this.#connection.call(this, method, params[0] as object | undefined) as Promise<
      Commands[M]["returnType"]
    >;
  }

  /** Sends a command and ignores its answer, also when the page is gone. */
  tell<M extends keyof Commands>(method: M, ...params: Params<M>): void {
    this.send(method, ...params).catch(() => {});
  }

  /**
   * Settles when the page has carried out all earlier commands. If the page navigates before that, they run only
   * after its next document has begun, which is too late for scripts that must come first.
   */
  async caughtUp(): Promise<void> {
    await this.send("Runtime.evaluate", { expression: "1" }).catch(() => {});
  }

  /** Sends a command by a name that isn't checked. */
  sendAny(method: string, params?: object): Promise<unknown> {
    return this.#connection.call(this, method, params);
  }

  on<E extends keyof Events>(event: E, listener: (params: Events[E][0]) => void): () => void {
    const all = this.#listeners.get(event) ?? new Set();
    this.#listeners.set(event, all.add(listener));
    return () => all.delete(listener);
  }

  onEverything(listener: (method: string, params: unknown) => void): () => void {
    this.#everything.add(listener);
    return () => this.#everything.delete(listener);
  }

  onEnd(listener: () => void): void {
    this.#ends.add(listener);
  }

  hear(method: string, params: unknown): void {
    for (const listener of [...(this.#listeners.get(method) ?? [])])
      guarded(method, () => listener(params as never));
    for (const listener of [...this.#everything]) guarded(method, () => listener(method, params));
  }

  end(): void {
    if (this.#ended) return;
    this.#ended = true;
    for (const listener of this.#ends) guarded("its end", listener);
  }
}
