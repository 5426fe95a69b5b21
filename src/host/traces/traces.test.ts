/*
 * Runs the trace writer, the reading functions and the configuration against a real directory on
 * disk. A fresh store records nothing, so the tests that need a trace first call
 * `configureExecutionTrace`, then write events through a writer from `open` and look at the result
 * with `listExecutionTraces` for summaries or `readExecutionTrace` for events. Several tests
 * change files in the directory by hand, to imitate another process, a crash or the passing of
 * time. The paths are set anew before each test, so no trace carries over.
 */
import { createHash, randomUUID } from "node:crypto";
import {
  appendFileSync,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import type { ExecutionTraceOwner } from "../../shared/traces/execution-trace.ts";
import { temporaryFolder } from "../files/temporary-folder.fixture.ts";
import { executionTraceAccess } from "./access.ts";
import { clearExecutionTraces, configureExecutionTrace, getExecutionTraceConfig } from "./configuration.ts";
import { locked } from "./directory-lock.ts";
import { listExecutionTraces, readExecutionTrace } from "./read-traces.ts";
import { type ExecutionTraceOptions, openExecutionTraceWriter } from "./trace-writer.ts";

let base: string;
let directory: string;
/**
 * A function and not a string, because `base` gets its value only in `beforeEach`; the trace
 * functions receive `root` itself and call it when they need the path.
 */
const root = () => join(base, "store");

beforeEach(() => {
  base = temporaryFolder();
  directory = join(root(), "diagnostics/execution-traces");
});

/**
 * The members of `more` come last and so replace the defaults. The result is undefined when no
 * trace may be opened.
 */
const open = (more: Partial<ExecutionTraceOptions> = {}) =>
  openExecutionTraceWriter({ sessionId: "s", turnId: "t", model: "m", ...more }, root);
const started = { kind: "turn", phase: "started" } as const;

/** Records a trace with one event and ends its turn. */
function recorded(more: Partial<ExecutionTraceOptions> = {}): string {
  // `expect.fail` throws, so the test stops here if recording was refused, and `writer` is defined
  // from this line on.
  const writer = open(more) ?? expect.fail();
  writer.write(started);
  writer.close();
  return writer.traceId;
}

test("nothing is recorded until it is switched on, and nothing captured while it is off", () => {
  expect(open()).toBeUndefined();
  // `readdirSync` throws for a missing folder, so this also shows that the refused `open` left an
  // existing, empty directory.
  expect(readdirSync(directory)).toEqual([]);
  const off = { enabled: false, capturePrompts: false, captureBodies: false };
  // Capturing can't be requested ahead of time: while `enabled` is false, the request comes back
  // as false.
  expect(configureExecutionTrace({ capturePrompts: true }, root)).toEqual(off);
  expect(configureExecutionTrace({ enabled: true, capturePrompts: true }, root).capturePrompts).toBe(true);
  // Switching off also resets `capturePrompts`, which was true one line earlier.
  expect(configureExecutionTrace({ enabled: false }, root)).toEqual(off);
  const wrong = { enabled: "yes" } as unknown as { enabled: boolean };
  expect(() => configureExecutionTrace(wrong, root)).toThrow("Invalid execution trace configuration");
  // A stored configuration that lacks the other members counts as switched off, even though it
  // says `enabled`.
  writeFileSync(join(directory, "config.json"), '{"enabled":true}');
  expect(getExecutionTraceConfig(root)).toEqual(off);
});

test("a turn from its start to its end", () => {
  configureExecutionTrace({ enabled: true, capturePrompts: true }, root);
  const writer = open({ parentSessionId: "p", parentTurnId: "not an id" }) ?? expect.fail();
  // Only prompts are captured here, so `body` must be dropped, while the prompt is kept with its
  // password replaced.
  writer.write({ ...started, content: { prompt: "password=x", body: "no" } });
  writer.write({ kind: "turn", phase: "completed", outcome: "success", durationMs: 5, model: "other" });
  writer.close();
  // An event after `close` is ignored without an error, which is why `eventCount` below is 2 and
  // not 3.
  writer.write(started);

  const { items } = listExecutionTraces({}, root);
  expect(items).toMatchObject([
    {
      traceId: writer.traceId,
      sessionId: "s",
      parentSessionId: "p",
      model: "m",
      projectMemory: null,
      eventCount: 2,
      outcome: "success",
      durationMs: 5,
      recordingStopped: true,
    },
  ]);
  // An invalid parent ID is left out of the summary; it doesn't prevent the recording.
  expect(items[0]).not.toHaveProperty("parentTurnId");
  expect(items[0]).not.toHaveProperty("truncated");
  const { events, nextOffset } = readExecutionTrace({ traceId: writer.traceId, limit: 1 }, root);
  expect(events).toMatchObject([
    { kind: "turn", v: 1, model: "m", content: { prompt: "password=[REDACTED]" } },
  ]);
  expect(events[0]?.content).not.toHaveProperty("body");
  // With two events and a limit of 1, the next page starts at offset 1, which the following read
  // passes back.
  expect(nextOffset).toBe(1);
  // An event may name its own model. The first one has none and takes the "m" of the trace, and
  // the summary keeps "m" as well.
  expect(readExecutionTrace({ traceId: writer.traceId, offset: 1 }, root).events).toMatchObject([
    { model: "other" },
  ]);
  // The mask leaves only the permission bits, since `mode` also contains the file type.
  for (const name of readdirSync(directory)) expect(statSync(join(directory, name)).mode & 0o777).toBe(0o600);
  expect(statSync(directory).mode & 0o777).toBe(0o700);
});

test("a change of the configuration ends the traces under way, a clearing deletes them too", () => {
  configureExecutionTrace({ enabled: true }, root);
  const writer = open() ?? expect.fail();
  // One event more than the 32 that end up in the summary. The 33rd and the one written after the
  // change are both missing from the count, yet the trace isn't marked as truncated.
  for (let index = 0; index < 33; index++) writer.write(started);
  configureExecutionTrace({ captureBodies: true }, root);
  writer.write(started);
  writer.close();
  const [summary] = listExecutionTraces({}, root).items;
  expect(summary).toMatchObject({ eventCount: 32, recordingStopped: true });
  expect(summary).not.toHaveProperty("truncated");

  const other = open() ?? expect.fail();
  for (let index = 0; index < 33; index++) other.write(started);
  clearExecutionTraces(root);
  // Closing a writer after the clearing must not bring its files back: only the configuration
  // remains, with its settings intact.
  other.close();
  expect(readdirSync(directory)).toEqual(["config.json"]);
  expect(getExecutionTraceConfig(root)).toMatchObject({ enabled: true, captureBodies: true });
});

test("another process that changed the configuration is noticed at the next events", () => {
  configureExecutionTrace({ enabled: true }, root);
  const writer = open() ?? expect.fail();
  for (let index = 0; index < 32; index++) writer.write(started);
  // The three settings equal those in force, so `generation` is the only sign that the
  // configuration was written again.
  const config = { enabled: true, capturePrompts: false, captureBodies: false, generation: randomUUID() };
  writeFileSync(join(directory, "config.json"), JSON.stringify(config));
  writer.write(started);
  writer.close();
  // Unlike a change made within this process, this one marks the trace as truncated: 33 events
  // were written and 32 counted.
  expect(listExecutionTraces({}, root).items).toMatchObject([
    { eventCount: 32, truncated: true, recordingStopped: true },
  ]);
});

test("a log that was linked or replaced is neither written nor read", () => {
  configureExecutionTrace({ enabled: true }, root);
  const writer = open() ?? expect.fail();
  for (let index = 0; index < 32; index++) writer.write(started);
  const log = join(directory, `${writer.traceId}.jsonl`);
  // Measured after 32 events have reached the log, so that any later growth shows.
  const size = statSync(log).size;
  // A hard link gives the log a second name outside the directory. From then on the writer adds
  // nothing and reading throws.
  linkSync(log, join(base, "second-name"));
  for (let index = 0; index < 32; index++) writer.write(started);
  expect(statSync(log).size).toBe(size);
  expect(() => readExecutionTrace({ traceId: writer.traceId }, root)).toThrow("Unsafe trace file");
  rmSync(directory, { recursive: true });
  // The directory is now a symbolic link to a folder that exists. Opening a writer answers
  // undefined, whereas listing throws.
  symlinkSync(base, directory);
  expect(open()).toBeUndefined();
  expect(() => listExecutionTraces({}, root)).toThrow("Unsafe trace directory");
});

test("the lock: held by the living, taken from the dead, this process's earlier self included", () => {
  configureExecutionTrace({ enabled: true }, root);
  const lock = join(directory, ".lock");
  // Leaves a lock as a process would that stopped while holding it. An empty `owner` means a lock
  // without an owner file.
  const leave = (owner: string, secondsAgo: number) => {
    rmSync(lock, { recursive: true, force: true });
    mkdirSync(lock);
    if (owner) writeFileSync(join(lock, "owner"), owner);
    // Has to come last, because creating the owner file sets the folder's modification time to the
    // present.
    utimesSync(lock, Date.now() / 1000, Date.now() / 1000 - secondsAgo);
  };
  const list = () => listExecutionTraces({}, root).items;
  // 4194305 is above the highest process ID that Linux can assign, so no running process has it.
  const gone = 2 ** 22 + 1;
  // A dead owner isn't enough: at 3 seconds the lock still counts as held, while at 6 seconds,
  // below, it is taken over.
  leave(`{"pid":${gone}}`, 3);
  expect(list).toThrow("Execution trace storage is busy");
  // A dead process in two notations, this process's own ID, no owner file, and two texts that name
  // no process: each of these old locks is removed.
  for (const owner of [`{"pid":${gone}}`, `${gone}`, `{"pid":${process.pid}}`, "", "no json", "null"]) {
    leave(owner, 6);
    expect(list()).toEqual([]);
    expect(existsSync(lock)).toBe(false);
  }
  // The parent process is alive, so even 600 seconds don't free its lock. A `pid` that isn't a
  // number keeps the lock as well.
  for (const owner of [`{"pid":${process.ppid}}`, '{"pid":"x"}']) {
    leave(owner, 600);
    expect(list).toThrow("Execution trace storage is busy");
  }
  // When another process is removing the same old lock, the storage counts as busy and not as failed.
  leave(`{"pid":${gone}}`, 6);
  mkdirSync(join(lock, "reap"));
  // Creating `reap` made the lock look new. Without setting the time back, the storage would be
  // busy merely because of the lock's age.
  utimesSync(lock, Date.now() / 1000, Date.now() / 1000 - 6);
  expect(list).toThrow("Execution trace storage is busy");
  rmSync(lock, { recursive: true });
  // The lock can't be entered twice: a listing inside `locked` finds it held by this very process.
  // Afterwards it is free again.
  locked(directory, () => expect(list).toThrow("Execution trace storage is busy"));
  expect(list()).toEqual([]);
});

test("traces go when they are old, too many, or half written", () => {
  configureExecutionTrace({ enabled: true }, root);
  const old = recorded();
  const eightDaysAgo = Date.now() / 1000 - 8 * 24 * 60 * 60;
  utimesSync(join(directory, `${old}.jsonl`), eightDaysAgo, eightDaysAgo);
  writeFileSync(join(directory, `config.json.${randomUUID()}.tmp`), "");
  // A summary that has no log beside it; it must be gone at the end.
  writeFileSync(join(directory, `${randomUUID()}.json`), "{}");
  const many = Array.from({ length: 200 }, (_, index) => {
    const log = join(directory, `${randomUUID()}.jsonl`);
    writeFileSync(log, "");
    // The times rise by one second per file, which makes `many[0]` the oldest of the 200 and
    // `many[1]` the next.
    const time = Date.now() / 1000 - 1000 + index;
    utimesSync(log, time, time);
    return log;
  });
  // This makes 201 recent logs, one above the 200 that are kept, so exactly `many[0]` has to go.
  // The log of eight days ago goes too.
  const latest = recorded();
  const names = readdirSync(directory);
  expect(names.filter((name) => name.endsWith(".jsonl"))).toHaveLength(200);
  expect(names.filter((name) => name.endsWith(".json")).sort()).toEqual(
    [`${latest}.json`, "config.json"].sort(),
  );
  expect([existsSync(many[0] ?? ""), existsSync(many[1] ?? "")]).toEqual([false, true]);
});

test("broken lines and other turns' events are passed over", () => {
  configureExecutionTrace({ enabled: true }, root);
  const traceId = recorded();
  const log = join(directory, `${traceId}.jsonl`);
  // The log holds a single event, so its whole text is one line with its line break, and altered
  // copies can simply be joined.
  const event = readFileSync(log, "utf8");
  const others = [
    event.replace('"v":1', '"v":2'),
    event.replace('"sessionId":"s"', '"sessionId":"x"'),
    "{\n",
    "\n",
  ];
  // Another version, another session, broken JSON and an empty line precede the one valid event;
  // none of them may stop the reading.
  writeFileSync(log, others.join("") + event);
  expect(readExecutionTrace({ traceId }, root).events).toHaveLength(1);
  appendFileSync(log, event);
  expect(readExecutionTrace({ traceId }, root).events).toHaveLength(2);
  expect(() => readExecutionTrace({ traceId: "../config" }, root)).toThrow("Invalid execution trace ID");
  expect(() => listExecutionTraces({ limit: 101 }, root)).toThrow("Invalid execution trace pagination");
  expect(() => listExecutionTraces({ sessionId: "a b" }, root)).toThrow("Invalid execution trace session ID");
  expect(listExecutionTraces({ sessionId: "x" }, root).items).toEqual([]);
});

test("a trace of a project memory is for its account alone", () => {
  configureExecutionTrace({ enabled: true }, root);
  const account = { endpoint: "https://gateway.test", userId: "ana" };
  const workspace = join(base, "app");
  mkdirSync(workspace);
  // The hash covers the workspace together with the endpoint and the user, so the same folder has
  // a different scope for each account.
  const scopeId = createHash("sha256")
    .update(JSON.stringify([1, workspace, account.endpoint, account.userId, null, null]))
    .digest("hex");
  const owner: ExecutionTraceOwner = { scopeId, workspace };
  const traceId = recorded({ projectMemory: () => owner });
  const list = (user?: string) => {
    const access = executionTraceAccess(
      () => (user ? { ...account, userId: user } : null),
      () => undefined,
    );
    return listExecutionTraces({}, root, access).items.map((item) => item.traceId);
  };
  // Without an account or with another user the trace is simply missing from the list; it causes
  // no error.
  expect([list(), list("eva"), list("ana")]).toEqual([[], [], [traceId]]);
  expect(() => readExecutionTrace({ traceId }, root)).toThrow("Execution trace is unavailable");
  // Once the workspace folder is gone, even the matching account no longer sees the trace.
  rmSync(workspace, { recursive: true });
  expect(list("ana")).toEqual([]);
});

test("a turn that changes hands is recorded no further", () => {
  configureExecutionTrace({ enabled: true }, root);
  let owner: ExecutionTraceOwner | null = null;
  const writer = open({ projectMemory: () => owner }) ?? expect.fail();
  writer.write(started);
  // Going from no owner to a first one is allowed: the event before it and the 31 after it make
  // the 32 that are counted.
  owner = { scopeId: "a".repeat(64), workspace: base };
  for (let index = 0; index < 31; index++) writer.write(started);
  // A second, different owner ends the recording, so none of the next 32 events is counted and the
  // summary keeps the first scope.
  owner = { ...owner, scopeId: "b".repeat(64) };
  for (let index = 0; index < 32; index++) writer.write(started);
  writer.close();
  // Read straight from the file, since a listing without access leaves out traces that belong to a
  // project memory.
  const summary = JSON.parse(readFileSync(join(directory, `${writer.traceId}.json`), "utf8"));
  expect(summary).toMatchObject({ eventCount: 32, projectMemory: { scopeId: "a".repeat(64) } });
});

test("ids that look like secrets open no trace", () => {
  configureExecutionTrace({ enabled: true }, root);
  // Such IDs give undefined and no exception, so a turn can go on without a trace.
  expect(open({ sessionId: "has space" })).toBeUndefined();
  expect(open({ turnId: "token:secret:abc" })).toBeUndefined();
});
