/*
 * Checks how `agentMcpToolResult` turns connector content into items for a model: one table covers
 * single items, and a separate case covers a result with structured data but no content.
 */
import { expect, test } from "vitest";
import { agentMcpToolResult } from "./agent-result.ts";

const text = (words: string) => ({ type: "text", text: words });
const uri = "file:///a";

// Each row pairs an item with its expected form. Extra fields such as `annotations` disappear, and
// `image/jpg` becomes `image/jpeg`.
test.each([
  [{ ...text("hi"), annotations: { priority: 1 } }, text("hi")],
  [
    { type: "image", data: "AA==", mimeType: "image/jpg" },
    { type: "image", data: "AA==", mimeType: "image/jpeg" },
  ],
  [
    { type: "image", data: "AA==", mimeType: "image/svg+xml" },
    text("[Content that can't be shown here: image/svg+xml]"),
  ],
  [
    { type: "audio", data: "AA==", mimeType: "audio/wav" },
    text("[Content that can't be shown here: audio/wav]"),
  ],
  [{ type: "resource", resource: { uri, text: "inside" } }, text(`${uri}\ninside`)],
  [
    { type: "resource", resource: { uri, blob: "AA==", mimeType: "image/png" } },
    { type: "image", data: "AA==", mimeType: "image/png" },
  ],
  [{ type: "resource_link", uri, name: "a" }, text(`a\n${uri}`)],
])("a model is given only what it can take: %j", (item, expected) => {
  // Comparing the whole result also proves that no other key is added.
  expect(agentMcpToolResult({ content: [item] })).toEqual({ content: [expected] });
});

test("a result that is structured alone is read all the same", () => {
  const structuredContent = { degrees: 33 };
  expect(agentMcpToolResult({ content: [], structuredContent }).content).toEqual([text('{"degrees":33}')]);
});
