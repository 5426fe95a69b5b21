import { ConversionError } from "../../lib/schema.ts";
import { type HTTPMeta, SDKError } from "./sdk-error.ts";

/** An answer whose body is not of the declared shape. */
export class ResponseValidationError extends SDKError {
  readonly rawMessage: string;
  readonly #rawValue: unknown;

  constructor(message: string, extra: HTTPMeta & { cause: unknown; rawValue: unknown; rawMessage: string }) {
    super(message, extra);
    this.name = "ResponseValidationError";
    this.cause = extra.cause;
    this.rawMessage = extra.rawMessage;
    this.#rawValue = extra.rawValue;
  }

  /** The value that was refused. */
  get rawValue(): unknown {
    return this.#rawValue;
  }

  /** The message with a line for each refused field. */
  pretty(): string {
    return this.cause instanceof ConversionError
      ? `${this.rawMessage}\n${this.cause.message}`
      : this.toString();
  }
}
