import { json, list, map, optional, string, union } from "../../lib/schema.ts";
import { ValidationError } from "../components/validation.ts";
import { typedError } from "./typed-error.ts";

/** A request that the sandbox or dataset service found malformed. Its message names each refused place. */
export class HTTPValidationError extends typedError(
  "HTTPValidationError",
  { detail: optional(union(list(ValidationError), string, map(json))) },
  ({ detail }) =>
    Array.isArray(detail)
      ? detail.map(({ loc, msg }) => `${loc.join(".")}: ${msg}`).join("; ")
      : typeof detail === "object"
        ? detail.message
        : detail,
) {}
