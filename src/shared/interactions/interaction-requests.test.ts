/*
 * Checks which question and permission cards the two normalizers accept, and with which reason
 * they refuse the others. Small builders make a sound card, each table row spoils one detail of
 * it, and the outcome is compared as a single word. Further tests look at the returned value
 * itself, at the byte budget that a request's texts share, and at the identity that a refusal
 * carries.
 */
import { describe, expect, test } from "vitest";
import { normalizePermissionRequest, normalizeQuestionRequest } from "./interaction-requests.ts";

const ids = { id: "i", sessionID: "s" };
const question = { question: "Which?", header: "", options: [{ label: "a", description: "" }] };
/**
 * `fields` changes the only question, `more` the request around it.
 */
const asked = (fields: object = {}, more: object = {}) => ({
  ...ids,
  questions: [{ ...question, ...fields }],
  ...more,
});
const permission = (fields: object = {}) => ({
  ...ids,
  tool: "bash",
  title: "Run",
  description: "",
  resources: ["ls"],
  grantKey: "bash",
  ...fields,
});
const outcome = (result: { ok: boolean; reason?: string }) => (result.ok ? "ok" : result.reason);

describe("questions", () => {
  // Too many questions or options give "limit", but a question's text over its own limit gives
  // "invalid" as long as shared bytes remain. Limits count UTF-8 bytes: 4096 times "é" is exactly
  // 8192.
  test.each<[string, unknown, string]>([
    ["a sound one", asked(), "ok"],
    ["none", { ...ids, questions: [] }, "invalid"],
    ["nine", { ...ids, questions: Array(9).fill(question) }, "limit"],
    ["33 options", asked({ options: Array(33).fill(question.options[0]) }), "limit"],
    ["an option without a label", asked({ options: [{ label: "", description: "" }] }), "invalid"],
    ["options alone", asked({ question: "" }), "ok"],
    ["nothing at all", asked({ question: "", options: [] }), "invalid"],
    ["a yes that is a text", asked({ multiple: "true" }), "invalid"],
    ["a text at its limit", asked({ question: "é".repeat(4096) }), "ok"],
    ["a text over it", asked({ question: `${"é".repeat(4096)}a` }), "invalid"],
    ["a tool call without its message", asked({}, { tool: { messageID: "", callID: "c" } }), "ok"],
    ["a tool call without its id", asked({}, { tool: { messageID: "m", callID: "" } }), "limit"],
    ["a tool that is null", asked({}, { tool: null }), "invalid"],
  ])("%s", (_name, candidate, expected) => {
    expect(outcome(normalizeQuestionRequest(candidate))).toBe(expected);
  });

  test("only yes is written down, and a question without choices can always be answered", () => {
    const result = normalizeQuestionRequest(asked({ options: [], multiple: false, custom: false }));
    expect(result).toMatchObject({ ok: true, identity: ids });
    expect(result.ok && result.value.questions).toEqual([
      { question: "Which?", header: "", options: [], custom: true },
    ]);
  });

  test("all texts of a request share one limit", () => {
    // The two ids take 1024 bytes and the first seven questions 57,344, which leaves 7168 of
    // 65,536 for the last one. With 7169 it is refused; a refused text uses up no bytes, so the
    // rest isn't 0 and the reason is "invalid", not "limit".
    const id = "i".repeat(512);
    const request = (last: number) => ({
      id,
      sessionID: id,
      questions: [8192, 8192, 8192, 8192, 8192, 8192, 8192, last].map((length) => ({
        question: "q".repeat(length),
        header: "",
        options: [],
      })),
    });
    expect(outcome(normalizeQuestionRequest(request(8192 - 1024)))).toBe("ok");
    expect(outcome(normalizeQuestionRequest(request(8192 - 1023)))).toBe("invalid");
  });
});

describe("permissions", () => {
  // Here a missing or empty required text, such as the tool or a resource, counts as "limit",
  // unlike in a question.
  test.each<[string, unknown, string]>([
    ["a sound one", permission(), "ok"],
    ["without its tool", permission({ tool: undefined }), "limit"],
    ["without words", permission({ title: "" }), "invalid"],
    ["an empty resource", permission({ resources: [""] }), "limit"],
    ["another lifetime", permission({ lifetime: "session" }), "invalid"],
    ["a call without an id", permission({ call: { callID: "" } }), "limit"],
    ["a subagent", permission({ subagent: { runId: "r", name: "code-reviewer2" } }), "ok"],
    ["a plugin's subagent", permission({ subagent: { runId: "r", name: "kit@market:reviewer" } }), "ok"],
    ["a misnamed subagent", permission({ subagent: { runId: "r", name: "code--reviewer" } }), "invalid"],
  ])("%s", (_name, candidate, expected) => {
    expect(outcome(normalizePermissionRequest(candidate))).toBe(expected);
  });

  test("keep what was given and nothing else", () => {
    // The empty `call` has to survive as an empty object, while the unknown field `more` is
    // dropped.
    const given = permission({ lifetime: "view", call: {} });
    expect(normalizePermissionRequest({ ...given, more: 1 })).toEqual({
      ok: true,
      identity: ids,
      value: given,
    });
  });
});

test("a refusal names the card as far as it is known", () => {
  const hostile = {
    ...ids,
    // Throws an ordinary error, which becomes "invalid". Both ids are read before the questions,
    // so the refusal can still name the card.
    get questions() {
      throw new Error("no");
    },
  };
  expect(normalizeQuestionRequest(hostile)).toEqual({ ok: false, reason: "invalid", identity: ids });
  for (const candidate of [
    null,
    [],
    7,
    "x",
    { id: "", sessionID: "s" },
    { id: "i".repeat(513), sessionID: "s" },
  ]) {
    // No identity is returned unless both ids are sound; 513 bytes is one too many.
    expect(normalizePermissionRequest(candidate)).toEqual({ ok: false, reason: "invalid" });
  }
});
