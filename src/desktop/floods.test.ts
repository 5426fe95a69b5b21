/*
 * Measures how long the host takes to answer `sessions/list` while floods come through one door or
 * through all at once, and expects the longest wait to stay below half a second. Every measurement
 * gets its own store and bridge.
 */
import { describe, expect, test } from "vitest";
import { Bridge } from "../host/bridge/bridge.ts";
import { temporaryStore } from "../host/files/temporary-folder.fixture.ts";
import { DOORS, type Flood, longestWait } from "./testing/floods.ts";

/** Without limits, one of these floods takes a second. A machine with much to do needs twice as long for everything. */
const MOST_MS = 500;
const doors = Object.keys(DOORS);

async function waitWhile(flood: Flood, open: readonly string[]): Promise<number> {
  const folder = temporaryStore();
  const bridge = new Bridge(() => undefined);
  try {
    return await longestWait(open, flood, folder, () => bridge.handle("sessions/list", {}));
  } finally {
    // Also runs when the measurement fails, so that no bridge lives on into the next one.
    await bridge.dispose();
  }
}

describe("the host answers while there comes", () => {
  test.each(doors)("no end of messages, or one full of values: %s", async (door) => {
    expect(await waitWhile("endless", [door])).toBeLessThan(MOST_MS);
    expect(await waitWhile("huge", [door])).toBeLessThan(MOST_MS);
  });

  test.each(["broken", "slow"] as const)("something %s, everywhere at once", async (flood) => {
    expect(await waitWhile(flood, doors)).toBeLessThan(MOST_MS);
  });
});
