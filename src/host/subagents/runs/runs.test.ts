/*
 * Drives the subagent manager through children whose conversation is scripted, and checks what
 * comes back by three ways: the promise of the call, the stored run records and the events told to
 * the parent. The usual path is to capture a parent turn, start a run with that turn's id, wait
 * until the child has its assignment, and then let the child speak. That order matters, because a
 * run is refused without an active turn and a child has nothing to answer before it was started.
 * The harness lives in one module variable that is replaced before each test. Time limits, stored
 * dates and failing writes are brought about with fake clocks and spies, which the tests undo for
 * the clock themselves.
 */
import { uptime } from "node:os";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import type { AgentEvent } from "../../../shared/protocol/agent-events.ts";
import type { SubagentRun } from "../../../shared/subagents/subagent-run.ts";
import { subagentSummary } from "../../engine/host-tools/subagent-tools.ts";
import { ChildAnswer } from "./life/child-answer.ts";
import type { SubagentDeliveryReceipt } from "./manager-state.ts";
import { SubagentRunStore } from "./records/run-store.ts";
import { role, ScriptedSubagents } from "./scripted-subagents.fixture.ts";
import { createSubagentManager } from "./subagent-manager.ts";

/**
 * A test that needs its own `deliver` closes this one and assigns another; the hook after the test
 * closes whichever stands here then.
 */
let subagents: ScriptedSubagents;
beforeEach(() => {
  // The expected messages below are English text, so the language has to be set before any of them
  // is produced.
  setLanguage("en");
  // The fingerprint goes on to the workflow manager. Being constant, it compares equal whenever it
  // is taken.
  subagents = new ScriptedSubagents({ workspaceFingerprint: async () => "same" });
});
afterEach(() => {
  subagents.close();
  setLanguage("pt-BR");
});

const reader = (assignment = "Look.") => ({ agent: "reader", assignment });
const questions = [{ question: "Which?", header: "", options: [], custom: true as const }];
const question = (id: string): AgentEvent => ({
  type: "question-asked",
  request: { id, sessionID: "child", questions },
});
/**
 * Yields one status for each run event in the order of telling, so a status that is told again
 * appears again.
 */
const statuses = () =>
  subagents.events.flatMap((event) => (event.type === "subagent-run" ? event.run.status : []));

// Follows one foreground run from the request to the disposal of its child. The promise of `run`
// settles only with the child's end, so it is kept in `running` and awaited after the answer.
test("a subagent gets the parent's rights, narrowed to its own, and answers the call that started it", async () => {
  const turn = await subagents.turn();
  const running = subagents.manager.run(
    "parent",
    { agent: "writer", assignment: " Write. ", context: "C" },
    turn,
  );
  const child = await subagents.child();
  // The assignment is trimmed and the context put below it under a heading. The tools are what
  // both sides have: the role asks for read, edit and browser_use, the parent holds read, grep,
  // bash and edit, which leaves read and edit.
  expect(child.options).toMatchObject({
    prompt: "Write.\n\nExplicitly supplied context:\nC",
    permissionMode: "auto",
    subagentChild: { tools: ["read", "edit"], maxTurns: 20 },
  });
  // The order is the parent's instructions, the role's own prompt, then the text about delegation.
  expect(child.options?.subagentChild?.systemPrompt).toMatch(
    /^House rules\.\n\nBe writer\.\n\nYou are a delegated/,
  );
  child.answer("Written.");
  expect(await running).toMatchObject({ status: "completed", result: "Written.", turnCount: 1 });
  expect(child.disposed).toBe(true);
  expect(statuses()).toEqual(["queued", "running", "running", "running", "completed"]);
});

// The columns are the title, changes to the request, changes to the parent turn, and a part of the
// expected message. Most rows need only one of the two changes, so the other is an empty object.
test.each<[string, object, object, string]>([
  ["nobody by that name", { agent: "ghost" }, {}, "Subagent 'ghost' is unavailable"],
  ["one that is switched off", {}, { definitions: [role("reader", [], { enabled: false })] }, "is disabled"],
  ["an empty assignment", { assignment: "  " }, {}, "empty or too long"],
  ["a writer in the background", { agent: "writer", mode: "background" }, {}, "require read-only tools"],
  ["a tool that nobody has", {}, { definitions: [role("reader", ["mcp_x"])] }, "unavailable: mcp_x"],
])("refused: %s", async (_what, request, parent, message) => {
  const turn = await subagents.turn(parent);
  await expect(subagents.manager.run("parent", { ...reader(), ...request }, turn)).rejects.toThrow(message);
  // A refusal comes before a record is made, so the parent's list stays empty.
  expect(subagents.manager.list("parent")).toEqual([]);
});

// Each row wraps the same JSON in another kind of answer. The fenced one first quotes `{ "a" }`,
// which has braces but isn't valid JSON, so taking the first brace as the start of the result
// would fail.
test.each([
  ["alone", (json: string) => json],
  [
    "in a fence, after a sentence",
    (json: string) => `I read \`{ "a" }\`. The review:\n\n\`\`\`json\n${json}\n\`\`\``,
  ],
  ["before a sentence", (json: string) => `${json}\nThat is all.`],
  ["nowhere", () => "I found nothing."],
])("a workflow's step takes the result that stands in the answer %s", async (where, answer) => {
  // The braces in "{x}" stand inside a string, so a search that merely counts braces could be
  // misled by them.
  const review = { kind: "review", findings: [{ file: "a", line: 1, message: "{x}", severity: "info" }] };
  const turn = await subagents.turn();
  const workflows = subagents.manager.workflows();
  const steps = ["review", "fix", "verify"].map((kind) => ({
    ...{ id: kind, kind, agent: "reader", assignment: "Look." },
  }));
  workflows.save("parent", {
    ...{ schemaVersion: 1, name: "mend", description: "", maxParallel: 1, parameters: {}, steps },
  });
  // Only the first step gets an answer here, so the workflow as a whole isn't awaited. Its
  // rejection is swallowed because Vitest reports an unhandled one as an error of the run.
  workflows.start("parent", { name: "mend", parameters: {} }, turn).catch(() => {});
  (await subagents.child()).answer(answer(JSON.stringify(review, null, 2)));
  // The list is read straight after the answer, with no wait between, so the step's record must
  // already be final when `answer` returns.
  const [step] = subagents.manager.list("parent").filter(({ workflow }) => workflow?.stepId === "review");
  expect(step).toMatchObject(
    where === "nowhere"
      ? { status: "failed", error: expect.stringContaining("without the JSON result") }
      : { status: "completed", structuredResult: review },
  );
});

test("in plan mode subagents only look", async () => {
  // The role inherits the parent's read, grep, bash and edit; plan mode then takes away bash and
  // edit, leaving the two that only look.
  const turn = await subagents.turn({ mode: "plan", definitions: [role("reader", "inherit")] });
  void subagents.manager.run("parent", reader(), turn);
  expect((await subagents.child()).options?.subagentChild?.tools).toEqual(["read", "grep"]);
});

test("four subagents work at once, and only one of those that change files", async () => {
  const turn = await subagents.turn();
  const start = (agent: string) => void subagents.manager.run("parent", { agent, assignment: agent }, turn);
  // Both limits show in this order: the first writer starts, the second has to wait for it, and
  // three readers pass the waiting writer to fill the four places. The fourth reader waits as
  // well.
  for (const agent of ["writer", "writer", "reader", "reader", "reader", "reader"]) start(agent);
  await subagents.child(3);
  const roles = () => subagents.children.map(({ options }) => options?.prompt);
  expect(roles()).toEqual(["writer", "reader", "reader", "reader"]);
  subagents.children[0]?.answer("done");
  await subagents.child(4);
  // The end of the first writer frees a place and the right to change files together. The second
  // writer gets them ahead of the fourth reader, having waited longer.
  expect(roles()[4]).toBe("writer");
  void subagents.manager.run("parent", reader("another"), turn);
  // Three readers and the second writer hold the four places, so the new request joins the queue
  // and the number of children stays at five.
  expect(subagents.children).toHaveLength(5);
  // The person may be away for hours.
  subagents.children[1]?.tell(question("q"));
  // A child that waits for an answer gives up its place: with the question open, a sixth child
  // starts although none has ended.
  await subagents.child(5);
});

test("the parent shows a child's cards as its own, and its answers reach the child", async () => {
  const turn = await subagents.turn();
  const running = subagents.manager.run("parent", reader(), turn);
  const child = await subagents.child();
  child.tell(question("q"));
  const [card] = subagents.manager.pendingInteractions("parent").questions;
  // The event came under the child's session, yet the card bears the parent's id and names the
  // subagent, so it can be shown in the parent's conversation.
  expect(card).toMatchObject({ sessionID: "parent", subagent: { name: "reader" }, questions });
  expect(await subagents.manager.replyQuestion("parent", "other", [["a"]])).toBe(false);
  expect(await subagents.manager.replyQuestion("parent", card?.id ?? "", [["a"]])).toBe(true);
  // The reply is translated back: the child gets its own session id and its own request id "q",
  // not the id of the card.
  expect(child.answered).toEqual([[child.options && expect.stringMatching(/^child-of/), "q", [["a"]]]]);
  // The scripted child notes the reply but doesn't report the question as resolved, so the
  // cancellation is what closes the card, as rejected.
  await subagents.manager.cancelParent("parent");
  expect((await running).status).toBe("cancelled");
  expect(subagents.events).toContainEqual({ type: "question-resolved", requestID: card?.id, rejected: true });
});

test("nothing of a cancelled turn starts again, until the next turn", async () => {
  const turn = await subagents.turn();
  // Cancelling marks the turn and not just its runs: nothing was running here, and a later start
  // with the same turn id is refused nevertheless.
  await subagents.manager.cancelParent("parent");
  await expect(subagents.manager.run("parent", reader(), turn)).rejects.toThrow("was cancelled");
  const next = await subagents.turn();
  // Once another turn is captured, the old id is refused for a different reason: it is no longer
  // the current one. The new id works again.
  await expect(subagents.manager.run("parent", reader(), turn)).rejects.toThrow("no longer active");
  void subagents.manager.run("parent", reader(), next);
  await subagents.child();
});

test("a completed subagent goes on with its conversation once, and only with rights that its parent still has", async () => {
  const turn = await subagents.turn();
  const running = subagents.manager.run("parent", reader(), turn);
  (await subagents.child()).answer("First.");
  const first = await running;
  const again = { runId: first.id, message: "And then?" };
  // A message to a run that has ended is answered with `accepted: false` instead of an exception;
  // going on with it takes `resume`.
  expect(await subagents.manager.sendMessage("parent", again, turn)).toMatchObject({ accepted: false });
  const plan = await subagents.turn({ mode: "plan" });
  // The run was begun in build mode, and the parent's present turn is in plan mode. The refusal
  // doesn't use up the one continuation, as the next turn shows.
  await expect(subagents.manager.resume("parent", again, plan)).rejects.toThrow("does not allow continuing");
  const next = await subagents.turn();
  const resumed = subagents.manager.resume("parent", again, next);
  // Resuming creates a second child object, hence index 1, but that child takes up the session of
  // the first.
  const child = await subagents.child(1);
  expect(child.options).toMatchObject({ sessionId: first.childSessionId, prompt: "And then?" });
  // The first run counts as resumed as soon as its continuation has begun, while that is still at
  // work. Otherwise two children could write to one conversation.
  await expect(subagents.manager.resume("parent", again, next)).rejects.toThrow("already been resumed");
  child.answer("Second.");
  expect(await resumed).toMatchObject({
    result: "Second.",
    continuation: { generation: 1, rootRunId: first.id },
  });
});

test("a message reaches the child in its turn", async () => {
  const turn = await subagents.turn();
  // A background run resolves once it is accepted. A foreground run awaited here would hang, as
  // nobody has let the child answer.
  const run = await subagents.manager.run("parent", { ...reader(), mode: "background" }, turn);
  // Both messages are sent without awaiting the first, and without checking that the child has
  // started; they must still arrive in the order of sending.
  const sent = ["a", "b"].map((message) =>
    subagents.manager.sendMessage("parent", { runId: run.id, message }, turn),
  );
  expect(await Promise.all(sent)).toEqual([
    { runId: run.id, accepted: true },
    { runId: run.id, accepted: true },
  ]);
  expect(subagents.children[0]?.steered).toEqual(["a", "b"]);
});

test("a child that works for too long is told so and then ended; while it waits for the person its clock stands", async () => {
  // With a limit of 10 seconds, the child works 6, waits an hour that doesn't count, works 3 more
  // and is at 9, by when it has been told to finish. One more second makes 10 and ends it.
  const turn = await subagents.turn({ definitions: [role("reader", ["read"], { timeoutSeconds: 10 })] });
  // The clock is replaced before the run starts, so the timers of the run are fake ones that the
  // test can advance.
  vi.useFakeTimers();
  try {
    const running = subagents.manager.run("parent", reader(), turn);
    const child = await subagents.child();
    const status = () => subagents.manager.list("parent")[0]?.status;
    vi.advanceTimersByTime(6000);
    child.tell(question("q"));
    vi.advanceTimersByTime(3_600_000);
    expect(status()).toBe("needs-input");
    child.tell({ type: "question-resolved", requestID: "q", answers: [["a"]] });
    // Nothing has been said to the child after 6 counted seconds. Had the hour of waiting counted,
    // the run would be long over.
    expect(child.steered).toEqual([]);
    vi.advanceTimersByTime(3000);
    expect(status()).toBe("running");
    expect(child.steered).toMatchObject([expect.stringContaining("Give your whole result now")]);
    vi.advanceTimersByTime(1000);
    expect(await running).toMatchObject({
      status: "failed",
      error: "Subagent exceeded its 10 second time limit.",
    });
  } finally {
    // Real timers return even when an expectation fails, or later tests would wait on a clock that
    // stands still.
    vi.useRealTimers();
  }
});

test("a child that is stopped at work ends what it has begun, and only then the next one may change files", async () => {
  const turn = await subagents.turn();
  const write = () => subagents.manager.run("parent", { agent: "writer", assignment: "Write." }, turn);
  const stopped = write();
  const child = await subagents.child();
  let ended = () => {};
  // Replaces the child's cancellation with one that settles only when the test calls `ended`, like
  // a child that still has to finish a write.
  child.cancel = () =>
    new Promise((resolve) => {
      ended = resolve;
    });
  // The second writer queues behind the first, since only one may change files at a time.
  void write();
  await subagents.manager.cancel("parent", subagents.manager.list("parent")[0]?.id ?? "");
  expect((await stopped).status).toBe("cancelled");
  // The caller already hears "cancelled", but the child isn't disposed and no second child exists.
  // The right to change files is held until the child has really stopped.
  expect([child.disposed, subagents.children.length]).toEqual([false, 1]);
  ended();
  await subagents.child(1);
  expect(child.disposed).toBe(true);
});

test("another process stops a run by its record, and one that is gone leaves its runs interrupted", async () => {
  const turn = await subagents.turn();
  const running = subagents.manager.run("parent", reader(), turn);
  await subagents.child();
  // A second store on the same folder shares nothing with the first but the files, and so stands
  // for another process.
  const elsewhere = new SubagentRunStore(subagents.root);
  const [{ id } = { id: "" }] = elsewhere.list();
  const told: AgentEvent[] = [];
  const onEvent = (_session: string, event: AgentEvent) => void told.push(event);
  const other = createSubagentManager({ ...subagents.options, store: elsewhere, onEvent });
  // Creating the second manager also recovers stored runs. This one is left alone, because its
  // owner is still alive.
  expect(elsewhere.read(id)?.status).toBe("running");
  await other.cancel("parent", id);
  expect(told).toMatchObject([{ type: "subagent-run", run: { status: "cancelled" } }]);
  // The cancellation went through the other manager, and the one that owns the run must notice it
  // from the record and settle its own promise.
  expect((await running).status).toBe("cancelled");
  other.dispose();
  // Puts the record back to running so that the recovery has something to find. The callback then
  // says that no owner lives, which gives "interrupted", with the result no longer due for
  // delivery.
  elsewhere.update(id, (run) => ({ ...run, status: "running" }));
  const [recovered] = elsewhere.recover(() => false);
  expect(recovered).toMatchObject({ status: "interrupted", delivery: { state: "suppressed" } });
});

test("a subagent that ends with the program isn't told as stopped on purpose", async () => {
  const turn = await subagents.turn();
  await subagents.manager.run("parent", { ...reader(), mode: "background" }, turn);
  await subagents.child();
  // Disposal stores the run as cancelled, and the summary must tell this from a cancellation that
  // somebody asked for. The hook after the test disposes the manager again, so a repeated disposal
  // has to do no harm.
  subagents.manager.dispose();
  const [run] = subagents.options.store?.list() ?? [];
  const error = expect.stringContaining("exited before it finished");
  expect(run && subagentSummary(run)).toMatchObject({ status: "cancelled", error });
});

test("runs that were over long ago are recovered all the same when they have changed since", async () => {
  const turn = await subagents.turn();
  await subagents.manager.run("parent", { ...reader(), mode: "background" }, turn);
  const { store } = subagents.options;
  const [run] = store?.list() ?? [];
  if (!store || !run) throw new Error("There is no run.");
  // Sixty finished copies and the run itself make the 61 records that are counted at the end.
  for (let copy = 0; copy < 60; copy++) store.create({ ...run, id: `old-${copy}`, status: "completed" });
  // This recovery sees the copies as finished. The change to "old-7" comes afterwards and from
  // another store, so what was learnt here about finished runs mustn't hide it.
  store.recover();
  const later = new SubagentRunStore(store.storageRoot());
  later.update("old-7", (old) => ({ ...old, status: "running" }));
  // A new store has only the files to go by, as after a start of the program.
  const last = new SubagentRunStore(store.storageRoot());
  expect(last.recover(() => false).map(({ id }) => id)).toContain("old-7");
  expect(last.list("parent").length).toBe(61);
  expect(last.list("another")).toEqual([]);
});

test("a run does not pass for running because another process got its owner's id after a restart", async () => {
  const turn = await subagents.turn();
  await subagents.manager.run("parent", { ...reader(), mode: "background" }, turn);
  const { store } = subagents.options;
  const [run] = store?.list() ?? [];
  // The time at which the machine started, in milliseconds: now, less the seconds it has been up.
  const startedAt = Date.now() - uptime() * 1000;
  // A live process id isn't enough. The parent process counts as owner of a run made just now, but
  // not of one made a second before the machine started. This process's own id fails likewise for
  // a run older than the process itself.
  for (const [ownerPid, createdAt, status] of [
    [process.ppid, Date.now(), "running"],
    [process.ppid, startedAt - 1000, "interrupted"],
    [process.pid, performance.timeOrigin - 1000, "interrupted"],
    [1, startedAt - 1000, "interrupted"],
  ] as const) {
    store?.update(run?.id ?? "", (stored) => ({ ...stored, ownerPid, createdAt, status: "running" }));
    // Without a callback the store uses its own check of the owner, which is the one under test.
    store?.recover();
    expect([ownerPid, store?.read(run?.id ?? "")?.status]).toEqual([ownerPid, status]);
  }
});

test("results reach the parent one after the other; one that can't is told once and kept", async () => {
  subagents.close();
  const handed: SubagentRun[] = [];
  // `deliver` reads this variable at each call, so changing it changes the answer to later
  // deliveries.
  let receipt: SubagentDeliveryReceipt = { accepted: true, turnId: "t" };
  const deliver = async ({ run }: { run: SubagentRun }) => {
    handed.push(run);
    return receipt;
  };
  subagents = new ScriptedSubagents({ deliver });
  const { manager } = subagents;
  const start = async (turn: string) => manager.run("parent", { ...reader(), mode: "background" }, turn);
  const first = await start(await subagents.turn());
  (await subagents.child()).answer("Found it.");
  await manager.drain();
  expect(handed.map(({ id }) => id)).toEqual([first.id]);
  expect(manager.list("parent")[0]?.delivery).toMatchObject({ state: "delivered", turnId: "t" });

  receipt = { accepted: false, error: "No room." };
  await start(await subagents.turn());
  (await subagents.child(1)).answer("More.");
  const errors = () => subagents.events.filter(({ type }) => type === "error");
  // The attempts are spread over time, so the wait is longer than the default. One error for three
  // attempts shows that the parent isn't told of each.
  await vi.waitFor(() => expect(errors()).toHaveLength(1), { timeout: 5000 });
  expect(errors()[0]).toMatchObject({ message: expect.stringContaining("after 3 attempts") });
  receipt = { accepted: true };
  // The receiver would accept by now, but a run that used up its attempts is held back until the
  // failures are reset.
  await manager.deliverPending("parent");
  expect(manager.list("parent")[1]?.delivery.state).toBe("pending");
  manager.resetDeliveryFailures("parent");
  await manager.deliverPending("parent");
  expect(manager.list("parent")[1]?.delivery.state).toBe("delivered");
});

test("an agent that waits for a background run gets the result once, as the answer", async () => {
  subagents.close();
  const handed: string[] = [];
  const deliver = async ({ run }: { run: SubagentRun }) => {
    handed.push(run.result ?? "");
    return { accepted: true };
  };
  subagents = new ScriptedSubagents({ deliver });
  const { manager } = subagents;
  const turn = await subagents.turn();
  const begin = () => manager.run("parent", { ...reader(), mode: "background" }, turn);
  // Two runs with different fates: the first has a waiter that stays, the second one whose call is
  // aborted before the child answers.
  const [awaited, left] = [await begin(), await begin()];
  const answer = manager.wait("parent", awaited.id, new AbortController().signal);
  const call = new AbortController();
  void manager.wait("parent", left.id, call.signal);
  // The turn has ended meanwhile, so nobody hears this answer.
  call.abort();
  (await subagents.child(0)).answer("Found.");
  (await subagents.child(1)).answer("More.");
  expect(await answer).toMatchObject({ result: "Found." });
  await manager.drain();
  // "Found." was returned by `wait` and so isn't delivered as well. "More." had no waiter left and
  // takes the ordinary way.
  expect(handed).toEqual(["More."]);
});

test("an agent that asks for a result before it was delivered doesn't get it a second time", async () => {
  subagents.close();
  const handed: string[] = [];
  let accepted = false;
  const deliver = async ({ run }: { run: SubagentRun }) => {
    handed.push(run.result ?? "");
    return { accepted };
  };
  subagents = new ScriptedSubagents({ deliver });
  const { manager } = subagents;
  const { id } = await manager.run("parent", { ...reader(), mode: "background" }, await subagents.turn());
  (await subagents.child()).answer("Found.");
  // The first attempt is made and turned down, so the result is still pending when the agent asks
  // for it.
  await vi.waitFor(() => expect(handed).toHaveLength(1));
  accepted = true;
  const { signal } = new AbortController();
  expect(await manager.wait("parent", id, signal)).toMatchObject({ result: "Found." });
  await manager.deliverPending("parent");
  // `accepted` is true by now, so a further delivery would succeed; none is tried, because `wait`
  // has already given the result out.
  expect(handed).toHaveLength(1);
});

test("what a parent had begun works on for it under its new id; what came later is gone", async () => {
  const turn = await subagents.turn();
  const begin = () => subagents.manager.run("parent", { ...reader(), mode: "background" }, turn);
  // Only the date is faked, since the waiting for children below relies on real timers. The runs
  // are thus created at 1 and at 2.
  vi.useFakeTimers({ toFake: ["Date"], now: 1 });
  const early = await begin();
  vi.setSystemTime(2);
  await begin();
  vi.useRealTimers();
  const [kept, gone] = [await subagents.child(0), await subagents.child(1)];
  // Drops the events of the start, so that the next check sees only what the move tells.
  subagents.events.length = 0;
  // The bound is exclusive: with 2 as the end, the run created at 1 moves and the one created at 2
  // is dropped, its child disposed.
  await subagents.manager.moveParent("parent", "moved", 2);
  expect(subagents.events).toMatchObject([{ run: { id: early.id, parentSessionId: "moved" } }]);
  expect([kept.disposed, gone.disposed]).toEqual([false, true]);
  // The child holds on to its start options, so the new parent must be visible through them too.
  expect(kept.options?.subagentChild?.parentSessionId).toBe("moved");
  kept.answer("Found.");
  expect(subagents.manager.list("parent")).toEqual([]);
  expect(subagents.manager.list("moved")).toMatchObject([{ id: early.id, result: "Found." }]);
});

test("of a long answer the end is kept", () => {
  const answer = new ChildAnswer();
  // Together the parts have 230,000 characters and the limit is 128,000. The older part goes
  // entirely, and the newer loses its first 2,000.
  answer.keep("a", "x".repeat(100_000));
  answer.grow("b", "y".repeat(130_000));
  expect(answer.texts).toEqual(["y".repeat(128_000)]);
});

test("a subagent that talks much while it works still tells its parent the conclusion", async () => {
  subagents.close();
  let told = "";
  const deliver = async ({ prompt }: { prompt: string }) => {
    told = prompt;
    return { accepted: true };
  };
  subagents = new ScriptedSubagents({ deliver });
  const { manager } = subagents;
  await manager.run("parent", { ...reader(), mode: "background" }, await subagents.turn());
  const child = await subagents.child();
  // Thirty parts of about 1,000 characters make some 30,000, well over what the parent's prompt
  // may hold. Each has its own `partId`, so none replaces another.
  for (let step = 0; step < 30; step++) {
    child.tell({ type: "assistant-message", text: `${step} ${"x".repeat(1000)}`, partId: `${step}` });
  }
  // Each time it is told, its record is written too.
  expect(statuses().length).toBeLessThan(10);
  child.answer("The price is wrong in shop.ts.");
  await manager.drain();
  // The cut falls in the middle: the first message and the conclusion both survive around the note
  // about truncation.
  expect(told).toMatch(/\n\n0 x[\s\S]+truncated[\s\S]+The price is wrong in shop\.ts\.$/);
  expect(told.length).toBeLessThan(17_000);
});

test("a run whose record can't be written for a moment goes on, and its end is stored all the same", async () => {
  const turn = await subagents.turn();
  const running = subagents.manager.run("parent", reader(), turn);
  const child = await subagents.child();
  // The manager already has its store, so the spy sits on the prototype, where that instance finds
  // the method too. Calls beyond the prepared failures still run the real update.
  const update = vi.spyOn(SubagentRunStore.prototype, "update");
  const failOnce = () =>
    update.mockImplementationOnce(() => {
      throw new Error("The disk is full.");
    });
  const stored = () => subagents.manager.list("parent")[0];
  vi.useFakeTimers();
  try {
    // One failure is prepared for each of the two events: first the write for the error, then the
    // write for the end of the run.
    failOnce();
    child.tell({ type: "error", message: "lost" });
    failOnce();
    child.tell({ type: "done" });
    expect((await running).status).toBe("failed");
    // The caller has the outcome although the record still says "running". The final write is
    // tried again by a timer, which the next line sets off.
    expect(stored()?.status).toBe("running");
    vi.advanceTimersByTime(1000);
    expect(stored()).toMatchObject({ status: "failed", error: expect.stringContaining("disk is full") });
  } finally {
    vi.useRealTimers();
  }
});
