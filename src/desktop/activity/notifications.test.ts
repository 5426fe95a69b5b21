/*
 * Checks which notices reach the system and with what text. A fake notification service records
 * each shown notice in `shown`, together with its click handler. The notifier reads `preferences`
 * and `isActive` through callbacks, so a test can still change them after `make`. Posting is
 * asynchronous, which is why the tests wait for `settled` before they look at `shown`.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "../../shared/language/ui-language.ts";
import type { Notification } from "../../shell/contract.ts";
import { systemNotifier } from "./notifications.ts";

const shown: (Notification & { click: () => void })[] = [];
const activate = vi.fn();
const preferences = {
  turnNotifications: "unfocused" as "always" | "unfocused" | "never",
  permissionNotifications: true,
  questionNotifications: true,
};
let isActive = false;
const make = (platform: NodeJS.Platform = "linux") =>
  systemNotifier({
    notifications: {
      supported: async () => true,
      show: (notification, click) => void shown.push({ ...notification, click }),
    },
    isAppActive: () => isActive,
    preferences: () => preferences,
    activate,
    platform,
  });
/**
 * A timer callback runs after the promise callbacks already queued, so by then the support check
 * has resolved and the posts chained to it have run.
 */
const settled = () => new Promise((done) => setTimeout(done));

beforeEach(() => {
  setLanguage("en");
  shown.length = 0;
  isActive = false;
  Object.assign(preferences, { turnNotifications: "unfocused", questionNotifications: true });
});
afterEach(() => setLanguage("pt-BR"));

test.each([
  ["finished", "unfocused", false, true],
  ["finished", "unfocused", true, false],
  ["failed", "always", true, true],
  ["finished", "never", false, false],
  ["question", "always", true, false],
  ["question", "never", false, true],
  ["permission", "never", false, true],
] as const)("%s with turns %s, in front: %s, is told: %s", async (kind, turns, active, isTold) => {
  preferences.turnNotifications = turns;
  isActive = active;
  const notifier = make();
  notifier.prepare();
  notifier.post(kind, "s", "Fix login", "2 min");
  await settled();
  expect(shown).toHaveLength(Number(isTold));
});

test("a scheduled task that failed without a session is told while the window is in use, unless notices are off", async () => {
  isActive = true;
  const notifier = make();
  notifier.prepare();
  // The empty session id makes the window count as not in front, so "unfocused" lets this notice
  // through although `isActive` is true.
  notifier.post("failed", "", "Daily report", "The project folder is missing.");
  // This wait must come before the setting changes. The settings are read once the support check
  // has resolved, not inside `post`, so without it the first notice would be dropped too.
  await settled();
  preferences.turnNotifications = "never";
  notifier.post("failed", "", "Daily report", "The project folder is missing.");
  await settled();
  expect(shown.map(({ body }) => body)).toEqual(["Daily report — The project folder is missing."]);
});

test("a notice names its session, and a click leads there", async () => {
  const [notifier, onMac] = [make(), make("darwin")];
  // Posted before `prepare`, so it is dropped: no expected body below contains "2 min".
  notifier.post("finished", "s", "Fix login", "2 min");
  for (const one of [notifier, onMac]) {
    one.prepare();
    one.post("finished", "s", "Fix login", "");
    await settled();
  }
  notifier.notifyPullRequest({
    kind: "review-comments",
    sessionId: "p",
    repository: "team/web",
    number: 42,
    count: 1,
  });
  await settled();
  expect(shown.map(({ title, subtitle, body }) => [title, subtitle, body])).toEqual([
    ["Session completed", undefined, "Fix login"],
    ["Session completed", "Fix login", ""],
    ["New review comments", undefined, "team/web — 1 new comment on team/web #42"],
  ]);
  // The last notice is the one about the pull request, so its click has to pass on that session's
  // id, "p".
  shown.at(-1)?.click();
  expect(activate).toHaveBeenCalledWith("p");
});
