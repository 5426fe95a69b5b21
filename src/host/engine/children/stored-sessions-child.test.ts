/*
 * Exercises how engines share stored sessions and the child processes that serve them: when a
 * child is reused, replaced, shared or stopped, and which requests are refused meanwhile. Each
 * test builds its own engine in the shared `host` variable, brings a session either to a running
 * turn or to rest, and then kills, holds back or answers scripted children. A second engine from
 * `host.another()` plays another program that works with the same sessions. The outcome is read
 * from the harness's lists of started and living children, the registry and the timeline.
 */
import { rmSync, writeFileSync } from "node:fs";
import { afterEach, expect, test, vi } from "vitest";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import { OwnTurnError } from "../../runners/turn-errors.ts";
import type { ScriptedChild } from "../scripted-child.fixture.ts";
import { newSignal } from "../state/turns/turn-run.ts";
import { TestEngine } from "../test-engine.fixture.ts";

// Several tests match parts of English messages, such as "Another window", so the language has to
// be fixed before they run.
setLanguage("en");
/**
 * Each test assigns this first, because the hook below closes whatever it holds.
 */
let host: TestEngine;
afterEach(() => host.close());

/**
 * Lets promise callbacks that are already due run first, so that work started without `await` gets
 * under way before the next check.
 */
const tick = () => new Promise((resolve) => setImmediate(resolve));

test("a session at work in one program takes no turn in another, and is neither shortened nor deleted there", async () => {
  host = new TestEngine();
  const { id, child } = await host.start();
  const other = host.another();
  expect(other.activeSessions(host.registry.readRegistry())).toEqual(new Set([id]));
  await expect(other.start(host.turn({ sessionId: id }))).rejects.toThrow("Another window");
  await expect(other.branch(id, 0)).rejects.toThrow("Another window");
  await expect(other.cancel(id)).rejects.toThrow("Another window");
  await expect(other.compact?.(id)).rejects.toThrow("Another window");
  await expect(other.close(id)).rejects.toThrow("Another window");
  expect(other.workedOnElsewhere?.()).toEqual([id]);
  // The same request that was refused above is accepted after this: the refusal lasts only as long
  // as the work.
  child.end();
  expect(await other.start(host.turn({ sessionId: id }))).toMatchObject({ sessionId: id });
  other.dispose();
});

test("a child that another program has outrun is replaced by one that knows the whole conversation", async () => {
  host = new TestEngine();
  const { id, child } = await host.idle();
  const other = host.another();
  await other.start(host.turn({ sessionId: id, prompt: "second", turnIndex: 1 }));
  // `last` is looked up again on each attempt, because the other engine may not have started its
  // child yet.
  await vi.waitFor(() => expect(host.harness.last.sent("prompt")).toHaveLength(1));
  host.harness.last.say("second done");
  await host.engine.timeline(id);
  expect(child.alive).toBe(false);
  // Counted after the reading, so an equal count below shows that the third turn started no child
  // of its own.
  const { length } = host.harness.children;
  expect(await host.followUp(id, { turnIndex: 2 })).toBe(host.harness.children.at(-1));
  expect(host.harness.children).toHaveLength(length);
  other.dispose();
});

test("a page that has missed requests of another program reads these before its own is taken", async () => {
  host = new TestEngine();
  const { id } = await host.idle(["first", "second"]);
  const other = host.another();
  // Turns 0 and 1 exist already, so a page that asks for index 1 has seen only the first of them.
  // With index 2 the same request is accepted.
  const late = host.turn({ sessionId: id, prompt: "third", turnIndex: 1 });
  await expect(other.start(late)).rejects.toBeInstanceOf(OwnTurnError);
  expect(host.types(late.turnId)).toEqual(["idle"]);
  expect(await other.start({ ...late, turnIndex: 2 })).toMatchObject({ sessionId: id });
  expect([...host.services.turns.read(id).keys()]).toEqual([0, 1, 2]);
  other.dispose();
});

test("a request that one program prepares is not taken for one that was left behind by another", async () => {
  host = new TestEngine();
  const { id } = await host.idle();
  const other = host.another();
  // Not awaited, so that the other engine looks while the request is still being prepared.
  const starting = host.engine.start(host.turn({ sessionId: id, prompt: "second", turnIndex: 1 }));
  await tick();
  expect((await other.timeline(id)).unsent).toBeUndefined();
  await starting;
  other.dispose();
});

test("a request goes to the child that has just read the history, which stays from then on", async () => {
  host = new TestEngine();
  const { id, child } = await host.idle(["one", "two"]);
  child.kill();
  await host.engine.timeline(id);
  (await host.followUp(id)).end();
  const other = await host.idle();
  other.child.kill();
  await host.engine.timeline(other.id);
  // Four were started: one for each new session and one for each reading after a kill. The
  // follow-up added none. Both first children were killed, which leaves the two readers alive.
  expect([host.harness.children.length, host.harness.alive.length]).toEqual([4, 2]);
});

test("a history that has not changed is told again without a child", async () => {
  host = new TestEngine();
  const { id, child } = await host.idle();
  child.kill();
  const first = await host.engine.timeline(id);
  // With the reading child gone too, an equal answer and a count that stays at two show that the
  // second reading started nothing.
  host.harness.last.kill();
  expect(await host.engine.timeline(id)).toEqual(first);
  expect(host.harness.children).toHaveLength(2);
  (await host.followUp(id, { prompt: "more", turnIndex: 1 })).say("done");
  host.harness.last.kill();
  // Two turns with a request and an answer each make four entries, so the earlier answer was not
  // simply repeated after the history had changed.
  expect((await host.engine.timeline(id)).entries).toHaveLength(4);
});

test("all who need a stored session at the same time share one child, in the wished mode", async () => {
  host = new TestEngine();
  const { id, child } = await host.idle();
  child.kill();
  // Both readings begin before either is awaited; one after the other, they would not show that a
  // child is shared.
  const [first, second] = [host.engine.timeline(id), host.engine.timeline(id)];
  await Promise.all([first, second]);
  // The child that was started for reading waits for a request, and is stopped when another one has to serve it.
  expect(host.harness.alive).toHaveLength(1);

  const plan = await host.followUp(id, { mode: "plan" });
  expect(plan.started.mode).toBe("plan");
  plan.end();
  // Without a mode the request wants "build". The idle child was started for "plan", so it is
  // stopped and another takes its place.
  const build = await host.followUp(id);
  expect([build.started.mode, plan.alive]).toEqual(["build", false]);
  expect(host.harness.alive).toEqual([build]);
});

test("what has a session to itself, and who waits for it", async () => {
  host = new TestEngine();
  const { id, child } = await host.idle();
  // Keeps the compaction open until `raise()`, so that everything in between meets a session that
  // is busy.
  const folded = newSignal();
  child.answer("compact", () => folded.reached);
  const first = host.engine.compact(id);
  await vi.waitFor(() => expect(child.sent("compact")).toHaveLength(1));
  await expect(host.engine.compact(id)).rejects.toThrow("already being compacted");
  await expect(host.engine.branch(id, 0)).rejects.toThrow("compaction to finish before rewinding");
  // This code makes a subagent's result wait for the end of the compaction, instead of being given up after three
  // attempts.
  await expect(host.engine.start(host.turn({ sessionId: id }))).rejects.toMatchObject({
    message: expect.stringContaining("before sending"),
    code: "SCHEDULE_SESSION_BUSY",
  });
  // This call throws at once instead of returning a rejected promise, hence the wrapping function.
  expect(() => host.engine.setModel(id, "a/b")).toThrow("before changing the model");
  // A new list of models must not stop the child that is compacting.
  host.engine.refreshProviderConfiguration();
  // Awaited only after the compaction has been released, and its result then includes the note
  // that follows the turn.
  const read = host.engine.timeline(id);
  expect(child.alive).toBe(true);
  folded.raise();
  expect(await first).toEqual({ compacted: true });
  // The refresh above spared the child only while it was compacting.
  expect(child.alive).toBe(false);
  expect((await read).entries.map(({ kind }) => kind)).toEqual(["user", "assistant", "note"]);
});

test("a child of an old catalogue goes as soon as its turn is over", async () => {
  host = new TestEngine();
  const { id, child } = await host.start();
  host.engine.refreshProviderConfiguration();
  expect(child.alive).toBe(true);
  child.say("done");
  // Checked without an `await` in between: the child has to be gone by the time the end of the
  // turn has been handled.
  expect(child.alive).toBe(false);
  // This child was started with the old list of models, before its session was known.
  host.harness.onStart = () => host.engine.refreshProviderConfiguration();
  const next = await host.followUp(id);
  next.say("done");
  expect(next.alive).toBe(false);
});

test("an idle child goes when another program has changed the connectors, not when they can't be read", async () => {
  let configuration: string | undefined = "before";
  // The engine gets a function, so assigning the variable later changes what it reads next.
  host = new TestEngine({}, { configuration: () => configuration });
  const { id, child } = await host.idle();
  configuration = undefined;
  expect(await host.followUp(id)).toBe(child);
  configuration = "after";
  child.say("done");
  const next = await host.followUp(id);
  expect([next === child, child.alive]).toEqual([false, false]);
  next.say("done");
  // The new child was started under "after", so the unchanged value gives no reason to replace it.
  expect(await host.followUp(id)).toBe(next);
});

/**
 * Makes a child fail when it is asked to load a stored session.
 */
const refuseToRestore = (child: ScriptedChild) =>
  child.answer("switch_session", () => {
    throw new Error("locked");
  });

test("a stored conversation is never replaced by an empty one", async () => {
  host = new TestEngine();
  const { id, child } = await host.idle();
  const { file } = child.conversation;
  child.kill();
  host.harness.onStart = refuseToRestore;
  await expect(host.followUp(id)).rejects.toThrow("locked");
  // A copy still runs, or a power failure has emptied the file: it may come back.
  for (const lose of [() => rmSync(file), () => writeFileSync(file, "\0\0")]) {
    lose();
    await expect(host.followUp(id)).rejects.toThrow("start a new session");
    // The entry must keep pointing to the old file, or the conversation could not be found again
    // if the file came back.
    expect(host.registry.getEntry(id)?.raw?.ompSessionFile).toBe(file);
  }
  expect(host.harness.alive).toEqual([]);
});

test("a session begins anew if its first message never reached the disk", async () => {
  host = new TestEngine();
  const { id, child } = await host.start();
  child.kill();
  // `force` tolerates a file that was never written.
  rmSync(child.conversation.file, { force: true });
  host.harness.onStart = refuseToRestore;
  const fresh = await host.followUp(id);
  expect(fresh.conversation.file).not.toBe(child.conversation.file);
  // The entry has to follow the new file; otherwise the next start would look for the one that is
  // gone.
  expect(host.registry.getEntry(id)?.raw?.ompSessionFile).toBe(fresh.conversation.file);
});

test("a host that was killed in the middle of a turn finds the session as it was", async () => {
  host = new TestEngine();
  const { id, child } = await host.start();
  // `ends: false` leaves the turn open, so the engine goes away in the middle of it.
  child.say("half of it", { ends: false });
  host.engine.dispose();
  const restarted = host.another();
  expect((await restarted.timeline(id)).entries).toMatchObject([{ text: "hello" }, { text: "half of it" }]);
  expect(await restarted.start(host.turn({ sessionId: id }))).toMatchObject({ sessionId: id });
  restarted.dispose();
});

test("a cancelled child writes its last words before another one reads them", async () => {
  host = new TestEngine();
  const { id, child } = await host.start();
  const aborted = newSignal();
  child.answer("abort", () => aborted.reached);
  const cancelled = host.engine.cancel(id);
  // Asked for while the abort is still unanswered. The count below stays at one, so the reading
  // has not started a second child before the first has finished.
  const read = host.engine.timeline(id);
  await tick();
  expect(host.harness.children).toHaveLength(1);
  aborted.raise();
  await cancelled;
  expect((await read).entries.map(({ kind }) => kind)).toEqual(["user", "note"]);
});
