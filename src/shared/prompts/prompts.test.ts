/*
 * Pins down the text forms in which prompts are stored: skill envelopes, attachment blocks, the
 * names and ids inside them, and the titles made from them. The envelope cases start from one
 * valid fixture and its encoded text, then change a single detail. The title cases combine both
 * forms and depend on the interface language, which is shared state.
 */
import { afterEach, describe, expect, test } from "vitest";
import { setLanguage } from "../language/ui-language.ts";
import { attachmentBlock, unwrapAttachmentPrompt } from "./attachment-block.ts";
import { promptText, sessionTitle } from "./prompt-text.ts";
import {
  encodeSkillPromptEnvelope,
  isSafeSkillDisplay,
  parseCanonicalEnvelope,
  type SkillPromptEnvelope,
  skillInvocationMetadata,
  unwrapSkillPrompt,
} from "./skill-envelope.ts";
import { isQualifiedSkillId } from "./skill-id.ts";
import { validSubagentInvocationName } from "./subagent-names.ts";

/**
 * The manifest holds a tab, quotes, a letter beyond ASCII and a control character, so that reading
 * back also tests the escaping.
 */
const envelope: SkillPromptEnvelope = {
  instructions: ["Do", "well"],
  metadata: {
    id: "vorq:notes/a",
    invocation: "@vorq:notes/a",
    name: "notes",
    displayName: "Notes",
    provider: "vorq",
    scope: "project",
    source: "user",
    locationLabel: "here",
  },
  manifest: 'tab\t "quoted" é \u0001',
  request: "",
  display: "/notes today",
};
const text = encodeSkillPromptEnvelope(envelope);
const displayed = (display: string) => encodeSkillPromptEnvelope({ ...envelope, display });

describe("skill envelopes", () => {
  test("have one written form, which reads back", () => {
    expect(text.split("\n").slice(0, 5)).toEqual([
      "VORQ_SKILL_ENVELOPE_V1",
      "{",
      '  "version": 1,',
      '  "instructions": [',
      '    "Do",',
    ]);
    expect(parseCanonicalEnvelope(text)).toEqual(envelope);
    const located = { ...envelope, metadata: { ...envelope.metadata, directory: "/skills" } };
    expect(parseCanonicalEnvelope(encodeSkillPromptEnvelope(located))).toEqual(located);
    // The encoder drops an empty directory, so both texts are equal.
    expect(
      encodeSkillPromptEnvelope({ ...envelope, metadata: { ...envelope.metadata, directory: "" } }),
    ).toBe(text);
  });

  // The line feed, the escape, "1.0" and the unknown key still parse to a valid envelope; only
  // encoding it again and comparing the texts exposes them. A replacement that finds nothing would
  // leave the envelope valid, and the case would fail with "/notes today".
  test.each([
    ["a line feed more", `${text}\n`],
    ["other line breaks", text.replaceAll("\n", "\r\n")],
    ["an escape more", text.replace("Do", "\\u0044o")],
    ["another number", text.replace('"version": 1', '"version": 1.0')],
    ["an unknown key", text.replace('"request"', '"more": 1,\n  "request"')],
    ["another invocation", text.replace('"@vorq', '"vorq')],
    ["an unknown provider", text.replace('"provider": "vorq"', '"provider": "x"')],
    ["a text that hides its direction", displayed("a\u202eb")],
    ["an empty text", displayed(" ")],
    ["too much", encodeSkillPromptEnvelope({ ...envelope, request: "x".repeat(524_288) })],
  ])("with %s are ordinary text", (_name, changed) => expect(unwrapSkillPrompt(changed)).toBe(changed));

  // A slash wins over a dollar sign. Either mark counts only at the start or after white space and
  // with something behind it, so "a/b" and "5$" are no invocations.
  test.each([
    ["/notes and $notes", "slash"],
    ["use $notes", "dollar"],
    ["see a/b @vorq:notes/a", "qualified"],
    ["a/b costs 5$", "expanded"],
  ])("%j was written as %s", (display, form) => {
    expect(skillInvocationMetadata(displayed(display))).toEqual({
      id: "vorq:notes/a",
      provider: "vorq",
      scope: "project",
      source: "user",
      invocationForm: form,
    });
  });
});

test("names and ids", () => {
  expect(isSafeSkillDisplay("a\tb\r\n")).toBe(true);
  expect(["a".repeat(511), "a:b/c%20"].every(isQualifiedSkillId)).toBe(true);
  expect(["a".repeat(512), ".a", "-a", "a b", 7].some(isQualifiedSkillId)).toBe(false);
  const part = "a".repeat(64);
  expect(["code-reviewer", `${part}@${part}:${part}`].every(validSubagentInvocationName)).toBe(true);
  // 65 characters fit the pattern of a plain name and the total limit of 194, so only the check of
  // the part after the last colon refuses `${part}a`.
  const wrong = ["Reviewer", "a--b", `${part}a`, `${part}a@m:r`, "a@m", ""];
  expect(wrong.filter(validSubagentInvocationName)).toEqual([]);
});

const block = "\n\nVORQ_CODE_ATTACHMENTS_V1\n";

describe("attachment blocks", () => {
  test("are split off at the last beginning", () => {
    // The request itself quotes the marker, so splitting at the first one would lose "and then".
    // The size is read outside the quoted name, where "(2x3)" is mere text, and an empty name is
    // left out.
    const prompt = `quoted:${block}and then${block}- /a b (1).png (640x480) "a (2x3)"\nnote\n- /c\n- /d ""`;
    expect(unwrapAttachmentPrompt(prompt)).toEqual({
      request: `quoted:${block}and then`,
      attachments: [
        { path: "/a b (1).png", width: 640, height: 480, name: "a (2x3)" },
        { path: "/c", width: 0, height: 0 },
        { path: "/d", width: 0, height: 0 },
      ],
    });
  });

  test("read back as they were written, but for what a line cannot hold", () => {
    // Quotes and line breaks would end the name or its line early, so they come back as single
    // quotes and a space.
    const picture = { path: "/a b/1.png", width: 640, height: 480, name: 'the "new" one\n.png' };
    const notes = { path: "/2.md", width: 0, height: 0 };
    expect(unwrapAttachmentPrompt(`look${attachmentBlock([picture, notes])}`)).toEqual({
      request: "look",
      attachments: [{ ...picture, name: "the 'new' one .png" }, notes],
    });
    expect(attachmentBlock([])).toBe("");
  });

  // One entry without a path voids the whole block, even after a good one, and the prompt stays as
  // it is.
  test.each([`a${block}- `, `a${block}plain`, `a${block}- /b\n- `, "a"])("%j has none", (prompt) => {
    expect(unwrapAttachmentPrompt(prompt)).toEqual({ request: prompt, attachments: [] });
  });
});

describe("titles", () => {
  // The last test switches to English, which would otherwise last beyond it.
  afterEach(() => setLanguage("pt-BR"));

  test.each([
    ["@agent:reviewer  look\n here", "@reviewer look here"],
    ["ask @agent:a, @agent:b. x@agent:c @agent:d.e", "ask @a, @b. x@agent:c @agent:d.e"],
    [`${displayed("/notes  today")}${block}- /a.png`, "/notes today"],
    ["go on with [#Old \\] one](#session:s%281%29) now", "go on with #Old ] one now"],
  ])("%j", (prompt, shown) => expect(promptText(prompt)).toBe(shown));

  // Sixty units fit uncut. With " b" there are 61, and the space left at the end of the cut is
  // trimmed. The emoji takes units 60 and 61, so it is dropped whole.
  test("are cut after sixty units, never within a character", () => {
    expect(sessionTitle("a".repeat(60))).toBe("a".repeat(60));
    expect(sessionTitle(`${"a".repeat(59)} b`)).toBe(`${"a".repeat(59)}…`);
    expect(sessionTitle(`${"a".repeat(59)}😀`)).toBe(`${"a".repeat(59)}…`);
  });

  test("stand in for a prompt without words", () => {
    expect(sessionTitle(`${block}- /a.png`)).toBe("Sessão sem título");
    setLanguage("en");
    expect(sessionTitle(" ")).toBe("Untitled session");
  });
});
