/*
 * Checks the event stream filter from the outside: text goes in as bytes, cut into chunks, and the
 * joined output is compared. The first group is about bytes that must survive untouched, the
 * second about events that are dropped, added, reordered or renumbered. For the repairs, `through`
 * numbers and encodes the events and parses what comes out, and `outline` shortens that to types
 * and indexes while it checks the numbering. The last test calls `ResponsesStream` directly, since
 * it counts held events.
 */
import { describe, expect, test } from "vitest";
import type { JsonRecord } from "../../../shared/text/json-values.ts";
import { createResponsesSseNormalizer } from "./event-stream-filter.ts";
import { ResponsesStream } from "./responses-stream.ts";

/**
 * `cut` counts bytes, not characters, so a small one also splits the bytes of an `é` or an emoji.
 * Without it, the whole text is one chunk. What `end` returns belongs to the result: an unfinished
 * last line only comes out there.
 */
function filtered(text: string, cut = Number.POSITIVE_INFINITY): string {
  const filter = createResponsesSseNormalizer();
  const bytes = Buffer.from(text);
  const pieces = [];
  for (let start = 0; start < bytes.length; start += cut) {
    pieces.push(filter.push(bytes.subarray(start, Math.min(start + cut, bytes.length))));
  }
  return Buffer.concat([...pieces, filter.end()]).toString();
}

/** Sends events, numbered from 0 unless they have a number, and answers those that the harness gets. */
function through(...events: JsonRecord[]): JsonRecord[] {
  const numbered = events.map((event, index): JsonRecord => ({ ...event, sequence_number: index }));
  const text = numbered.map((event) => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`).join("");
  return dataOf(filtered(text));
}

/**
 * Only lines that start with `data: ` and one space are read, and each must hold JSON; `event:`
 * lines are skipped.
 */
const dataOf = (text: string): JsonRecord[] =>
  [...text.matchAll(/^data: (.*)$/gm)].map(([, json = ""]) => JSON.parse(json));

/** The type and index of each event, after a check that the numbers have no gap. */
function outline(events: JsonRecord[]): string[] {
  // The numbers must begin at 0, so this suits only streams whose first event passes with that
  // number. The slice then cuts off `response.`, which has 9 characters:
  // `response.output_item.added` at index 1 becomes `output_item.added 1`.
  expect(events.map((event) => event.sequence_number)).toEqual(events.map((_, index) => index));
  return events.map(({ type, output_index }) => [String(type).slice(9), output_index ?? ""].join(" ").trim());
}

const created = { type: "response.created" };
/**
 * Has both an id and a status, so an end event with it needs no repair.
 */
const call = { type: "function_call", id: "fc", call_id: "call", name: "read", status: "completed" };
const added = (index = 0, item: JsonRecord = call) => ({
  type: "response.output_item.added",
  output_index: index,
  item,
});
/**
 * `type` has to follow the spread, or the one from `added` would stay.
 */
const done = (index = 0, item: JsonRecord = call) => ({
  ...added(index, item),
  type: "response.output_item.done",
});
const delta = (index = 0) => ({
  type: "response.function_call_arguments.delta",
  output_index: index,
  item_id: "fc",
  delta: "{",
});
/**
 * Without a `name` in `further`, this event can't announce its call and is held back like a delta.
 */
const argumentsDone = (further = {}) => ({
  ...delta(),
  type: "response.function_call_arguments.done",
  ...further,
});
/**
 * An item's place in `output` counts as its output index.
 */
const completed = (...output: JsonRecord[]) => ({ type: "response.completed", response: { output } });

describe("bytes", () => {
  // The three spaces after `data:` and the numbers from 7 on make any needless encoding visible,
  // since the filter itself writes one space.
  const wellFormed = [created, { type: "response.in_progress" }, added(), delta(), argumentsDone(), done()]
    .map(
      (event, number) => `event: x\ndata:   ${JSON.stringify({ sequence_number: number + 7, ...event })}\n\n`,
    )
    .join("");

  test("a stream without faults stays as it is, however it is cut", () => {
    // Besides good events, this has a comment, data that is empty or no JSON object, a line
    // shorter than `data:` and an end without a line feed.
    const text = `: héllo\n${wellFormed}data: [DONE]\ndata:\ndata: {broken\nda\nlast line 🙂`;
    for (const cut of [1, 2, 3, 7, 100, 1_000]) expect(filtered(text, cut)).toBe(text);
  });

  test("a line ends with a line feed alone", () => {
    // `\r\n` becomes `\n`, while the lone `\r` between `a` and `b` is no line end and stays.
    const text = wellFormed.replaceAll("\n", "\r\n");
    for (const cut of [1, 5, 1_000]) expect(filtered(`${text}a\rb`, cut)).toBe(`${wellFormed}a\rb`);
  });

  test("lines that are no events pass also among repaired ones", () => {
    // The second `created` loses its data line together with the line feed; its `event:` line and
    // the blank line remain.
    const text = `event: a\ndata: ${JSON.stringify(created)}\n\n`;
    expect(filtered(`${text}${text}data: [1]\n`)).toBe(`${text}event: a\n\ndata: [1]\n`);
  });
});

describe("repairs", () => {
  // Each row has a name, the events sent and the outline expected. In the row about the final
  // list, `delta(1)` is held back because index 1 is unannounced. `completed` skips the message at
  // place 0 and finds the call at place 1, so the announcement, the delta, the end and `completed`
  // itself go out as 1 to 4, after `created` with 0.
  test.each<[string, JsonRecord[], string[]]>([
    [
      "a second announcement of the answer",
      [created, created, delta(9), added(9)],
      ["created", "output_item.added 9", "function_call_arguments.delta 9"],
    ],
    [
      "an item announced twice, arguments after their end",
      [created, added(), added(), delta(), argumentsDone(), delta(), argumentsDone(), done(), done()],
      [
        "created",
        "output_item.added 0",
        "function_call_arguments.delta 0",
        "function_call_arguments.done 0",
        "output_item.done 0",
        "output_item.done 0",
      ],
    ],
    [
      "a call that only the final list tells of",
      [created, delta(1), completed({ type: "message" }, call)],
      [
        "created",
        "output_item.added 1",
        "function_call_arguments.delta 1",
        "output_item.done 1",
        "completed",
      ],
    ],
    [
      "a call that was announced and never closed",
      [created, added(), completed(call)],
      ["created", "output_item.added 0", "output_item.done 0", "completed"],
    ],
    [
      "arguments of a turn that stopped",
      [created, delta(), { type: "response.failed" }],
      ["created", "failed"],
    ],
    [
      "a body that just ends",
      [created, delta(), delta(1)],
      ["created", "function_call_arguments.delta 0", "function_call_arguments.delta 1"],
    ],
    [
      "raw reasoning that repeats a summary",
      [
        { type: "response.reasoning_summary_part.added", item_id: "r" },
        { type: "response.reasoning_text.delta", item_id: "r" },
        { type: "response.reasoning_text.delta", item_id: "other" },
      ],
      ["reasoning_summary_part.added", "reasoning_text.delta"],
    ],
  ])("%s", (_, events, expected) => expect(outline(through(...events))).toEqual(expected));

  test("a call that its arguments announce", () => {
    // The delta waits until the `done` event brings a name. No `call_id` is known by then, so the
    // item id `fc` serves as both.
    const [, announcement, ...rest] = through(created, delta(), argumentsDone({ name: "read" }));
    expect(announcement).toEqual({
      type: "response.output_item.added",
      output_index: 0,
      item: {
        id: "fc",
        type: "function_call",
        status: "in_progress",
        arguments: "",
        call_id: "fc",
        name: "read",
      },
      sequence_number: 1,
    });
    expect(rest.map((event) => event.sequence_number)).toEqual([2, 3]);
  });

  test("a call without id and status gets them and keeps its number", () => {
    const item = { type: "function_call", call_id: "call", name: "read" };
    const [, , event] = through(created, added(), done(0, item));
    expect(event).toMatchObject({ item: { ...item, id: "call", status: "completed" }, sequence_number: 2 });
    // A status of null counts as given, so only the id is filled in.
    const [, , kept] = through(created, added(), done(0, { ...item, status: null }));
    expect(kept).toMatchObject({ item: { id: "call", status: null } });
  });

  test("the numbers go on after texts that were passed unread", () => {
    // Text deltas pass unparsed until something changes. The repeated `created` makes the filter
    // read the second delta's number, 2, so the third text gets 3 and the item 4.
    const text = { type: "response.output_text.delta", output_index: 0, delta: "data: " };
    expect(outline(through(created, text, text, created, text, added(1)))).toHaveLength(5);
  });

  test("a stream without numbers gets them from the first change on", () => {
    // Encoded by hand, because `through` would add numbers. The dropped second `added` starts the
    // numbering, and the delta gets 0 + 1.
    const lines = [created, added(), added(), delta()].map((event) => `data: ${JSON.stringify(event)}\n\n`);
    const numbers = dataOf(filtered(lines.join(""))).map((event) => event.sequence_number);
    expect(numbers).toEqual([undefined, undefined, 1]);
  });

  test("calls that are never announced are held back up to 16 MiB in all", () => {
    // Each held event takes slightly over 1,000,000 characters, whether in its arguments or its
    // item id. Sixteen fit into 16,777,216; the seventeenth doesn't, and nothing is kept after it.
    const long = "x".repeat(1_000_000);
    const stream = new ResponsesStream();
    for (let index = 0; index < 30; index++) {
      stream.handle(argumentsDone({ arguments: long }));
      stream.handle({ ...delta(index), item_id: long });
    }
    expect(stream.drain()).toHaveLength(16);
  });
});
