/*
 * Checks what the tool and filter schemas accept, refuse and fill in. Wire objects go through
 * `read` and model objects through `write`; `result` turns either outcome into its value or the
 * word "refused", so one comparison covers both. The table tries single tools against the
 * `ToolDefinition` union, and the tests after it cover filters and defaults.
 */
import { expect, test } from "vitest";
import type { Parsed } from "../../lib/schema.ts";
import { FileSearchCompoundFilter, Seven, ToolDefinition } from "./agent-tools.ts";
import { CompoundFilter } from "./filters.ts";

const result = (parsed: Parsed<unknown>) => (parsed.ok ? parsed.value : "refused");

// Expected values have camelCase keys and lack what the matching form doesn't declare, such as
// `container`. A server with an id alone fails `Three1`, which needs a label, and is read by
// `Three2`.
test.each([
  ["bare file search", { type: "file_search" }, { type: "file_search" }],
  [
    "file search without stores yet",
    { type: "file_search", vector_store_ids: [] },
    { type: "file_search", vectorStoreIds: [] },
  ],
  // Each of these would otherwise pass as the bare tool and lose its stores.
  ["a store that is no text", { type: "file_search", vector_store_ids: [7] }, "refused"],
  ["stores that are null", { type: "file_search", vector_store_ids: null }, "refused"],
  [
    "a bad limit beside good stores",
    { type: "file_search", vector_store_ids: ["a"], max_num_results: 1.5 },
    "refused",
  ],
  ["settings of a bare tool", { type: "code_interpreter", container: "c" }, { type: "code_interpreter" }],
  [
    "server with label and id",
    { type: "mcp", server_label: "a", mcp_server_id: "b" },
    { type: "mcp", serverLabel: "a", mcpServerId: "b" },
  ],
  ["server with id alone", { type: "mcp", mcp_server_id: "b" }, { type: "mcp", mcpServerId: "b" }],
  ["server without a name", { type: "mcp", server_url: "https://a.example" }, "refused"],
])("tool: %s", (_, wire, expected) => expect(result(ToolDefinition.read(wire))).toEqual(expected));

test("file search with a filter that could not be read is not sent back without its stores", () => {
  const stored = ToolDefinition.read({
    type: "file_search",
    vector_store_ids: ["a"],
    filters: { type: "near", key: "place", value: "here" },
  });
  expect(result(stored)).toMatchObject({ vectorStoreIds: ["a"], filters: { isUnknown: true } });
  // The unknown filter keeps `ToolDefinition4` from writing this. The form without settings must
  // then refuse it as well, because `vectorStoreIds` is set; otherwise only the type would be
  // sent.
  expect(result(ToolDefinition.write(result(stored) as never))).toBe("refused");
});

test("filters nest, and only those of agents put up with one that can't be read", () => {
  const good = {
    type: "and",
    filters: [
      { type: "eq", key: "a", value: "x" },
      { type: "or", filters: [{ type: "gt", key: "b", value: 3 }] },
    ],
  };
  // "near" sits two compounds deep, so its refusal must travel up through both levels.
  const strange = { type: "or", filters: [{ type: "and", filters: [{ type: "near", key: "c", value: 1 }] }] };
  for (const model of [CompoundFilter, FileSearchCompoundFilter])
    expect(result(model.read(good))).toEqual(good);
  expect(result(CompoundFilter.read(strange))).toBe("refused");
  expect(result(FileSearchCompoundFilter.read(strange))).toMatchObject({
    filters: [{ type: "and", filters: [{ type: "UNKNOWN", raw: { type: "near" } }] }],
  });
});

test("a memory store is read-only unless said otherwise, in what is sent too", () => {
  const sent = Seven.write({
    type: "shell",
    environment: { type: "container_auto", memoryStores: [{ storeId: "a", label: "b" }] },
  });
  // The store was given without `access`; `write` adds the default, so "read_only" is sent
  // explicitly.
  expect(result(sent)).toMatchObject({
    environment: { memory_stores: [{ store_id: "a", access: "read_only" }] },
  });
});
