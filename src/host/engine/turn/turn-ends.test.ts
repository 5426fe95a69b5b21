/*
 * Plays the ways in which a turn can end, or nearly end, against a scripted child and compares the
 * events that the engine reports. Tests begin either with `host.start()`, which leaves a turn
 * running, or with `host.idle()`, after which the next request has turn index 1. They then make
 * the child or the person act and read `host.types()` and `host.of()`. The engine under test sits
 * in the shared `host`, so each test must assign its own before it does anything else, and the
 * hook below closes it.
 */
import { afterEach, expect, test, vi } from "vitest";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import { InactiveTurnError, OwnTurnError } from "../../runners/turn-errors.ts";
import type { ScriptedChild } from "../scripted-child.fixture.ts";
import { newSignal, type TurnHooks } from "../state/turns/turn-run.ts";
import { TestEngine } from "../test-engine.fixture.ts";

// Some tests match words of the messages, such as "Another window" or "Send it again", so the
// language has to be fixed.
setLanguage("en");
let host: TestEngine;
afterEach(() => host.close());

/**
 * Keeps a hook pending for good, so that a turn which waited for it could not end and its test
 * would fail.
 */
const never = () => new Promise(() => {});
const question = { type: "extension_ui_request", id: "q", method: "input", title: "Which one?" };
/**
 * Promise callbacks that are already due run before setImmediate fires, so one tick lets the
 * engine take the steps it can take without outside help.
 */
const tick = () => new Promise((resolve) => setImmediate(resolve));
type Play = (id: string, child: ScriptedChild) => unknown;

// Every turn reports its end exactly once, for all ways in which it can end.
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
      // The child dies while the abort is being answered, so cancelling and dying overlap. The
      // turn must still count as cancelled, not as failed.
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
      // Set only after the start, so the first event that triggers a cancel is one that
      // `child.end()` causes. The outcome must stay "done".
      host.receive = () => void host.engine.cancel(id);
      child.end();
    },
    ["assistant-message", "done"],
  ],
  [
    "too many tool calls are in flight",
    (_, child) => {
      // The bound is inclusive, so 257 calls start. The first 256 are reported, and the last one
      // ends the turn in error instead of giving a tool-start.
      for (let call = 0; call <= 256; call++) {
        child.write({ type: "tool_execution_start", toolCallId: `${call}`, toolName: "read" });
      }
    },
    [...Array(256).fill("tool-start"), "error", "error"],
  ],
  [
    "an answer can't be given because the child is gone",
    (_, child) => {
      // The child is still alive when its request arrives and dies only as the host tries to
      // answer, so the failure comes from within the sending.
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
  // What the start itself has reported is cut off by this count, so the rows list only what `play`
  // causes.
  const { length } = host.events;
  await play(id, child);
  const types = host.types("turn-1").slice(length);
  // The rows leave out the closing "done". For a child that ends its run twice the full list is
  // assistant-message, done, done.
  expect(types).toEqual([...expected, "done"]);
  // Cancelling and killing once more after the end must add nothing, or the end would be reported
  // a second time.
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
  // The hooks have to exist before the session does, so they read this variable when they run, not
  // when they are made.
  let session: { id: string; child: ScriptedChild } | undefined;
  const hooks: TurnHooks = {
    start: async () => {},
    // A rejection from `during` passes through the await and becomes the failure of the hook.
    complete: async () => void (session && (await during(session.id, session.child))),
    abort: async () => {},
  };
  host = new TestEngine({ extend: () => ({ findHooks: async () => ({ hooks, diagnostics: [] }) }) });
  session = await host.start();
  session.child.end();
  // While the last hooks run, output of the child no longer counts.
  session.child.say("late");
  // The end comes asynchronously here. In the rows that use `never` it can come only if the turn
  // stops waiting for its hook.
  await vi.waitFor(() => expect(host.types().at(-1)).toBe("done"));
  expect(host.of("status").map(({ status }) => status)).toEqual(["running", "running", outcome]);
  expect(host.of("assistant-delta")).toEqual([]);
});

test.each([
  ["takes it", (child: ScriptedChild) => child.kill()],
  ["has taken it", (child: ScriptedChild) => void setImmediate(() => child.kill())],
])("a request comes back when the agent dies as it %s, and never wrote it down", async (_, die) => {
  host = new TestEngine();
  const { id, child } = await host.idle();
  child.answer("prompt", () => die(child));
  await host.engine.start(host.turn({ sessionId: id, prompt: "second", turnIndex: 1 }));
  await vi.waitFor(() => expect(host.types().at(-1)).toBe("timeline-invalidated"));
  expect((await host.engine.timeline(id)).unsent).toMatchObject([{ text: "second", turnIndex: 1 }]);
});

test.each([{ scheduledRunId: "run" }, { turnIndex: 2 }])(
  "a request that a dying agent never wrote down comes back also when no page has looked before the next one: %o",
  async (next) => {
    host = new TestEngine();
    const { id, child } = await host.idle();
    child.answer("prompt", () => child.kill());
    await host.engine.start(host.turn({ sessionId: id, prompt: "second", turnIndex: 1 }));
    await vi.waitFor(() => expect(host.types().at(-1)).toBe("timeline-invalidated"));
    // No timeline is read between the agent's death and this request, so the engine has to notice
    // the lost one by itself.
    const third = host.followUp(id, { prompt: "third", ...next });
    // The lost request never became a turn, so index 1 is free again and a page that expects 2 is
    // refused. The scheduled run names no index and goes through.
    if (next.turnIndex) await expect(third).rejects.toThrow(OwnTurnError);
    else (await third).end();
    expect((await host.engine.timeline(id)).unsent).toMatchObject([{ text: "second", turnIndex: 1 }]);
    if (next.turnIndex) (await host.followUp(id, { prompt: "third", turnIndex: 1 })).end();
    const { entries } = await host.engine.timeline(id);
    // The lost request appears only among the unsent ones, and "third" has taken its place after
    // "first".
    expect(entries.flatMap((entry) => (entry.kind === "user" ? entry.text : []))).toEqual(["first", "third"]);
  },
);

test("a request is refused while another window works on the session, also when one has just come back here", async () => {
  host = new TestEngine();
  const { id } = await host.idle();
  await host.engine.start(host.turn({ sessionId: id, prompt: "second", turnIndex: 1 }));
  await host.engine.cancel(id);
  expect(host.types()).toContain("request-returned");
  const other = host.another();
  await other.start(host.turn({ sessionId: id, prompt: "theirs", turnIndex: 1 }));
  const third = host.engine.start(host.turn({ sessionId: id, prompt: "third", turnIndex: 1 }));
  // Otherwise the page would send it again and again.
  await expect(third).rejects.toThrow("Another window");
  other.dispose();
});

// The last column is the outcome of the turn, or undefined where the child takes the message and
// the turn goes on.
test.each<[string, Play, string | undefined]>([
  [
    "takes it up",
    (_, child) => {
      // The child reports the message as read before it answers "steer", so sendIntoTurn need not
      // wait for the run to settle.
      child.write({ type: "message_start", message: { role: "user", steering: true, content: "and this" } });
    },
    undefined,
  ],
  ["ends its run before it reads it", (_, child) => child.end(), "done"],
  ["dies", (_, child) => child.kill(), "error"],
])("a message sent into a turn whose child %s", async (_, meanwhile, ended) => {
  host = new TestEngine();
  const { id, child } = await host.start();
  child.answer("steer", () => meanwhile(id, child));
  const steered = host.engine.steer(id, "and this");
  if (!ended) {
    expect(await steered).toEqual({ accepted: true });
    child.end();
    expect(host.types().at(-2)).toBe("done");
    expect(child.alive).toBe(true);
    return;
  }
  await expect(steered).rejects.toThrow(InactiveTurnError);
  expect(host.types("turn-1").slice(-2)).toEqual([ended, "done"]);
  // The child would answer the message in the next turn, although the person has sent it again.
  expect(child.alive).toBe(false);
});

test("a steered message that was accepted and never read is not passed over in silence", async () => {
  host = new TestEngine();
  const { id, child } = await host.start();
  // The child accepts the message but never reports it as read, so steering succeeds and the loss
  // shows only when the run ends.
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
  // Each delivery stays open until the test resolves it, which stands for a receiver that is still
  // busy.
  host.receive = () => new Promise<void>((resolve) => void deliveries.push(resolve));
  const { length } = host.events;
  for (const text of ["one", "two", "three"]) child.say(text, { ends: false });
  // Three messages were written, but just one event may get out while its delivery is open.
  expect(host.events).toHaveLength(length + 1);
  while (deliveries.length > 0) {
    deliveries.shift()?.();
    // The next event adds its own delivery only after this pause. Without it the loop would find
    // the list empty and stop after "one".
    await tick();
  }
  expect(host.of("assistant-message").map(({ text }) => text)).toEqual(["one", "two", "three"]);
  expect(child.holds).toBe(0);
});

test("a question after the turn's end is taken back, or the next prompt would wait for ever", async () => {
  host = new TestEngine();
  const { child } = await host.idle();
  child.write(question);
  expect(child.received.at(-1)).toEqual({ type: "extension_ui_response", id: "q", cancelled: true });
});

test("a late end of the run before doesn't end the next turn", async () => {
  host = new TestEngine();
  const { id, child } = await host.idle();
  await host.engine.start(host.turn({ sessionId: id }));
  child.end();
  // One prompt belongs to the finished turn and one to the new turn. The second going out shows
  // that the stale end did not stop it.
  await vi.waitFor(() => expect(child.sent("prompt")).toHaveLength(2));
});

test("a prompt waits for the model that was chosen last", async () => {
  const listed = newSignal();
  const resolveModelSelection = async (selector: string) => {
    // The model chosen first resolves last, so "fast" and the prompt both get the chance to
    // overtake it.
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
  // Model changes show up as their model id and other requests as their type, which puts the whole
  // order into one list.
  const sent = child.received.slice(length).map(({ type, modelId }) => modelId ?? type);
  expect(sent).toEqual(["slow", "fast", "get_state", "prompt"]);
});

test("the person learns that a working agent doesn't know the chosen model yet", async () => {
  host = new TestEngine();
  const { id, child } = await host.start();
  child.answer("set_model", ({ modelId }) => {
    if (modelId === "new") throw new Error("There is no such model.");
  });
  // The last choice is the one that the child refuses, with a model it accepts in between.
  for (const model of ["a/new", "a/known", "a/new"]) host.engine.setModel(id, model);
  const told = [{ text: expect.stringContaining("next request") }];
  // An array matches only at equal length, so choosing "a/new" twice must not have given two
  // messages here.
  await vi.waitFor(() => expect(host.of("assistant-message")).toMatchObject(told));
});
