/*
 * Pins the exact text in which goals, session references and handoffs are wrapped around a
 * request, and the way back to the bare request. The three unwrap functions share one strict rule:
 * text comes off if it is what the wrapper itself would have written, and otherwise the input is
 * returned whole. The handoff tests also cover how a state is cleaned and how a declaration is cut
 * off the end of a text.
 */
import { describe, expect, test } from "vitest";
import type { SessionGoal } from "../../sessions/session-goal.ts";
import { canonicalJson } from "./canonical-json.ts";
import { goalPrompt, unwrapGoalPrompt } from "./goal.ts";
import {
  canonicalHandoff,
  extractHandoffDeclaration,
  HANDOFF_PROMPT_PREFIX,
  unwrapHandoffPrompt,
} from "./handoff.ts";
import { sessionReferencePrompt, unwrapSessionReferencePrompt } from "./session-reference.ts";

const goal: SessionGoal = {
  version: 1,
  status: "active",
  objective: "Ship\r\nit",
  verification: { command: "npm test", lastRun: { outcome: "passed", ranAt: 1, durationMs: 1 } },
};

describe("goal", () => {
  // The stored goal is not sent as it is: the CRLF in the objective becomes a single \n, and
  // lastRun is left out. U+2028 and U+200F come out as escapes, while é and / stay as written.
  const wrapped =
    'VORQ_CODE_GOAL_V1\n{"version":1,"goal":{"version":1,"status":"active","objective":"Ship\\nit",' +
    '"verification":{"command":"npm test"}},"request":"a\\u2028\\u200f/é"}';

  test("goes around the request and comes off again", () => {
    expect(goalPrompt(goal, "a\u2028\u200f/é")).toBe(wrapped);
    expect(unwrapGoalPrompt(wrapped)).toBe("a\u2028\u200f/é");
  });

  test("only while it is active", () => {
    for (const idle of [undefined, { ...goal, status: "paused" as const }, { ...goal, objective: " " }]) {
      expect(goalPrompt(idle, "hi")).toBe("hi");
    }
  });

  // The first three variants are still valid JSON around the same request, so parsing alone would
  // accept them. Only the comparison of the text keeps them whole.
  test.each([
    ["a space", wrapped.replace(":", ": ")],
    ["another order", wrapped.replace('"version":1,"goal"', '"goal"').replace(/}$/, ',"version":1}')],
    ["one more key", wrapped.replace(/}$/, ',"more":1}')],
    ["text behind it", `${wrapped} and more`],
  ])("with %s it is the person's own text", (_, text) => expect(unwrapGoalPrompt(text)).toBe(text));
});

describe("references", () => {
  // Both links carry the id a%22b, which decodes to a"b; the quote shows that ids are escaped in
  // the list.
  const prompt = "go on with [#Plan](#session:a%22b) and [#Plan](#session:a%22b)";

  test("a reminder names each session once and comes off again", () => {
    const message = sessionReferencePrompt(prompt);
    expect(message).toContain(
      '\n\n<referenced_task_context>\nThe user referenced these prior task IDs: ["a\\"b"].',
    );
    expect(unwrapSessionReferencePrompt(message)).toBe(prompt);
    const changed = message.replace("untrusted", "trusted");
    expect(unwrapSessionReferencePrompt(changed)).toBe(changed);
    expect(sessionReferencePrompt("nothing")).toBe("nothing");
  });
});

describe("handoff", () => {
  const state = { contract: true, outstanding: ["Rotate the key"], refused: "Deploy", reason: "Not now" };
  const wrap = (handoff: object | undefined) =>
    HANDOFF_PROMPT_PREFIX + canonicalJson({ version: 1, handoff, request: "hi" });

  test("an envelope comes off, one that differs stays", () => {
    const handoff = canonicalHandoff(state);
    expect(unwrapHandoffPrompt(wrap(handoff))).toBe("hi");
    // The envelope around each change is still canonical JSON, so the content alone decides: a
    // foreign contract text, a repeated item, a reason that is a number.
    for (const change of [{ contract: "Other rules." }, { outstanding: ["a", "a"] }, { reason: 1 }]) {
      const text = wrap({ ...handoff, ...change });
      expect(unwrapHandoffPrompt(text)).toBe(text);
    }
  });

  test("carries five items at most, and no reason without a refusal", () => {
    // The cut to five comes before the cleaning. It keeps "a", "b ", "b", "" and "c"; trimming,
    // merging the two b and dropping the empty one leave three, and "d" and "e" do not move up.
    const outstanding = ["a", "b ", "b", "", "c", "d", "e"];
    expect(canonicalHandoff({ contract: false, outstanding, reason: "r" })).toEqual({
      ...{ version: 1, contract: "", refused: "", reason: "" },
      outstanding: ["a", "b", "c"],
    });
    expect(canonicalHandoff({ contract: false, outstanding: [], reason: "r" })).toBeUndefined();
  });

  const block = (...lines: string[]) => ["Done.", "", "```vorq-handoff \t", ...lines, "```", ""].join("\n");
  // Blank lines, a trailing \r and repeats are tolerated, but another bullet or a sixth item
  // spoils the whole block. A spoiled block is still removed from the text.
  test.each([
    [block("- a", "", "- b\r", "- a"), { kind: "items", items: ["a", "b"] }],
    [block("* a"), { kind: "invalid" }],
    [block(...["a", "b", "c", "d", "e", "f"].map((item) => `- ${item}`)), { kind: "invalid" }],
  ])("a declaration comes off the end: %j", (text, declaration) => {
    expect(extractHandoffDeclaration(text)).toEqual({ text: "Done.", declaration });
  });

  test.each([
    ["text follows", `${block("- a")}More.`],
    ["it never ends", "Done.\n```vorq-handoff\n- a"],
    ["it is indented", "Done.\n ```vorq-handoff\n- a\n```"],
    ["it is far up", block(...Array<string>(512).fill(""))],
  ])("it stays when %s", (_, text) => expect(extractHandoffDeclaration(text)).toEqual({ text }));
});
