/*
 * Lays one unusual choice at a time over a valid chunk and checks whether the schema accepts it.
 */
import { expect, it } from "vitest";
import { OpenAIChatCompletionChunk } from "./chat-completion-answer.ts";

/**
 * The spread comes last, so an explicit `finish_reason: undefined` replaces the null default.
 */
const chunk = (choice: object) => ({
  id: "c_1",
  object: "chat.completion.chunk",
  created: 1,
  model: "practice",
  choices: [{ index: 0, delta: {}, finish_reason: null, ...choice }],
});

// "tired" passes as plain text in the `FinishReason` union; a tool call piece may omit anything
// but `index`.
it.each([
  ["a reason to stop that has no name yet", { finish_reason: "tired" }, true],
  ["no reason to stop, though null would do", { finish_reason: undefined }, false],
  ["a speaker other than the assistant", { delta: { role: "user" } }, false],
  ["a piece of a tool call", { delta: { tool_calls: [{ index: 0, function: { arguments: "{" } }] } }, true],
  ["a piece that doesn't say of which call", { delta: { tool_calls: [{ id: "call_1" }] } }, false],
])("reads a chunk with %s", (_, choice, accepted) => {
  expect(OpenAIChatCompletionChunk.read(chunk(choice)).ok).toBe(accepted);
});
