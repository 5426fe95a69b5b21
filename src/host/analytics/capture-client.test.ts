/*
 * Runs the analytics on fake timers with `send` in place of the gateway, and judges them by which
 * batches arrive and when. Each request is noted first and then takes the next entry of `answers`:
 * an error fails it, "silence" leaves it pending for good, and an empty list lets it succeed. Time
 * moves only through `wait`, whose async form also lets pending promises run.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type CaptureOptions, createAnalytics } from "./capture-client.ts";
import type { CaptureRequest, SendBatch } from "./event-delivery.ts";
import { ANALYTICS_EVENTS, type AnalyticsSink, boundSink, NOOP_ANALYTICS } from "./events.ts";

const config = { serverURL: "https://gateway.example", captureKey: "not-a-key" };

let batches: CaptureRequest[];
let answers: (Error | "silence")[];
const send: SendBatch = async (request) => {
  batches.push(request);
  const answer = answers.shift();
  if (answer === "silence") await new Promise(() => {});
  if (answer) throw answer;
};

beforeEach(() => {
  // The fake clock replaces Date as well, so timestamps and sittings advance together with the
  // delivery timers.
  vi.useFakeTimers({ now: 1_700_000_000_000 });
  batches = [];
  answers = [];
});
afterEach(() => vi.useRealTimers());

const create = (options: Partial<CaptureOptions> = {}) =>
  createAnalytics({
    config,
    surface: "desktop",
    appVersion: "1.2.3",
    enabled: true,
    installationId: () => "installation",
    connect: async () => send,
    ...options,
  });

/**
 * turn_index serves as a serial number, by which a test can tell which events were kept.
 */
function record(analytics: AnalyticsSink, count: number): void {
  for (let index = 0; index < count; index++) {
    analytics.capture(ANALYTICS_EVENTS.planCreated, { turn_index: index });
  }
}

const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const sizes = () => batches.map(({ events }) => events.length);
const refusal = (statusCode: number) => Object.assign(new Error("refused"), { statusCode });
const lastProperties = () => batches.at(-1)?.events.at(-1)?.properties;

test("twenty events leave at once, fewer after ten seconds", async () => {
  const analytics = create();
  // The first 20 fill a batch; the other 5 wait for the ten seconds to pass.
  record(analytics, 25);
  await wait(9999);
  expect(sizes()).toEqual([20]);
  await wait(1);
  expect(sizes()).toEqual([20, 5]);
  record(analytics, 1);
  await wait(10_000);
  expect(sizes()).toEqual([20, 5, 1]);
});

test("a busy gateway is asked again with the same batch, a refusing one is not", async () => {
  const analytics = create();
  // The first batch uses up three answers, with one key for all its attempts, and is then given
  // up. The 400 meets the second batch, which is not tried again, so there are four requests in
  // all.
  answers = [refusal(503), refusal(408), refusal(429), refusal(400)];
  record(analytics, 20);
  await wait(4000);
  expect(sizes()).toEqual([20, 20, 20]);
  expect(new Set(batches.map(({ idempotencyKey }) => idempotencyKey)).size).toBe(1);
  record(analytics, 20);
  await wait(20_000);
  expect(sizes()).toHaveLength(4);
  expect(batches[3]?.idempotencyKey).not.toBe(batches[0]?.idempotencyKey);
});

test("no request is sent beside one that never ends", async () => {
  const analytics = create();
  // The second batch is full, but it has to wait behind the request that is still pending.
  answers = ["silence"];
  record(analytics, 20);
  await wait(60_000);
  record(analytics, 20);
  await wait(60_000);
  expect(sizes()).toEqual([20]);
});

test("only so many events are held, those under way included", async () => {
  let connect = (_: SendBatch) => {};
  const connected = new Promise<SendBatch>((done) => {
    connect = done;
  });
  const analytics = create({ connect: () => connected });
  // The connection is still open-ended here, so all 250 events compete for 200 places. The last 50
  // are dropped, which leaves ten batches ending with index 199.
  record(analytics, 250);
  connect(send);
  await wait(10_000);
  expect(sizes()).toEqual(Array(10).fill(20));
  expect(batches[9]?.events[19]?.properties.turn_index).toBe(199);
});

test("a connection that fails or comes too late ends the recording for good", async () => {
  const connect = vi.fn(async (): Promise<SendBatch> => {
    throw new Error("no client");
  });
  const failing = create({ connect });
  record(failing, 20);
  await wait(10_000);
  record(failing, 20);
  await wait(10_000);
  // The second batch does not cause another attempt to connect.
  expect(connect).toHaveBeenCalledTimes(1);

  // One millisecond beyond the time allowed. setTimeout hands `send` to `done` as its argument.
  const late = create({ connect: () => new Promise((done) => setTimeout(done, 4001, send)) });
  record(late, 30);
  await wait(60_000);
  expect(sizes()).toEqual([]);
});

test("nobody's consent is used for what was recorded before or after it", async () => {
  const analytics = create();
  // Bound while consent was given. Switching off and on again does not revive it, since each
  // change makes earlier sinks invalid.
  const bound = boundSink(analytics);
  record(analytics, 3);
  analytics.setEnabled(false);
  record(analytics, 3);
  analytics.setEnabled(true);
  bound.capture(ANALYTICS_EVENTS.planCreated);
  await wait(20_000);
  expect(sizes()).toEqual([]);
  expect(create({ config: { ...config, captureKey: " " } })).toBe(NOOP_ANALYTICS);
});

test("quitting delivers what is held, within its time", async () => {
  const analytics = create();
  record(analytics, 19);
  const closed = vi.fn();
  void analytics.shutdown().then(closed);
  // Closing has already begun, so this event is not taken and the batch stays at 19.
  record(analytics, 1);
  await wait(0);
  expect(sizes()).toEqual([19]);
  expect(closed).toHaveBeenCalled();

  answers = ["silence"];
  const silent = create();
  record(silent, 1);
  const ended = vi.fn();
  // The request never ends, so only the time limit of 500 ms can settle the shutdown.
  void silent.shutdown(500).then(ended);
  await wait(499);
  expect(ended).not.toHaveBeenCalled();
  await wait(1);
  expect(ended).toHaveBeenCalled();
});

test("an event belongs to the account and sitting in which its work began", async () => {
  const analytics = create();
  // Each call lets ten seconds pass, enough for a single event to be sent and well below the idle
  // limit of a sitting.
  const latest = async () => {
    analytics.capture(ANALYTICS_EVENTS.appStarted);
    await wait(10_000);
    return lastProperties();
  };
  const anonymous = await latest();
  expect(batches[0]?.events[0]?.distinctId).toBe("installation");
  const team = { userId: "u1", name: "Ana", email: "ana@example.org", team: { id: "t1", name: "Casa" } };
  analytics.identify?.(team);
  const bound = boundSink(analytics);
  const identified = await latest();
  expect(identified).toMatchObject({ user_id: "u1", active_team_id: "t1", app_version: "1.2.3" });
  expect(identified?.$session_id).not.toBe(anonymous?.$session_id);
  // A new object with the same ids is the same account, so the sitting goes on.
  analytics.identify?.({ ...team });
  expect((await latest())?.$session_id).toBe(identified?.$session_id);
  analytics.identify?.(null);
  expect(await latest()).not.toHaveProperty("user_id");

  // By now the account is signed out and the sitting is over, yet the bound sink still reports the
  // user and the session it was made with.
  await wait(30 * 60_000);
  bound.capture(ANALYTICS_EVENTS.planCreated);
  await wait(10_000);
  expect(lastProperties()).toMatchObject({ user_id: "u1", $session_id: identified?.$session_id });
});
