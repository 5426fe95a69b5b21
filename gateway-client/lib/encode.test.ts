/*
 * Pins the exact text that the encoders give for query, path and header values, absent ones
 * included.
 */
import { expect, test } from "vitest";
import { encodeFormQuery, encodeSimple, formEncoder } from "./encode.ts";

const form = formEncoder(",");

// Exploded, a record's own member names replace "p"; empty text keeps its pair, while null alone
// gives undefined.
test.each([
  ["list", ["a", "b", "c"], false, "p=a,b,c"],
  ["record", { x: 1, y: 2 }, false, "p=x,1,y,2"],
  ["exploded list", ["a", "b"], true, "p=a&p=b"],
  ["exploded record", { x: 1, y: undefined }, true, "x=1"],
  ["empty text", "", true, "p="],
  ["nothing", null, true, undefined],
  ["only nothing", [null], true, undefined],
])("form style: %s", (_, value, explode, text) => expect(form("p", value, { explode })).toBe(text));

test("a query holds what is there, encoded", () => {
  expect(encodeFormQuery({ a: undefined, b: "x y&z", "c!": [1, true], d: null, e: new Date(0) })).toBe(
    "b=x%20y%26z&c%21=1&c%21=true&e=1970-01-01T00%3A00%3A00.000Z",
  );
});

test("a path value stays one segment; a header goes out as it is", () => {
  // encodeURIComponent leaves parentheses alone, so %28 and %29 come from the extra replacement; ü
  // becomes its two UTF-8 bytes.
  expect(encodeSimple("a/b c(ü)", { charEncoding: "percent" })).toBe("a%2Fb%20c%28%C3%BC%29");
  expect(encodeSimple("a/b c")).toBe("a/b c");
});
