/*
 * Matches JSON-RPC answers to requests over a send function that the owner supplies. `request`
 * files a pending entry under a fresh id, and the owner passes incoming messages to `receive`,
 * which settles that entry or replies to a request from the server. Answer, timeout, failed send
 * and `fail` all go through `#take`, so the first of them settles the request and the others find
 * nothing. After `fail` the channel stays unusable.
 */
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asRecord, asString, type JsonRecord } from "../../../shared/text/json-values.ts";
import { replyTo } from "../protocol/messages.ts";
import { MAX_REQUESTS } from "./limits.ts";

type RpcId = string | number;

interface PendingRequest {
  resolve(result: unknown): void;
  reject(error: Error): void;
  timer: NodeJS.Timeout;
}

/** Our end of a JSON-RPC connection: finds for each answer the request that it belongs to. */
export class RpcChannel {
  readonly #send: (frame: JsonRecord) => Promise<unknown>;
  readonly #timeout: number;
  readonly #stringIds: boolean;
  readonly #pending = new Map<RpcId, PendingRequest>();
  #sequence = 0;
  /**
   * Replies to the server's own requests whose sending has not settled yet.
   */
  #inbound = 0;
  #failure: Error | undefined;

  constructor(send: (frame: JsonRecord) => Promise<unknown>, timeout: number, stringIds: boolean) {
    this.#send = send;
    this.#timeout = timeout;
    this.#stringIds = stringIds;
  }

  request(method: string, params?: JsonRecord, timeout = this.#timeout): Promise<unknown> {
    if (this.#failure) return Promise.reject(this.#failure);
    if (this.#pending.size >= MAX_REQUESTS) return Promise.reject(new Error("Too many pending MCP requests"));
    this.#sequence += 1;
    // The third request gets `child-3` or 3. The map tells strings from numbers, so an answer with
    // "3" doesn't settle request 3.
    const id = this.#stringIds ? `child-${this.#sequence}` : this.#sequence;
    return new Promise((resolve, reject) => {
      const late = () => this.#take(id)?.reject(new Error(`MCP request timed out: ${method}`));
      // Filed before sending, so that an answer or a failure finds the entry however early it
      // comes.
      this.#pending.set(id, { resolve, reject, timer: setTimeout(late, timeout) });
      this.#send({ jsonrpc: "2.0", id, method, ...(params && { params }) }).catch((error) =>
        this.#take(id)?.reject(error),
      );
    });
  }

  async notify(method: string): Promise<void> {
    if (this.#failure) throw this.#failure;
    await this.#send({ jsonrpc: "2.0", method });
  }

  /** Throws when the value is not a message. */
  receive(value: unknown): void {
    if (this.#failure) return;
    const message = asRecord(value);
    if (!message) throw new Error("Invalid MCP response");
    const { id } = message;
    // Notifications from the server carry no id and are dropped here.
    if (typeof id !== "string" && typeof id !== "number") return;
    if (typeof message.method === "string") {
      this.#answer(id, message.method);
      return;
    }
    const pending = this.#take(id);
    // An answer that comes after the timeout, or a second one for the same id, ends here without
    // effect.
    if (!pending) return;
    const error = asRecord(message.error);
    // The whole error object travels as `cause`, so that callers can tell errors apart by `code`,
    // as `withoutTools` does.
    if (error) pending.reject(new Error(asString(error.message) ?? "MCP request failed", { cause: error }));
    else if (message.result === undefined) pending.reject(new Error("MCP response has no result"));
    else pending.resolve(message.result);
  }

  /** No more messages will come in answer to this one: its request fails, if it still waits. */
  answered({ id, method }: JsonRecord): void {
    // Takes the frame that was sent, not what came back. Notifications have no id and our replies
    // no method, so neither has a request waiting.
    if (method === undefined || (typeof id !== "string" && typeof id !== "number")) return;
    this.#take(id)?.reject(new Error("MCP server ended its answer too early"));
  }

  /** Ends the connection: all waiting requests fail, with the first reason. */
  fail(error: unknown): void {
    this.#failure ??= error instanceof Error ? error : new Error(errorMessage(error));
    for (const id of [...this.#pending.keys()]) this.#take(id)?.reject(this.#failure);
  }

  #answer(id: RpcId, method: string): void {
    // A server that asks faster than replies can be sent would let them pile up without end; at
    // the limit the whole channel fails.
    if (this.#inbound >= MAX_REQUESTS) {
      this.fail(new Error("MCP server request limit exceeded"));
      return;
    }
    const answered = () => {
      this.#inbound -= 1;
    };
    this.#inbound += 1;
    // A reply that can't be sent still frees its place, and its error goes no further.
    this.#send({ jsonrpc: "2.0", id, ...replyTo(method) }).then(answered, answered);
  }

  #take(id: RpcId): PendingRequest | undefined {
    const pending = this.#pending.get(id);
    this.#pending.delete(id);
    clearTimeout(pending?.timer);
    return pending;
  }
}
