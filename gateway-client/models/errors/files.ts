/*
 * Declares the error classes of `llmFilesContent`, one for each of the statuses 400, 401, 404 and
 * 500, each paired with its own schema for the `error` object inside the body. The four schemas
 * have the same fields, and the classes differ in name and status, so it is the class that tells a
 * caller which status came back. Every field is optional, including `error` itself, so code that
 * reads these errors must cope with a body that names no cause at all.
 */
import { integer, object, optional, string, type ValueOf } from "../../lib/schema.ts";
import { typedError } from "./typed-error.ts";

/**
 * The `error` object of the 400 answer, and the one schema of the four whose name carries its
 * status. `code` is an integer here, unlike the string `code` that
 * `AcceptClusterInviteResponseBody` declares, so the two cannot be handled by the same comparison.
 */
export const GetFileContentLlmFilesResponse400Error = object({
  message: optional(string),
  type: optional(string),
  code: optional(integer),
});
/**
 * Since TypeScript compares types by structure, this interface and the three like it below are
 * interchangeable to the compiler; passing the error object of one status where another is
 * expected raises no type error.
 */
export interface GetFileContentLlmFilesResponse400Error
  extends ValueOf<typeof GetFileContentLlmFilesResponse400Error> {}

/** Status 400 of `llmFilesContent`. */
export class GetFileContentResponseBody extends typedError("GetFileContentResponseBody", {
  error: optional(GetFileContentLlmFilesResponse400Error),
}) {}
/**
 * The `error` object of the 401 answer, despite the general name: it is not a base shared by the
 * other statuses. A field added here reaches `GetFileContentLlmFilesResponseBody` alone, and the
 * other three schemas need the same edit if they are to stay alike.
 */
export const GetFileContentError = object({
  message: optional(string),
  type: optional(string),
  code: optional(integer),
});
/**
 * Derived from the 401 schema, so each property is possibly undefined and has to be checked before
 * use.
 */
export interface GetFileContentError extends ValueOf<typeof GetFileContentError> {}

/** Status 401 of `llmFilesContent`. */
export class GetFileContentLlmFilesResponseBody extends typedError("GetFileContentLlmFilesResponseBody", {
  error: optional(GetFileContentError),
}) {}
/**
 * The `error` object of the 404 answer. The name gives no hint of the status; the link is made by
 * the class below, which passes this schema to `typedError`.
 */
export const GetFileContentLlmFilesError = object({
  message: optional(string),
  type: optional(string),
  code: optional(integer),
});
/**
 * Type counterpart of the 404 schema, under the same name so that one import serves both.
 */
export interface GetFileContentLlmFilesError extends ValueOf<typeof GetFileContentLlmFilesError> {}

/** Status 404 of `llmFilesContent`. */
export class GetFileContentLlmFilesResponseResponseBody extends typedError(
  "GetFileContentLlmFilesResponseResponseBody",
  { error: optional(GetFileContentLlmFilesError) },
) {}
/**
 * The `error` object of the 500 answer. Its name lacks the 500 that the class using it has, so
 * match the two by the reference in the class and not by name.
 */
export const GetFileContentLlmFilesResponseError = object({
  message: optional(string),
  type: optional(string),
  code: optional(integer),
});
/**
 * Type counterpart of the 500 schema; its fields follow the constant above.
 */
export interface GetFileContentLlmFilesResponseError
  extends ValueOf<typeof GetFileContentLlmFilesResponseError> {}

/** Status 500 of `llmFilesContent`. */
export class GetFileContentLlmFilesResponse500ResponseBody extends typedError(
  "GetFileContentLlmFilesResponse500ResponseBody",
  { error: optional(GetFileContentLlmFilesResponseError) },
) {}
