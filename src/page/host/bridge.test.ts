/*
 * Guards the bridge's choice of channel, which looks at the method's name alone.
 */
import { expect, test } from "vitest";
import { APP_METHODS, METHODS } from "../../shared/protocol/method-tables.ts";

test("no method stands in both tables, so a name alone tells its channel", () => {
  expect(Object.keys(METHODS).filter((name) => name in APP_METHODS)).toEqual([]);
});
