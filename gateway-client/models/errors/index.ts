import type {
  ConnectionError,
  InvalidRequestError,
  RequestAbortedError,
  RequestTimeoutError,
  SDKValidationError,
  UnexpectedClientError,
} from "./client-errors.ts";
import type { SDKError } from "./sdk-error.ts";

export * from "./analytics-error.ts";
export * from "./api-error.ts";
export * from "./api-key-exchange.ts";
export * from "./api-keys.ts";
export * from "./client-errors.ts";
export * from "./cluster.ts";
export * from "./error-envelope.ts";
export * from "./feature-flag-error.ts";
export * from "./files.ts";
export * from "./http-validation-error.ts";
export * from "./organizations.ts";
export * from "./repo-error.ts";
export * from "./response-validation-error.ts";
export * from "./sdk-error.ts";
export * from "./service-accounts.ts";
export * from "./session.ts";
export * from "./teams.ts";

/** Every error that a call can end with as a failed result. */
export type ClientError =
  | SDKError
  | SDKValidationError
  | InvalidRequestError
  | UnexpectedClientError
  | RequestAbortedError
  | RequestTimeoutError
  | ConnectionError;
