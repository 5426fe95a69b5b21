/*
 * Runs `pullRequestOf` against a fake host that hands out prepared answers one look at a time, and
 * checks which notifications the host is asked to show. Timers are fake, so the follow-up looks,
 * 20 seconds apart, run without waiting. States are kept per host and folder, so each test makes
 * its own host to start without the other's state.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BranchPullRequest } from "../../../../shared/git/pull-request.ts";
import type { Host } from "../../../host/bridge.ts";
import { newSession } from "../../../store/session/session.ts";
import { pullRequestOf } from "./pull-request-state.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const session = newSession("d", "s1", "/loja");
const about = { sessionId: "s1", repository: "praca/loja" };
/**
 * Has no `updatedAt`, so the time since the push comes out as NaN and only a pending check leads
 * to another look.
 */
const found = (pending: number, failed: number) =>
  ({
    ...{ available: true, owner: "praca", repository: "loja", pullRequest: { number: 7 } },
    checks: { passed: 0, failed, pending, skipped: 0, canceled: 0, total: 1, failures: [] },
  }) as unknown as BranchPullRequest;

test("the system tells how the checks ended, and why there is no pull request, whoever looks on", async () => {
  // One look fails: the computer has just woken.
  const answers = [found(1, 0), { available: false }, found(0, 1)];
  const request = vi.fn(async (method: string, _params?: unknown) =>
    method === "app/github/pullRequest" ? answers.shift() : {},
  );
  const host = { request } as unknown as Host;
  const state = pullRequestOf(host, session);
  await state.read("precos", session);
  // Another session in the folder doesn't tell it once more, and a new one doesn't keep it from being told.
  const next = newSession("e", null, "/loja");
  expect(pullRequestOf(host, next)).toBe(state);
  await state.read("precos", next);
  // The state asks again by itself, without a panel.
  await vi.advanceTimersByTimeAsync(60_000);
  state.tellNotCreated("denied");
  // The first three calls are the looks: pending, failed, and 20 seconds later the finished
  // checks.
  expect(request.mock.calls.slice(3)).toEqual([
    ["app/github/notify", { ...about, kind: "checks-failed", number: 7, count: 1 }],
    ["app/github/notify", { ...about, kind: "create-failed", detail: "denied" }],
  ]);
});

test("checks that the server lists only some time after the push are followed too", async () => {
  const pullRequest = { number: 7, updatedAt: new Date().toISOString() };
  // Only the first answer has a fresh `updatedAt`, which alone causes the second look. After the
  // third nothing is pending, so the notification stays the last call.
  const answers = [{ ...found(0, 0), checks: undefined, pullRequest }, found(1, 0), found(0, 1)];
  const request = vi.fn(async (method: string, _params?: unknown) =>
    method === "app/github/pullRequest" ? answers.shift() : {},
  );
  await pullRequestOf({ request } as unknown as Host, session).read("precos", session);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(request.mock.lastCall?.[1]).toMatchObject({ kind: "checks-failed", count: 1 });
});
