import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { BridgeServices } from "../../host/bridge/bridge-services.ts";
import type { Subsystem } from "../../host/bridge/subsystem.ts";
import { temporaryStore } from "../../host/files/temporary-folder.fixture.ts";
import type { ToolContext } from "../../host/tools/session-tools.ts";
import { setLanguage } from "../../shared/language/ui-language.ts";
import type { ScheduledTask, ScheduledTaskInput } from "../../shared/schedules/scheduled-tasks.ts";
import type { JsonRecord } from "../../shared/text/json-values.ts";
import { createFakeShell } from "../../shell/fake-shell.ts";
import { DesktopSurfaces } from "../activity/surfaces.ts";
import { schedules } from "./schedules.ts";

let root: string;
let shop: string;
let rooms: Subsystem;
let showIcon: () => void;
let notices: unknown[][];
beforeEach(async () => {
  setLanguage("en");
  root = temporaryStore();
  shop = join(root, "shop");
  mkdirSync(shop);
  const entry = { cwd: shop, title: "Shop" };
  const subagent = { runId: "r", parentSessionId: "s", parentTurnId: "t" };
  // Written before the subsystem starts. Only s and other are ordinary conversations in the shop;
  // child is a subagent, and moved belongs to a different folder. The last two exist to be
  // refused.
  writeFileSync(
    join(root, "sessions.json"),
    JSON.stringify({ s: entry, other: entry, child: { ...entry, subagent }, moved: { ...entry, cwd: root } }),
  );
  // Names the turn, accepts it and then reports nothing more, so a run stays running until a test
  // stops it.
  const host = {
    async startScheduledRun(_: unknown, onTurn: (id: string) => unknown) {
      await onTurn("turn");
      return { sessionId: "s", turnId: "turn", accepted: true };
    },
    cancelScheduledRun: async () => true,
  } as unknown as BridgeServices;
  const shell = createFakeShell();
  notices = [];
  const windows = { activateApp() {}, isAppActive: () => false, sendIntent() {}, showUnseen() {} };
  // Collects the arguments of each notice as one array, which the tests compare as a whole.
  const notifier = { prepare() {}, post: (...notice: unknown[]) => void notices.push(notice) };
  const surface = new DesktopSurfaces({ windows, notifier });
  rooms = schedules({ host, shell, surface, tell: () => {} });
  // The shell starts without a tray icon, so a test can see keepsAlive before and after there is
  // one.
  showIcon = () => {
    const icon = { size: 1, scale: 1, alpha: Uint8Array.of(0), template: false };
    shell.createTray({ icon, tooltip: "", menu: [], clicked() {} });
  };
  await rooms.start?.();
  onTestFinished(async () => {
    await rooms.dispose?.();
  });
});

type Name = "preview" | "list" | "runs" | "save" | "delete" | "setEnabled" | "runNow" | "cancelRun";
/**
 * Being async, it turns an error thrown at once by a request into a rejected promise, which is
 * what the refusals below wait for.
 */
const ask = async (name: Name, params: object = {}) =>
  rooms.requests?.[`app/schedules/${name}`]?.({ ...params }, {}, {}) as unknown;

const input: ScheduledTaskInput = {
  ...{ name: "n", prompt: "look", projectPath: null, model: "", permissionMode: "auto", timezone: "UTC" },
  ...{ enabled: true, schedule: { frequency: "daily", hour: 9, minute: 0 } },
};

test("the person plans, runs and stops tasks", async () => {
  const { task } = (await ask("save", { input })) as { task: ScheduledTask };
  // The saved task alone is not enough to stay alive: without a tray icon the person would have no
  // way back in.
  expect(rooms.keepsAlive?.()).toBe(false);
  showIcon();
  expect(rooms.keepsAlive?.()).toBe(true);
  await ask("runNow", { id: task.id, revision: 1 });
  // Asked repeatedly, because the session is noted on the run only once the host has named the
  // turn.
  await vi.waitFor(async () =>
    expect(await ask("runs", { taskId: task.id })).toMatchObject({
      runs: [{ status: "running", sessionId: "s" }],
    }),
  );
  // The first cancel stops the run and is answered here. The second finds nothing left to stop and
  // gets undefined, just like a request that does not concern schedules.
  expect(await rooms.take?.("agent/cancel", { sessionId: "s" })).toEqual({});
  expect(await rooms.take?.("agent/cancel", { sessionId: "s" })).toBeUndefined();
  expect(await ask("list")).toMatchObject({
    ...{ tasks: [{ id: task.id }], runs: [{ status: "cancelled" }], schedulerError: null },
  });
  // Each case breaks one rule. The first needs no id, because the enabled state is checked before
  // the identifier; 513 characters are one more than allowed.
  const refused: [Name, object, string][] = [
    ["setEnabled", { enabled: "true" }, "Invalid schedule enabled state"],
    ["setEnabled", { enabled: true, id: " " }, "Invalid schedule identifier"],
    ["delete", { id: task.id, revision: 1.5 }, "Invalid schedule revision"],
    ["runs", { taskId: "x".repeat(513) }, "Invalid schedule identifier"],
    ["preview", { schedule: input.schedule, timezone: "+01:00" }, "valid timezone"],
  ];
  for (const [name, params, reason] of refused) await expect(ask(name, params), name).rejects.toThrow(reason);
  // Revision 1 is still the current one: running a task and stopping its run have not changed the
  // task itself.
  await ask("delete", { id: task.id, revision: 1 });
  // The icon is still there, but no task is left to stay alive for.
  expect(rooms.keepsAlive?.()).toBe(false);
});

test("a task that fails before it has a session tells so itself", async () => {
  // This folder is never created, so the run fails before the host is asked and there is no
  // session that could tell of it.
  const lost = { ...input, projectPath: join(root, "gone") };
  const { task } = (await ask("save", { input: lost })) as { task: ScheduledTask };
  await ask("runNow", { id: task.id, revision: 1 });
  const reason = "The scheduled project folder is missing or inaccessible.";
  await vi.waitFor(() => expect(notices).toEqual([["failed", "", "n", reason]]));
});

/**
 * The folder stays blank here and each test fills it in, since shop gets its value only in
 * beforeEach, after this object is built.
 */
const context: ToolContext = {
  ...{ sessionId: "s", turnId: "t", cwd: "", model: "m", mode: "build", permissionMode: "accept-files" },
};
const call = async (name: string, args: JsonRecord, from: ToolContext, signal: AbortSignal) =>
  rooms.tools?.execute(`schedule_${name}`, args, from, signal);
const tools = () => ({
  create: (args: JsonRecord, ...from: [ToolContext, AbortSignal]) => call("create", args, ...from),
  list: (...from: [ToolContext, AbortSignal]) => call("list", {}, ...from),
  cancel: (id: string, ...from: [ToolContext, AbortSignal]) => call("cancel", { id }, ...from),
});
/**
 * Never aborted, so no refusal below comes from a cancelled operation.
 */
const { signal } = new AbortController();

test("an agent plans how its own conversation goes on, and sees nothing else", async () => {
  const mine = { ...context, cwd: shop };
  // A task of the person, without an owner. The agent's list below must not contain it.
  await ask("save", { input });
  const once = { prompt: "look again", delayMinutes: 1 };
  const { task } = (await tools().create(once, mine, signal)) as { task: ScheduledTask };
  // The agent gave no number of runs, yet the stored task has a maxRuns of 1, as it runs once. Its
  // model and permission mode come from the context of the turn.
  expect(task).toMatchObject({
    ...{ name: "look again", projectPath: shop, model: "m", permissionMode: "accept-files", maxRuns: 1 },
    ...{ ownerSessionId: "s", targetSessionId: "s", schedule: { runAt: task.createdAt + 60_000 } },
  });
  expect(await tools().list(mine, signal)).toEqual({ tasks: [task], runs: [] });
  // The other conversation is in the same folder and may use the tools, but it finds nothing,
  // because ownership goes by session.
  expect(await tools().list({ ...mine, sessionId: "other" }, signal)).toEqual({ tasks: [], runs: [] });
  await expect(tools().cancel(task.id, { ...mine, sessionId: "other" }, signal)).rejects.toThrow(
    "Schedule not found in this conversation",
  );
  // A subagent, a conversation of another folder and one that is not in the registry. All three
  // are refused outright instead of getting an empty list.
  for (const change of [{ sessionId: "child" }, { sessionId: "moved" }, { sessionId: "gone" }]) {
    await expect(tools().list({ ...mine, ...change }, signal)).rejects.toThrow(
      "cannot access these schedules",
    );
  }
  await expect(tools().create(once, { ...mine, scheduledRunId: "r" }, signal)).rejects.toThrow(
    "cannot create",
  );
  // One task exists already, so counting from 1 to 49 brings the conversation to exactly 50. The
  // person's own task does not count towards that limit.
  for (let count = 1; count < 50; count++) await tools().create(once, mine, signal);
  await expect(tools().create(once, mine, signal)).rejects.toThrow("already has 50 schedules");
  expect(await tools().cancel(task.id, mine, signal)).toEqual({ cancelled: true, id: task.id });
  const { tasks } = (await tools().list(mine, signal)) as { tasks: ScheduledTask[] };
  // A cancelled task stays in the list, switched off, so the agent can still see what became of
  // it.
  expect(tasks[0]).toMatchObject({ id: task.id, enabled: false });
});

test("what would go on in a deleted conversation is paused", async () => {
  const repeated = { prompt: "look again", intervalMinutes: 5, maxRuns: 3 };
  await tools().create(repeated, { ...context, cwd: shop }, signal);
  // The task is paused and not deleted: the person still sees it, with its three runs unused.
  await rooms.keeper?.forget("s");
  expect(await ask("list")).toMatchObject({ tasks: [{ enabled: false, remainingRuns: 3 }] });
});

test("what the agent planned in a removed request is paused, and what was planned before stays", async () => {
  const mine = { ...context, cwd: shop };
  await tools().create({ prompt: "meant", delayMinutes: 5 }, mine, signal);
  // Times are whole milliseconds. Without this pause the first task could carry the same time as
  // removedFrom and be paused too.
  await new Promise((done) => setTimeout(done, 2));
  const removedFrom = Date.now();
  await tools().create({ prompt: "by mistake", delayMinutes: 5 }, mine, signal);
  // Only tasks planned from that moment on are withdrawn, so the one called meant stays enabled.
  await rooms.keeper?.withdraw?.("s", removedFrom);
  const { tasks } = (await tools().list(mine, signal)) as { tasks: ScheduledTask[] };
  expect(tasks.filter(({ enabled }) => enabled).map(({ prompt }) => prompt)).toEqual(["meant"]);
});
