/*
 * Checks session texts and ids at their exact limits and one step past them; texts are measured in
 * code points, ids in UTF-8 bytes.
 */
import { expect, test } from "vitest";
import { boundedSessionId, parseSessionText, type SessionTextPolicy } from "./session-text.ts";
import { boundedUtf8Size } from "./utf8-size.ts";

const line: SessionTextPolicy = { maxCodePoints: 5, lineBreaks: "forbid" };
const lines: SessionTextPolicy = { maxCodePoints: 5, lineBreaks: "normalize" };

// Length is counted before line breaks are normalised: `a\r\nb\r` has five code points and just
// fits, though its result has four.
test.each([
  ["  a  ", line, "  a  "],
  ["😀😀😀😀😀", line, "😀😀😀😀😀"],
  ["abcdef", line, undefined],
  ["a\nb", line, undefined],
  ["a\r\nb\r", lines, "a\nb\n"],
  // The pair counts as two code points.
  ["a\r\nbcd", lines, undefined],
  ["a\tb", lines, undefined],
  ["a\u2028b", lines, undefined],
  ["a\u200eb", line, undefined],
  ["a\u0085b", lines, undefined],
  ["a\ud83d", line, undefined],
  ["\ude00a", line, undefined],
  ["   ", line, undefined],
  ["\n\n", lines, undefined],
  [7, line, undefined],
])("session text %j", (value, policy, expected) => expect(parseSessionText(value, policy)).toBe(expected));

test.each([
  ["ação", 6],
  ["€", 3],
  ["😀", 4],
  ["\ud83d!", 4],
])("size of %j", (text, size) => {
  expect(boundedUtf8Size(text, size)).toBe(size);
  expect(boundedUtf8Size(text, size - 1)).toBeNull();
});

test("session ids", () => {
  // `é` takes two bytes, so 256 of them fill the 512 exactly; the extra `a` below makes 513.
  expect(boundedSessionId("é".repeat(256), 512)).toBe("é".repeat(256));
  for (const refused of [`a${"é".repeat(256)}`, "", "constructor", "__proto__", 7]) {
    expect(boundedSessionId(refused, 512)).toBeNull();
  }
});
