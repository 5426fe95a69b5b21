/*
 * Checks which trace events a turn leaves behind, and in what order, by running a test engine
 * whose trace writers only collect strings. Each opened trace gets its own list, and the tests
 * compare these lists after driving the child by hand. The variable `host` is shared: `tracedHost`
 * fills it, and it is closed after each test, so a test has to call `tracedHost` first.
 */
import { afterEach, expect, test } from "vitest";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import type { ExecutionTraceInput } from "../../../shared/traces/execution-trace.ts";
import { TestEngine } from "../test-engine.fixture.ts";

// One test matches the English wording of an error.
setLanguage("en");
let host: TestEngine;
afterEach(() => host.close());

/** The records written to each trace, by turn; "closed" comes last. */
function tracedHost(): Record<string, string[]> {
  const traces: Record<string, string[]> = {};
  // Undefined parts drop out, so a retry reads "retry updated assistant_message_after_error 1:2
  // 2", while a context event, which has no name, is just "context updated 1:1".
  const told = ({ kind, phase, name, outcome, messageAttemptId, retry }: ExecutionTraceInput) =>
    [kind, phase, name, outcome, messageAttemptId, retry?.attempt]
      .filter((part) => part !== undefined)
      .join(" ");
  host = new TestEngine(
    {},
    {
      openTraceWriter: ({ sessionId, turnId }) => {
        const events: string[] = [];
        traces[`${sessionId} ${turnId}`] = events;
        return {
          traceId: "",
          write: (event) => void events.push(told(event)),
          close: () => void events.push("closed"),
        };
      },
    },
  );
  return traces;
}

test("a trace tells of failed messages, what came after them, and what was cut off", async () => {
  const traces = tracedHost();
  const { id, child } = await host.start();
  child.say("first try", { stopReason: "error", ends: false });
  child.say("second try", { stopReason: "toolUse", ends: false });
  // The tool gets no end event, so its "cancelled" line can only come from closing the trace.
  child.write({ type: "tool_execution_start", toolCallId: "1", toolName: "bash", args: {} });
  await host.engine.cancel(id);
  child.kill();
  // Compares the whole map, so a trace opened under any other key would fail the test too.
  expect(traces).toEqual({
    [`${id} turn-1`]: [
      "availability updated",
      "session updated child_attached",
      "turn started build",
      "turn updated prompt_dispatched",
      "model_attempt started assistant_message 1:1",
      "first_output completed turn_text",
      "first_output completed assistant_text 1:1",
      "model_attempt updated assistant_text 1:1",
      "context updated 1:1",
      "model_attempt completed assistant_message error 1:1",
      "retry updated assistant_message_after_error 1:2 2",
      "model_attempt started assistant_message 1:2",
      "first_output completed assistant_text 1:2",
      "model_attempt updated assistant_text 1:2",
      "context updated 1:2",
      "model_attempt completed assistant_message success 1:2",
      "tool started bash 1:2",
      "tool completed bash cancelled 1:2",
      "turn completed cancelled",
      "closed",
    ],
  });
});

test("a turn that never came to be is traced under its session or its draft", async () => {
  const traces = tracedHost();
  const { id } = await host.start();
  await expect(host.engine.start(host.turn({ sessionId: id }))).rejects.toThrow("already processing");
  host.harness.onStart = (child) => child.kill();
  await expect(host.engine.start(host.turn())).rejects.toThrow();
  const failed = ["turn started startup", "turn completed startup error", "closed"];
  // A partial match, because the running first turn has a trace of its own in the map.
  expect(traces).toMatchObject({ [`${id} turn-2`]: failed, "draft-3 turn-3": failed });
});
