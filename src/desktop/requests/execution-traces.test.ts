/*
 * Calls the execution trace handlers directly, with nobody signed in, on traces that the real
 * writer has recorded. The first test is one long story whose steps build on each other: recording
 * goes on, two traces are written, then they are listed, read and cleared. The table after it
 * holds parameters that must be refused before they have any effect.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { temporaryStore } from "../../host/files/temporary-folder.fixture.ts";
import { resolveMemoryScope } from "../../host/memory/memory-scope.ts";
import { openExecutionTraceWriter } from "../../host/traces/trace-writer.ts";
import { setLanguage } from "../../shared/language/ui-language.ts";
import type { JsonRecord } from "../../shared/text/json-values.ts";
import { executionTraceRequests } from "./execution-traces.ts";

let root: string;
// A fresh store for each test; the scope of the foreign trace is resolved against this root.
beforeEach(() => {
  root = temporaryStore();
});
// The refusal test switches to English, which would otherwise leak into later tests.
afterEach(() => {
  setLanguage("pt-BR");
});

/**
 * Made once, before beforeEach first runs, so building the table mustn't depend on a store.
 */
const requests = executionTraceRequests({ auth: { validatedSessionUser: () => null } });
/**
 * Passes params alone, so the third parameter of "clear" falls back to them.
 */
const ask = (method: string, params: JsonRecord = {}) => {
  const answer = requests[`app/executionTrace/${method}` as keyof typeof requests];
  return answer(params) as JsonRecord;
};

/**
 * Writes a trace with a single event and returns its id, or "" if no writer was opened. Recording
 * has to be on first. An owner ties the trace to that account's memory scope.
 */
function recordTurn(sessionId: string, owner?: { scopeId: string; workspace: string }): string {
  const projectMemory = () => owner;
  const writer = openExecutionTraceWriter({ sessionId, turnId: "turn", projectMemory });
  writer?.write({ kind: "turn", phase: "completed", outcome: "success" });
  writer?.close();
  return writer?.traceId ?? "";
}

test("the inspector switches recording on, reads what it may see, and clears all", () => {
  expect(ask("list")).toEqual({
    items: [],
    config: { enabled: false, capturePrompts: false, captureBodies: false },
  });
  const recording = { enabled: true, capturePrompts: true, captureBodies: false };
  // The patch names two flags, and the answer holds all three: captureBodies keeps its value.
  expect(ask("configure", { patch: { enabled: true, capturePrompts: true } })).toEqual({ config: recording });
  const mine = recordTurn("mine");
  const scope = resolveMemoryScope(root, { endpoint: "https://gateway.test", userId: "ada" });
  const foreign = recordTurn("hers", { scopeId: scope?.id ?? "", workspace: scope?.workspace ?? "" });

  // Two traces were written, but only the one without an owner is listed.
  expect(ask("list")).toMatchObject({ items: [{ traceId: mine, outcome: "success" }], config: recording });
  expect(ask("list", { sessionId: "other" })).toMatchObject({ items: [] });
  // An id in capitals finds the same trace, because the handler lowers it.
  expect(ask("read", { traceId: mine.toUpperCase(), limit: 1 })).toMatchObject({
    events: [{ kind: "turn" }],
  });
  expect(() => ask("read", { traceId: foreign })).toThrow("unavailable");
  expect(() => ask("clear", { sessionId: "mine" })).toThrow();
  // The third argument is what was sent before it became a record; a bare string mustn't count as
  // "no parameters".
  expect(() => requests["app/executionTrace/clear"]({}, {}, "all of them")).toThrow();
  // Clearing takes the traces and leaves the recording flags as they were.
  ask("clear");
  expect(ask("list")).toMatchObject({ items: [], config: recording });
});

// Mostly values just past a rule: 513 characters where 512 are allowed, a limit of 1.5 that isn't
// whole. One unknown flag spoils a patch even though its other flag is valid.
test.each<[string, JsonRecord]>([
  ["list", { offset: 20_001 }],
  ["list", { limit: 101 }],
  ["list", { limit: 1.5 }],
  ["list", { sessionId: "  " }],
  ["list", { sessionId: "x".repeat(513) }],
  ["read", { traceId: "0".repeat(32) }],
  ["configure", { patch: {} }],
  ["configure", { patch: { enabled: true, more: true } }],
  ["configure", { patch: { enabled: 1 } }],
])("%s refuses %j", (method, params) => {
  setLanguage("en");
  expect(() => ask(method, params)).toThrow("Invalid execution inspector parameters.");
});
