/*
 * Runs `DesktopSurfaces` with fake windows and fake timers to check two delays: how changes are
 * gathered before watching pages are told, and how long seen sessions stay unseen after the window
 * gets the focus.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { Page } from "../../shell/contract.ts";
import { DesktopSurfaces } from "./surfaces.ts";

afterEach(() => vi.useRealTimers());

test("hundreds of sessions that begin at once are told in a few messages, the last with all of them", () => {
  vi.useFakeTimers();
  const windows = { activateApp() {}, isAppActive: () => true, sendIntent() {}, showUnseen() {} };
  const surface = new DesktopSurfaces({ windows });
  const send = vi.fn();
  // The fake page has just the two members that publishing an activity message uses.
  surface.watchActivity({ destroyed: false, send } as Partial<Page> as Page, true);
  for (let number = 0; number < 300; number++) {
    surface.ingest({
      kind: "agent-event",
      key: `s${number}`,
      event: { type: "status", status: "running" },
    });
  }
  vi.advanceTimersByTime(1000);
  expect(send.mock.calls.length).toBeLessThan(5);
  // The second argument of `send` is the event, after the channel. Each message carries all
  // activities, so the last one must be complete by itself.
  expect(Object.keys(send.mock.lastCall?.[1].activities)).toHaveLength(300);
  surface.dispose();
});

test("the list of sessions stays as it is under the click that brings the window to the front", () => {
  vi.useFakeTimers();
  let isActive = false;
  const windows = { activateApp() {}, isAppActive: () => isActive, sendIntent() {}, showUnseen() {} };
  const surface = new DesktopSurfaces({ windows });
  const comeBack = () => {
    isActive = false;
    for (const status of ["running", "done"] as const) {
      surface.ingest({ kind: "agent-event", key: "s", event: { type: "status", status } });
    }
    // The run has to end while the window is in the background, or the visible session would not
    // count as unseen.
    isActive = true;
    surface.settleVisible();
    return surface.snapshot().unseen;
  };
  surface.setVisibleSessions(["s"]);
  expect(comeBack()).toBe(1);
  // Goes past the 500 ms that `settleVisible` waits.
  vi.advanceTimersByTime(1000);
  expect(surface.snapshot().unseen).toBe(0);
  expect(comeBack()).toBe(1);
  // Unlike the focus, a change of the visible sessions settles at once, and first for those that
  // give way. So "s" counts as seen without the clock moving on.
  surface.setVisibleSessions(["other"]);
  expect(surface.snapshot().unseen).toBe(0);
  surface.dispose();
});
