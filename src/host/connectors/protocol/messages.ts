import { asRecord, type JsonRecord, parseJson } from "../../../shared/text/json-values.ts";
import { METHOD_NOT_FOUND } from "./protocol-version.ts";

/**
 * The messages in a line or an event. Many programs also greet and log there, so text that can't be a message is not
 * parsed.
 */
export function readMessages(text: string): JsonRecord[] {
  if (!/^\s*[[{]/.test(text)) return [];
  return [parseJson(text)]
    .flat()
    .map(asRecord)
    .filter((message) => message !== null);
}

/** The answer to a server's own request: a ping is answered, everything else refused. */
export const replyTo = (method: string): JsonRecord =>
  method === "ping"
    ? { result: {} }
    : { error: { code: METHOD_NOT_FOUND, message: "Server requests are unavailable" } };
