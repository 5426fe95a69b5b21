/*
 * Cuts requests off by cancelling, restarting or crashing the host, and checks which files an undo
 * then takes back. Real shell commands and scripted tools write into host.cwd, and planTurnRestore
 * or restoreTurn shows to which turn each file was put down. Much of it hangs on turn numbers: a
 * request that came back must free its number, while one that the agent had taken up must keep it.
 * Many tests restart the host before the last check, so the answer has to come from what was
 * stored.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { afterEach, beforeEach, expect, test } from "vitest";
import { RealHost } from "../real-host.fixture.ts";

let host: RealHost;
beforeEach(async () => {
  host = await RealHost.open();
});
afterEach(() => host.close());

/**
 * Looks host up at the time of the call, since beforeEach puts a new one there for each test. The
 * tests use run when they go on while the command is still at work, and runs when the turn has to
 * be over.
 */
const run = (...call: Parameters<RealHost["run"]>) => host.run(...call);
const runs = (...call: Parameters<RealHost["runs"]>) => host.runs(...call);

test("a request that was stopped before the agent had it leaves no number behind", async () => {
  const id = await runs("echo 1 > a.txt");
  await host.agent.start({ ...host.turn("a slip", 1), sessionId: id });
  // No event is awaited between start and cancel, so the request is stopped before the agent gets
  // it and comes back with its text and number.
  await host.agent.cancel(id);
  expect((await host.next("request-returned")).request).toMatchObject({ text: "a slip", turnIndex: 1 });
  await host.next("done");
  // The page may have counted the withdrawn request.
  await runs("echo 1 > b.txt", id, 2);
  await runs("echo 1 > c.txt", id, 3);
  await host.restart();
  // The commands went out as 0, 2 and 3, but are on record as 0, 1 and 2 because the withdrawn
  // request freed its number. Turn 2 is therefore the one that made c.txt.
  expect(await host.agent.planTurnRestore(id, 2)).toMatchObject({ deleted: ["c.txt"] });
});

test("a message that a stopped run never took comes back, and counts for nothing", async () => {
  const id = await runs("echo 1 > a.txt");
  host.script("slow", [{ say: "working" }, { wait: 60_000 }]);
  await host.agent.start({ ...host.turn("[[play:slow]]", 1), sessionId: id });
  await host.next("assistant-message");
  // The run is inside its wait of 60 seconds, so this message is still queued when the cancel
  // comes.
  await host.agent.steer(id, "be quick", { turnIndex: 2 });
  await host.agent.cancel(id);
  expect((await host.next("request-returned")).request).toMatchObject({ text: "be quick", turnIndex: 2 });
  await host.next("done");
  await runs("echo 1 > b.txt", id, 3);
  await host.restart();
  // The stopped run keeps number 1 and the returned message gives up 2, so the command sent as 3
  // is recorded as turn 2.
  expect(await host.agent.planTurnRestore(id, 2)).toMatchObject({ deleted: ["b.txt"] });
});

test("what a turn had written when the host ended can be undone, also from an earlier one", async () => {
  const id = await runs("echo 1 > a.txt");
  await run("echo 1 > b.txt; sleep 60", id, 1);
  // The sleep keeps the turn open. Without this wait the host could end before the file is there,
  // and nothing would be left to undo.
  await expect.poll(() => existsSync(join(host.cwd, "b.txt")), { timeout: 10_000 }).toBe(true);
  await host.restart();
  expect((await host.agent.planTurnRestore(id, 1)).deleted).toEqual(["b.txt"]);
  // Going back to turn 0 takes the later turns along, the unfinished one included.
  expect((await host.agent.planTurnRestore(id, 0)).deleted).toEqual(["a.txt", "b.txt"]);
});

test("after a restart one still sees which requests were undone", async () => {
  const id = await runs("echo 1 > a.txt");
  await runs("echo 1 > b.txt", id, 1);
  await host.agent.restoreTurn(id, 1);
  await runs("echo 1 > c.txt", id, 2);
  await host.restart();
  // The second reading is answered from memory, without an agent.
  for (let reading = 0; reading < 2; reading++) {
    // Turn 1 stays on record as undone and its number isn't given out again, which is why the
    // request after it was sent as 2.
    expect((await host.agent.timeline(id)).undone).toEqual([1]);
  }
});

test("what a stopped agent still writes before it has ended", async () => {
  const made = () => readdirSync(host.cwd).filter((name) => name.startsWith("made-"));
  // 3000 rounds with a pause of 5 ms take at least 15 seconds, so the loop is far from its end
  // when the cancel comes after a little more than ten files.
  const command = "for i in $(seq 1 3000); do echo $i > made-$i.txt; sleep 0.005; done";
  const id = await run(command, undefined, 0, { answer: "abort", delay: 300 });
  await expect.poll(() => made().length, { timeout: 10_000 }).toBeGreaterThan(10);
  await host.agent.cancel(id);
  // Follows the cancel without waiting for "done". The undo itself has to wait until the writing
  // is over, or files made after its look at the folder would remain.
  await host.agent.restoreTurn(id, 0);
  expect(made()).toEqual([]);
});

/** Waits for what an agent writes while the host is so busy that it doesn't hear of it. */
async function unheard(isWritten: () => boolean): Promise<void> {
  // The inner loop blocks the event loop for up to 100 ms at a time, and the pause of 3 ms lets
  // little through in between. The check must therefore be synchronous. There is no deadline, so a
  // file that doesn't appear keeps this looping.
  while (!isWritten()) {
    await wait(3);
    for (const until = Date.now() + 100; Date.now() < until && !isWritten(); );
  }
}

test("what a subagent that the person named had written when they stopped it", async () => {
  const isThere = (name: string) => existsSync(join(host.cwd, name));
  host.script("slow", [{ tool: "write", args: { path: "a.txt", content: "1" } }, { wait: 60_000 }]);
  const { sessionId: id } = await host.agent.start(host.turn("@implement [[play:slow]]"));
  await unheard(() => isThere("a.txt"));
  await host.agent.cancel(id);
  await host.next("done");
  await runs("echo 1 > b.txt", id, 1);
  // What the stopped subagent wrote belongs to turn 0. If it had been missed there, a.txt would
  // turn up as a change of turn 1.
  expect(await host.agent.planTurnRestore(id, 1)).toMatchObject({ deleted: ["b.txt"] });
  await host.agent.restoreTurn(id, 0);
  expect([isThere("a.txt"), isThere("b.txt")]).toEqual([false, false]);
});

test.each(["none", "one"])(
  "what the person writes after a crash in the middle of a turn is theirs; waiting messages: %s",
  async (waiting) => {
    host.write("price.txt", "mine\n");
    const id = await run("echo 1 > a.txt; sleep 60");
    await expect.poll(() => existsSync(join(host.cwd, "a.txt")), { timeout: 10_000 }).toBe(true);
    const modes = { turnIndex: 1, permissionMode: "bypass" } as const;
    // In this variant a message is still queued at the crash, and it must not make the person's
    // later writing look like the work of a turn.
    if (waiting === "one") await host.agent.steer(id, "and then?", modes);
    await host.crash();
    // Also waits until the turn's first snapshot is taken.
    await host.agent.planTurnRestore(id, 0);
    host.write("price.txt", "mine, later\n");
    host.write("chapter.md", "hours of work\n");
    // toMatchObject compares arrays in full, so an extra name would fail here. Both files that the
    // person wrote after the crash have to be absent.
    expect(await host.agent.restoreTurn(id, 0)).toMatchObject({ restored: [], deleted: ["a.txt"] });
  },
);

test("what the person wrote after a crash stays theirs when the next start is cut off too", async () => {
  const id = await run("echo 1 > a.txt; sleep 60");
  await expect.poll(() => existsSync(join(host.cwd, "a.txt")), { timeout: 10_000 }).toBe(true);
  const { agent } = host;
  // Bound before the property is replaced, since the new function calls the old one, which would
  // otherwise lose its this.
  const dispose = agent.dispose.bind(agent);
  agent.dispose = async () => {
    await dispose();
    await wait(2500);
    host.write("chapter.md", "hours of work\n");
  };
  await host.crash();
  // Follows the first crash directly, so the host that had just come up gets no time to finish its
  // work on the interrupted turn.
  await host.crash();
  expect(await host.agent.restoreTurn(id, 0)).toMatchObject({ deleted: ["a.txt"] });
});

test.each<[string, () => unknown]>([
  ["the host ended", () => host.restart()],
  ["the host was killed", () => host.crash()],
])("what a named agent had written when %s is undone with the next request", async (_, end) => {
  host.write("price.txt", "99, not committed\n");
  host.script("slow", [
    { tool: "read", args: { path: "price.txt" } },
    { tool: "write", args: { path: "price.txt", content: "1\n" } },
    { wait: 60_000 },
  ]);
  const { sessionId: id } = await host.agent.start(host.turn("@implement [[play:slow]]"));
  await unheard(() => host.read("price.txt") === "1\n");
  await end();
  const { unsent } = await host.agent.timeline(id);
  // The request comes back as unsent with number 0, and that is the number the next one is sent
  // with.
  expect(unsent).toMatchObject([{ turnIndex: 0 }]);
  host.write("mine.txt", "in between\n");
  await runs("echo 1 > b.txt", id, 0);
  await host.restart();
  // The undo of the resent turn 0 also covers what the cut-off agent wrote to price.txt. The file
  // mine.txt, written between the two, is in neither list.
  expect(await host.agent.restoreTurn(id, 0)).toMatchObject({ restored: ["price.txt"], deleted: ["b.txt"] });
  expect(host.read("price.txt")).toBe("99, not committed\n");
});

test("a turn that is missing on record does not shift the later ones", async () => {
  const id = await runs("echo 1 > a.txt");
  const log = join(host.root, "store/turns", `${id}.jsonl`);
  await host.agent.planTurnRestore(id, 0);
  // The preview before this waits until turn 0 is on record. Writing these bytes back later
  // removes the record of turn 1 alone.
  const before = readFileSync(log);
  await runs("echo 1 > b.txt", id, 1);
  await host.agent.planTurnRestore(id, 0);
  writeFileSync(log, before);
  await host.restart();
  await host.agent.timeline(id);
  await runs("echo 1 > c.txt", id, 2);
  await runs("echo 1 > d.txt", id, 3);
  expect((await host.agent.planTurnRestore(id, 3)).deleted).toEqual(["d.txt"]);
  // The record now has turns 0, 2 and 3. Filling the gap would have made c.txt turn 1 and d.txt
  // turn 2, and both previews would be off by one.
  expect((await host.agent.planTurnRestore(id, 2)).deleted).toEqual(["c.txt", "d.txt"]);
});

test("a message that a stopped agent had taken up, while the host was busy, keeps its number", async () => {
  const id = await runs("echo 1 > a.txt");
  const read = { tool: "read", args: { path: "a.txt" } };
  const write = { tool: "write", args: { path: "b.txt", content: "1" } };
  host.script("slow", [{ say: "working" }, read, { wait: 500 }, write, { wait: 60_000 }]);
  await host.agent.start({ ...host.turn("[[play:slow]]", 1), sessionId: id });
  await host.next("assistant-message");
  await host.agent.steer(id, "be quick", { turnIndex: 2 });
  // Once b.txt exists, the agent is past the point where it took up "be quick", but the blocked
  // host has hardly had a chance to hear of it.
  await unheard(() => existsSync(join(host.cwd, "b.txt")));
  await host.agent.cancel(id);
  await host.next("done");
  await runs("echo 1 > c.txt", id, 3);
  await runs("echo 1 > d.txt", id, 4);
  // Number 2 stays with the message, so d.txt is still turn 4. Had the message been treated as
  // returned, as in the test with the plain wait, d.txt would be turn 3.
  expect(await host.agent.planTurnRestore(id, 4)).toMatchObject({ deleted: ["d.txt"] });
});
