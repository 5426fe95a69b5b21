/*
 * Streams calls into a draft and checks the arguments and faults that remain. Pieces are only
 * collected as text until `closeAll` closes each part and parses them, so it has to come before
 * the expectations.
 */
import { expect, test } from "vitest";
import { MessageDraft } from "./draft.ts";

test.each([
  ["as usual", '{"path":"a\\n\\"b\\""}'],
  ["encoded twice", JSON.stringify('{"path":"a\\n\\"b\\""}')],
  ["with a line end as it is", '{\n"path":"a\n\\"b\\""}'],
])("a call's arguments are read %s", (_, json) => {
  const draft = new MessageDraft(() => {});
  draft.call("0", "call_1", "read");
  draft.callArguments("0", json);
  draft.closeAll();
  expect(draft.calls()[0]?.arguments).toEqual({ path: 'a\n"b"' });
  expect(draft.faults.size).toBe(0);
});

// `\.` is no JSON escape, so parsing throws. The fault is within the first 60 characters, so the
// excerpt starts at the opening brace.
test("a model is told where its arguments can't be read, since it gets them back as none", () => {
  const draft = new MessageDraft(() => {});
  draft.call("0", "call_1", "grep");
  draft.callArguments("0", String.raw`{"pattern":"price\.total"}`);
  draft.closeAll();
  expect(draft.faults.get("call_1")).toContain(String.raw`: {"pattern":"price\.total`);
});

// No pieces follow for `call_1`, and blank JSON leaves its arguments alone. Those of `call_2` are
// replaced, not merged.
test("arguments that come with the call itself are kept, unless they follow in pieces", () => {
  const draft = new MessageDraft(() => {});
  draft.call("0", "call_1", "read", { path: "a" });
  draft.call("1", "call_2", "read", { path: "b" });
  draft.callArguments("1", '{"path":"c"}');
  draft.closeAll();
  expect(draft.calls().map((call) => call.arguments)).toEqual([{ path: "a" }, { path: "c" }]);
});
