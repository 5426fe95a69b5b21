import { asRecord, type JsonRecord, parseJson } from "../../../shared/text/json-values.ts";

export interface RpcAnswer {
  result?: unknown;
  error?: JsonRecord;
}

/** The answer to the question with this number, alone or among others; null when the text holds none. */
export function parseRpc(text: string, id: number): RpcAnswer | null {
  const value = parseJson(text);
  const answer = (Array.isArray(value) ? value : [value]).map(asRecord).find((message) => message?.id === id);
  if (!answer) return null;
  const error = asRecord(answer.error);
  return { result: answer.result, ...(error && { error }) };
}

/** The questions that wait for an answer on a connection that carries all of them. */
export class PendingAnswers {
  readonly #waiting = new Map<
    number,
    { resolve: (answer: RpcAnswer) => void; reject: (error: unknown) => void }
  >();
  #failure: { error: unknown } | undefined;

  wait(id: number): Promise<RpcAnswer> {
    return new Promise((resolve, reject) => {
      if (this.#failure) reject(this.#failure.error);
      else this.#waiting.set(id, { resolve, reject });
    });
  }

  receive(text: string): void {
    for (const [id, { resolve }] of this.#waiting) {
      const answer = parseRpc(text, id);
      if (!answer) continue;
      this.#waiting.delete(id);
      resolve(answer);
    }
  }

  /** The first failure is what everybody is told. */
  fail(error: unknown): void {
    this.#failure ??= { error };
    for (const { reject } of this.#waiting.values()) reject(this.#failure.error);
    this.#waiting.clear();
  }
}
