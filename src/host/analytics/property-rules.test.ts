import { expect, test } from "vitest";
import { analyticsModelId, sanitizeAnalyticsProperties } from "./property-rules.ts";

const DIGEST = expect.stringMatching(/^sha256:[0-9a-f]{64}$/);

test.each([
  ["gpt-4o", DIGEST],
  ["user-acme/fast:latest", DIGEST],
  ["a/b/c/d/e", "custom"],
  ["x".repeat(65), "custom"],
  ["http://127.0.0.1/v1", "custom"],
  ["/home/ana/model.gguf", "custom"],
  ["acme/sk-live_1234567890", "custom"],
  ["acme:token", "custom"],
  ["tokenizer", DIGEST],
  ["acme.AKIAABCDEFGHIJKLMNOP", "custom"],
  ["eyJhbGciOiJI.eyJzdWIiOiIx", "custom"],
  [7, "custom"],
])("model %j", (model, sent) => expect(analyticsModelId(model)).toEqual(sent));

test("only known keys leave, with values that can't hold somebody's words", () => {
  const sent = sanitizeAnalyticsProperties({
    mode: "plan",
    skill_id: "builtin/plan",
    attachment_count: 3,
    logs_available: false,
    agent_session_id: "session 1",
    turn_id: "turn\u202e",
    prompt: "fix it",
    user_id: "somebody",
    duration_ms: 1e20,
    run_count: Number.NaN,
    outcome: "the login of Ana fails",
    decision: "/home/ana/notes.txt",
    execution: "C:\\notes",
    review_scope: "notes.txt",
  });
  expect(sent).toEqual({
    mode: "plan",
    skill_id: "builtin/plan",
    attachment_count: 3,
    logs_available: false,
    agent_session_id: DIGEST,
  });
});
