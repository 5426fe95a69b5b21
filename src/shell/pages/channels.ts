import { randomBytes } from "node:crypto";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { deflateRawSync } from "node:zlib";
import type { Channels, Page, Remove, Sender } from "../contract.ts";
import type { Session } from "../engine/connection.ts";
import { Listeners } from "../listeners.ts";
import { bridgeWorld, inPieces, joinPieces, type PageMessage, pageWorld } from "./bridge-scripts.ts";

/** The isolated world of the layer's own scripts. */
export const WORLD = "bridge";

/** Connects the channels of all pages with the host's handlers. */
export class ChannelTable implements Channels {
  readonly #handlers = new Map<string, (from: Sender, value: unknown) => unknown>();
  readonly #answers = new Map<string, (from: Sender) => unknown>();
  readonly #listeners = new Listeners<Record<string, { from: Sender; value: unknown }>>();
  // Marks synchronous requests, which use `prompt`. It is random, so that a page's own prompt never begins with it.
  readonly #question = `${randomBytes(16).toString("hex")}:`;

  handle(channel: string, answer: (from: Sender, value: unknown) => unknown): Remove {
    return keep(this.#handlers, channel, answer);
  }

  answer(channel: string, answer: (from: Sender) => unknown): Remove {
    return keep(this.#answers, channel, answer);
  }

  listen(channel: string, listener: (from: Sender, value: unknown) => void): Remove {
    return this.#listeners.on(channel, ({ from, value }) => listener(from, value));
  }

  /** Adds the page bridge script to a view that hasn't loaded anything yet. */
  connect(session: Session, page: Page, bridge: string): ChannelEnd {
    const from: Sender = { page, mainFrame: true };
    let context = 0;
    let waiting: string[] = [];
    // Messages sent in the same turn are combined, since each call into the page has a cost.
    const flush = () => {
      for (const value of inPieces(packed(`[${waiting.join(",")}]`))) {
        const call = { functionDeclaration: "toPage", arguments: [{ value }], executionContextId: context };
        session.tell("Runtime.callFunctionOn", call);
      }
      waiting = [];
    };
    const toPage = (...message: unknown[]) => {
      if (context === 0) return;
      // JSON has no `undefined`, and would turn it into null inside a list.
      if (message.at(-1) === undefined) message.pop();
      if (waiting.push(JSON.stringify(message)) === 1) queueMicrotask(flush);
    };
    session.on("Page.javascriptDialogOpening", ({ message }) => {
      const known = message.startsWith(this.#question);
      const answer = known && this.#ask(from, message.slice(this.#question.length));
      session.tell("Page.handleJavaScriptDialog", { accept: known, ...(answer && { promptText: answer }) });
    });
    addScript(session, `(${bridgeWorld})(${inPieces}, (${joinPieces})());`, WORLD);
    // Wrapped in a function, to separate the bridge's code from the surrounding code.
    const start = `(port) => {\n${bridge}\n}`;
    addScript(session, `(${pageWorld})(${JSON.stringify(this.#question)}, ${start});`);
    return {
      send: (channel, value) => toPage("message", channel, value),
      sendBytes: (bytes) => lendFile(session, context, bytes),
      receive: ([kind, first, second, value], sendingContext) => {
        if (kind === "ready") context = sendingContext;
        else if (kind === "send") this.#listeners.tell(first as string, { from, value: second });
        else if (kind === "request") this.#request(from, first as number, second as string, value, toPage);
        else if (kind === "file") {
          pathOfFile(session, sendingContext, first as number).then(
            (path) => toPage("reply", first, path),
            () => toPage("reply", first, ""),
          );
        }
      },
    };
  }

  async #request(
    from: Sender,
    id: number,
    channel: string,
    value: unknown,
    toPage: (...message: unknown[]) => void,
  ): Promise<void> {
    try {
      const handler = this.#handlers.get(channel);
      if (!handler) throw new Error(`Nothing handles "${channel}".`);
      toPage("reply", id, await handler(from, value));
    } catch (error) {
      toPage("failed", id, error instanceof Error ? error.message : String(error));
    }
  }

  /** The page is blocked until it gets an answer, so errors are answered with "". */
  #ask(from: Sender, channel: string): string {
    try {
      return JSON.stringify(this.#answers.get(channel)?.(from)) ?? "";
    } catch (error) {
      console.error(`[shell] "${channel}" could not be answered:`, error);
      return "";
    }
  }
}

/** The host's side of one page's channels. */
export interface ChannelEnd {
  send(channel: string, value: unknown): void;
  sendBytes(bytes: Uint8Array): Promise<number>;
  receive(message: PageMessage, context: number): void;
}

export function addScript(session: Session, source: string, worldName?: string): void {
  session.tell("Page.addScriptToEvaluateOnNewDocument", { source, ...(worldName && { worldName }) });
}

async function pathOfFile(session: Session, contextId: number, id: number): Promise<string> {
  const { result } = await session.send("Runtime.evaluate", { expression: `takeFile(${id})`, contextId });
  const { objectId } = result;
  if (!objectId) return "";
  const { path } = await session.send("DOM.getFileInfo", { objectId });
  session.tell("Runtime.releaseObject", { objectId });
  return path;
}

/**
 * Passes bytes to a page through a temporary file, which is many times faster than a message and doesn't delay other
 * messages.
 */
async function lendFile(session: Session, contextId: number, bytes: Uint8Array): Promise<number> {
  const folder = await mkdtemp(join(tmpdir(), "bytes-"));
  try {
    const file = join(folder, "bytes");
    await writeFile(file, bytes, { mode: 0o600 });
    const field = await session.send("Runtime.evaluate", { expression: "fileField()", contextId });
    const { objectId = "" } = field.result;
    await session.send("DOM.setFileInputFiles", { files: [file], objectId });
    const { result } = await session.send("Runtime.callFunctionOn", {
      objectId,
      functionDeclaration: "function () { return passBytes(this.files[0]); }",
      awaitPromise: true,
      returnByValue: true,
    });
    session.tell("Runtime.releaseObject", { objectId });
    if (typeof result.value !== "number") throw new Error("The page did not take the bytes.");
    return result.value;
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

const PACKED_FROM = 32_000;

/**
 * Compresses a long text, since sending it costs the engine far more than compressing. The result is "z" and the
 * deflated text in base64.
 */
function packed(text: string): string {
  return text.length > PACKED_FROM ? `z${deflateRawSync(text, { level: 1 }).toString("base64")}` : text;
}

function keep<Value>(table: Map<string, Value>, channel: string, value: Value): Remove {
  if (table.has(channel)) throw new Error(`"${channel}" is handled already.`);
  table.set(channel, value);
  return () => void table.delete(channel);
}
