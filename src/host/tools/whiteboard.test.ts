/*
 * Runs the whiteboard tools against a board held in memory, through the same entry point that a
 * session uses. Each call passes the real argument checks and the real board operations; only the
 * store is replaced.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { setLanguage } from "../../shared/language/ui-language.ts";
import {
  applyWhiteboardOperations,
  emptyWhiteboard,
  parseWhiteboardOperations,
  type WhiteboardDocument,
} from "../../shared/whiteboard/whiteboard-document.ts";
import { executeWhiteboardTool, type WhiteboardToolHost, whiteboardHostTools } from "./whiteboard.ts";

// The refusal in plan mode is translated, and the test below expects its English text.
beforeEach(() => setLanguage("en"));
afterEach(() => setLanguage("pt-BR"));

/**
 * `sessionId` is the stored board's owner, while the caller is always "s". Another value therefore
 * imitates a store that answers with the wrong board.
 */
function board(sessionId = "s") {
  let current: WhiteboardDocument = emptyWhiteboard(sessionId);
  const host: WhiteboardToolHost = {
    read: async () => ({ board: current }),
    apply: async ({ operations }) => {
      current = applyWhiteboardOperations(current, operations);
      return { board: current };
    },
  };
  const context = { sessionId: "s", cwd: "/w", mode: "build" as "build" | "plan" };
  return (name: string, args: unknown, mode: "build" | "plan" = "build") =>
    executeWhiteboardTool(name, args, host, { ...context, mode }, new AbortController().signal);
}

test("the example in the tool's description works as it stands", async () => {
  const description = whiteboardHostTools("build")[1]?.description ?? "";
  // Parses from the first brace to the end, so the description may have no brace before the
  // example and no text after it.
  const example = JSON.parse(description.slice(description.indexOf("{")));
  expect(parseWhiteboardOperations(example.operations)).toHaveLength(3);
  const call = board();
  await call("whiteboard_apply", example);
  const { content } = await call("whiteboard_read", {});
  // Three operations sent in one call raise the revision only once, from 0 to 1.
  expect(JSON.parse(String(content[0]?.text))).toMatchObject({
    untrustedWhiteboardContent: true,
    board: { revision: 1, title: "Request flow", blocks: [{ id: "overview" }, { id: "flow" }] },
  });
});

test("a plan reads only", async () => {
  expect(whiteboardHostTools("plan").map(({ name }) => name)).toEqual(["whiteboard_read"]);
  // The empty arguments would be invalid too; the mode is checked first.
  await expect(board()("whiteboard_apply", {}, "plan")).rejects.toThrow("Plan mode cannot edit");
});

test("refused calls and answers", async () => {
  const operations = [{ type: "title", title: "T" }];
  const call = board();
  // The missing `expectedRevision` passes the key check and is only noticed when the values are
  // parsed.
  await expect(call("whiteboard_apply", { operations })).rejects.toThrow("Invalid whiteboard content.");
  await expect(call("whiteboard_read", { operations })).rejects.toThrow("Invalid whiteboard tool arguments.");
  await expect(call("whiteboard_clear", {})).rejects.toThrow("Unknown whiteboard tool.");
  await expect(board("other")("whiteboard_read", {})).rejects.toThrow("belongs to another conversation");
});
