/*
 * Tests how the runner carries one claimed run from its start to its outcome, against a real store
 * in a temporary folder and a host made of mocks. begin prepares task, run and runner; a test then
 * starts the run, plays the host by sending events with tell, and reads the result with outcome.
 * What counts is the state in the store, since that is what remains of a run. The cases cover
 * events in odd order, refusals by the host, stopping at different moments and failed writes.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { temporaryStore } from "../../host/files/temporary-folder.fixture.ts";
import { ScheduledSessionBusyError } from "../../host/runners/turn-errors.ts";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { parseCanonicalEnvelope } from "../../shared/prompts/skill-envelope.ts";
import type { AgentEvent } from "../../shared/protocol/agent-events.ts";
import type { ScheduledRun, ScheduledTaskInput } from "../../shared/schedules/scheduled-tasks.ts";
import { ScheduledTaskRunner } from "./task-runner.ts";
import { createScheduledTaskStore, type ScheduledTaskStore } from "./tasks/task-store.ts";

let root: string;
let store: ScheduledTaskStore;
beforeEach(() => {
  setLanguage("en");
  root = temporaryStore();
  store = createScheduledTaskStore();
});

const TURN = "turn";
/**
 * Taken from the constructor, so the mocks follow whatever the runner asks of its host.
 */
type Host = ConstructorParameters<typeof ScheduledTaskRunner>[0]["host"];

/** Runs a task by hand; the host takes the turn and reports nothing more. */
function begin(more: Partial<ScheduledTaskInput> = {}, host: Partial<Host> = {}) {
  const task = store.saveTask({
    ...{ name: "n", prompt: "look", projectPath: root, model: "", permissionMode: "auto", timezone: "UTC" },
    ...{ enabled: false, schedule: { frequency: "hourly", minute: 0 }, ...more },
  });
  // The task was just saved, so its revision is 1. It is disabled, and the claim is marked as
  // manual, so no schedule has to come due.
  const run = store.claimRun({ taskId: task.id, revision: 1, scheduledAt: 1, manual: true }) as ScheduledRun;
  // The turn is named through onTurn before the host answers, and awaited, so the runner can note
  // it or refuse to go on.
  const startScheduledRun = vi.fn<Host["startScheduledRun"]>(async (_, onTurn) => {
    await onTurn(TURN);
    return { sessionId: "s", turnId: TURN, accepted: true };
  });
  const cancelScheduledRun = vi.fn<Host["cancelScheduledRun"]>(async () => true);
  const failed = vi.fn();
  // What a test passes in comes last and replaces the mock. The mocks that begin returns then see
  // no calls for that function.
  const asked = { startScheduledRun, cancelScheduledRun, ...host };
  const runner = new ScheduledTaskRunner({
    ...{ host: asked, store, failed },
    ...{ changed: () => {}, notBegun: () => {} },
  });
  // By default an event belongs to the session and turn of the run. Tests give another key or turn
  // to send one that must be ignored.
  const tell = (event: AgentEvent, key = "s", turnId = TURN) =>
    runner.ingest({ kind: "agent-event", key, event, turnId });
  // Events are taken in without waiting for the store, so the runner has to be idle before the
  // stored run is read.
  const outcome = async () => {
    await runner.idle();
    return store.listRuns().find(({ id }) => id === run.id);
  };
  return { task, run, runner, tell, outcome, failed, startScheduledRun, cancelScheduledRun };
}

const status = (value: "running" | "done" | "error" | "cancelled"): AgentEvent => ({
  type: "status",
  status: value,
});
/**
 * Only the id matters to these tests, so the rest of the request is left out and the type is
 * forced.
 */
const asks = (id: string) => ({ type: "question-asked", request: { id } }) as AgentEvent;
const answered = (requestID: string) => ({ type: "question-resolved", requestID, answers: [] }) as AgentEvent;

test("a run is known by its turn, from its cards to its end", async () => {
  const { task, run, runner, tell, outcome, startScheduledRun } = begin();
  await runner.startRun(task, run);
  expect(startScheduledRun.mock.calls[0]?.[0]).toEqual({
    ...{ runId: run.id, cwd: root, prompt: "look", model: "", permissionMode: "auto" },
  });
  expect(await outcome()).toMatchObject({ status: "running", sessionId: "s", turnId: TURN });
  // The session is right but the turn is not. If this counted, the run would have failed here.
  tell(status("error"), "s", "another turn");
  // Two questions are open, and one answer is not enough. The running status in between must not
  // hide that a person is still awaited.
  tell(asks("a"));
  tell(asks("b"));
  tell(status("running"));
  tell(answered("a"));
  expect(await outcome()).toMatchObject({ status: "needs-attention" });
  tell(answered("b"));
  expect(await outcome()).toMatchObject({ status: "running" });
  // The message comes ahead of the status that ends the run, and has to be kept until then to
  // become its error.
  tell({ type: "error", message: "no credit" });
  tell(status("error"));
  // The run has already ended as failed, and a later status can't turn that into a success.
  tell(status("done"));
  expect(await outcome()).toMatchObject({ status: "failed", error: "no credit" });
});

test("a task uses the skill that it names; what an agent has planned calls no skills or subagents", async () => {
  const skill = join(root, ".agents/skills/digest");
  mkdirSync(skill, { recursive: true });
  // The skill lies in the project folder of the task, where the name after the slash is looked up.
  writeFileSync(join(skill, "SKILL.md"), "---\nname: digest\ndescription: Sums up.\n---\nRead the history.");
  const prompt = "/digest of today";
  const own = begin({ prompt });
  await own.runner.startRun(own.task, own.run);
  const sent = parseCanonicalEnvelope(own.startScheduledRun.mock.calls[0]?.[0].prompt ?? "");
  // The name of the skill is taken off the request, while the display keeps the prompt as it was
  // typed.
  expect(sent).toMatchObject({ request: "of today", display: prompt });
  own.tell(status("done"));
  await own.runner.idle();

  // The same prompt, but with an owner, which marks it as planned by an agent. It reaches the host
  // unchanged and as literal text, so the slash calls nothing.
  const planned = begin({ prompt, ownerSessionId: "s", targetSessionId: "s" });
  await planned.runner.startRun(planned.task, planned.run);
  expect(planned.startScheduledRun.mock.calls[0]?.[0]).toMatchObject({ prompt, literal: true });
});

test("a short turn that ends before the host has answered is no mystery", async () => {
  const { task, run, runner, tell, outcome } = begin(
    { targetSessionId: "s" },
    {
      async startScheduledRun(_, onTurn) {
        await onTurn(TURN);
        // These events arrive while startScheduledRun is still under way, so the runner must match
        // them before it has the host's answer.
        tell(status("running"));
        // The turn is the same but the session is another one. Since the task names its target
        // session, this error must not end the run.
        tell(status("error"), "other");
        tell(status("done"));
        return { sessionId: "s", turnId: TURN, accepted: true };
      },
    },
  );
  await runner.startRun(task, run);
  expect(await outcome()).toMatchObject({ status: "succeeded" });
});

test("what keeps a run from starting is its outcome", async () => {
  const refuse = (error: Error) => ({ startScheduledRun: () => Promise.reject(error) });
  // Each case holds the change to the task, the change to the host and the expected part of the
  // stored run.
  const cases: [Partial<ScheduledTaskInput>, Partial<Host>, Partial<ScheduledRun>][] = [
    [
      { projectPath: join(tmpdir(), "gone", "shop") },
      {},
      { status: "failed", error: "The scheduled project folder is missing or inaccessible." },
    ],
    [{}, refuse(new Error("broken")), { status: "failed", error: "broken" }],
    [{}, refuse(new ScheduledSessionBusyError()), { status: "skipped", skipReason: "session-overlap" }],
    [
      {},
      { startScheduledRun: async () => ({ sessionId: "s", turnId: TURN, accepted: false }) },
      { status: "cancelled" },
    ],
  ];
  // All cases share one store, but each gets its own task, run and runner, and outcome looks for
  // its run by id.
  for (const [task, host, wanted] of cases) {
    const begun = begin(task, host);
    await begun.runner.startRun(begun.task, begun.run);
    expect(await begun.outcome()).toMatchObject(wanted);
  }
});

test("a run without a project gets a folder of its own", async () => {
  const { task, run, runner, startScheduledRun } = begin({ projectPath: null });
  await runner.startRun(task, run);
  const { cwd = "" } = startScheduledRun.mock.calls[0]?.[0] ?? {};
  // The folder lies inside the temporary store, and its name is 64 hexadecimal digits instead of
  // anything taken from the task.
  expect([cwd.startsWith(root), basename(cwd)]).toEqual([true, expect.stringMatching(/^[0-9a-f]{64}$/)]);
});

test("a run can be stopped at any moment", async () => {
  const early = begin();
  // Not awaited, so that the cancel comes in while the start is still at its first steps. The host
  // must then never hear of the run.
  const starting = early.runner.startRun(early.task, early.run);
  await Promise.all([early.runner.cancelRun(early.run.id), starting]);
  expect(early.startScheduledRun).not.toHaveBeenCalled();
  expect(await early.outcome()).toMatchObject({ status: "cancelled" });

  const preparing = begin(
    {},
    {
      async startScheduledRun(_, onTurn) {
        // Here the host has been asked but has not named its turn yet. The run ends as cancelled
        // even though the host goes on to accept it.
        void preparing.runner.cancelRun(preparing.run.id);
        await onTurn(TURN);
        return { sessionId: "s", turnId: TURN, accepted: true };
      },
    },
  );
  await preparing.runner.startRun(preparing.task, preparing.run);
  expect(await preparing.outcome()).toMatchObject({
    status: "cancelled",
    error: "The scheduled run was cancelled.",
  });

  const running = begin();
  await running.runner.startRun(running.task, running.run);
  // Stopped by run and by session at the same time. Both succeed, yet the host is asked only once.
  const stopped = [running.runner.cancelRun(running.run.id), running.runner.cancelSession("s")];
  expect((await Promise.all(stopped))[1]).toBe(true);
  expect(running.cancelScheduledRun.mock.calls).toEqual([["s", TURN]]);
  expect(await running.outcome()).toMatchObject({ status: "cancelled" });
  // With the run over, the session has nothing left to stop.
  expect(await running.runner.cancelSession("s")).toBe(false);
});

test("how a turn ended counts more than that it was to be stopped", async () => {
  // In the first case the turn finishes while it is being stopped, and its own end wins over the
  // cancel. In the second the host could not cancel and the turn reports no end, so the outcome is
  // interrupted, not cancelled.
  for (const [isCancelled, end, wanted] of [
    [true, status("done"), "succeeded"],
    [false, status("running"), "interrupted"],
  ] as const) {
    const { task, run, runner, tell, outcome } = begin(
      {},
      {
        async cancelScheduledRun() {
          // Sent from within the cancel, so the event reaches the runner before the host's answer
          // does.
          tell(end);
          return isCancelled;
        },
      },
    );
    await runner.startRun(task, run);
    expect(await runner.cancelSession("s")).toBe(isCancelled);
    expect(await outcome()).toMatchObject({ status: wanted });
  }
});

test("what can't be written down is tried again, then told", async () => {
  const { task, run, runner, failed } = begin();
  // Only the first write fails; afterwards the spy passes calls on to the real store, so the
  // second attempt succeeds and nothing is reported.
  const update = vi.spyOn(store, "updateRun").mockImplementationOnce(() => undefined);
  await runner.startRun(task, run);
  expect(failed).not.toHaveBeenCalled();
  // From here on no write succeeds, so trying again can't help and the failure has to be passed
  // on.
  update.mockReturnValue(undefined);
  runner.ingest({ kind: "agent-event", key: "s", event: status("done"), turnId: TURN });
  await runner.idle();
  expect(failed).toHaveBeenCalledWith(new Error("Scheduled run no longer exists."));
});
