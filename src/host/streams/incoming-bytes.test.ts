/*
 * Feeds JSON texts to `IncomingBytes` in pieces of 7 and 4096 bytes and as a whole, and expects
 * one verdict for all three, so the count of values can't depend on where a string or an escape is
 * cut.
 */
import { expect, test } from "vitest";
import { IncomingBytes } from "./incoming-bytes.ts";

/**
 * Above the limit of 250,000, so the first text would be refused if commas inside strings counted.
 */
const MANY = 300_000;

/** Whether the text is accepted when it arrives in pieces of this size. */
function fits(text: string, pieceLength: number): boolean {
  const incoming = new IncomingBytes(10_000_000);
  const bytes = Buffer.from(text);
  for (let at = 0; at < bytes.length; at += pieceLength) {
    if (!incoming.add(bytes.subarray(at, at + pieceLength))) return false;
  }
  expect(incoming.take().toString()).toBe(text);
  return true;
}

test.each([
  ["one long text", JSON.stringify(",".repeat(MANY)), true],
  ["quotes and backslashes in a text", JSON.stringify('\\",{'.repeat(MANY / 3)), true],
  ["few values between long texts", JSON.stringify(Array(1000).fill('\\,"'.repeat(200))), true],
  ["many values", `[${"{},".repeat(MANY)}{}]`, false],
  ["many values behind a text that ends with a backslash", `["\\\\",${"1,".repeat(MANY)}1]`, false],
])("%s, cut anywhere", (_, text, expected) => {
  for (const length of [7, 4096, text.length]) expect(fits(text, length)).toBe(expected);
});
