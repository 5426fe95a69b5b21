/*
 * Checks two refusals: a forbidden key nested inside an array, and 300,001 empty objects in one
 * array.
 */
import { expect, test } from "vitest";
import { parseUntrustedJson } from "./untrusted-json.ts";

test.each([
  ['{"a": [{"constructor": 1}]}', "Forbidden JSON key"],
  [`[${"{},".repeat(300_000)}{}]`, "Too many JSON values"],
])("a file that would harm the host is refused: %.30s", (text, reason) => {
  expect(() => parseUntrustedJson(text)).toThrow(reason);
});
