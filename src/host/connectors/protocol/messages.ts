import { asRecord, type JsonRecord, parseJson } from "../../../shared/text/json-values.ts";
import { METHOD_NOT_FOUND } from "./protocol-version.ts";

/** The messages in a line or an event. Many programs also greet and log there, and parsing that takes long. */
export function readMessages(text: string): JsonRecord[] {
  if (!/^\s*[[{]/.test(text)) return [];
  return [parseJson(text)]
    .flat()
    .map(asRecord)
    .filter((message) => message !== null);
}

/** What a server is told that asks something itself: that we are there, and nothing else. */
export const replyTo = (method: string): JsonRecord =>
  method === "ping"
    ? { result: {} }
    : { error: { code: METHOD_NOT_FOUND, message: "Server requests are unavailable" } };
