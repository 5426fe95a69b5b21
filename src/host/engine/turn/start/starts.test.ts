/*
 * Runs starts through a test engine with scripted children and, where branches matter, real git
 * repositories. Most tests set how the next child behaves through onStart, start a turn, then
 * compare the events, the living children and the registry. The later ones hold a child back with
 * a signal, so that a second action lands while the first start is still under way. A turn goes on
 * until its child says something final, which is why many tests end turns by hand.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { setLanguage } from "../../../../shared/language/ui-language.ts";
import { git } from "../../../git/git.fixture.ts";
import { InactiveTurnError, ScheduledSessionBusyError } from "../../../runners/turn-errors.ts";
import { skillPrompt } from "../../../skills/skill-prompt.ts";
import { createChildEngine } from "../../create-engine.ts";
import type { ScriptedChild } from "../../scripted-child.fixture.ts";
import type { Engine } from "../../state/engine.ts";
import { newSignal } from "../../state/turns/turn-run.ts";
import { TestEngine } from "../../test-engine.fixture.ts";

// The expected errors are matched by their English text.
setLanguage("en");
let host: TestEngine;
afterEach(() => host.close());

/**
 * Lets the pending promise callbacks run before the test goes on.
 */
const tick = () => new Promise((resolve) => setImmediate(resolve));

test("a receiver that refuses the new session leaves it idle, and the start fails", async () => {
  host = new TestEngine();
  host.calls.push = () => {
    throw new Error("not persisted");
  };
  await expect(host.engine.start(host.turn())).rejects.toThrow("not persisted");
  // The session exists by now, yet all four events go to the draft, because startSession reports
  // failures under that id.
  expect(host.events.map(({ key }) => key)).toEqual(Array(4).fill("draft-1"));
  // The first “error” is the event with the message, the second the status.
  expect(host.types()).toEqual(["running", "error", "error", "done"]);
  expect(host.engine.activeSessions(host.registry.readRegistry())).toEqual(new Set());
  expect(host.registry.readRegistry().size).toBe(1);
  // The receiver is called after the block that stops the child, so child and session both stay,
  // only without a turn.
  expect(host.harness.alive).toHaveLength(1);
});

// Whatever fails in a start, no child and no session is left.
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
      for (let frame = 0; frame < 257; frame++) child.write({ type: "notice" });
    },
    "safe data limit",
  ],
  ["comes while the host shuts down", () => host.engine.dispose(), "shutting down"],
])("a start fails when the child %s", async (_, onStart, message) => {
  // The cases above read the host only when onStart runs, so it may be created here, after the
  // table was built.
  host = new TestEngine();
  host.harness.onStart = onStart;
  await expect(host.engine.start(host.turn())).rejects.toThrow(message);
  expect(host.types()).toEqual(["running", "error", "error", "done"]);
  expect(host.harness.alive).toEqual([]);
  // These failures come before the registry is written, so there is no entry to take back.
  expect(host.registry.readRegistry().size).toBe(0);
});

test("a draft that is cancelled while it starts never becomes a session", async () => {
  host = new TestEngine();
  const request = host.turn();
  // Cancels in the middle of the spawn, when the draft's id is the only one that the caller knows.
  host.harness.onStart = () => host.engine.cancel(request.draftId);
  await expect(host.engine.start(request)).rejects.toThrow(InactiveTurnError);
  expect([host.types(), host.harness.alive]).toEqual([["running", "cancelled", "done"], []]);
});

test("a page that doesn't know its new session yet can stop it all the same", async () => {
  host = new TestEngine();
  const request = host.turn();
  await host.engine.start(request);
  await host.engine.cancel(request.draftId);
  expect(host.types()).toEqual(["running", "request-returned", "cancelled", "done", "timeline-invalidated"]);
});

test("a new session doesn't switch the branch under an agent that works in the folder", async () => {
  // The engine is caught as it is created, because the child engine further down is built from it.
  let engine: Engine | undefined;
  const extend = (created: Engine) => {
    engine = created;
    return {};
  };
  host = new TestEngine({ extend });
  git(host.cwd, "init", "--quiet", "--initial-branch=main");
  git(
    host.cwd,
    "-c",
    "user.name=Ana",
    "-c",
    "user.email=a@b.test",
    "commit",
    "--quiet",
    "--allow-empty",
    "-m",
    "a",
  );
  git(host.cwd, "branch", "other");
  const { id, child } = await host.start();
  const onOther = () => host.engine.start(host.turn({ git: { worktree: false, branch: "other" } }));
  await expect(onOther()).rejects.toThrow("An agent is working in this folder");
  // The refusal came before git was touched.
  expect(git(host.cwd, "branch", "--show-current")).toBe("main");
  // Naming the current branch is no switch, so this start is allowed although an agent works here.
  await host.start({ git: { worktree: false, branch: "main" } });
  host.harness.last.say("done");
  const subagents = engine && createChildEngine(engine, engine.sink);
  onTestFinished(() => void subagents?.dispose());
  const run = { runId: "run", parentSessionId: id, parentTurnId: "turn-1", systemPrompt: "", tools: [] };
  await subagents?.start(host.turn({ subagentChild: run }));
  // The parent's turn ends, but its subagent still works in the folder, so the switch must still
  // be refused.
  child.say("done");
  await expect(onOther()).rejects.toThrow("An agent is working in this folder");
  // A start resolves before the child has its prompt. Ending the turn earlier would answer a
  // prompt that was not yet sent.
  await vi.waitFor(() => expect(host.harness.last.sent("prompt")).toHaveLength(1));
  host.harness.last.say("done");
  await onOther();
  expect(git(host.cwd, "branch", "--show-current")).toBe("other");
  await vi.waitFor(() => expect(host.harness.last.sent("prompt")).toHaveLength(1));
  host.harness.last.say("done");
  // Nor under one that is only about to work there.
  const onMain = host.engine.start(host.turn({ git: { worktree: false, branch: "main" } }));
  // The start on main isn't awaited, so this one meets it while it is still an opening and has no
  // session to be found by.
  const onThird = host.engine.start(host.turn({ git: { worktree: false, branch: "third" } }));
  await expect(onThird).rejects.toThrow("An agent is working in this folder");
  await onMain;
  expect(git(host.cwd, "branch", "--show-current")).toBe("main");
  await vi.waitFor(() => expect(host.harness.last.sent("prompt")).toHaveLength(1));
  host.harness.last.say("done");
  // Nor under one that works for another window.
  host.registry.touchSession(id, `${process.pid}.other`);
  // No turn runs in this engine any more; only the registry's mark of another worker can cause the
  // refusal.
  await expect(onOther()).rejects.toThrow("An agent is working in this folder");
});

test("a subagent of a scheduled run can be resumed, whatever the run is allowed", async () => {
  let engine: Engine | undefined;
  const extend = (created: Engine) => {
    engine = created;
    return {};
  };
  host = new TestEngine({ extend });
  // For the run itself, bypass isn't stored in the entry, since it was granted for that run only.
  const scheduled = { scheduledRunId: "run", permissionMode: "bypass" } as const;
  const { id } = await host.start(scheduled);
  const subagents = engine && createChildEngine(engine, engine.sink);
  onTestFinished(() => void subagents?.dispose());
  const policy = { runId: "run", parentSessionId: id, parentTurnId: "turn-1", systemPrompt: "", tools: [] };
  const request = { ...scheduled, subagentChild: policy };
  const sessionId = (await subagents?.start(host.turn(request)))?.sessionId ?? "";
  await vi.waitFor(() => expect(host.harness.last.sent("prompt")).toHaveLength(1));
  host.harness.last.say("done");
  // Resuming relies on the stored permission mode, which newEntry keeps for a subagent even when a
  // scheduled run started it.
  const resumed = await subagents?.resumeChild?.(host.turn({ ...request, sessionId }));
  expect(resumed).toMatchObject({ accepted: true });
});

test("a new child may not take the id of a session that was closed", async () => {
  host = new TestEngine();
  const { id } = await host.idle();
  await host.engine.close(id);
  // The new child reports the old id as its own, which has to fail although that session is
  // closed.
  host.harness.onStart = (child) => child.answer("get_state", () => ({ sessionId: id }));
  await expect(host.engine.start(host.turn())).rejects.toThrow("still has another owner");
});

// The last column is what becomes of the first start: an error message, an error class, or
// undefined when it succeeds and the second start is refused instead.
test.each<[string, (id: string) => unknown, unknown]>([
  ["is closed", (id) => host.engine.close(id), "The session is closing."],
  ["is cancelled", (id) => host.engine.cancel(id), InactiveTurnError],
  ["gets another one", (id) => host.engine.start(host.turn({ sessionId: id })), undefined],
])("a follow-up that is being admitted when its session %s", async (_, meanwhile, failure) => {
  host = new TestEngine();
  const { id, child } = await host.idle();
  // Without its idle child the session needs a new one, and that spawn is the gap in which the
  // other action falls.
  child.kill();
  const ready = newSignal();
  host.harness.onStart = () => ready.reached;
  const started = host.engine.start(host.turn({ sessionId: id }));
  // Turned into a value at once, so that a rejection before the await below doesn't count as
  // unhandled.
  const outcome = started.catch((error) => error);
  await vi.waitFor(() => expect(host.harness.children).toHaveLength(2));
  const other = Promise.resolve(meanwhile(id)).catch((error) => error);
  // Gives the other action time to take hold before the child may go on.
  await tick();
  ready.raise();
  if (failure) {
    expect(await outcome).toEqual(typeof failure === "string" ? new Error(failure) : expect.any(failure));
    await other;
    expect(host.harness.alive).toEqual([]);
  } else {
    expect(await other).toBeInstanceOf(ScheduledSessionBusyError);
    expect(await outcome).toMatchObject({ sessionId: id });
  }
});

test("a message that meets a turn which then can't begin is sent, since no end of that turn is ever told", async () => {
  host = new TestEngine();
  const { id, child } = await host.idle();
  child.kill();
  const ready = newSignal();
  // The spawn fails, but only once the signal is raised, so the second message surely meets a turn
  // that is still starting.
  host.harness.onStart = () => ready.reached.then(() => Promise.reject(new Error("no agent")));
  const failed = host.engine.start(host.turn({ sessionId: id })).catch((error) => error);
  await vi.waitFor(() => expect(host.harness.children).toHaveLength(2));
  const followed = host.followUp(id, { prompt: "mine" });
  // Reset before the signal is raised, or the child for the second message would fail as well.
  host.harness.onStart = () => undefined;
  ready.raise();
  expect(await failed).toEqual(new Error("no agent"));
  expect((await followed).sent("prompt")).toMatchObject([{ message: "mine" }]);
});

test("a message is not lost with the idle child that was to get it", async () => {
  host = new TestEngine();
  const { id, child } = await host.idle();
  child.kill();
  // Counting the usage fails at first, so the next turn tries again.
  const reads = [() => Promise.reject(new Error("busy")), () => host.engine.refreshProviderConfiguration()];
  // Each read of the messages takes the next step from the list: the first fails, the second
  // refreshes the provider configuration in the midst of the turn's preparation.
  host.harness.onStart = (next) => next.answer("get_messages_page", () => reads.shift()?.());
  (await host.followUp(id)).end();
  expect((await host.followUp(id, { prompt: "next" })).sent("prompt")).toMatchObject([{ message: "next" }]);
  // An empty list proves that both steps ran, so the message really went through the disturbance.
  expect(reads).toEqual([]);
});

test("in a new working copy a part of the project stays that part, and the project's skills are the copy's", async () => {
  host = new TestEngine();
  const { cwd: project } = host;
  const skill = join(project, ".claude/skills/tidy");
  const part = join(project, "part");
  for (const folder of [skill, part]) mkdirSync(folder, { recursive: true });
  writeFileSync(join(skill, "SKILL.md"), "Run tidy.sh.");
  writeFileSync(join(part, "a.txt"), "a");
  // Hides the imported helper of the same name and runs in the project, not in the part.
  const git = (...words: string[]) => execFileSync("git", words, { cwd: project, stdio: "ignore" });
  git("init");
  git("add", ".");
  git("-c", "user.name=a", "-c", "user.email=a@b", "commit", "--message", "a");
  // The skill lies in the project above the part, so its path in the prompt is outside the
  // session's own folder.
  const prompt = `${await skillPrompt(part, "tidy", "")}\n\nVORQ_CODE_ATTACHMENTS_V1\n- /a.png`;
  const { id, child } = await host.start({ cwd: part, prompt, git: { worktree: true, branch: "b" } });
  // The copy lies beside the project, with the branch added to its name: branch “b” gives a folder
  // ending in “-b”.
  const copy = `${project}-b`;
  expect(host.registry.getEntry(id)).toMatchObject({ cwd: join(copy, "part"), raw: { copyOf: part } });
  // Only the path of the skill may differ; the attachment lines must arrive unchanged.
  expect(child.sent("prompt")[0]?.message).toBe(prompt.replace(skill, join(copy, ".claude/skills/tidy")));
});
