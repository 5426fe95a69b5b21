import { asRecord, type JsonRecord } from "../../../shared/text/json-values.ts";
import { readMessages, replyTo } from "../protocol/messages.ts";
import { asksTooMuch } from "./probe-failure.ts";

export interface RpcAnswer {
  result?: unknown;
  error?: JsonRecord;
}

/** The answer with this id, or null when none of the messages is it. */
export function answerIn(messages: readonly JsonRecord[], id: number): RpcAnswer | null {
  const answer = messages.find((message) => message.id === id && message.method === undefined);
  if (!answer) return null;
  const error = asRecord(answer.error);
  return { result: answer.result, ...(error && { error }) };
}

/** A server that asks more than this while it is only to tell its tools would keep us busy for ever. */
const MOST_ASKED = 256;

/** Answers a server's own requests, which may wait for that. False once it asks too much. */
export function answerRequests(
  reply: (message: JsonRecord) => unknown,
): (messages: readonly JsonRecord[]) => boolean {
  let asked = 0;
  return (messages) => {
    for (const { id, method } of messages) {
      if (id === undefined || typeof method !== "string") continue;
      asked += 1;
      if (asked > MOST_ASKED) return false;
      reply({ id, ...replyTo(method) });
    }
    return true;
  };
}

/** The requests that wait for an answer on one connection. */
export class PendingAnswers {
  readonly #answerRequests: ReturnType<typeof answerRequests>;
  readonly #waiting = new Map<
    number,
    { resolve: (answer: RpcAnswer) => void; reject: (error: unknown) => void }
  >();
  #failure: { error: unknown } | undefined;

  /** `reply` sends a message to the server. */
  constructor(reply: (message: JsonRecord) => unknown) {
    this.#answerRequests = answerRequests(reply);
  }

  wait(id: number): Promise<RpcAnswer> {
    return new Promise((resolve, reject) => {
      if (this.#failure) reject(this.#failure.error);
      else this.#waiting.set(id, { resolve, reject });
    });
  }

  receive(text: string): void {
    const messages = readMessages(text);
    if (!this.#answerRequests(messages)) this.fail(asksTooMuch());
    for (const [id, { resolve }] of this.#waiting) {
      const answer = answerIn(messages, id);
      if (!answer) continue;
      this.#waiting.delete(id);
      resolve(answer);
    }
  }

  /** All waiting requests fail, with the first reason. */
  fail(error: unknown): void {
    this.#failure ??= { error };
    for (const { reject } of this.#waiting.values()) reject(this.#failure.error);
    this.#waiting.clear();
  }
}
