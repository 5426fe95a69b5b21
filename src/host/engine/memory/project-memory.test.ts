/*
 * Checks which sessions with saved project preferences stay reachable, and which running turns are
 * stopped, when the account, the project folder or the preferences change. The tests hand the
 * engine a closure over the shared `account`, so assigning that variable changes what the engine
 * sees at its next lookup, without a new host. Preferences are written through `useMemory`
 * straight into the store; the engine hears of them when a test calls
 * `refreshProjectMemoryConfiguration` or starts another turn. `child.alive` then tells whether the
 * running turn was stopped.
 */
import { renameSync, rmSync, symlinkSync } from "node:fs";
import { afterEach, expect, test, vi } from "vitest";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import { type ProjectMemoryAccount, resolveMemoryScope } from "../../memory/memory-scope.ts";
import { ACCOUNT_WAIT_MS } from "../limits.ts";
import { newSignal } from "../state/turns/turn-run.ts";
import { TestEngine } from "../test-engine.fixture.ts";

setLanguage("en");
let host: TestEngine;
afterEach(() => host.close());

/**
 * Nothing resets this between tests, so a test sets it before it builds its host.
 */
let account: ProjectMemoryAccount | undefined;
const ada = { endpoint: "https://gateway.test", userId: "ada" };

/** The person turns the memory on for the project, and may approve one more preference. */
function useMemory(preference?: string): void {
  // The scope is ada's whatever `account` holds, so preferences can be stored while the engine
  // still sees no account.
  const scope = resolveMemoryScope(host.cwd, ada);
  if (!scope) throw new Error("no scope");
  const store = host.services.memoryStore;
  // Called anew for each write, because turning the memory on may move the revision that the save
  // after it has to name.
  const seen = () => {
    const { revision, defaultRevision } = store.inspect(scope);
    return {
      expectedScopeId: scope.id,
      expectedRevision: revision,
      expectedDefaultRevision: defaultRevision,
    };
  };
  store.setEnabled(scope, seen(), true);
  if (preference) store.save(scope, seen(), preference);
}

test("a session with preferences belongs to its account, and runs only with the current ones", async () => {
  account = ada;
  host = new TestEngine({ projectMemoryAccount: () => account });
  // Started before the memory is on, so it is bound to no account and can still be read at the
  // end, when `account` is undefined.
  const free = await host.idle();
  useMemory("Answer briefly.");
  const { id, child } = await host.start();
  expect(host.registry.getEntry(id)?.projectMemoryScopeId).toBeDefined();

  useMemory("Use tabs.");
  // The child was started with one preference and now there are two, so the refresh stops it in
  // the middle of its turn. The follow-up then runs with both.
  host.engine.refreshProjectMemoryConfiguration();
  expect([child.alive, host.of("error").at(-1)?.message]).toEqual([
    false,
    expect.stringContaining("Project memory"),
  ]);
  (await host.followUp(id)).end();

  // Same endpoint, other user: the user alone is enough to shut the session off.
  account = { ...ada, userId: "bob" };
  const entry = host.registry.getEntry(id);
  expect(entry && host.engine.isMemorySessionAccessible(entry)).toBe(false);
  expect(entry && host.engine.memoryAccessTest()(entry)).toBe(false);
  await expect(host.engine.timeline(id)).rejects.toThrow("another account or project");
  await expect(host.engine.start(host.turn({ sessionId: id }))).rejects.toThrow("another account or project");
  account = undefined;
  expect((await host.engine.timeline(free.id)).entries).toHaveLength(2);
});

test("a turn that began before the account was confirmed goes on, and the next one has the preferences", async () => {
  account = undefined;
  host = new TestEngine({ projectMemoryAccount: () => account });
  useMemory("Answer briefly.");
  const { id, child } = await host.start();
  account = ada;
  host.engine.refreshProjectMemoryConfiguration();
  expect([child.alive, host.of("error")]).toEqual([true, []]);
  child.end();
  // The old child was started without preferences, so it can't serve this turn and another one
  // takes its place.
  const next = await host.followUp(id);
  expect(next).not.toBe(child);
  expect(host.registry.getEntry(id)?.projectMemoryScopeId).toBeDefined();
});

test("a request sent right after the start waits for the account, and so has its preferences", async () => {
  account = undefined;
  const confirmed = newSignal();
  host = new TestEngine({ projectMemoryAccount: () => account, confirmAccount: () => confirmed.reached });
  useMemory("Answer briefly.");
  const starting = host.start();
  // Lets the start get as far as its wait. The account must be set before the signal is raised,
  // because the engine goes on from there.
  await new Promise((resolve) => setImmediate(resolve));
  account = ada;
  confirmed.raise();
  const { id, child } = await starting;
  expect(host.registry.getEntry(id)?.projectMemoryScopeId).toBeDefined();
  child.end();
  // The first child already had the preferences, so it is kept, unlike in the test before.
  expect(await host.followUp(id)).toBe(child);
});

test("an account that can't be confirmed keeps nobody from working", async () => {
  account = undefined;
  // With `setTimeout` alone faked, promises and immediates still run for real. The confirmation
  // never settles, so just the passing of ACCOUNT_WAIT_MS can release the start.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  host = new TestEngine({ projectMemoryAccount: () => account, confirmAccount: () => new Promise(() => {}) });
  const starting = host.start();
  await vi.advanceTimersByTimeAsync(ACCOUNT_WAIT_MS);
  vi.useRealTimers();
  expect((await starting).child.alive).toBe(true);
  expect((await host.start()).child.alive).toBe(true);
});

test("a session with preferences stays with its account when its folder is gone", async () => {
  account = ada;
  host = new TestEngine({ projectMemoryAccount: () => account });
  useMemory("Answer briefly.");
  const { id, child } = await host.start();
  child.end();
  // With the folder gone, access has to be decided without it, and still tell ada from bob.
  rmSync(host.cwd, { recursive: true });
  const entry = host.registry.getEntry(id);
  expect(entry?.projectMemoryScopeId).toBeDefined();
  expect(entry && host.engine.memoryAccessTest()(entry)).toBe(true);
  account = { ...ada, userId: "bob" };
  expect(entry && host.engine.memoryAccessTest()(entry)).toBe(false);
});

test("a session with preferences stays when its project was moved and a link leads there", async () => {
  account = ada;
  host = new TestEngine({ projectMemoryAccount: () => account });
  useMemory("Answer briefly.");
  const { id, child } = await host.start();
  child.end();
  renameSync(host.cwd, `${host.cwd}-moved`);
  // The old path works again but leads to a folder with another real path. The session must still
  // count as belonging to this project, and take the changed preferences.
  symlinkSync(`${host.cwd}-moved`, host.cwd);
  const entry = host.registry.getEntry(id);
  expect(entry && host.engine.memoryAccessTest()(entry)).toBe(true);
  useMemory("Use tabs.");
  (await host.followUp(id)).end();
  account = { ...ada, userId: "bob" };
  expect(entry && host.engine.memoryAccessTest()(entry)).toBe(false);
});

test("an account that is confirmed while a turn runs changes nothing for a project without preferences", async () => {
  account = undefined;
  host = new TestEngine({ projectMemoryAccount: () => account });
  const { child } = await host.start();
  account = ada;
  host.engine.refreshProjectMemoryConfiguration();
  expect(child.alive).toBe(true);
  useMemory("Answer briefly.");
  // The same call as above, where the new account alone left the turn running. Now there is a
  // preference the child was not given, so the turn ends.
  host.engine.refreshProjectMemoryConfiguration();
  expect(child.alive).toBe(false);
});

test("turning the memory on ends no turn where there are no preferences", async () => {
  account = ada;
  host = new TestEngine({ projectMemoryAccount: () => account });
  const { child } = await host.start();
  useMemory();
  host.engine.refreshProjectMemoryConfiguration();
  expect(child.alive).toBe(true);
});
