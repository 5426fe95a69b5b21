/*
 * Sends requests through `rewriteBody` and compares exact results. The first table has bodies that
 * must change and compares their JSON as text, so the order of keys counts too. The second has
 * bodies that need no change and must come back untouched.
 */
import { expect, test } from "vitest";
import { rewriteBody } from "./request-body.ts";

const output = (parts: unknown) => ({ type: "function_call_output", output: parts });
/**
 * 20,000 repeats exceed the 10,000 bytes from which a picture is set aside during parsing; `é`
 * takes two bytes each.
 */
const picture = (bytes: string) => `data:image/png;base64,${bytes.repeat(20_000)}`;
const image = (bytes: string) => ({ type: "input_image", image_url: picture(bytes) });

// In the row with pictures, `d` stands within a text that is itself JSON. Its quotes are escaped
// there, so it isn't set aside but parsed with the rest.
test.each([
  ["earlier reasoning", { input: [{ type: "reasoning" }, { role: "user" }] }, { input: [{ role: "user" }] }],
  ["nothing but reasoning", { input: [{ type: "reasoning" }] }, { input: [] }],
  [
    "texts of a tool",
    { input: [output(["a", { type: "input_text", text: "b" }])] },
    { input: [output("a\nb")] },
  ],
  ["no output at all", { input: [output([])] }, { input: [output("")] }],
  ["include", { model: "m", include: null, input: "hi" }, { model: "m", input: "hi" }],
  [
    "pictures, also where a text is or speaks of one",
    {
      include: null,
      input: [output([image("é"), image("b")]), output([picture("c"), `{"a":"${picture("d")}"}`])],
    },
    { input: [output([image("é"), image("b")]), output(`${picture("c")}\n{"a":"${picture("d")}"}`)] },
  ],
  [
    "functions without strict",
    { tools: [{ type: "function" }, { type: "function", strict: null }, { type: "web" }] },
    { tools: [{ type: "function", strict: false }, { type: "function", strict: null }, { type: "web" }] },
  ],
])("%s", (_, sent, received) => {
  expect(rewriteBody(Buffer.from(JSON.stringify(sent))).toString()).toBe(JSON.stringify(received));
});

test.each([
  '{ "input": [ { "type": "function_call_output", "output": [ "a", { "type": "input_image" } ] } ] }',
  '{ "tools": [ { "type": "function", "strict": true } ], "input": "hi" }',
  "[1]",
  "no json",
  "",
])("%s stays byte for byte", (text) => {
  const raw = Buffer.from(text);
  // `toBe` asks for the same buffer, not an equal copy. The spaces in the first two texts would be
  // lost if they were encoded again.
  expect(rewriteBody(raw)).toBe(raw);
});
