import { expect, test } from "vitest";
import { agentMentionCandidates, explicitAgentMentions, withoutAgentMentions } from "./agent-mentions.ts";
import { ATTACHMENT_PROMPT_SENTINEL, attachmentBlock } from "./attachment-block.ts";
import { encodeSkillPromptEnvelope } from "./skill-envelope.ts";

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
  // The removed range begins at the space before the mention, so a single space is left between
  // "let" and "do".
  expect(withoutAgentMentions("let @design do", ["design"])).toBe("let do");
});

test("only the person calls an agent, not the text of a skill", () => {
  const skill = encodeSkillPromptEnvelope({
    instructions: ["Use the skill.", "Then answer."],
    metadata: {
      ...{ id: "project/claude/root/ship", invocation: "@project/claude/root/ship", name: "ship" },
      ...{
        displayName: "ship",
        provider: "claude",
        scope: "project",
        source: "project",
        locationLabel: "root",
      },
    },
    manifest: "Then write to @test, or to @agent:qa-bugs if that fails.",
    request: "@design first",
    display: "/ship @design first",
  });
  const prompt = `${skill}${ATTACHMENT_PROMPT_SENTINEL}- /tmp/a.png`;
  expect(agentMentionCandidates(prompt)).toEqual(["design"]);
  expect(explicitAgentMentions(prompt, ["test", "design"])).toEqual(["design"]);
  const typed = `/ship first${ATTACHMENT_PROMPT_SENTINEL}- /tmp/a.png`;
  expect(withoutAgentMentions(prompt, ["design"])).toBe(typed);
});

test("the name of an attached file calls nobody, and stays whole", () => {
  const attachments = attachmentBlock([
    { path: "/tmp/for @agent:test now.txt", width: 0, height: 0, name: "for @agent:test now.txt" },
  ]);
  const prompt = `@design, look at this${attachments}`;
  expect(explicitAgentMentions(prompt, ["test", "design"])).toEqual(["design"]);
  expect(withoutAgentMentions(prompt, ["design"])).toBe(`, look at this${attachments}`);
});
