import { expect, test } from "vitest";
import { ATTACHMENT_PROMPT_SENTINEL } from "../../shared/prompts/attachment-block.ts";
import { encodeSkillPromptEnvelope } from "../../shared/prompts/skill-envelope.ts";
import { SkillAnalyticsProvenance } from "./skill-provenance.ts";

const expanded = (request: string) =>
  encodeSkillPromptEnvelope({
    instructions: ["Use the skill.", "Then answer."],
    metadata: {
      id: "builtin/plan",
      invocation: "@builtin/plan",
      name: "plan",
      displayName: "plan",
      provider: "builtin",
      scope: "builtin",
      source: "builtin",
      locationLabel: "built-in",
    },
    manifest: "Plan first.",
    request,
    display: `/plan ${request}`,
  });
const prompt = expanded("the login");

test("a token stands for one prompt, once, and for ten minutes", () => {
  let now = 0;
  const provenance = new SkillAnalyticsProvenance({ now: () => now });
  const issue = () => provenance.issue(prompt) as string;
  expect(provenance.issue("/plan the login")).toBeNull();

  const token = issue();
  const attached = `${prompt}${ATTACHMENT_PROMPT_SENTINEL}- /tmp/screen.png`;
  expect(provenance.consume(`${token}x`, prompt)).toBeNull();
  expect(provenance.consume(token, attached)).toMatchObject({ id: "builtin/plan", invocationForm: "slash" });
  expect(provenance.consume(token, prompt)).toBeNull();

  const edited = issue();
  expect(provenance.consume(edited, expanded("the payment"))).toBeNull();
  expect(provenance.consume(edited, prompt)).toBeNull();

  const [early, late] = [issue(), issue()];
  now = 599_999;
  expect(provenance.consume(early, prompt)).not.toBeNull();
  now = 600_000;
  expect(provenance.consume(late, prompt)).toBeNull();
});

test("the oldest of too many tokens gives way, and no token is given twice", () => {
  let made = 0;
  const randomToken = () => String(Math.min(++made, 129)).padStart(32, "0");
  const provenance = new SkillAnalyticsProvenance({ randomToken });
  const tokens = Array.from({ length: 129 }, () => provenance.issue(prompt));
  expect(provenance.issue(prompt)).toBeNull();
  expect(provenance.consume(tokens[0], prompt)).toBeNull();
  expect(provenance.consume(tokens[1], prompt)).not.toBeNull();
});
