/*
 * Checks the host tool `read_session_context`, with which the agent of one session asks about the
 * conversation of another. Each test builds an engine with scripted children through
 * `twoSessions`, calls the tool as the caller's child would, and looks at the answer and at the
 * children left behind. The model's part is played by a fixed sentence, so the tests cover access,
 * limits and the life of children, not the quality of an answer.
 */
import { rmSync } from "node:fs";
import { afterEach, expect, test } from "vitest";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import type { JsonRecord } from "../../../shared/text/json-values.ts";
import { RpcError } from "../../harness/child/pending-commands.ts";
import { resolveMemoryScope } from "../../memory/memory-scope.ts";
import type { ScriptedChild } from "../scripted-child.fixture.ts";
import { TestEngine } from "../test-engine.fixture.ts";

// The expected messages below are English texts, so the language must not depend on the machine.
setLanguage("en");
/**
 * Set anew by `twoSessions` and closed after each test, so each test has to call that function
 * first.
 */
let host: TestEngine;
afterEach(() => host.close());

const textOf = (answer: JsonRecord) =>
  String((answer.result as { content: { text: string }[] }).content[0]?.text);

/** One session that knows the colour, and another in the middle of a turn. */
async function twoSessions(options?: ConstructorParameters<typeof TestEngine>[0]) {
  // Whatever the history holds, the extractor gives this sentence. Finding "green" in an answer
  // proves that the read got as far as the extractor.
  host = new TestEngine(options, {
    contextExtractorFor: () => async () => ({ content: "It was painted green." }),
  });
  const source = await host.idle(["paint the door green"]);
  const caller = await host.start({ prompt: "which colour?" });
  // The default id is the source's, so a bare `read()` is the case that should succeed.
  const read = (sessionId = source.id) =>
    caller.child.callHost("read_session_context", { sessionId, query: "colour of the door" });
  return { source, caller, read };
}

test("a session without a child is read by one that lives only as long", async () => {
  const { source, read } = await twoSessions();
  expect(JSON.parse(textOf(await read()))).toMatchObject({
    sessionId: source.id,
    source: "model",
    content: "It was painted green.",
    truncated: false,
  });
  expect(source.child.alive).toBe(true);

  // From here the source has no child. The count taken before the read separates the child opened
  // for it from the two that were there already: exactly one is expected, with the source's
  // conversation, and no longer alive once the answer has come.
  source.child.kill();
  const children = host.harness.children.length;
  expect(textOf(await read())).toContain("painted green");
  const opened = host.harness.children.slice(children);
  expect(opened.map(({ alive, conversation }) => [alive, conversation.id])).toEqual([[false, source.id]]);
});

test("a long history is read from its beginning, and the answer says that it was cut", async () => {
  const { source, read } = await twoSessions();
  const page = Array.from({ length: 200 }, () => ({ role: "user", content: "one more" }));
  // The cursor never becomes null, so only a limit can end this read. It stops after 11 requests,
  // when 11 × 200 = 2200 records have been offered, and the answer still comes, marked as
  // truncated.
  source.child.answer("get_messages_page", () => ({ messages: page, nextCursor: "more" }));
  expect(JSON.parse(textOf(await read()))).toMatchObject({ truncated: true });
  expect(source.child.sent("get_messages_page")).toHaveLength(11);
});

/**
 * Puts something in the way of a read. A returned string is the id to read instead of the
 * source's; any other result is ignored.
 */
type Obstacle = (source: { id: string; child: ScriptedChild }, callerId: string) => unknown;

test.each<[string, Obstacle, string?]>([
  ["the caller itself", (_, callerId) => callerId],
  ["a session that does not exist", () => "nobody"],
  [
    "a subagent's conversation",
    ({ id }) => {
      // Saves the source's entry again with a parent session, which makes it a subagent's
      // conversation while all else stays the same.
      const entry = host.registry.getEntry(id);
      const subagent = { runId: "r", parentSessionId: "p", parentTurnId: "t" };
      if (entry) host.registry.saveRegistry({ [id]: { ...entry, subagent } });
    },
  ],
  ["a session whose conversation file is gone", ({ child }) => rmSync(child.conversation.file)],
  [
    "a child with another conversation",
    ({ child }) => child.answer("get_state", () => ({ sessionId: "other" })),
  ],
  [
    "a session that closes meanwhile",
    ({ id, child }) => child.answer("get_messages_page", () => void host.engine.close(id)),
  ],
  [
    "a busy session",
    ({ child }) =>
      child.answer("get_messages_page", () => {
        // The one refusal with a reason of its own. The code "session_busy" is what counts; the
        // text "busy" is replaced by a message that the agent can act on.
        throw new RpcError("busy", "session_busy");
      }),
    "because the session is busy",
  ],
])("no context of %s", async (_, prepare, reason = "This local task context is unavailable.") => {
  // The obstacle is set up only after both sessions exist, so the refusal comes from the read and
  // not from starting them.
  const { source, caller, read } = await twoSessions();
  const other = prepare(source, caller.id);
  const answer = await read(typeof other === "string" ? other : source.id);
  expect([answer.isError, textOf(answer)]).toEqual([true, expect.stringContaining(reason)]);
});

test("a call that is given up while the child starts leaves nothing running", async () => {
  const { source, caller } = await twoSessions();
  source.child.kill();
  let ready = () => {};
  // Holds the new child in its startup until `ready` is called, which gives the cancellation a
  // moment to arrive in.
  host.harness.onStart = () => new Promise<void>((resolve) => (ready = resolve));
  const args = { sessionId: source.id, query: "colour" };
  // Written as a raw frame because a cancelled call gets no result that could be awaited.
  caller.child.write({ type: "host_tool_call", id: "1", toolName: "read_session_context", arguments: args });
  // The third child, after those of source and caller, is the one being opened for the read.
  // Without this wait the cancellation could come before there was a child to leave behind.
  await expect.poll(() => host.harness.children).toHaveLength(3);
  caller.child.write({ type: "host_tool_cancel", targetId: "1" });
  ready();
  await expect.poll(() => host.harness.last.alive).toBe(false);
  expect(caller.child.sent("host_tool_result")).toEqual([]);
});

test("who reads what belongs to an account belongs to it too, and no other account may", async () => {
  const ada = { endpoint: "https://gateway.test", userId: "ada" };
  const { source, caller, read } = await twoSessions({ projectMemoryAccount: () => ada });
  const foreign = await host.idle();
  const ownerOf = (id: string) => host.registry.getEntry(id)?.projectMemoryScopeId;
  // Both scopes are for the same folder, so only the account tells them apart.
  const scopeOf = (account: typeof ada) => resolveMemoryScope(host.cwd, account)?.id ?? "";
  host.registry.bindSessionMemoryScope(source.id, scopeOf(ada));
  host.registry.bindSessionMemoryScope(foreign.id, scopeOf({ ...ada, userId: "bob" }));
  // The refused read has to come first: it shows that the caller, which has no owner yet, doesn't
  // get one by a failed attempt. The successful read below then binds it to ada's scope. The array
  // is evaluated from left to right, so the owner is looked up after the read has finished.
  expect([textOf(await read(foreign.id)), ownerOf(caller.id)]).toEqual([
    expect.stringContaining("unavailable"),
    undefined,
  ]);
  expect([textOf(await read()), ownerOf(caller.id)]).toEqual([
    expect.stringContaining("green"),
    scopeOf(ada),
  ]);
});
