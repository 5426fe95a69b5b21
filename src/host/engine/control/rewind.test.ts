/*
 * Forks and rewinds sessions of an engine built by a fixture, and checks what becomes of the
 * session list, the recorded turns, kept names and marks, and the snapshots in git. A test assigns
 * a new engine to the shared host, has a session answer some prompts through idle, calls the
 * engine directly, and then reads the registry, the turn store or the timeline. Tests about
 * snapshots pass checkpoint functions, real or their own, as the second argument. The afterEach
 * hook closes the engine in host and undoes stubbed environment variables, so a test has to assign
 * host before it does anything that can fail.
 */
import { setTimeout as pause } from "node:timers/promises";
import { afterEach, expect, test, vi } from "vitest";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import {
  captureCheckpoint,
  copyCheckpoints,
  dropCheckpoints,
  moveCheckpoints,
} from "../../git/checkpoints/checkpoint-capture.ts";
import { git } from "../../git/git.fixture.ts";
import {
  chapterKeeper,
  readSessionChapters,
  setSessionChapter,
} from "../../sessions/kept/session-chapters.ts";
import { nameKeeper, readSessionNames, setSessionName } from "../../sessions/kept/session-names.ts";
import { noDeliveries } from "../state/turns/delivery-ledger.ts";

import { newSignal, type TrustedContinuation } from "../state/turns/turn-run.ts";
import { TestEngine } from "../test-engine.fixture.ts";

// Some tests match English message texts, such as "no longer exists" and "Couldn't save", so the
// language must be set before they run.
setLanguage("en");
let host: TestEngine;
afterEach(() => {
  host.close();
  vi.unstubAllEnvs();
});

/**
 * An entry without text becomes "" instead of being dropped, so the length still counts entries:
 * three prompts with one answer each give 6.
 */
const texts = async (id: string) =>
  (await host.engine.timeline(id)).entries.map((entry) => ("text" in entry ? entry.text : ""));

test("a fork leaves its source alone; a rewind takes its place in the list", async () => {
  host = new TestEngine();
  const { id } = await host.idle(["one", "two", "three"]);
  host.registry.setSessionArchived(id, true);
  host.registry.setSessionHandoff(id, { version: 1, items: [{ text: "later", state: "open" }] });

  // The cut comes before turn 1, so the fork's timeline ends with "one done". Its turn store holds
  // turn 1 as well, unlike that of the rewound session further down, which has turn 0 alone.
  const fork = await host.engine.branch(id, 1, true);
  expect(fork.mode).toBe("build");
  const forked = host.registry.getEntry(fork.sessionId);
  expect([...host.services.turns.read(fork.sessionId).keys()]).toEqual([0, 1]);
  expect([forked?.archived, forked?.handoff]).toEqual([undefined, undefined]);
  expect(await texts(fork.sessionId)).toEqual(["one", "one done"]);
  expect(await texts(id)).toHaveLength(6);

  // Unlike the fork, the new session takes over the archived flag, and the old id disappears from
  // the registry. The handoff is left behind in both cases.
  const rewound = await host.engine.rewindTurn(id, 1, false);
  const moved = host.registry.getEntry(rewound.sessionId ?? "");
  expect(moved).toMatchObject({ archived: true, title: "one" });
  expect([...host.services.turns.read(rewound.sessionId ?? "").keys()]).toEqual([0]);
  expect(moved?.handoff).toBeUndefined();
  expect(host.registry.getEntry(id)).toBeUndefined();
  expect(await texts(rewound.sessionId ?? "")).toEqual(["one", "one done"]);
  // Turn 0 is the one turn left here, and an index past the end is refused instead of being cut
  // down to the last turn.
  await expect(host.engine.branch(rewound.sessionId ?? "", 7)).rejects.toThrow("no longer exists");
});

test("a session gets the name of its first request anew when that is edited", async () => {
  host = new TestEngine();
  const { id } = await host.idle(["one", "two"]);
  // Going back to turn 0 leaves no request to take a title from, so the next prompt, sent with
  // turnIndex 0 again, supplies it.
  const { sessionId = "" } = await host.engine.rewindTurn(id, 0, false);
  await host.followUp(sessionId, { prompt: "another", turnIndex: 0 });
  expect(host.registry.getEntry(sessionId)?.title).toBe("another");
});

test("a host that ends while it goes back loses neither the name nor the marks", async () => {
  host = new TestEngine({ keepers: [nameKeeper, chapterKeeper] });
  // The functions for names and chapters take no host, so this variable is what ties them to the
  // folder of this test's engine.
  vi.stubEnv("VORQ_STORE_ROOT", host.folder);
  const { id } = await host.idle(["one", "two"]);
  setSessionName(id, "Mine");
  for (const turnIndex of [0, 1]) setSessionChapter(id, { turnIndex }, "mark");
  const kept = (sessionId: string) => [
    readSessionNames().get(sessionId),
    readSessionChapters(sessionId).length,
  ];
  const replace = vi.spyOn(host.services.registry, "replaceRegistryEntry");
  let [next, found]: [string, unknown] = ["", undefined];
  // Looks at what is kept under the new id at the very moment the registry entry would be swapped,
  // then reports that the swap failed. A host that ended right here would find the name and marks
  // under both ids.
  replace.mockImplementationOnce((_from, to) => {
    [next, found] = [to, kept(to)];
    return false;
  });
  await host.engine.rewindTurn(id, 1, false);
  // At the swap the new id already had the name and one mark, since the mark on turn 1 lies behind
  // the cut. After the failed swap its copies are gone, while the old session still has its name
  // and both marks.
  expect([found, kept(next), kept(id)]).toEqual([
    ["Mine", 1],
    [undefined, 0],
    ["Mine", 2],
  ]);
});

test("who keeps something of a session hears from when on its requests are gone, but not at a fork", async () => {
  const withdraw = vi.fn();
  host = new TestEngine({ keepers: [{ forget() {}, withdraw }] });
  const { id } = await host.idle(["one", "two", "three"]);
  // Has to be read before the rewind, which takes the old session's place.
  const begun = host.services.turns.read(id).get(1)?.startedAt;
  await host.engine.branch(id, 1, true);
  await host.engine.rewindTurn(id, 1, false);
  // One call, with the old id and the start time of the first turn that went. The fork was made
  // earlier and would have shown up here as another call.
  expect(withdraw.mock.calls).toEqual([[id, begun]]);
});

test("a rewound session keeps its snapshots, and leaves none in the repository when it is closed", async () => {
  host = new TestEngine({}, { captureCheckpoint, dropCheckpoints, moveCheckpoints });
  git(host.cwd, "init", "--quiet");
  const { id } = await host.idle(["one", "two"]);
  const { sessionId = "" } = await host.engine.rewindTurn(id, 1, false);
  // The refs now carry the new session's id, and those of turn 1 are still among them although
  // that turn was taken out of the conversation. Git sorts refs by name, hence the order 0, 0-end,
  // 1, 1-end.
  expect(git(host.cwd, "for-each-ref", "--format=%(refname)").split("\n")).toEqual(
    ["0", "0-end", "1", "1-end"].map((label) => `refs/vorq/checkpoint/${sessionId}/${label}`),
  );
  await host.engine.close(sessionId);
  // The repository has no commit of its own and thus no branch ref, so a single leftover snapshot
  // would make this output non-empty.
  expect(git(host.cwd, "for-each-ref")).toBe("");
});

test("a fork keeps its way back when the session that it came from is deleted", async () => {
  host = new TestEngine({}, { captureCheckpoint, copyCheckpoints, dropCheckpoints });
  git(host.cwd, "init", "--quiet");
  const { id } = await host.idle(["one", "two"]);
  const fork = await host.engine.branch(id, 1, true);
  await host.engine.close(id);
  // With --prune=now git drops unreachable objects at once instead of after its grace period. The
  // commit outlives this only if a ref other than those of the closed session leads to it.
  git(host.cwd, "gc", "--prune=now", "--quiet");
  const commit = host.services.turns.read(fork.sessionId).get(0)?.commit;
  expect(git(host.cwd, "cat-file", "-t", String(commit))).toBe("commit");
});

test("messages that are not shown are not counted by those who go back", async () => {
  const delivery: TrustedContinuation = { deliveryId: "d", authorized: () => true };
  // Makes the prompt "a result" count as a delivery, which the timeline doesn't show as a message
  // of the person.
  const trusted = (text: string) => (text === "a result" ? delivery : undefined);
  host = new TestEngine({ extend: () => ({ deliveries: { ...noDeliveries, trusted } }) });
  const { id } = await host.idle(["one"]);
  (await host.followUp(id, { prompt: "a result" })).say("noted");
  // This is the third message sent, but its number is 1, since the delivery before it takes none.
  (await host.followUp(id, { prompt: "two", turnIndex: 1 })).say("two done");
  expect(await texts(id)).toEqual(["one", "one done", "noted", "two", "two done"]);
  const { entries } = await host.engine.timeline(id);
  expect(entries.flatMap((entry) => (entry.kind === "user" ? [entry.turnIndex] : []))).toEqual([0, 1]);
  // The cut falls right before "two", so the answer to the hidden message stays with the part
  // before it.
  const { sessionId } = await host.engine.branch(id, 1);
  expect(await texts(sessionId)).toEqual(["one", "one done", "noted"]);
});

test("a result that is withdrawn before it goes out hides nothing that the person writes", async () => {
  // With authorized returning false, the delivery is refused by the time it would go out. Neither
  // its text nor an answer appears below, and "two" is shown as usual.
  const delivery: TrustedContinuation = { deliveryId: "d", authorized: () => false };
  const trusted = (text: string) => (text === "a result" ? delivery : undefined);
  host = new TestEngine({ extend: () => ({ deliveries: { ...noDeliveries, trusted } }) });
  const { id } = await host.idle(["one"]);
  await host.engine.start(host.turn({ sessionId: id, prompt: "a result" }));
  await vi.waitFor(() => expect(host.types("turn-2")).toContain("done"));
  (await host.followUp(id, { prompt: "two", turnIndex: 1 })).say("two done");
  expect(await texts(id)).toEqual(["one", "one done", "two", "two done"]);
  // The dropped delivery must not be handed back as if the person had written it.
  expect(host.of("request-returned")).toEqual([]);
});

// Each row spoils another step of a rewind: the agent's answer names no new session, the agent
// cancels, or the registry refuses the new entry. The third column is a piece of the error
// expected for it.
test.each<[string, (host: TestEngine) => unknown, string]>([
  ["keeps its id", ({ harness }) => harness.last.answer("branch", () => ({})), "valid forked session"],
  ["cancels", ({ harness }) => harness.last.answer("branch", () => ({ cancelled: true })), "cancelled"],
  [
    "can't be stored",
    ({ services }) => vi.spyOn(services.registry, "replaceRegistryEntry").mockReturnValue(false),
    "Couldn't save",
  ],
])("a branch that %s leaves the session as it was", async (_, spoil, message) => {
  host = new TestEngine();
  const { id, child } = await host.idle(["one", "two"]);
  spoil(host);
  expect(await host.engine.rewindTurn(id, 1, false)).toEqual({
    forked: false,
    forkError: expect.stringContaining(message),
  });
  // The agent process is gone after the failure, yet the timeline still has its 4 entries, two
  // prompts with an answer each.
  expect(child.alive).toBe(false);
  expect(await texts(id)).toHaveLength(4);
});

test("an undo right after the turn waits until the turn is on record", async () => {
  const captured = newSignal();
  // Lets the snapshot labelled "0" through and holds back the others, so the turn's end can't be
  // recorded until the signal is raised.
  const capture = async (_cwd: string, _id: string, label: string) => {
    if (label !== "0") await captured.reached;
    return { commit: "a".repeat(40), repoRoot: "/" };
  };
  host = new TestEngine({}, { captureCheckpoint: capture });
  const { id } = await host.idle();
  const answered = vi.fn();
  // The finally callback runs whether the preview succeeds or fails, so the spy shows that it
  // hasn't settled in either way after 200 ms.
  const preview = host.engine.planTurnRestore(id, 0).finally(answered);
  await pause(200);
  expect(answered).not.toHaveBeenCalled();
  captured.raise();
  await preview;
  expect(host.services.turns.read(id).get(0)?.endCommit).toBe("a".repeat(40));
});
