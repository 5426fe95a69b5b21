/*
 * Tests how thoughts and calls are told from the plain text of an answer. SpokenText fills a draft
 * piece by piece, while `writtenCall` looks at a finished text.
 */
import { expect, test } from "vitest";
import { MessageDraft } from "./draft.ts";
import { SpokenText, writtenCall } from "./spoken-text.ts";

const thinking = (text: string) => ({ type: "thinking", thinking: text, seal: { field: "content" } });
const said = (text: string) => ({ type: "text", text });

// Only marks at the beginning count, or a closing mark on its own line after unmarked text. Once
// the answer has begun, a later mark is text, as in the sixth row.
test.each([
  ["<think>\nWrite it in <b>?</think>\n\n <b>Yes</b>", [thinking("Write it in <b>?"), said("<b>Yes</b>")]],
  ["\n<think>\n\n</think>\n\nYes", [said("Yes")]],
  ["<think>And then", [thinking("And then")]],
  ["  a < b, <think> is a mark</think>", [said("  a < b, <think> is a mark</think>")]],
  ["<thin", [said("<thin")]],
  ["Hm.\n<b>?\n</think>\n\nYes\n</think>", [thinking("Hm.\n<b>?"), said("Yes\n</think>")]],
  ["</think>\n\nYes", [said("Yes")]],
  ["So:\n<think>\nHm\n</think>\nYes", [said("So:\n<think>\nHm\n</think>\nYes")]],
])("thoughts that a server leaves in the text are no part of the answer: %j", (text, expected) => {
  // Pieces of 1 and 5 characters split the marks, and the result must not depend on that.
  for (const size of [1, 5, text.length]) {
    const draft = new MessageDraft(() => {});
    const spoken = new SpokenText(draft);
    for (let start = 0; start < text.length; start += size) spoken.add(text.slice(start, start + size));
    // Needed for texts such as "<thin", which are held back as a possible mark until the end.
    spoken.end();
    expect(draft.content).toEqual(expected);
  }
});

// In the fourth row, "That is all." follows the block, so the call isn't at the end and is only
// shown.
test.each([
  ['I look.\n<tool_call>\n{"name": "read", "arguments": {"path": "a"}}\n</tool_call>\n', "read"],
  ['```json\n{"name": "read", "parameters": {"path": "a"}}\n```', "read"],
  ["<function=read>\n<parameter=path>\na\n</parameter>\n</function>\n</tool_call>", "read"],
  ['Write `<tool_call>` before it:\n```json\n{"name": "read", "arguments": {}}\n```\nThat is all.', null],
  ['```json\n{"name": "calc", "scripts": {"test": "node --test"}}\n```', null],
])("a call at the end of a text is told from what is only shown: %j", (text, name) => {
  expect(writtenCall(text)).toBe(name);
});
