/*
 * Checks the response schemas in both directions against a made-up gateway. One fixture response,
 * built once and shared, is read and written back, then turned into a stream whose events are read
 * one by one. The remaining cases feed in data that the schemas don't describe, to fix where
 * reading is lenient and where it fails. Reading and writing return a result with an ok flag, so
 * failures are checked as values.
 */
import { describe, expect, it } from "vitest";
import { responseEvents, responseOf } from "../../../stand-ins/gateway/answers/responses.ts";
import { ResponseStreamingEvent } from "./response-events.ts";
import { ResponsesCreateRequest } from "./response-request.ts";
import { ResponseObject } from "./responses.ts";

const response = responseOf(
  { reasoning: "They want the time.", text: "One moment.", call: { name: "clock", args: { zone: "UTC" } } },
  {
    model: "practice",
    instructions: "Be brief.",
    tools: [{ type: "function", name: "clock", strict: false, parameters: { type: "object" } }],
  },
);

describe("a response as the gateway sends it", () => {
  it("is read whole, and written as it came", () => {
    const read = ResponseObject.read(response);
    if (!read.ok) throw read.error;
    expect(ResponseObject.write(read.value)).toMatchObject({ ok: true, value: response });
  });

  it("streams only events that the client knows", () => {
    const events = [...responseEvents(response)];
    const read = events.map((event) => ResponseStreamingEvent.read(event));
    // An event that isn't recognised also reads with ok true, but its type becomes "UNKNOWN";
    // comparing the types is what catches it.
    expect(read).toMatchObject(events.map(({ type }) => ({ ok: true, value: { type } })));
  });

  it.each([
    ["of a new kind", { type: "response.telepathy.started", sequence_number: 3, mind_id: "m_1" }],
    ["of a known kind without one of its members", { type: "error", code: "overloaded", message: "Later." }],
    ["that is no record", null],
  ])("lets an event %s arrive whole as unknown, which can't be sent", (_, event) => {
    const read = ResponseStreamingEvent.read(event);
    if (!read.ok) throw read.error;
    expect(read.value).toEqual({ type: "UNKNOWN", raw: event, isUnknown: true });
    // The cast gets the unknown value past the compiler, so that the refusal at run time can be
    // tested.
    expect(ResponseStreamingEvent.write(read.value as never).ok).toBe(false);
  });

  it("keeps the tools that the client doesn't know, and refuses a status that it doesn't", () => {
    const tools = [
      { type: "mcp", server_label: "notes" },
      null,
      { type: "file_search", vector_store_ids: ["vs_1"], filters: { type: "near", key: "place" } },
      { type: "file_search" },
    ];
    // The last file_search lacks its required vector_store_ids, so it falls through to the json
    // member of the union and keeps its wire form, while the one before it is parsed and gets
    // camelCase names.
    expect(ResponseObject.read({ ...response, tools })).toMatchObject({
      value: {
        tools: [
          tools[0],
          null,
          { vectorStoreIds: ["vs_1"], filters: { type: "UNKNOWN", raw: { type: "near", key: "place" } } },
          { type: "file_search" },
        ],
      },
    });
    expect(ResponseObject.read({ ...response, status: "archived" })).toMatchObject({
      error: { issues: [{ path: ["status"] }] },
    });
  });
});

it("asks for a response with its defaults spelt out, and tells null from absent", () => {
  // The given 0 must survive instead of giving way to the default of 64.
  expect(ResponsesCreateRequest.write({ model: "practice", conversation: null, maxToolCalls: 0 })).toEqual({
    ok: true,
    value: {
      model: "practice",
      conversation: null,
      stream: false,
      store: true,
      background: false,
      parallel_tool_calls: true,
      max_tool_calls: 0,
      truncation: "auto",
      service_tier: "auto",
    },
  });
});
