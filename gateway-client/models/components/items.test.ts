/*
 * Reads wire items through the union and tells from the resulting value which form took each one.
 */
import { expect, test } from "vitest";
import { Item } from "./items.ts";

const parts = [{ type: "input_text", text: "a" }];
/**
 * An output message wraps the input_text part as unknown, so this shows the message was not read
 * as an input.
 */
const strange = [{ type: "UNKNOWN", isUnknown: true, raw: parts[0] }];
const complete = { type: "message", role: "assistant", id: "m", status: "completed" };

test.each([
  ["a complete output", { ...complete, content: parts }, { ...complete, content: strange }],
  ["an output with a plain text", { ...complete, content: "a" }, { ...complete, content: "a" }],
  ["a user's message with id and status", { ...complete, role: "user", content: parts }, undefined],
  ["a message without a type", { role: "user", content: "a" }, undefined],
  ["an id alone", { id: "m" }, { type: "item_reference", id: "m" }],
  ["a message without content", { type: "message", role: "user", id: "m" }, "refused"],
  ["an unheard-of type", { type: "dream", id: "m" }, "refused"],
])("item: %s", (_, wire, expected) => {
  const item = Item.read(wire);
  // A row whose expectation is undefined must come back equal to its wire form.
  expect(item.ok ? item.value : "refused").toEqual(expected ?? wire);
});
