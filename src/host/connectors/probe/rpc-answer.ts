import { asRecord, type JsonRecord } from "../../../shared/text/json-values.ts";
import { readMessages, replyTo } from "../protocol/messages.ts";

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

/** Answers to requests of the server, which may wait for them. */
export const repliesTo = (messages: readonly JsonRecord[]): JsonRecord[] =>
  messages.flatMap(({ id, method }) =>
    id !== undefined && typeof method === "string" ? [{ id, ...replyTo(method) }] : [],
  );

/** The requests that wait for an answer on one connection. */
export class PendingAnswers {
  readonly #reply: (message: JsonRecord) => unknown;
  readonly #waiting = new Map<
    number,
    { resolve: (answer: RpcAnswer) => void; reject: (error: unknown) => void }
  >();
  #failure: { error: unknown } | undefined;

  /** `reply` sends a message to the server. */
  constructor(reply: (message: JsonRecord) => unknown) {
    this.#reply = reply;
  }

  wait(id: number): Promise<RpcAnswer> {
    return new Promise((resolve, reject) => {
      if (this.#failure) reject(this.#failure.error);
      else this.#waiting.set(id, { resolve, reject });
    });
  }

  receive(text: string): void {
    const messages = readMessages(text);
    for (const reply of repliesTo(messages)) this.#reply(reply);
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
