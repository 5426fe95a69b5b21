import { expect, test } from "vitest";
import { agentMentionCandidates, explicitAgentMentions, withoutAgentMentions } from "./agent-mentions.ts";

test.each([
  ["@test, please", ["test"]],
  ["ask @qa-bugs. Then @test... ok @agent:design", ["qa-bugs", "test", "design"]],
  ["@tools@market:role go", ["tools@market:role"]],
  ["@test and @test", ["test"]],
  ["me@test (@test) @test- @Test @test/x", []],
  ["[#fix @test now](#session:abc) @design", ["design"]],
])("mentions in %j", (prompt, names) => expect(agentMentionCandidates(prompt)).toEqual(names));

test("a bare name counts only when it is known", () => {
  const prompt = "@agent:test this, @design that";
  expect(explicitAgentMentions(prompt)).toEqual(["test"]);
  expect(explicitAgentMentions(prompt, ["design"])).toEqual(["test", "design"]);
  expect(withoutAgentMentions(prompt, ["test"])).toBe("this, @design that");
  expect(withoutAgentMentions("let @design do", ["design"])).toBe("let do");
});
