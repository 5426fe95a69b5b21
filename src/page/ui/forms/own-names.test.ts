/*
 * Feeds rows of names and values to the check and compares its error message.
 */
import { expect, test } from "vitest";
import { expectOwnNames } from "./own-names.ts";

// A wholly blank row, "=", passes, since no value would be lost.
test.each([
  [["A=1", "B=2", "="], undefined],
  [["A=1", " =2"], "linha 2"],
  [["A=1", "B=2", "A =1"], "A está na lista duas vezes"],
])("%j: no row is lost in silence", (lines, problem) => {
  const rows = lines.map((line) => ({ name: line.split("=")[0] ?? "", value: line.split("=")[1] ?? "" }));
  const check = () => expectOwnNames(rows);
  if (problem) expect(check).toThrow(problem);
  else check();
});
