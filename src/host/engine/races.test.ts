/*
 * Plays the engine against a scripted child and checks that a turn, a start or a session ends
 * properly when deaths, cancellations, closings and second programs come at awkward moments. A
 * test builds a `TestEngine`, gets a session id and its child, and overrides the child's reply to
 * a command with `child.answer`, or hooks into the launch with `onStart`. Signals from `newSignal`
 * hold a step open until the test raises them, which makes the order of a race certain. The
 * verdict comes from the recorded events, the children still alive and the registry.
 */
import { rmSync } from "node:fs";
import { afterEach, expect, test, vi } from "vitest";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { InactiveTurnError, ScheduledSessionBusyError } from "../environment/harness-errors.ts";
import type { ScriptedChild } from "./scripted-child.fixture.ts";
import { newSignal, type TurnHooks } from "./state/turn-run.ts";
import { TestEngine } from "./test-engine.fixture.ts";

setLanguage("en");
let host: TestEngine;
afterEach(() => host.close());

/**
 * Chained behind a cancel or a kill, it keeps a hook hanging, so the turn can end only if the
 * engine stops waiting for the hook.
 */
const never = () => new Promise(() => {});
const question = { type: "extension_ui_request", id: "q", method: "input", title: "Which one?" };
/**
 * An immediate runs after the promise callbacks that are already due, so whatever can go on
 * without outside help has done so by then.
 */
const tick = () => new Promise((resolve) => setImmediate(resolve));

/**
 * The result is awaited, so a play may return a promise. The arrays in the table merely run two
 * calls in one expression.
 */
type Play = (id: string, child: ScriptedChild) => unknown;

// Every turn that was launched reports its end once, whatever ends it and whatever else happens then.
test.each<[string, Play, string[]]>([
  ["the child ends its run twice", (_, child) => [child.end(), child.end()], ["assistant-message", "done"]],
  ["the child dies", (_, child) => child.kill("It exited."), ["error", "error"]],
  [
    "the child dies right after its run",
    (_, child) => [child.end(), child.kill()],
    ["assistant-message", "done"],
  ],
  [
    "the child dies while a question is open",
    (_, child) => [child.write(question), child.kill()],
    ["question-asked", "question-resolved", "error", "error"],
  ],
  [
    "the person cancels twice",
    (id) => Promise.all([host.engine.cancel(id), host.engine.cancel(id)]),
    ["cancelled"],
  ],
  [
    "the person cancels while the child dies",
    (id, child) => {
      // The child dies as its reply to the abort, so death and cancellation overlap. The turn must
      // count as cancelled, with no error.
      child.answer("abort", () => child.kill());
      return host.engine.cancel(id);
    },
    ["cancelled"],
  ],
  [
    "the session is closed",
    (id) => Promise.all([host.engine.close(id), host.engine.close(id)]),
    ["cancelled"],
  ],
  ["the host shuts down", () => host.engine.dispose(), ["error", "error"]],
  [
    "the receiver fails at every event",
    (_, child) => {
      // Fails from here on, for the rest of the turn. The expected events are still recorded, so a
      // throwing receiver must not keep the turn from ending.
      host.receive = () => {
        throw new Error("receiver");
      };
      child.end();
    },
    ["assistant-message", "done"],
  ],
  [
    "the receiver cancels when it hears of the end",
    (id, child) => {
      // The cancel arrives from inside a delivery, when the run has already ended well, so the
      // outcome stays "done".
      host.receive = () => void host.engine.cancel(id);
      child.end();
    },
    ["assistant-message", "done"],
  ],
  [
    "too many tool calls are in flight",
    (_, child) => {
      // Counts from 0 to 256, which is 257 calls: the first 256 are reported as started, and the
      // one with id "256" ends the turn in error.
      for (let call = 0; call <= 256; call++) {
        child.write({ type: "tool_execution_start", toolCallId: `${call}`, toolName: "read" });
      }
    },
    [...Array(256).fill("tool-start"), "error", "error"],
  ],
  [
    "an answer can't be given because the child is gone",
    (_, child) => {
      // The child dies while the engine is replying to it, so the death and the failed send come
      // together and must yield one error, not two.
      child.send = () => {
        child.kill("It exited.");
        return false;
      };
      child.write({ type: "extension_ui_request", id: "n", method: "notify" });
    },
    ["error", "error"],
  ],
])("a turn ends once when %s", async (_, play, expected) => {
  host = new TestEngine();
  const { id, child } = await host.start();
  // Marks where the start's own events stop. The index fits the list filtered by "turn-1" only
  // because the events so far belong to that turn.
  const { length } = host.events;
  await play(id, child);
  const types = host.types("turn-1").slice(length);
  // The closing "done" follows the outcome, so a turn that ends well shows "done" twice, and one
  // that fails shows "error", "error", "done".
  expect(types).toEqual([...expected, "done"]);
  // Cancelling and killing after the end must add no event: the list has to stay as it was.
  await host.engine.cancel(id);
  child.kill();
  expect(host.types("turn-1").slice(length)).toEqual(types);
});

test.each<[string, Play, string]>([
  ["ends well once they pass", () => {}, "done"],
  ["ends in error when they fail", () => Promise.reject(new Error("hook")), "error"],
  ["ends at once when it is cancelled", (id) => host.engine.cancel(id).then(never), "cancelled"],
  ["ends at once when the child dies", (_, child) => Promise.resolve(child.kill()).then(never), "error"],
])("a turn with hooks at its end %s", async (_, during, outcome) => {
  let session: { id: string; child: ScriptedChild } | undefined;
  const hooks: TurnHooks = {
    start: async () => {},
    // The hooks are made before the session exists, hence the check. Awaiting `during` holds the
    // turn's end open for as long as the play lasts.
    complete: async () => void (session && (await during(session.id, session.child))),
    abort: async () => {},
  };
  host = new TestEngine({ extend: () => ({ findHooks: async () => ({ hooks, diagnostics: [] }) }) });
  session = await host.start();
  session.child.end();
  // The end is waiting for the hooks: nothing the child says now counts.
  session.child.say("late");
  // `end()` returns before the hooks have passed, so the outcome has to be waited for.
  await vi.waitFor(() => expect(host.types().at(-1)).toBe("done"));
  expect(host.of("status").map(({ status }) => status)).toEqual(["running", "running", outcome]);
  expect(host.of("assistant-delta")).toEqual([]);
});

test("a receiver that refuses the new session leaves it idle, and the start fails", async () => {
  host = new TestEngine();
  // The line on an adopted session goes into this list, so a throwing `push` makes the handover of
  // the new session fail.
  host.calls.push = () => {
    throw new Error("not persisted");
  };
  await expect(host.engine.start(host.turn())).rejects.toThrow("not persisted");
  // The four events carry the draft's key, since the handover to the real session id never
  // succeeded.
  expect(host.events.map(({ key }) => key)).toEqual(Array(4).fill("draft-1"));
  expect(host.types()).toEqual(["running", "error", "error", "done"]);
  expect(host.engine.activeSessions(host.registry.readRegistry())).toEqual(new Set());
  // The failed start still leaves the session in the registry and its child alive, but not counted
  // as active.
  expect(host.registry.readRegistry().size).toBe(1);
  expect(host.harness.alive).toHaveLength(1);
});

// Whatever a start runs into, it leaves neither a child nor a session behind.
test.each<[string, (child: ScriptedChild) => unknown, string]>([
  ["reports no id", (child) => child.answer("get_state", () => ({})), "valid session ID"],
  [
    "reports a reserved id",
    (child) => child.answer("get_state", () => ({ sessionId: "__proto__" })),
    "valid",
  ],
  ["is dead when it is handed over", (child) => child.kill("It exited at once."), "It exited at once."],
  ["dies before it is known", (child) => child.answer("set_model", () => child.kill("Gone.")), "Gone."],
  [
    "sends too much before it is known",
    (child) => {
      // 257 frames, from 0 to 256, arrive before the session has an id, and the start is given up.
      for (let frame = 0; frame < 257; frame++) child.write({ type: "notice" });
    },
    "safe data limit",
  ],
  ["comes while the host shuts down", () => host.engine.dispose(), "shutting down"],
])("a start fails when the child %s", async (_, onStart, message) => {
  host = new TestEngine();
  // Runs while the child is being launched, before the engine has learned the session id from it.
  host.harness.onStart = onStart;
  await expect(host.engine.start(host.turn())).rejects.toThrow(message);
  expect(host.types()).toEqual(["running", "error", "error", "done"]);
  expect(host.harness.alive).toEqual([]);
  expect(host.registry.readRegistry().size).toBe(0);
});

test("a draft that is cancelled while it starts never becomes a session", async () => {
  host = new TestEngine();
  const request = host.turn();
  // No session id exists yet, so the draft's id is the one handle for the cancel. The start
  // rejects, but the events say "cancelled" and hold no error.
  host.harness.onStart = () => host.engine.cancel(request.draftId);
  await expect(host.engine.start(request)).rejects.toThrow(InactiveTurnError);
  expect([host.types(), host.harness.alive]).toEqual([["running", "cancelled", "done"], []]);
});

test("a page that doesn't know its new session yet can stop it all the same", async () => {
  host = new TestEngine();
  const request = host.turn();
  await host.engine.start(request);
  // The session has its own id by now, yet the draft's id must still reach it.
  await host.engine.cancel(request.draftId);
  expect(host.types()).toEqual(["running", "request-returned", "cancelled", "done"]);
});

test("a new child may not take the id of a session that was closed", async () => {
  host = new TestEngine();
  const { id } = await host.idle();
  await host.engine.close(id);
  // Closing a session doesn't free its id, so a start whose child reports it again has to fail.
  host.harness.onStart = (child) => child.answer("get_state", () => ({ sessionId: id }));
  await expect(host.engine.start(host.turn())).rejects.toThrow("still has another owner");
});

test("a session at work in one program takes no turn in another", async () => {
  host = new TestEngine();
  const { id, child } = await host.start();
  // A second engine beside the first. It sees the running session as active and may neither start
  // a turn in it nor branch it until the first turn has ended.
  const other = host.another();
  expect(other.activeSessions(host.registry.readRegistry())).toEqual(new Set([id]));
  await expect(other.start(host.turn({ sessionId: id }))).rejects.toThrow("Another instance");
  await expect(other.branch(id, 0)).rejects.toThrow("Another instance");
  child.end();
  expect(await other.start(host.turn({ sessionId: id }))).toMatchObject({ sessionId: id });
  other.dispose();
});

test.each([
  ["takes it", (child: ScriptedChild) => child.kill()],
  ["has taken it", (child: ScriptedChild) => void setImmediate(() => child.kill())],
])("a request comes back when the agent dies as it %s, and never wrote it down", async (_, die) => {
  host = new TestEngine();
  const { id, child } = await host.idle();
  // In the first case the child dies while it handles the prompt, in the second just after its
  // reply. Neither leaves the prompt in the conversation, so it has to come back as unsent.
  child.answer("prompt", () => die(child));
  await host.engine.start(host.turn({ sessionId: id, prompt: "second", turnIndex: 1 }));
  await vi.waitFor(() => expect(host.types().at(-1)).toBe("timeline-invalidated"));
  expect((await host.engine.timeline(id)).unsent).toMatchObject([{ text: "second", turnIndex: 1 }]);
});

test("a child that another program has outrun is replaced by one that knows the whole conversation", async () => {
  host = new TestEngine();
  const { id, child } = await host.idle();
  const other = host.another();
  await other.start(host.turn({ sessionId: id, prompt: "second", turnIndex: 1 }));
  await vi.waitFor(() => expect(host.harness.last.sent("prompt")).toHaveLength(1));
  host.harness.last.say("second done");
  // Reading the history shows that the conversation went on elsewhere. The first program's child
  // doesn't know the second turn, so it is dropped.
  await host.engine.timeline(id);
  expect(child.alive).toBe(false);
  // Counted after the read, so the follow-up has to use the child that did the reading: a further
  // launch would raise the count.
  const { length } = host.harness.children;
  expect(await host.followUp(id, { turnIndex: 2 })).toBe(host.harness.children.at(-1));
  expect(host.harness.children).toHaveLength(length);
  other.dispose();
});

test("a request that one program prepares is not taken for one that was left behind by another", async () => {
  host = new TestEngine();
  const { id } = await host.idle();
  const other = host.another();
  const starting = host.engine.start(host.turn({ sessionId: id, prompt: "second", turnIndex: 1 }));
  // Gives the start time to begin its preparations while it is still pending. The other engine
  // must then not report "second" as unsent.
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
  // Each session used two children, one that was killed and one that read the history, which makes
  // four. The two readers are still alive.
  expect([host.harness.children.length, host.harness.alive.length]).toEqual([4, 2]);
});

test("a history that has not changed is told again without a child", async () => {
  host = new TestEngine();
  const { id, child } = await host.idle();
  child.kill();
  const first = await host.engine.timeline(id);
  host.harness.last.kill();
  expect(await host.engine.timeline(id)).toEqual(first);
  // The first child and the one that read the history make two. Telling the same history again
  // must not launch a third.
  expect(host.harness.children).toHaveLength(2);
  (await host.followUp(id, { prompt: "more", turnIndex: 1 })).say("done");
  host.harness.last.kill();
  // The first turn left two entries and "more" with its answer adds two, so the earlier reading
  // must not be told again.
  expect((await host.engine.timeline(id)).entries).toHaveLength(4);
});

test("all who need a stored session at the same time share one child, in the wished mode", async () => {
  host = new TestEngine();
  const { id, child } = await host.idle();
  child.kill();
  const [first, second] = [host.engine.timeline(id), host.engine.timeline(id)];
  await Promise.all([first, second]);
  // The child that read waits for a request, and goes when another one has to serve it.
  expect(host.harness.alive).toHaveLength(1);

  // The child that read the history gives way to one in plan mode, and that one to another in
  // build mode, so one child is alive at the end.
  const plan = await host.followUp(id, { mode: "plan" });
  expect(plan.started.mode).toBe("plan");
  plan.end();
  const build = await host.followUp(id);
  expect([build.started.mode, plan.alive]).toEqual(["build", false]);
  expect(host.harness.alive).toEqual([build]);
});

test.each<[string, (id: string) => unknown, unknown]>([
  ["is closed", (id) => host.engine.close(id), "The session is closing."],
  ["is cancelled", (id) => host.engine.cancel(id), InactiveTurnError],
  ["gets another one", (id) => host.engine.start(host.turn({ sessionId: id })), undefined],
])("a follow-up that is being admitted when its session %s", async (_, meanwhile, failure) => {
  host = new TestEngine();
  const { id, child } = await host.idle();
  child.kill();
  const ready = newSignal();
  // Holds the launch of the second child, so the follow-up is still being admitted when the other
  // call comes in.
  host.harness.onStart = () => ready.reached;
  const started = host.engine.start(host.turn({ sessionId: id }));
  // Turns a rejection into a value at once. Otherwise it could count as unhandled while the test
  // is busy with the other call.
  const outcome = started.catch((error) => error);
  await vi.waitFor(() => expect(host.harness.children).toHaveLength(2));
  const other = Promise.resolve(meanwhile(id)).catch((error) => error);
  await tick();
  ready.raise();
  if (failure) {
    expect(await outcome).toEqual(typeof failure === "string" ? new Error(failure) : expect.any(failure));
    await other;
    expect(host.harness.alive).toEqual([]);
  } else {
    // The request that came second is turned away as busy, and the one already being admitted goes
    // through.
    expect(await other).toBeInstanceOf(ScheduledSessionBusyError);
    expect(await outcome).toMatchObject({ sessionId: id });
  }
});

test.each<[string, Play, string | undefined]>([
  [
    "takes it up",
    (_, child) => {
      child.write({ type: "message_start", message: { role: "user", steering: true, content: "and this" } });
    },
    undefined,
  ],
  ["ends its run before it reads it", (_, child) => child.end(), "done"],
  ["dies", (_, child) => child.kill(), "error"],
])("a message sent into a turn whose child %s", async (_, meanwhile, ended) => {
  host = new TestEngine();
  const { id, child } = await host.start();
  // The play runs before the steer gets its reply, so the fate of the run is settled when the
  // engine hears back.
  child.answer("steer", () => meanwhile(id, child));
  const steered = host.engine.steer(id, "and this");
  // No outcome means that the child took the message up: the turn goes on, ends normally and keeps
  // its child.
  if (!ended) {
    expect(await steered).toEqual({ accepted: true });
    child.end();
    expect(host.types().at(-2)).toBe("done");
    expect(child.alive).toBe(true);
    return;
  }
  await expect(steered).rejects.toThrow(InactiveTurnError);
  expect(host.types("turn-1").slice(-2)).toEqual([ended, "done"]);
  // The child would play the message in the next turn, after the person has sent it again.
  expect(child.alive).toBe(false);
});

test("a steered message that was accepted and never read is not passed over in silence", async () => {
  host = new TestEngine();
  const { id, child } = await host.start();
  // The child accepts the message but never reports taking it up, so the end of the run has to
  // bring an error that asks for it again.
  await host.engine.steer(id, "and this");
  child.end();
  await vi.waitFor(() => expect(host.of("error")).toHaveLength(1));
  expect(host.of("error")[0]?.message).toMatch("Send it again");
  await expect(host.engine.steer(id, "late")).rejects.toThrow(InactiveTurnError);
});

test("a slow receiver holds the child's output and loses nothing", async () => {
  host = new TestEngine();
  const { child } = await host.start();
  const deliveries: (() => void)[] = [];
  // Each delivery stays open until the test calls its resolver, which stands for a receiver that
  // is slow.
  host.receive = () => new Promise<void>((resolve) => void deliveries.push(resolve));
  const { length } = host.events;
  for (const text of ["one", "two", "three"]) child.say(text, { ends: false });
  // Three messages were said but one event has come out: the others wait for the first delivery to
  // finish.
  expect(host.events).toHaveLength(length + 1);
  while (deliveries.length > 0) {
    deliveries.shift()?.();
    // The next event is delivered after the release, so without this pause the loop could find the
    // list empty and stop too early.
    await tick();
  }
  expect(host.of("assistant-message").map(({ text }) => text)).toEqual(["one", "two", "three"]);
  // Each hold on the output has been released again, or the child would stay silent.
  expect(child.holds).toBe(0);
});

test("a question after the turn's end is taken back, or the next prompt would wait for ever", async () => {
  host = new TestEngine();
  const { child } = await host.idle();
  child.write(question);
  expect(child.received.at(-1)).toEqual({ type: "extension_ui_response", id: "q", cancelled: true });
});

test("what has a session to itself, and who waits for it", async () => {
  host = new TestEngine();
  const { id, child } = await host.idle();
  const folded = newSignal();
  // Keeps the compaction open until `folded` is raised, so the calls below meet a session that is
  // taken.
  child.answer("compact", () => folded.reached);
  const first = host.engine.compact(id);
  await vi.waitFor(() => expect(child.sent("compact")).toHaveLength(1));
  await expect(host.engine.compact(id)).rejects.toThrow("already being compacted");
  await expect(host.engine.branch(id, 0)).rejects.toThrow("compaction to finish before rewinding");
  await expect(host.engine.start(host.turn({ sessionId: id }))).rejects.toThrow("before sending");
  // Unlike the calls above, this one throws at once and returns no rejected promise, so it is
  // wrapped in a function.
  expect(() => host.engine.setModel(id, "a/b")).toThrow("before changing the model");
  // A new catalogue of models must not cost the fold its child.
  host.engine.refreshProviderConfiguration();
  // Not refused like the others: the read waits until the compaction is over and then gets its two
  // entries.
  const read = host.engine.timeline(id);
  expect(child.alive).toBe(true);
  folded.raise();
  expect(await first).toEqual({ compacted: true });
  // The catalogue changed during the compaction, so the child was only kept until that was
  // finished.
  expect(child.alive).toBe(false);
  expect((await read).entries).toHaveLength(2);
});

test("a child of an old catalogue goes as soon as its turn is over", async () => {
  host = new TestEngine();
  const { id, child } = await host.start();
  // The running turn keeps its child although the catalogue is new. The child goes when the turn
  // has ended.
  host.engine.refreshProviderConfiguration();
  expect(child.alive).toBe(true);
  child.say("done");
  expect(child.alive).toBe(false);
  // This one was given the old catalogue before anybody knew its session.
  host.harness.onStart = () => host.engine.refreshProviderConfiguration();
  const next = await host.followUp(id);
  next.say("done");
  expect(next.alive).toBe(false);
});

test("a message is not lost with the idle child that was to get it", async () => {
  host = new TestEngine();
  const { id, child } = await host.idle();
  child.kill();
  // What the session used can't be counted at first, so the next turn tries again.
  const reads = [() => Promise.reject(new Error("busy")), () => host.engine.refreshProviderConfiguration()];
  // Each read of the messages takes the next entry: the first one fails, the second changes the
  // catalogue while a request is on its way to the idle child.
  host.harness.onStart = (next) => next.answer("get_messages_page", () => reads.shift()?.());
  (await host.followUp(id)).end();
  expect((await host.followUp(id, { prompt: "next" })).sent("prompt")).toMatchObject([{ message: "next" }]);
  // Both entries are used up, which shows that the failed count was tried again in the next turn.
  expect(reads).toEqual([]);
});

test("a late end of the run before doesn't end the next turn", async () => {
  host = new TestEngine();
  const { id, child } = await host.idle();
  await host.engine.start(host.turn({ sessionId: id }));
  // This end belongs to the run before. Taken for the end of the new turn, it would keep the
  // second prompt from being sent.
  child.end();
  await vi.waitFor(() => expect(child.sent("prompt")).toHaveLength(2));
});

test("a prompt waits for the model that was chosen last", async () => {
  const listed = newSignal();
  const resolveModelSelection = async (selector: string) => {
    // Makes the first choice resolve later than the second, so the order of resolving is the
    // reverse of the order of choosing.
    if (selector === "slow") await listed.reached;
    return { selector, providerId: "a", modelId: selector, contextWindow: 1 };
  };
  host = new TestEngine({}, { resolveModelSelection });
  const { id, child } = await host.idle();
  const { length } = child.received;
  for (const model of ["slow", "fast"]) host.engine.setModel(id, model);
  const started = host.engine.start(host.turn({ sessionId: id, model: "fast" }));
  await tick();
  listed.raise();
  await started;
  await vi.waitFor(() => expect(child.sent("prompt")).toHaveLength(2));
  // Commands that name a model are shown by its id, the others by their type, which puts the model
  // changes and the prompt in one list.
  const sent = child.received.slice(length).map(({ type, modelId }) => modelId ?? type);
  // "slow" goes out before "fast" although it was resolved later, so the model chosen last is the
  // one in force when the prompt is sent.
  expect(sent).toEqual(["slow", "fast", "get_state", "prompt"]);
});

test("one bad read of the session list stops nobody; a deleted session ends in silence", async () => {
  host = new TestEngine();
  const { id, child } = await host.start();
  // An empty map looks like a registry that lost its sessions. The running turn still counts as
  // active and must not be ended for it.
  expect(host.engine.activeSessions(new Map())).toEqual(new Set([id]));
  // Here the entry is really removed, so the next look at the active sessions ends the child
  // without any event.
  host.registry.saveRegistry({}, [id]);
  const { length } = host.events;
  expect(host.engine.activeSessions(host.registry.readRegistry())).toEqual(new Set());
  expect([child.alive, host.events.length]).toEqual([false, length]);
});

test("a stored conversation is never replaced by an empty one", async () => {
  host = new TestEngine();
  const { id, child } = await host.idle();
  child.kill();
  host.harness.onStart = (next) => {
    // The child can't open the stored conversation. The start has to fail, since going on would
    // put the prompt into an empty one.
    next.answer("switch_session", () => {
      throw new Error("locked");
    });
  };
  await expect(host.engine.start(host.turn({ sessionId: id }))).rejects.toThrow("locked");
  expect(host.harness.alive).toEqual([]);

  // The host was killed before the first message was on disk: the new conversation gets the entry.
  rmSync(child.conversation.file);
  const fresh = await host.followUp(id);
  // With the old file gone there is nothing left to protect, so the entry now points to the file
  // of the new conversation.
  expect(host.registry.getEntry(id)?.raw?.ompSessionFile).toBe(fresh.conversation.file);
});

test("a host that was killed in the middle of a turn finds the session as it was", async () => {
  host = new TestEngine();
  const { id, child } = await host.start();
  child.say("half of it", { ends: false });
  // Stops the first engine in the middle of the turn. The next one finds the unfinished answer and
  // isn't blocked by the turn that was left open.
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
  // Keeps the cancelled child busy with its abort. A second child launched now could read the
  // conversation before the first has finished writing.
  child.answer("abort", () => aborted.reached);
  const cancelled = host.engine.cancel(id);
  const read = host.engine.timeline(id);
  await tick();
  expect(host.harness.children).toHaveLength(1);
  aborted.raise();
  await cancelled;
  // Just the prompt is there, because the child was cancelled before it said anything.
  expect((await read).entries).toHaveLength(1);
});

test("a session that can't be taken off the list keeps its conversation", async () => {
  host = new TestEngine({}, {});
  const { id, child } = await host.idle();
  // `false` means that the registry was not written, so the session would still be listed after
  // the close.
  vi.spyOn(host.services.registry, "saveRegistry").mockReturnValue(false);
  await expect(host.engine.close(id)).rejects.toThrow("couldn't be removed from the list");
  expect(child.alive).toBe(false);
  // The line from the adoption is the sole call: the conversation and its checkpoints are not
  // dropped for a session that stays on the list. Its child is ended all the same.
  expect(host.calls).toEqual([expect.stringContaining("adopted")]);
});

test("a session that closes waits for its last snapshot, which would stay in the repository", async () => {
  const snapshot = newSignal();
  const captured = { commit: "0123456", repoRoot: "" };
  host = new TestEngine(
    {},
    {
      captureCheckpoint: async (_cwd, _id, label) => {
        // Just the snapshot at the end of turn 0 is held back. The others return at once, so the
        // turn itself can run.
        if (label === "0-end") await snapshot.reached;
        return captured;
      },
    },
  );
  const { id } = await host.idle();
  const closed = host.engine.close(id);
  await tick();
  // Dropping the checkpoints now would come before the last snapshot is made, and that one would
  // be left behind.
  expect(host.calls).not.toContain(`dropCheckpoints ${id}`);
  snapshot.raise();
  await closed;
  expect(host.calls).toContain(`dropCheckpoints ${id}`);
});
