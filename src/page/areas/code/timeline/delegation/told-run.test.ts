/*
 * Checks that delegated work can be recovered from a tool call whose JSON answer may be cut off,
 * and that an assignment is reduced to readable words.
 */
import { expect, test } from "vitest";
import { attachmentBlock } from "../../../../../shared/prompts/attachment-block.ts";
import { newTool } from "../../../../store/session/turn.ts";
import { assignmentText } from "./assignment-text.ts";
import { toldRun } from "./told-run.ts";

/**
 * runId has to come first, since toldRun accepts only output that begins with that key.
 */
const answer = JSON.stringify({
  ...{ runId: "r1", agent: "revisor", status: "completed" },
  result: 'Two "quotes",\na \\ and a \u0001.',
});

// The second case ends in a backslash followed by "u00", an incomplete escape. The third ends in a
// lone backslash. In both, the text must stop before the backslash, or JSON.parse would throw.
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

test("a subagent that was called from a request with files was asked in plain words", () => {
  const file = attachmentBlock([{ path: "/tmp/1.png", width: 640, height: 480, name: "Tela.png" }]);
  expect(assignmentText({ assignment: `veja [#Ontem](#session:abc)${file}` })).toBe("veja #Ontem");
  // With no request text left, the attachment's name stands in for it.
  expect(assignmentText({ assignment: file.trim() })).toBe("Tela.png");
});
