import type { ConversionError } from "../../lib/schema.ts";

/** A value that the caller passed does not fit its model; nothing was sent. */
export class SDKValidationError extends Error {
  override readonly name = "SDKValidationError";
  readonly #rawValue: unknown;

  constructor(message: string, cause: ConversionError, rawValue: unknown) {
    super(message, { cause });
    this.#rawValue = rawValue;
  }

  /** The value that was refused. */
  get rawValue(): unknown {
    return this.#rawValue;
  }

  /** The message with a line for each refused field. */
  pretty(): string {
    return `${this.message}\n${(this.cause as ConversionError).message}`;
  }
}

/** A request that cannot be built. */
export class InvalidRequestError extends Error {
  override readonly name = "InvalidRequestError";
}

/** Something failed that is neither the caller's request nor the network, such as a hook. */
export class UnexpectedClientError extends Error {
  override readonly name = "UnexpectedClientError";
}

/** The caller's signal ended the call. */
export class RequestAbortedError extends Error {
  override readonly name = "RequestAbortedError";
}

/** An attempt took longer than the time-out of the call. */
export class RequestTimeoutError extends Error {
  override readonly name = "RequestTimeoutError";
}

/** The gateway could not be reached. */
export class ConnectionError extends Error {
  override readonly name = "ConnectionError";
}
