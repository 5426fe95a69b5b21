import { expect, test } from "vitest";
import "./log.ts";

test("a terminal that was closed doesn't end the program", () => {
  expect(() => process.stderr.emit("error", new Error("write EIO"))).not.toThrow();
});
