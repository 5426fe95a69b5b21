import { expect, test, vi } from "vitest";
import { log } from "./log.ts";

test("a terminal that was closed doesn't end the program", () => {
  expect(() => process.stderr.emit("error", new Error("write EIO"))).not.toThrow();
});

test("a text from outside gives the terminal no orders", () => {
  const write = vi.spyOn(process.stderr, "write").mockReturnValue(true);
  log("mcp", "a tool named \u001b]52;c;eA==\u0007\nação");
  expect(write.mock.calls.join()).toMatch(/:mcp\] a tool named \]52;c;eA==\nação\n$/);
  write.mockRestore();
});
