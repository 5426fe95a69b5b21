import { expect, test } from "vitest";
import { newTool } from "../../../../store/session/turn.ts";
import { toldRun } from "./told-run.ts";

const answer = JSON.stringify({
  ...{ runId: "r1", agent: "revisor", status: "completed" },
  result: 'Two "quotes",\na \\ and a \u0001.',
});

test.each([
  ["whole", answer, 'Two "quotes",\na \\ and a \u0001.'],
  ["cut in the middle of a sign", answer.slice(0, answer.indexOf("u0001") + 3), 'Two "quotes",\na \\ and a '],
  ["cut after a backslash", answer.slice(0, answer.indexOf("\\n") + 1), 'Two "quotes",'],
])("a call tells its delegated work by itself: %s", (_, output, result) => {
  const item = newTool({ callId: "c", name: "subagent_run", args: { assignment: "Look" } });
  expect(toldRun(item)).toBeNull();
  item.result.value = { output, isError: false };
  expect(toldRun(item)).toEqual({
    ...{ agent: "revisor", status: "completed", assignment: "Look" },
    ...{ result, error: "" },
  });
});
