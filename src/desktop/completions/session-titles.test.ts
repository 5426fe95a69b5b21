import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type Gateway, startGateway } from "../../../stand-ins/gateway/gateway.ts";
import { temporaryStore } from "../../host/files/temporary-folder.fixture.ts";
import { setSessionName } from "../../host/sessions/kept/session-names.ts";
import { claimRegistryEntry, getEntry } from "../../host/sessions/registry-store.ts";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { sessionTitles } from "./session-titles.ts";
import { titleFrom } from "./title.ts";

let root: string;
let gateway: Gateway;
const renamed = vi.fn();
/**
 * Made once for all tests, as is the mock, whose calls are therefore cleared before each test. The
 * store and the gateway are new each time.
 */
const { hear } = sessionTitles({ sessionsChanged: renamed });

beforeEach(async () => {
  setLanguage("en");
  renamed.mockClear();
  root = temporaryStore();
  gateway = await startGateway();
  choose("practice");
});
afterEach(async () => {
  await gateway.close();
});

const OWN_MODEL = "user-atlas-d2211c65/atlas-1";

/** Makes it the usual model. */
function choose(model: string): void {
  const settings = { baseUrl: gateway.baseUrl, apiKey: "practice", model };
  writeFileSync(join(root, "settings.json"), JSON.stringify(settings));
}

const PROMPT = "Find out why the invoices of March are sent twice to some customers, then mend it";

/**
 * The whole prompt stands only in the session file; the registry has the shortened title. A
 * request that contains PROMPT shows that the file was read.
 */
function begin(id: string, more: object = {}): void {
  const file = join(root, `${id}.jsonl`);
  const message = { role: "user", content: [{ type: "text", text: PROMPT }] };
  writeFileSync(file, `{"type":"session"}\n${JSON.stringify({ type: "message", id: "m", message })}\n`);
  const raw = { ompSessionFile: file };
  claimRegistryEntry(id, {
    cwd: root,
    title: "Find out why…",
    createdAt: 1,
    updatedAt: 1,
    raw,
    ...more,
  });
}
/**
 * Reports the end of a turn, the moment at which a session may be named.
 */
const finish = (id: string) =>
  hear?.({ kind: "agent-event", key: id, event: { type: "status", status: "done" } });
const asked = () => gateway.requests.length;

test("a session is named once, after the whole of what was asked first", async () => {
  begin("s");
  // A remote host may say so without end.
  for (let times = 0; times < 50; times++) finish("s");
  // Fifty reports lead to one new name.
  await vi.waitFor(() => expect(renamed).toHaveBeenCalledOnce());
  expect(getEntry("s")?.title).toBe("Find out why the invoices of");
  expect(gateway.requests[0]?.body.toString()).toContain(PROMPT);
  // Neither a session that already has its name nor a key without a registry entry causes another
  // request.
  finish("s");
  finish("a draft");
  expect(asked()).toBe(1);
});

test("a name of the person's own stands, also when it comes while the model thinks", async () => {
  begin("named");
  setSessionName("named", "Mine");
  begin("child", { subagent: { runId: "r", parentSessionId: "s", parentTurnId: "t" } });
  begin("private", { model: OWN_MODEL });
  // None of these may ask: one has the person's name, one belongs to a subagent and one uses the
  // person's own provider. The single request awaited below is that of “later”.
  for (const id of ["named", "child", "private"]) finish(id);
  begin("later");
  // The delayed answer leaves time to set a name while the request is under way.
  gateway.play({ route: "/responses", waitHead: 50 });
  finish("later");
  await vi.waitFor(() => expect(asked()).toBe(1));
  setSessionName("later", "Mine too");
  await vi.waitFor(() => expect(gateway.requests[0]?.open).toBe(false));
  // That nothing happens can't be waited for, so a wrong renaming gets 20 ms to show itself.
  await new Promise((settled) => setTimeout(settled, 20));
  expect(renamed).not.toHaveBeenCalled();
  expect(getEntry("later")?.title).toBe("Find out why…");
});

test("what one's own provider is asked stays there, also when it is only the usual one", async () => {
  choose(OWN_MODEL);
  begin("private");
  // This session names a harness of its own, so the usual model doesn't keep it from being named
  // through the gateway.
  begin("cloud", { harness: "vorq-cloud" });
  for (const id of ["private", "cloud"]) finish(id);
  await vi.waitFor(() => expect(renamed).toHaveBeenCalledOnce());
  // Only requests with the prompt count; others, such as one for the list of models, would say
  // nothing about where the prompt went.
  const sent = gateway.requests.filter(({ body }) => body.toString().includes(PROMPT));
  expect([sent.length, getEntry("private")?.title]).toEqual([1, "Find out why…"]);
});

test("what is no name is tried again after the next turn", async () => {
  begin("s");
  // An answer of several lines is no title.
  gateway.play({ route: "/responses", body: { output_text: "I can't help with that.\nSorry." } });
  finish("s");
  // waitFor repeats the whole callback, so turns keep ending until one of them leads to a name.
  await vi.waitFor(() => {
    finish("s");
    expect(renamed).toHaveBeenCalledOnce();
  });
});

test("a name that never comes is asked for ten times, however often a host tells the end of a turn", async () => {
  begin("nameless");
  // Far more bad answers than the ten attempts allowed, so it is the limit that ends the asking
  // and not a good answer.
  gateway.play({ route: "/responses", body: { output_text: "I can't help with that.\nSorry." }, times: 100 });
  await vi.waitFor(() => {
    finish("nameless");
    expect(asked()).toBe(10);
  });
  // Spread over time, so that an eleventh request would have a chance to arrive before the count
  // is checked again.
  for (let times = 0; times < 20; times++) {
    await delay(10);
    finish("nameless");
  }
  expect(asked()).toBe(10);
});

// Outer quotes and the final full stop go, inner quotes stay. The limit of 60 counts whole
// characters: 60 emoji pass although they are 120 UTF-16 units, and 61 letters don't.
test.each([
  [' “Fix the "login" page”. ', 'Fix the "login" page'],
  ['Run "npm test".', 'Run "npm test"'],
  ["Two  blanks\tand a tab", "Two blanks and a tab"],
  ["Rename `total` to `sum`", "Rename total to sum"],
  ["A line\n", ""],
  ["An answer that goes on…", ""],
  ["😀".repeat(60), "😀".repeat(60)],
  ["x".repeat(61), ""],
  ['". "', ""],
])("%j names a conversation %j", (answer, title) => expect(titleFrom(answer)).toBe(title));
