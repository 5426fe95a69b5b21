/*
 * Drives AgentAnalytics with hand-built agent events and compares the names and properties that
 * reach a recording sink. The helper starts turn "t" of draft "d" and sends its events under the
 * key "s", which the analytics take for the session id because it differs from the draft id. When
 * a test accepts the turn matters: results that come before acceptance are held back, and a
 * refused turn loses them.
 */
import { expect, test } from "vitest";
import type { AgentEvent } from "../../shared/protocol/agent-events.ts";
import { AgentAnalytics } from "./agent-turns.ts";
import { type AnalyticsProperties, NOOP_ANALYTICS } from "./events.ts";
import type { TurnAnalyticsMetadata } from "./turns/turn.ts";

const DONE: AgentEvent = { type: "status", status: "done" };
const PLAN: AgentEvent = { type: "assistant-message", text: "1. Read\n2. Write", partId: "p" };

function follow(metadata: Partial<TurnAnalyticsMetadata> = {}) {
  const recorded: [string, AnalyticsProperties][] = [];
  const sink = {
    ...NOOP_ANALYTICS,
    // The common prefix is cut off so that the expectations can use short names. `void` drops the
    // number that push returns.
    capture: (event: string, properties: AnalyticsProperties = {}) =>
      void recorded.push([event.replace("vrq_code_", ""), properties]),
  };
  // The analytics read this variable through a closure, so moving it after turnStarted gives the
  // turn a duration of 1250 - 1000 = 250 ms.
  let now = 1000;
  const analytics = new AgentAnalytics(sink, { now: () => now });
  analytics.turnStarted({ turnId: "t", draftId: "d", ...metadata });
  now += 250;
  return {
    analytics,
    recorded,
    names: () => recorded.map(([name]) => name),
    emit: (...events: AgentEvent[]) => {
      for (const event of events) analytics.event("s", event, "t");
    },
  };
}

/**
 * A start and an end with the same call id, which together count as one call.
 */
const tool = (callId: string, name: string, isError = false): AgentEvent[] => [
  { type: "tool-start", callId, name, args: {} },
  { type: "tool-end", callId, name, output: "", isError },
];

/**
 * The cast to `never` keeps the compiler from comparing this literal with the protocol's usage
 * type.
 */
const usage = (inputTokens: number, outputTokens: number, contextLimit: number): AgentEvent => ({
  type: "usage",
  usage: {
    inputTokens,
    outputTokens,
    cacheReadTokens: 0,
    cacheWriteTokens: 0,
    contextLimit,
    cost: 0,
  } as never,
});

test("a turn is summed up once, when it was accepted and has ended", () => {
  const { analytics, emit, recorded } = follow({ turnIndex: 2, intent: "implement-plan" });
  // Call 4 has an end but no start and still counts, which makes four calls. The failed write adds
  // to the failures, not to the edits. The second usage report sets the peak: (500 + 100) / 1000
  // is 60 percent, against 1200 / 4000 or 30 percent for the first. The error status after DONE
  // changes nothing, because the first final status stands.
  emit(
    ...tool("1", "Edit"),
    ...tool("2", "write", true),
    ...tool("3", "bash"),
    { type: "tool-end", callId: "4", name: "read", output: "", isError: false },
    usage(1000, 200, 4000),
    usage(500, 100, 1000),
    DONE,
    { type: "status", status: "error" },
  );
  // The turn has ended, but without acceptance nothing may be reported yet.
  expect(recorded).toEqual([]);
  // Acceptance comes last here, so this one call reports the intent and then the summary. The
  // spaces around the model name are trimmed.
  analytics.turnAccepted("t", "s", " gpt-4o ");
  const identity = { agent_session_id: "s", turn_id: "t", mode: "build", execution: "local", turn_index: 2 };
  expect(recorded).toEqual([
    ["plan_implementation_started", identity],
    [
      "agent_turn_completed",
      {
        ...identity,
        model: "gpt-4o",
        permission_mode: "auto",
        new_session: true,
        resumed_session: false,
        outcome: "completed",
        duration_ms: 250,
        input_tokens: 1500,
        output_tokens: 300,
        total_tokens: 1800,
        max_context_used_percent: 60,
        context_window: 1000,
        tool_call_count: 4,
        tool_failure_count: 1,
        edit_tool_call_count: 1,
        command_count: 1,
        question_count: 0,
        permission_count: 0,
      },
    ],
  ]);
});

test("answered cards are reported once the turn is accepted, never those of a refused one", () => {
  const question = { question: "Which?", header: "", options: [] };
  // Ten questions are counted as eight, and of the four answers the blank and the empty one do not
  // count, which leaves two. The second result for "q" and the one for an unknown id match no open
  // request and are ignored.
  const cards: AgentEvent[] = [
    { type: "question-asked", request: { id: "q", sessionID: "s", questions: Array(10).fill(question) } },
    { type: "question-resolved", requestID: "q", answers: [["yes"], [" "], [], ["own", "words"]] },
    { type: "question-resolved", requestID: "q", rejected: true },
    { type: "permission-asked", request: { id: "p" } as never },
    { type: "permission-resolved", requestID: "p", reply: "session" },
    { type: "permission-resolved", requestID: "unknown", reply: "once" },
  ];
  const accepted = follow();
  accepted.emit(...cards);
  accepted.analytics.turnAccepted("t", "s");
  // toMatchObject permits further properties in each object, but the arrays must have the same
  // length, so an extra event would fail here.
  expect(accepted.recorded).toMatchObject([
    [
      "question_resolved",
      { decision: "answered", question_count: 8, answer_count: 2, agent_session_id: "s" },
    ],
    ["permission_resolved", { decision: "session" }],
  ]);

  const refused = follow();
  // Even a turn that has ended loses its cards and its summary when it is refused, and the late
  // acceptance finds no turn.
  refused.emit(...cards, DONE);
  refused.analytics.turnRejected("t");
  refused.analytics.turnAccepted("t", "s");
  expect(refused.recorded).toEqual([]);
});

// The last value of each row tells whether a plan is expected in plan mode. Work, thought or a
// program's note after the answer cancels it, while a successful plan_exit counts as a plan
// although it is a tool call.
test.each<[string, AgentEvent[], boolean]>([
  ["ends with an answer", [...tool("1", "read"), PLAN], true],
  ["writes its answer piece by piece", [{ type: "assistant-delta", text: "1. Read", partId: "p" }], true],
  ["goes on working after its answer", [PLAN, ...tool("1", "read")], false],
  ["leaves the plan mode", [PLAN, ...tool("1", "plan_exit")], true],
  ["fails to leave the plan mode", [PLAN, ...tool("1", "plan_exit", true)], false],
  [
    "ends with a note of the program",
    [PLAN, { type: "assistant-message", text: "!", synthetic: true }],
    false,
  ],
  ["thinks after its answer", [PLAN, { type: "reasoning-delta", text: "hm", partId: "r" }], false],
  ["says nothing", [{ type: "assistant-message", text: " ", partId: "p" }], false],
])("a turn in plan mode that %s", (_, events, planned) => {
  // Each row runs in build mode too, where the same events must not yield a plan.
  for (const mode of ["plan", "build"] as const) {
    const { analytics, emit, names } = follow({ mode });
    analytics.turnAccepted("t", "s");
    emit(...events, DONE);
    expect(names().includes("plan_created")).toBe(planned && mode === "plan");
  }
});

test("only the product's own skills are named", () => {
  const skill = { provider: "vorq", scope: "project", invocationForm: "slash" } as const;
  const own = follow({ skill: { ...skill, id: "builtin/plan", source: "builtin" } });
  own.analytics.turnAccepted("t", "s");
  expect(own.recorded).toMatchObject([
    ["skill_invoked", { skill_id: "builtin/plan", skill_id_kind: "stable" }],
  ]);

  // The context names no turn, so the turn is found by its session "s". Its identity is applied
  // last, which is why the report says turn "t" and mode "build" rather than the "plan" given
  // here.
  own.analytics.acceptedSkill(
    { ...skill, id: "vorq/ana-diary", source: "project" },
    { delivery: "steer", mode: "plan", agentSessionId: "s" },
  );
  // A project's skill id could reveal what a person called it, so 64 hex digits of a hash take its
  // place.
  expect(own.recorded[1]).toMatchObject([
    "skill_invoked",
    {
      skill_id: expect.stringMatching(/^[0-9a-f]{64}$/),
      skill_id_kind: "sha256",
      delivery: "steer",
      turn_id: "t",
      mode: "build",
    },
  ]);
});

test("quitting ends the turns that run here, and those alone", () => {
  // A cloud turn goes on without this host, so disposing drops it without a report.
  for (const execution of ["local", "cloud"] as const) {
    const { analytics, names } = follow({ execution });
    analytics.turnAccepted("t", "s");
    analytics.dispose();
    expect(names()).toEqual(execution === "local" ? ["agent_turn_completed"] : []);
  }
});

test("a flood of turns is not followed beyond the limit", () => {
  const { analytics, names } = follow();
  // The turn "t" from `follow` already takes one of the 64 places, although it was not accepted.
  // So t1 to t63 fill the rest and t64 is turned away.
  for (let index = 1; index <= 64; index++) {
    analytics.turnStarted({ turnId: `t${index}`, draftId: "d" });
    analytics.turnAccepted(`t${index}`, "s");
  }
  // Both turns receive the final status, but only t63 is known, hence a single summary.
  for (const turnId of ["t63", "t64"]) analytics.event("s", DONE, turnId);
  expect(names()).toEqual(["agent_turn_completed"]);
});
