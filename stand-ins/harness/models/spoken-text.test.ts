import { expect, test } from "vitest";
import { MessageDraft } from "./draft.ts";
import { SpokenText } from "./spoken-text.ts";

const thinking = (text: string) => ({ type: "thinking", thinking: text, seal: { field: "content" } });
const said = (text: string) => ({ type: "text", text });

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
  for (const size of [1, 5, text.length]) {
    const draft = new MessageDraft(() => {});
    const spoken = new SpokenText(draft);
    for (let start = 0; start < text.length; start += size) spoken.add(text.slice(start, start + size));
    spoken.end();
    expect(draft.content).toEqual(expected);
  }
});
