import type { ClientError } from "../models/errors/index.ts";

export type Result<T, E = ClientError> = { ok: true; value: T } | { ok: false; error: E };

/** How far a call got. */
export type EndpointCallStatus =
  /** The request value or the HTTP request could not be built; nothing was sent. */
  | { status: "invalid" }
  /** No answer arrived. */
  | { status: "request-error"; request: Request }
  /** An answer arrived, a good one or an error. */
  | { status: "complete"; request: Request; response: Response };

/** What an endpoint function gives: awaiting it yields the `Result`, so a foreseen failure is a value and no exception. */
export class APIPromise<T> implements PromiseLike<Result<T>> {
  readonly #pair: Promise<readonly [Result<T>, EndpointCallStatus]>;
  #result: Promise<Result<T>> | undefined;

  constructor(
    pair: PromiseLike<readonly [Result<T>, EndpointCallStatus]> | readonly [Result<T>, EndpointCallStatus],
  ) {
    this.#pair = Promise.resolve(pair);
  }

  get [Symbol.toStringTag](): string {
    return "APIPromise";
  }

  // biome-ignore lint/suspicious/noThenProperty: awaiting an endpoint call is what this class is for
  then<A = Result<T>, B = never>(
    onfulfilled?: ((result: Result<T>) => A | PromiseLike<A>) | null,
    onrejected?: ((reason: unknown) => B | PromiseLike<B>) | null,
  ): Promise<A | B> {
    return this.#unwrapped().then(onfulfilled, onrejected);
  }

  catch<B = never>(onrejected?: ((reason: unknown) => B | PromiseLike<B>) | null): Promise<Result<T> | B> {
    return this.#unwrapped().catch(onrejected);
  }

  finally(onfinally?: (() => void) | null): Promise<Result<T>> {
    return this.#unwrapped().finally(onfinally);
  }

  /** The `Result` together with how far the call got. */
  $inspect(): Promise<readonly [Result<T>, EndpointCallStatus]> {
    return this.#pair;
  }

  #unwrapped(): Promise<Result<T>> {
    this.#result ??= this.#pair.then(([result]) => result);
    return this.#result;
  }
}

/** The value of a successful call; the error of a failed one is thrown. */
export async function unwrapAsync<T>(call: PromiseLike<Result<T>>): Promise<T> {
  const result = await call;
  if (result.ok) return result.value;
  throw result.error;
}
