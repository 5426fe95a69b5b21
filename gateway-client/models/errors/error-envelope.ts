/*
 * Describes the nested error body of the agent operations: the message sits one level down, under
 * `error`, rather than at the top of the body.
 */
import { json, object, optional, string, type ValueOf } from "../../lib/schema.ts";
import { typedError } from "./typed-error.ts";

/**
 * The inner object of the envelope, so a body looks like `{ "error": { "message": "…", "details":
 * … } }`. `message` is required; `details` may be left out and has no fixed shape beyond being
 * JSON, so code that reads it has to check what it got. The constant must be declared before
 * `ErrorEnvelope`, whose `extends` clause reads it as the module loads.
 */
export const ErrorT = object({
  message: string,
  details: optional(json),
});
/**
 * The type side of the schema of the same name, derived from it so that the two cannot drift
 * apart.
 */
export interface ErrorT extends ValueOf<typeof ErrorT> {}

/** A refusal of the agent operations. */
export class ErrorEnvelope extends typedError("ErrorEnvelope", { error: ErrorT }) {}
