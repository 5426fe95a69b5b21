/*
 * Exercises session routing end to end with fake runners that write down what they are asked.
 * Before each test the call log, the temporary store and a router with only a local runner are set
 * up afresh; tests that need another runner replace that router with one that has offers. Sessions
 * get their runner either from a stored entry or from being started through the router, and the
 * assertions then compare the order of the noted calls. Error texts are matched in English, so the
 * language is switched for each test.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { temporaryStore } from "../files/temporary-folder.fixture.ts";
import type { SessionKeeper } from "../sessions/kept/session-keeper.ts";
import type { SessionRegistryEntry } from "../sessions/registry-entry.ts";
import { claimRegistryEntry, saveRegistry } from "../sessions/registry-store.ts";
import { asHarnessId } from "./harness-ids.ts";
import { refusingRunner } from "./refusing-runner.ts";
import { RunnerRouter } from "./runner-router.ts";
import type { AgentSink, AgentStartOptions, LocalRunner, SessionRunner } from "./session-runner.ts";

let calls: string[];
let router: RunnerRouter;

beforeEach(() => {
  setLanguage("en");
  temporaryStore();
  calls = [];
  // Although `sink` is declared further down, it is set by the time this hook runs, since hooks
  // run after the whole module has been evaluated.
  router = new RunnerRouter(sink, local());
});
afterEach(() => {
  // The language outlives a single test, so it is put back here.
  setLanguage("pt-BR");
});

const sink: AgentSink = {
  event: () => undefined,
  sessionEvent: () => undefined,
  adopted: () => {},
  sessionsChanged: () => {},
};

/** A runner that notes what it is asked. */
function harness(name: string): SessionRunner {
  return {
    ...refusingRunner("omp"),
    // The new id shows who started the session: the runner "cloud" turns the draft "draft" into
    // "cloud-draft".
    start: async ({ draftId }) => ({ sessionId: `${name}-${draftId}` }),
    cancel: async (id) => void calls.push(`${name} cancel ${id}`),
    activeSessions: () => new Set([`${name}-running`]),
    // Notes the call before it throws, so a test can see that one runner's failure does not keep
    // the next from being disposed.
    dispose: () => {
      calls.push(`${name} dispose`);
      throw new Error("dispose");
    },
  };
}

/**
 * The title stands in for the account check: an entry titled "foreign" counts as another
 * account's, whatever its id.
 */
const isMemorySessionAccessible = ({ title }: SessionRegistryEntry) => title !== "foreign";

function local(): LocalRunner {
  // Rejects, so a request for another runner's session that wrongly reached the local one would
  // fail the test.
  const unused = () => Promise.reject(new Error("unused"));
  return {
    ...harness("local"),
    planTurnRestore: unused,
    restoreTurn: unused,
    rewindTurn: unused,
    compact: unused,
    // Answers true, so a false from the router proves that this runner was not asked.
    cancelScheduledRun: async () => true,
    isMemorySessionAccessible,
    memoryAccessTest: () => isMemorySessionAccessible,
    refreshProjectMemoryConfiguration: () => {},
    refreshProviderConfiguration: () => {},
  };
}

function store(id: string, entry: Partial<SessionRegistryEntry> = {}): void {
  // The title defaults to the id, which is why the access check lets ordinary entries pass;
  // `entry` comes last and overrides the defaults.
  claimRegistryEntry(id, { cwd: "/", title: id, createdAt: 1, updatedAt: 1, ...entry });
}

const start = (options: Partial<AgentStartOptions>) =>
  router.start({ draftId: "draft", turnId: "turn", cwd: "/", prompt: "x", ...options });

test("a session stays with the harness that its record names", async () => {
  router = new RunnerRouter(sink, local(), {
    offers: [{ id: "vorq-cloud", create: () => harness("cloud") }],
  });
  store("old");
  store("cloudy", { harness: "vorq-cloud" });
  // The three ids cover an entry without a harness, an entry that names one, and no entry at all.
  // The first and the last fall back to the local runner.
  for (const id of ["old", "cloudy", "unheard-of"]) await router.cancel(id);
  expect(calls).toEqual(["local cancel old", "cloud cancel cloudy", "local cancel unheard-of"]);

  // The cloud has no such function, but there is still an answer.
  expect(await router.planTurnRestore("cloudy", 0)).toMatchObject({ available: false, reason: "no-repo" });
  expect(await router.restoreTurn("cloudy", 0)).toEqual({ restored: [], deleted: [], failed: [] });
  expect(await router.rewindTurn("cloudy", 0, true)).toMatchObject({ forked: false });
  await expect(router.compact("cloudy")).rejects.toThrow("compaction is unavailable");
  await expect(router.subagentDetails("cloudy", "run")).rejects.toThrow("unavailable for cloud");
  expect([await router.cancelScheduledRun("cloudy", "t"), router.listSubagentRuns("cloudy")]).toEqual([
    false,
    [],
  ]);
  // "old" is a local session, but the local runner here brings no apps, so it is refused as well.
  await expect(router.readMcpApp("old", "app")).rejects.toThrow("MCP Apps are unavailable");

  expect(() => router.dispose()).not.toThrow();
  // Needs no await: each runner's `dispose` is called before the router first waits, the local one
  // first.
  expect(calls.slice(-2)).toEqual(["local dispose", "cloud dispose"]);
});

test("a draft is cancelled where it starts, and only while it does", async () => {
  let ready = (_: { sessionId: string }) => {};
  const remote = {
    ...harness("remote"),
    start: () =>
      new Promise<{ sessionId: string }>((go) => {
        ready = go;
      }),
  };
  router = new RunnerRouter(sink, local(), {
    offers: [{ id: "vorq-remote", create: () => remote, takes: (cwd) => cwd.startsWith("vorq-remote:") }],
  });
  // Runs synchronously up to the pending promise, so both the draft's route and `ready` are set
  // before the next line.
  const started = start({ cwd: "vorq-remote://host/x" });
  await router.cancel("draft");
  ready({ sessionId: "far" });
  await started;
  // Once started, the draft id is unknown again and goes to the local runner. "far" has no entry,
  // but its runner was remembered at the start.
  for (const id of ["draft", "far"]) await router.cancel(id);
  expect(calls).toEqual(["remote cancel draft", "local cancel draft", "remote cancel far"]);
});

test("what is kept of a session follows it on every harness", async () => {
  const told: string[] = [];
  const keeper: SessionKeeper = {
    forget: (id) => told.push(`forget ${id}`),
    move: (from, to, turns) => told.push(`move ${from} ${to} ${turns}`),
    copy: (from, to, turns) => told.push(`copy ${from} ${to} ${turns}`),
  };
  const cloud: SessionRunner = {
    ...harness("cloud"),
    branch: async (id) => ({ sessionId: `${id}-next` }),
    close: async (id) => {
      // Removes the entry and only then fails, which is the case in which the keepers must still
      // be told to forget.
      saveRegistry({}, [id]);
      throw new Error("its snapshots stay");
    },
  };
  const offers = [{ id: "vorq-cloud" as const, create: () => cloud, takes: () => true }];
  router = new RunnerRouter(sink, local(), { offers, keepers: [keeper] });
  const { sessionId } = await start({});
  store(sessionId, { harness: "vorq-cloud" });
  await router.branch(sessionId, 2, true);
  // This runner has no rewind of its own, so the router branches instead and moves the data, with
  // turn count 2 where the copy above got 3.
  await router.rewindTurn(sessionId, 2, false);
  await expect(router.close(sessionId)).rejects.toThrow("its snapshots stay");
  expect(told).toEqual([
    "move draft cloud-draft undefined",
    "copy cloud-draft cloud-draft-next 3",
    "move cloud-draft cloud-draft-next 2",
    "forget cloud-draft",
  ]);
});

test("the list shows what this program can open, the latest first", async () => {
  store("first", { updatedAt: 1 });
  store("local-running", { updatedAt: 3, model: "m", pinned: true });
  store("put-away", { updatedAt: 2, archived: true });
  store("foreign", { title: "foreign" });
  store("cloudy", { harness: "vorq-cloud" });
  store("child", { subagent: { runId: "r", parentSessionId: "first", parentTurnId: "t" } });
  // Of six entries two remain: one is archived, one foreign, one needs a runner that is not
  // offered, and one belongs to a subagent.
  expect(router.list().map(({ id, status }) => [id, status])).toEqual([
    ["local-running", "running"],
    ["first", "idle"],
  ]);
  // With archived entries the times run 3, 2, 1, so "put-away" comes second.
  expect(router.list(true)[1]).toMatchObject({ id: "put-away", archived: true });
  await expect(router.cancel("foreign")).rejects.toThrow("another account or project");
  await expect(router.cancel("child")).rejects.toThrow("through its parent session");
  await expect(router.cancel("cloudy")).rejects.toThrow("This build cannot drive 'vorq-cloud' sessions.");
});

test("only the exact harness ids", () => {
  expect(["omp", "vorq-remote", "OMP", "", 7].map(asHarnessId)).toEqual([
    "omp",
    "vorq-remote",
    null,
    null,
    null,
  ]);
});
