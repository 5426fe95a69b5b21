/*
 * Describes the flat error body of the feature flag operations, in which `error` is a code from a
 * fixed set and `message` and `request_id` stand beside it. A single class serves all refusals of
 * these operations, so callers tell the cases apart by the code in `error` rather than by the
 * class.
 */
import { enumeration, string, type ValueOf } from "../../lib/schema.ts";
import { typedError } from "./typed-error.ts";

/**
 * Maps the names used in code to the strings that travel in the body:
 * `FeatureFlagErrorError.NotFound`, for example, stands for `"not_found"`. The right-hand strings
 * are part of the contract with the gateway and must match it exactly, whereas a key can be
 * renamed as long as its uses in code follow.
 */
export const FeatureFlagErrorError = enumeration({
  BadRequest: "bad_request",
  AuthenticationRequired: "authentication_required",
  Forbidden: "forbidden",
  NotFound: "not_found",
  Conflict: "conflict",
  PreconditionFailed: "precondition_failed",
  MethodNotAllowed: "method_not_allowed",
  Internal: "internal",
});
/**
 * A type alias, unlike the interfaces that accompany the object schemas, because an interface
 * cannot extend a union of string values.
 */
export type FeatureFlagErrorError = ValueOf<typeof FeatureFlagErrorError>;

/** A refusal of the feature flag operations. */
export class FeatureFlagError extends typedError("FeatureFlagError", {
  error: FeatureFlagErrorError,
  message: string,
  request_id: string,
}) {}
