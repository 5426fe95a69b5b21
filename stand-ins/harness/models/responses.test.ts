/*
 * Tests a lenient reader and a strict order check with one stream, which the gateway's functions
 * build from a fixed turn. The cases derive from that sound stream by removing, doubling or
 * changing events. ResponsesReader must get the same three parts from each thinned stream, while
 * ResponsesOrder must throw for each damaged one. A new case should therefore start from `sound`,
 * not from events written by hand.
 */
import { expect, test } from "vitest";
import { responseEvents, responseOf } from "../../gateway/answers/responses.ts";
import { MessageDraft } from "./draft.ts";
import { ResponsesReader } from "./responses.ts";
import { ResponsesOrder } from "./responses-order.ts";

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
  // `take` returns undefined until the answer ends, so the filter leaves just the outcomes, and
  // their number shows how often the reader saw an end.
  const outcomes = events.map((event) => reader.take(event)).filter(Boolean);
  draft.closeAll();
  return { draft, outcomes };
}

function check(events: Record<string, unknown>[]) {
  const order = new ResponsesOrder();
  for (const event of events) order.check(event);
}

/**
 * Finds the first event of a type. A type that doesn't occur gives -1, and then `without` and
 * `twice` change nothing but the numbers.
 */
const at = (type: string) => sound.findIndex((event) => event.type === type);
const without = (type: string) => renumbered(sound.filter((_, index) => index !== at(type)));
const twice = (type: string) =>
  renumbered(sound.flatMap((event, index) => (index === at(type) ? [event, event] : [event])));
/**
 * Numbers the events from 0 without gaps, so that a case with a removed or doubled event isn't
 * refused for its numbers. The two helpers above may use it before its definition, since they are
 * called only further down.
 */
const renumbered = (events: Record<string, unknown>[]) => {
  return events.map((event, sequence_number) => ({ ...event, sequence_number }));
};
const lastDone = sound.findLastIndex((event) => event.type === "response.output_item.done");

/** Leaves out members of all events and their items. */
const lacking = (...names: string[]) => {
  // Works on one level: members inside `response` or inside an item's content stay.
  const kept = (value: object) => Object.entries(value).filter(([name]) => !names.includes(name));
  return sound.map(({ item, ...event }) => ({
    ...Object.fromEntries(kept(event)),
    ...(item ? { item: Object.fromEntries(kept(item)) } : {}),
  }));
};
const only = (types: RegExp) => sound.filter(({ type }) => types.test(String(type)));

// The last row has no pieces and no items, so the reader must take the parts from the output of
// the final response.
test.each([
  ["sound", sound],
  ["not numbered", lacking("sequence_number")],
  ["without indexes", lacking("sequence_number", "output_index")],
  ["without indexes, ids and states", lacking("sequence_number", "output_index", "item_id", "id", "status")],
  [
    "with indexes only for whole items",
    sound.map((event) => (event.item ? event : { ...event, output_index: undefined })),
  ],
  ["without announcements", only(/(?<!item\.added)$/)],
  ["without the items' ends", only(/(?<!item\.done)$/)],
  ["of whole items", only(/item\.|completed/)],
  ["of nothing but its end", only(/completed/)],
])("an answer %s gives its parts in order", (_, events) => {
  const { draft, outcomes } = read(events);
  expect(draft.content).toEqual([
    { type: "thinking", thinking: "First this." },
    { type: "text", text: "A text of some length." },
    { type: "toolCall", id: expect.any(String), name: "read", arguments: { path: "é" } },
  ]);
  // One outcome for the whole stream: no event before the last may return one.
  expect(outcomes).toEqual([{ cut: false, usage: expect.objectContaining({ cacheRead: 0 }) }]);
});

test("an answer that reached its limit counts as cut, also when the server completes it", () => {
  // The types stay as they were, so the stream still ends with "response.completed", and only the
  // status tells that the answer was cut.
  const events = sound.map((event) => ({ ...event, response: { status: "incomplete" } }));
  expect(read(events).outcomes).toMatchObject([{ cut: true }]);
});

test("the order of a sound stream is accepted, numbered or not", () => {
  for (const events of [sound, lacking("sequence_number")]) check(events);
});

// The first row keeps the old numbers: without index 5, number 6 comes right after 4. Rows that
// add or remove other events renumber them, to reach the rule that they are about.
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
      // Replaces the item in place, so the count and the numbers of the events stay valid. It has
      // an id but no status.
      return index === lastDone
        ? { ...event, item: { type: "function_call", id: "x", arguments: "{}" } }
        : event;
    }),
    /no id or no status/,
  ],
])("from the gateway, %s is refused", (_, events, reason) => expect(() => check(events)).toThrow(reason));
