/*
 * Tests that `offerable` turns a schema with alternatives into a plain object schema, and keeps
 * what it removed as text in the description.
 */
import { expect, test } from "vitest";
import { offerable } from "./tool-schemas.ts";

test("a connector's tool that takes one of two arguments has a plain schema for the servers", () => {
  const anyOf = [{ required: ["a"] }, { properties: { b: { type: "string" } }, required: ["b"] }];
  const parameters = { type: "object", properties: { a: { type: "string" } }, anyOf };
  const { description, parameters: sent } = offerable({ name: "x", description: "Finds.", parameters });
  // `a` comes from the tool's own properties and `b` from the second branch; the first branch has
  // none to add.
  expect(sent).toEqual({ type: "object", properties: { a: { type: "string" }, b: { type: "string" } } });
  expect(description).toContain(JSON.stringify(anyOf));
  const none = offerable({ name: "x", description: "Lists.", parameters: { type: "object" } });
  expect(none.parameters).toEqual({ type: "object", properties: {} });
});
