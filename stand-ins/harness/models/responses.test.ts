import { expect, test } from "vitest";
import { responseEvents, responseOf } from "../../gateway/answers/responses.ts";
import { MessageDraft } from "./draft.ts";
import { ResponsesReader } from "./responses.ts";

/** A valid stream: thinking, a text, a call. */
const turn = {
  reasoning: "First this.",
  text: "A text of some length.",
  call: { name: "read", args: { path: "é" } },
};
const sound = [...responseEvents(responseOf(turn, { model: "m" }))];

function read(events: Record<string, unknown>[]) {
  const draft = new MessageDraft(() => {});
  const reader = new ResponsesReader(draft);
  const outcomes = events.map((event) => reader.take(event)).filter(Boolean);
  return { draft, outcomes };
}

const at = (type: string) => sound.findIndex((event) => event.type === type);
const without = (type: string) => renumbered(sound.filter((_, index) => index !== at(type)));
const twice = (type: string) =>
  renumbered(sound.flatMap((event, index) => (index === at(type) ? [event, event] : [event])));
const renumbered = (events: Record<string, unknown>[]) => {
  return events.map((event, sequence_number) => ({ ...event, sequence_number }));
};
const lastDone = sound.findLastIndex((event) => event.type === "response.output_item.done");

test("a sound stream gives its parts in order, numbered or not", () => {
  const expected = [
    { type: "thinking", thinking: "First this." },
    { type: "text", text: "A text of some length." },
    { type: "toolCall", id: expect.any(String), name: "read", arguments: { path: "é" } },
  ];
  const bare = sound.map(({ sequence_number: _, ...event }) => event);
  for (const events of [sound, bare]) {
    const { draft, outcomes } = read(events);
    expect(draft.content).toEqual(expected);
    expect(outcomes).toEqual([{ cut: false, usage: expect.objectContaining({ cacheRead: 0 }) }]);
  }
});

test.each([
  ["a gap in the numbers", sound.filter((_, index) => index !== 5), /sequence_number 6 follows 4/],
  ["a second beginning", twice("response.created"), /response\.created came twice/],
  ["a second announcement", twice("response.output_item.added"), /announced twice/],
  [
    "growth before the announcement",
    without("response.output_item.added"),
    /which is no announced reasoning/,
  ],
  ["a call that is never closed", renumbered(sound.toSpliced(lastDone, 1)), /was never closed/],
  [
    "a call without status",
    sound.map((event, index) => {
      return index === lastDone
        ? { ...event, item: { type: "function_call", id: "x", arguments: "{}" } }
        : event;
    }),
    /no id or no status/,
  ],
])("%s is refused", (_, events, reason) => expect(() => read(events)).toThrow(reason));
