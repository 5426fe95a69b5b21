/*
 * Holds arguments as a model might send them against the parameter schemas of two tools: a fault
 * comes back as text, and undefined means that they pass.
 */
import { expect, test } from "vitest";
import { argumentFault, NATIVE_TOOLS } from "./native-tools.ts";

test("a time limit in milliseconds is refused, since the command could block the agent for hours", () => {
  const { parameters = {} } = NATIVE_TOOLS.find(({ name }) => name === "bash") ?? {};
  expect(argumentFault(parameters, { command: "npm test", timeout: 120_000 })).toMatch(/seconds/i);
  expect(argumentFault(parameters, { command: "npm test", timeout: 3600 })).toBeUndefined();
});

test("lists and truth values that a model writes as texts are understood", () => {
  const { parameters = {} } = NATIVE_TOOLS.find(({ name }) => name === "todo") ?? {};
  const args = { items: '[{"text":"One.","status":"done"}]' };
  expect(argumentFault(parameters, args)).toBeUndefined();
  // The parsed list is written back into the same object, so a check can change its caller's
  // arguments.
  expect(args.items).toEqual([{ text: "One.", status: "done" }]);
  expect(argumentFault(parameters, { items: "One." })).toMatch(/array/);
});
