import { expect, test } from "vitest";
import {
  analyticsIdentityFromSessionUser,
  boundSink,
  isAnalyticsEventName,
  NOOP_ANALYTICS,
} from "./events.ts";

test("only the names of events pass", () => {
  const values = [
    "vrq_code_app_started",
    "vrq_code_rewind_applied",
    "appStarted",
    "VRQ_CODE_APP_STARTED",
    42,
  ];
  expect(values.map(isAnalyticsEventName)).toEqual([true, true, false, false, false]);
});

test("an account without an id is nobody, and a team without a name keeps its id", () => {
  const user = { email: "ana@g.example", name: "" };
  expect(analyticsIdentityFromSessionUser({ ...user, id: "" })).toBeNull();
  const scopes = { organization: { id: "", name: "Org" }, team: { id: "t1", name: "" } };
  expect(analyticsIdentityFromSessionUser({ ...user, id: "u1", ...scopes })).toEqual({
    userId: "u1",
    email: "ana@g.example",
    team: { id: "t1" },
  });
});

test("a sink that can't be bound records nothing", () => {
  const failing = () => {
    throw new Error("no session");
  };
  expect(boundSink({ ...NOOP_ANALYTICS, snapshot: failing })).toBe(NOOP_ANALYTICS);
  expect(boundSink(NOOP_ANALYTICS)).toBe(NOOP_ANALYTICS);
});
