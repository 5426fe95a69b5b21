import { expect, test } from "vitest";
import { argumentFault, NATIVE_TOOLS } from "./native-tools.ts";

test("a time limit in milliseconds is refused, since the command could block the agent for hours", () => {
  const { parameters = {} } = NATIVE_TOOLS.find(({ name }) => name === "bash") ?? {};
  expect(argumentFault(parameters, { command: "npm test", timeout: 120_000 })).toMatch(/seconds/i);
  expect(argumentFault(parameters, { command: "npm test", timeout: 3600 })).toBeUndefined();
});
