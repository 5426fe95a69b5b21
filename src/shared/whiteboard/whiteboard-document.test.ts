/*
 * Tests the whiteboard parsers and the applying of edits, without any storage. The small builders
 * below make valid blocks, and each test overrides just the members it is about, so a refusal
 * comes from that change alone.
 */
import { expect, test } from "vitest";
import {
  applyWhiteboardOperations,
  emptyWhiteboard,
  parseWhiteboardBlock,
  parseWhiteboardDocument,
  parseWhiteboardOperations,
  parseWhiteboardPath,
  type WhiteboardBlock,
} from "./whiteboard-document.ts";

const node = (key: string, more = {}) => ({ key, label: key, ...more });
const flow = (more = {}) => ({
  id: "f",
  type: "flow_diagram",
  title: "",
  nodes: [node("a"), node("b")],
  edges: [{ from: "a", to: "b" }],
  ...more,
});
/**
 * A single actor and no steps are enough for a valid sequence, unlike a flow diagram, which needs
 * a node.
 */
const sequence = (more = {}) => ({
  id: "s",
  type: "sequence",
  title: "",
  actors: { a: "A" },
  steps: [],
  ...more,
});
const note = (id: string, text = ""): WhiteboardBlock => ({ id, type: "markdown", text });
const code = "invalid";

test("valid blocks come back as they are", () => {
  for (const block of [
    note("a.b_c-1", "# A\n\tb\r\n"),
    { id: "c", type: "code", path: "src/a b.ts", label: "x" },
    flow({ direction: "down" }),
    sequence({ steps: [{ from: "a", to: "a", label: "x" }] }),
  ]) {
    // Equality also shows that optional members stay absent and that tabs and line breaks in
    // Markdown survive.
    expect(parseWhiteboardBlock(block)).toEqual(block);
  }
});

// The reserved actor comes from JSON.parse because that makes "__proto__" a member of its own; in
// an object literal it would set the prototype and the actors would be empty.
test.each([
  ["an id that starts with a hyphen", note("-a")],
  ["a reserved id", note("constructor")],
  ["a control character", note("a", "\u0007")],
  ["an unknown member", { ...note("a"), more: 1 }],
  ["an unknown kind", { id: "a", type: "image" }],
  ["a label of two lines", { id: "a", type: "code", path: "a", label: "a\nb" }],
  ["no nodes", flow({ nodes: [], edges: [] })],
  ["the same node twice", flow({ nodes: [node("a"), node("a")], edges: [] })],
  ["an edge to nowhere", flow({ edges: [{ from: "a", to: "c" }] })],
  ["no actors", sequence({ actors: {} })],
  ["a reserved actor", sequence({ actors: JSON.parse('{"__proto__": "x"}') })],
  [
    "33 actors",
    sequence({ actors: Object.fromEntries(Array.from({ length: 33 }, (_, index) => [`a${index}`, ""])) }),
  ],
  ["a step to nowhere", sequence({ steps: [{ from: "a", to: "b", label: "" }] })],
])("refused: %s", (_, block) => {
  expect(() => parseWhiteboardBlock(block)).toThrow(expect.objectContaining({ code }));
});

test("paths stay inside the workspace", () => {
  // Dots are refused only when they are a whole part of the path, so ".env" and "..x" pass.
  expect(parseWhiteboardPath("src/.env/..x")).toBe("src/.env/..x");
  for (const path of ["/a", "a/", "a//b", "./a", "a/../b", "c:/a", "a\\b", " a", "a\u00a0", ""]) {
    expect(() => parseWhiteboardPath(path)).toThrow(expect.objectContaining({ code }));
  }
});

test("operations apply together and in order, or not at all", () => {
  const operations = parseWhiteboardOperations([
    { type: "title", title: "T" },
    { type: "upsert", block: note("a", "1") },
    { type: "upsert", block: note("b") },
    { type: "upsert", block: note("a", "2") },
    { type: "remove", id: "nowhere" },
  ]);
  // The second upsert of "a" replaces the first in its place, removing an absent id changes
  // nothing, and five operations raise the revision once, from 0 to 1.
  const board = applyWhiteboardOperations(emptyWhiteboard("s"), operations, 5);
  expect(board).toEqual({
    version: 1,
    sessionId: "s",
    revision: 1,
    updatedAt: 5,
    title: "T",
    blocks: [note("a", "2"), note("b")],
  });
  expect(parseWhiteboardDocument(JSON.parse(JSON.stringify(board)))).toEqual(board);

  // With the two blocks on the board these make 65, one over the limit, though 63 alone would fit.
  const many = Array.from({ length: 63 }, (_, index) => ({
    type: "upsert" as const,
    block: note(`n${index}`),
  }));
  expect(() => applyWhiteboardOperations(board, many)).toThrow(expect.objectContaining({ code }));
  // Each text is within its own limit, but five times 60000 characters exceed the 262144 bytes of
  // one edit.
  const large = ["x", "y", "z", "w", "v"].map((id) => ({
    type: "upsert" as const,
    block: note(id, id.repeat(60_000)),
  }));
  expect(() => parseWhiteboardOperations(large)).toThrow(expect.objectContaining({ code }));
  // In turn: no operations, 189 where 128 are allowed, an unknown type, and no list at all.
  for (const list of [[], many.concat(many, many), [{ type: "clear" }], {}]) {
    expect(() => parseWhiteboardOperations(list)).toThrow(expect.objectContaining({ code }));
  }
});
