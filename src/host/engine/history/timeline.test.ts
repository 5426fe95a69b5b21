import { afterEach, expect, test } from "vitest";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import type { JsonRecord } from "../../../shared/text/json-values.ts";
import { RpcError } from "../../harness/child/child-channel.ts";
import { TestEngine } from "../test-engine.fixture.ts";

setLanguage("en");
let host: TestEngine;
afterEach(() => host.close());

const said = (text: string) => ({ role: "user", content: text });

/** Answers page after page; what is no page is thrown. */
async function readPages(...pages: unknown[]) {
  host = new TestEngine();
  const { id, child } = await host.idle();
  const asked: unknown[] = [];
  child.answer("get_messages_page", ({ cursor }) => {
    asked.push(cursor);
    const page = pages.shift();
    if (page instanceof Error) throw page;
    return page as JsonRecord;
  });
  const { entries, historyUnavailable } = await host.engine.timeline(id);
  return { asked, texts: entries.map((entry) => "text" in entry && entry.text), historyUnavailable };
}

test("pages are read to the last one, and anew when the history changes between them", async () => {
  const stale = new RpcError("changed", "stale_cursor");
  const first = { messages: [said("one")], nextCursor: "a" };
  expect(
    await readPages(first, stale, first, { nextCursor: "b" }, { messages: [said("two")], nextCursor: "" }),
  ).toEqual({
    asked: [undefined, "a", undefined, "a", "b"],
    texts: ["one", "two"],
    historyUnavailable: undefined,
  });
});

test.each<[string, unknown[]]>([
  ["changes again and again", Array(2).fill(new RpcError("changed", "stale_cursor"))],
  ["is busy", [new RpcError("busy", "session_busy")]],
  ["has too long a page", [{ messages: Array(201).fill(said("x")) }]],
  ["has too large a record", [{ messages: [said("x".repeat(8 * 1024 * 1024))] }]],
  ["never ends", Array(200).fill({ nextCursor: "more" })],
])("a history that %s is reported as unavailable", async (_, pages) => {
  expect(await readPages(...pages)).toMatchObject({ texts: [], historyUnavailable: true });
});

test("what a session used is counted from its history when it was not there to count", async () => {
  host = new TestEngine();
  const { id, child } = await host.idle(["one", "two"]);
  const total = { usage: { totalTokens: 30, inputTokens: 10 } };
  expect(await host.engine.timeline(id)).toMatchObject(total);
  child.kill();
  expect(await host.engine.timeline(id)).toMatchObject(total);
  (await host.followUp(id)).say("three");
  expect(host.of("usage").at(-1)?.usage.totalTokens).toBe(45);
});

test("a conversation can be read after its model is gone", async () => {
  const offered = async (selector: string) => {
    if (selector === "old/model") throw new Error("not offered");
    return selector;
  };
  host = new TestEngine({}, { resolveModel: offered });
  const { id, child } = await host.idle();
  child.kill();
  host.engine.setModel(id, "old/model");
  expect((await host.engine.timeline(id)).entries).toHaveLength(2);
  expect(host.harness.last.sent("set_model")).toEqual([
    { type: "set_model", provider: "default", modelId: "model" },
  ]);
});
