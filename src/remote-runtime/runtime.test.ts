/*
 * Tests the remote runtime from its requests down to its socket, its daemon lock and its
 * arguments. Most tests open a runtime over a fake engine, a registry in memory and a store in a
 * temporary folder. Opening another one over the same store stands for a restart, since only what
 * was written to disk carries over. The socket tests replace the runtime with a small object and
 * talk to a real server over a local socket.
 */
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, rmSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { connect, createServer, type Socket } from "node:net";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setHostEnvironment } from "../host/environment/environment.ts";
import { temporaryFolder } from "../host/files/temporary-folder.fixture.ts";
import type { RemoteSessionSummary } from "../host/remote/protocol/frames.ts";
import { refusingRunner } from "../host/runners/refusing-runner.ts";
import type { AgentSink, SessionRunner } from "../host/runners/session-runner.ts";
import { OwnTurnError } from "../host/runners/turn-errors.ts";
import type { SessionRegistryEntry } from "../host/sessions/registry-entry.ts";
import { setLanguage } from "../shared/language/ui-language.ts";
import { REMOTE_MAX_FRAME_BYTES } from "../shared/sessions/remote-target.ts";
import { parseRuntimeArguments } from "./arguments.ts";
import { claimDaemon } from "./daemon/daemon-lock.ts";
import { socketFolder } from "./daemon/own-folders.ts";
import { readServerIdentity } from "./daemon/server-identity.ts";
import { serveRemoteSocket } from "./daemon/socket-server.ts";
import { RemoteRuntime } from "./runtime.ts";
import { assertModelAccess, runtimeEnvironment } from "./start-runtime.ts";

/**
 * Shared by the requests that nobody cancels; its controller isn't kept, so it can't be aborted.
 */
const { signal } = new AbortController();
let folder: string;
let root: string;
let registry: Map<string, SessionRegistryEntry>;
let engine: SessionRunner;
let sink: AgentSink;
beforeEach(() => {
  folder = temporaryFolder();
  root = join(folder, "dados");
  mkdirSync(root);
  vi.stubEnv("VORQ_STORE_ROOT", join(folder, "store"));
  setHostEnvironment(runtimeEnvironment(root, "/omp"));
  setLanguage("en");
  // "known" lies in the attached folder and "elsewhere" in its parent, outside the root.
  registry = new Map([session("known", root), session("elsewhere", folder)]);
  // Starts from a runner that refuses, and replaces just what most tests need. A start without a
  // session answers with "new", and closing a session removes it from the registry as well.
  engine = {
    ...refusingRunner("omp"),
    start: vi.fn(async ({ sessionId = "new" }) => ({ sessionId })),
    cancel: vi.fn(async () => undefined),
    close: vi.fn(async (id: string) => void registry.delete(id)),
  };
});
// The environment and the language are shared by the whole process, so they are put back for the
// next test.
afterEach(() => {
  vi.unstubAllEnvs();
  setHostEnvironment({});
  setLanguage("pt-BR");
});

const session = (id: string, cwd: string): [string, SessionRegistryEntry] => [
  id,
  { cwd, title: id, createdAt: 0, updatedAt: 0 },
];
/**
 * Each call makes a new runtime over the same engine, registry and store; `parts` can replace or
 * add dependencies.
 */
const open = (parts = {}) =>
  new RemoteRuntime(
    { root, workspaceId: "a".repeat(32), serverId: "server", runtimeBuild: "build" },
    {
      createEngine(given) {
        // Holds the sink of the runtime opened last, so events have to be sent before another one
        // is opened.
        sink = given;
        return engine;
      },
      registry: () => registry,
      ...parts,
    },
  );
/**
 * Starts a turn in draft "d"; `more` adds options or overrides the usual ones.
 */
const start = (runtime: RemoteRuntime, turnId: string, more = {}) =>
  runtime.request("agent/start", { options: { draftId: "d", turnId, prompt: "go", ...more } }, signal);

test("a turn is started once, also by two at the same time and after a restart", async () => {
  const runtime = open();
  // Neither call waits for the other, so the turn has to be claimed before the engine answers. The
  // results are sorted because either call may be the one that wins.
  const both = await Promise.allSettled([start(runtime, "t"), start(runtime, "t")]);
  expect(both.map(({ status }) => status).sort()).toEqual(["fulfilled", "rejected"]);
  // A new runtime knows the turn only from the store.
  await expect(start(open(), "t")).rejects.toThrow("already submitted");
  expect(engine.start).toHaveBeenCalledTimes(1);
  const receipt = { draftId: "d", turnId: "t", sessionId: "new", accepted: true };
  expect(await open().request("agent/startReceipt", { draftId: "d", turnId: "t" }, signal)).toEqual(receipt);
  // The turn exists but belongs to draft "d", so draft "x" gets no receipt for it.
  await expect(open().request("agent/startReceipt", { draftId: "x", turnId: "t" }, signal)).rejects.toThrow(
    "own",
  );
});

test("a start that was cancelled never runs, however late it comes", async () => {
  const runtime = open();
  // The cancellation comes before its start and has to be remembered until then.
  await runtime.request("agent/cancelDraft", { draftId: "d", turnId: "early" }, signal);
  await expect(start(runtime, "early")).rejects.toThrow("cancelled");
  const controller = new AbortController();
  // Here the request is aborted while the engine is already starting, so the session that still
  // comes back has to be cancelled by its own id.
  vi.mocked(engine.start).mockImplementationOnce(async () => {
    controller.abort();
    return { sessionId: "late" };
  });
  await runtime.request(
    "agent/start",
    { options: { draftId: "d", turnId: "late", prompt: "go" } },
    controller.signal,
  );
  expect(engine.cancel).toHaveBeenCalledWith("late");
});

test("a stop ends the start of a new session too", async () => {
  const runtime = open();
  let begin = () => {};
  // Keeps the start pending until begin() is called. A promise runs its function at once, so begin
  // is already the real one when the test gets to it.
  vi.mocked(engine.start).mockReturnValueOnce(
    new Promise((done) => {
      begin = () => done({ sessionId: "new" });
    }),
  );
  const started = start(runtime, "t");
  // Without this wait the stop could overtake the start, which is the case of the test above.
  await vi.waitUntil(() => vi.mocked(engine.start).mock.calls.length > 0);
  await runtime.request("agent/cancelDraft", { draftId: "d", turnId: "t" }, signal);
  // The new session has no id yet, so the engine is asked to cancel by the draft's.
  expect(engine.cancel).toHaveBeenCalledWith("d");
  begin();
  await started;
});

test("a stop that comes late ends the turn that was meant, and no later one", async () => {
  const runtime = open();
  const stop = (turnId: string) => runtime.request("agent/cancelDraft", { draftId: "d", turnId }, signal);
  await start(runtime, "first", { sessionId: "known" });
  await start(runtime, "second", { sessionId: "known" });
  await stop("first");
  // The second turn has taken over the session, so a stop for the first must not reach it.
  expect(engine.cancel).not.toHaveBeenCalled();
  await stop("second");
  expect(engine.cancel).toHaveBeenCalledWith("known");
});

test("all work is ended session by session, each with its subagents", async () => {
  const subagent = { parentSessionId: "known", parentTurnId: "t", runId: "r" };
  // The child counts as active like its parent, but its entry names "known" as the parent session.
  registry.set("child", { ...session("child", root)[1], subagent });
  engine.activeSessions = () => new Set(["known", "child"]);
  await open().endWork();
  // One call only: the child gets no cancel of its own.
  expect(vi.mocked(engine.cancel).mock.calls).toEqual([["known"]]);
});

test("how a turn ended is known after a restart, and one that was cut off has no end", async () => {
  const runtime = open();
  // Opens a fresh runtime for each look, so the answer comes from the store and not from memory.
  const summary = async () => {
    const sessions = (await open().request("agent/sessions", {}, signal)) as RemoteSessionSummary[];
    return sessions.find(({ sessionId }) => sessionId === "known");
  };
  await start(runtime, "whole", { sessionId: "known" });
  // The sink is still that of `runtime` here; the summary below replaces it.
  sink.event("known", { type: "status", status: "done" }, "whole");
  expect(await summary()).toMatchObject({ turnId: "whole", ended: "done" });
  await start(runtime, "cut", { sessionId: "known" });
  // The new turn has reported no end, and the "done" of the one before must not be shown for it.
  expect(await summary()).not.toHaveProperty("ended");
});

test("a folder takes requests also after years of them", async () => {
  // Together they are as large as a state file may be.
  const known = Array.from({ length: 8600 }, (_, index) => {
    // Each turn id has over 200 characters and is written twice, as key and as value, so 8600
    // entries make about four million characters.
    const turnId = `${index}${"x".repeat(200)}`;
    return [turnId, { draftId: "d", turnId, sessionId: index === 0 ? "known" : "busy", accepted: true }];
  });
  mkdirSync(join(folder, "store"));
  writeFileSync(join(folder, "store/remote-starts.json"), JSON.stringify(Object.fromEntries(known)));
  registry = new Map([...registry, session("busy", root)]);
  const runtime = open();
  await start(runtime, "next", { sessionId: "busy" });
  await expect(start(runtime, "next")).rejects.toThrow("already submitted");
  const sessions = (await open().request("agent/sessions", {}, signal)) as RemoteSessionSummary[];
  // The order is that of the registry: known, elsewhere, busy. The first true rests on the oldest
  // entry alone, so making room for the new start must not have lost it.
  expect(sessions.map(({ accepted }) => accepted)).toEqual([true, undefined, true]);
});

test("a damaged history of starts stops the host before a turn could run twice", () => {
  mkdirSync(join(folder, "store"));
  // Valid JSON of the wrong shape: the history is an object keyed by turn id.
  writeFileSync(join(folder, "store/remote-starts.json"), "[]");
  // The function itself is passed, since the error comes while the runtime is being made.
  expect(open).toThrow("The remote start history is damaged.");
});

// Each row holds a method, its parameters and a part of the expected error. The two rows for
// agent/nonsense show the order of the checks: the session identity comes first, the method after
// it. The 101 answer groups are one more than allowed.
test.each<[string, object, string]>([
  ["remote/hello", { protocolVersion: 2 }, "protocol version"],
  ["remote/hello", { workspaceId: "b" }, "workspace identity"],
  ["agent/timeline", { sessionId: "elsewhere" }, "does not belong"],
  ["agent/nonsense", {}, "Invalid session identity."],
  ["agent/nonsense", { sessionId: "known" }, "Unsupported remote method."],
  [
    "agent/replyQuestion",
    { sessionId: "known", requestId: "r", answers: Array(101).fill([]) },
    "question answers",
  ],
  ["agent/start", { options: { draftId: "d", turnId: "t", prompt: "go", cwd: "/" } }, "outside the attached"],
  [
    "agent/start",
    { options: { draftId: "d", turnId: "t", prompt: "go", git: { worktree: true } } },
    "worktree first",
  ],
])("%s with %j is refused", async (method, params, reason) => {
  await expect(open().request(method, params, signal)).rejects.toThrow(reason);
});

test("a session is closed once, and its absence is no failure", async () => {
  const runtime = open();
  // The first close removes the entry from the registry; the second finds none and still has to
  // succeed.
  for (let time = 0; time < 2; time++) await runtime.request("agent/close", { sessionId: "known" }, signal);
  expect(engine.close).toHaveBeenCalledTimes(1);
});

test("everybody hears what happens, and one who fails disturbs nobody", () => {
  const runtime = open();
  const heard = vi.fn();
  // The failing listener subscribes first, so the other one would hear nothing if the error
  // stopped the round.
  runtime.subscribe(() => {
    throw new Error("mine");
  });
  runtime.subscribe(heard);
  sink.adopted("d", "new", "t");
  expect(heard).toHaveBeenCalledWith({ type: "adopted", draftId: "d", sessionId: "new", turnId: "t" });
});

test("requests about the folder stay inside it", async () => {
  const ask = (method: string, params: object) =>
    open().request("workspace/request", { method, params }, signal);
  writeFileSync(join(root, "preco.txt"), "Preço: 12\n");
  // One link leads to the parent folder and the other to a file outside; the search below must
  // list neither.
  symlinkSync(folder, join(root, "out"));
  symlinkSync("/etc/hostname", join(root, "name"));
  expect(await ask("workspace/searchFiles", {})).toEqual({
    files: [{ path: join(root, "preco.txt"), relative: "preco.txt" }],
  });
  // The file on disk already holds 12, so the text before the edit is rebuilt by putting 10 back
  // in its place.
  const steps = [{ kind: "fragment", before: "10", after: "12" }];
  expect(await ask("app/files/review", { path: join(root, "preco.txt"), steps })).toEqual({
    file: { before: "Preço: 10\n", after: "Preço: 12\n" },
  });
  // The page shows the whole text, so it must not be cut.
  const args = "x".repeat(20_000);
  // 20,000 characters are more than the 16,384 of ordinary texts but fit the limit for arguments,
  // 524,288.
  const skill = { name: "builtin/plan", args, display: `/plan ${args}` };
  expect(await ask("skills/prompt", skill)).toEqual({ prompt: expect.stringContaining(args) });
  // "out/a" doesn't exist, so its refusal rests on resolving the link above it.
  for (const [method, params, reason] of [
    ["git/info", { cwd: join(root, "out") }, "inside the connected remote folder"],
    ["app/files/review", { path: join(root, "out/a"), steps }, "inside the connected remote folder"],
    ["git/commits", { range: "--output=x" }, "Invalid remote workspace parameters."],
    ["git/fileAt", { rev: "HEAD", path: "a/../b" }, "Invalid remote workspace parameters."],
    ["app/git/generateMessage", {}, "Write a commit message manually."],
    ["workspace/pickFolder", {}, "Unsupported remote workspace method: workspace/pickFolder"],
  ] as const) {
    await expect(ask(method, params)).rejects.toThrow(reason);
  }
  // The repository is made in the parent of the root, and only now: earlier, its refusal would
  // have come before the errors that the rows for git expect.
  execFileSync("git", ["init", "--quiet"], { cwd: folder });
  await expect(ask("git/info", {})).rejects.toThrow("The repository is outside the connected folder.");
});

test("a connection ends at a breach of the protocol, and others go on", async () => {
  const endpoint = join(folder, "s");
  // Collects the unanswered requests, so that the test decides when each one ends.
  const waiting: ((value: unknown) => void)[] = [];
  const runtime = {
    subscribe: () => () => {},
    request: async (method: string) => {
      if (method === "busy") throw new OwnTurnError();
      return method === "quick" ? undefined : new Promise((done) => waiting.push(done));
    },
  };
  const server = createServer((socket) => serveRemoteSocket(socket, runtime)).listen(endpoint);
  const dial = () => {
    const socket = connect(endpoint).setEncoding("utf8");
    const lines: string[] = [];
    socket.on("data", (text) => lines.push(...String(text).split("\n").filter(Boolean)));
    return { socket, lines };
  };
  const say = (socket: Socket, frame: object) => socket.write(`${JSON.stringify(frame)}\n`);
  const good = dial();
  // Sends r0 to r128, which are 129 requests. The first 128 stay open, so only the last is
  // refused.
  for (let id = 0; id <= 128; id++) say(good.socket, { id: `r${id}`, method: "slow" });
  await vi.waitUntil(() => good.lines.length > 0);
  expect(good.lines).toEqual([
    JSON.stringify({ id: "r128", ok: false, error: "Too many concurrent remote requests." }),
  ]);
  // An empty line, a list, broken JSON, an empty id and an id of 257 characters. Each gets a
  // connection of its own, because the server closes it.
  for (const breach of [
    "\n",
    "[]\n",
    "{\n",
    '{"id":"","method":"a"}\n',
    `{"id":"${"x".repeat(257)}","method":"a"}\n`,
  ]) {
    const bad = dial();
    const closed = new Promise((done) => bad.socket.once("close", done));
    bad.socket.write(breach);
    // Waits for the server to close; if it didn't, the test would run into its time limit.
    await closed;
  }
  // Answers r0, which also frees a place for the next request on the good connection.
  waiting[0]?.(null);
  await vi.waitUntil(() => good.lines.length > 1);
  say(good.socket, { id: "q", method: "quick" });
  await vi.waitUntil(() => good.lines.length > 2);
  say(good.socket, { id: "b", method: "busy" });
  await vi.waitUntil(() => good.lines.length > 3);
  // Leaves out the refusal checked before. Both null and undefined arrive as an empty object, and
  // a session at work is marked by a field besides its message.
  expect(good.lines.slice(1)).toEqual([
    '{"id":"r0","ok":true,"result":{}}',
    '{"id":"q","ok":true,"result":{}}',
    '{"id":"b","ok":false,"error":"The session is already processing a message.","isAtWork":true}',
  ]);
  good.socket.destroy();
  server.close();
});

test("a conversation that is too long for one frame arrives with its longest texts cut", async () => {
  const endpoint = join(folder, "s");
  // The first text alone is as long as a whole frame may be, so the answer can't fit once the rest
  // is added.
  const entries = [{ output: "x".repeat(REMOTE_MAX_FRAME_BYTES) }, { text: "Pronto." }];
  const runtime = { subscribe: () => () => {}, request: async () => ({ entries }) };
  const server = createServer((socket) => serveRemoteSocket(socket, runtime)).listen(endpoint);
  const socket = connect(endpoint);
  socket.write(`${JSON.stringify({ id: "r", method: "agent/timeline" })}\n`);
  // Reads up to the line break, since such a long answer arrives in many pieces.
  const [line] = await once(createInterface(socket), "line");
  const { result } = JSON.parse(line);
  // The long text keeps at least 1000 characters and ends in an ellipsis; the short one stays
  // whole.
  expect(result.entries[0].output).toMatch(/^x{1000,}…$/);
  expect(result.entries[1]).toEqual({ text: "Pronto." });
  socket.destroy();
  server.close();
});

test("one daemon holds a folder until it ends", () => {
  const lock = join(folder, "lock");
  // A word on this process's command line, which identifies the daemon of a workspace.
  const workspace = "node";
  const release = claimDaemon(lock, workspace);
  // The holder is this same process, and even so a second claim gets nothing.
  expect(claimDaemon(lock, workspace)).toBeUndefined();
  release?.();
  // This works only because the release removed the folder; mkdirSync throws for one that exists.
  // A new lock without an owner counts as held.
  mkdirSync(lock);
  expect(claimDaemon(lock, workspace)).toBeUndefined();
  // In seconds, as utimesSync expects. At an age of 31 seconds the lock without an owner may be
  // taken over.
  const longAgo = Date.now() / 1000 - 31;
  utimesSync(lock, longAgo, longAgo);
  expect(claimDaemon(lock, workspace)).toBeDefined();
});

test.runIf(process.platform === "linux")(
  "another process with a dead daemon's number holds no folder",
  () => {
    const lock = join(folder, "lock");
    mkdirSync(lock);
    // The number is that of a living process, this one, but the rest of the entry doesn't fit it,
    // so the claim has to succeed.
    writeFileSync(join(lock, "owner"), `${process.pid}:before-the-restart`);
    expect(claimDaemon(lock, "a".repeat(32))).toBeDefined();
  },
);

test("a host calls itself the same for good", () => {
  const identity = readServerIdentity(join(folder, "remote"));
  // The first call creates the identity and the second reads it back from the file.
  expect(readServerIdentity(join(folder, "remote"))).toBe(identity);
  writeFileSync(join(folder, "remote/server.json"), "{}");
  // A file without an identity is an error; a new one made in its place would change what the host
  // calls itself.
  expect(() => readServerIdentity(join(folder, "remote"))).toThrow("identity is damaged");
});

/**
 * A complete set of places, from which each row below spoils one thing.
 */
const PLACES = ["--root", "/srv", "--workspace", "a".repeat(32), "--store", "~/state"];
// In order: --root given twice, an unknown option, two modes at once, no root, and a store with a
// relative path.
test.each<[string[], string]>([
  [["--connect", ...PLACES, "--root", "/a"], "Invalid remote runtime argument."],
  [["--connect", ...PLACES, "--verbose"], "Unsupported remote runtime argument."],
  [["--connect", "--daemon", ...PLACES], "requires a mode"],
  [["--connect", ...PLACES.slice(2)], "requires a mode"],
  [["--connect", ...PLACES.slice(0, 5), "state"], "must be absolute"],
])("arguments %j are refused", (argv, reason) => {
  expect(() => parseRuntimeArguments(argv, { VORQ_OMP_BIN: "/omp" })).toThrow(reason);
});

test("a model whose provider stayed at home is refused in words, before the agent starts", async () => {
  const runtime = open({ assertReady: assertModelAccess });
  const model = "user-horta-1/couve";
  // The message names the model by the part after the slash.
  const reason = /does not have the provider of “couve”/;
  await expect(start(runtime, "t", { model })).rejects.toThrow(reason);
  // The model that was chosen in a session isn't named again with each request.
  registry.set("known", { ...session("known", root)[1], model });
  await expect(start(runtime, "u", { sessionId: "known" })).rejects.toThrow(reason);
  // Both refusals have to come before the engine is asked to start anything.
  expect(engine.start).not.toHaveBeenCalled();
});

test("a session can return to the default model", async () => {
  engine.setModel = vi.fn();
  await open().request("agent/setModel", { sessionId: "known", model: "" }, signal);
  // The empty text reaches the engine as it is, instead of failing like other empty texts.
  expect(engine.setModel).toHaveBeenCalledWith("known", "");
});

test("a request is edited only where an agent could answer it", async () => {
  const assertReady = () => {
    throw new Error("No model.");
  };
  // These parameters are sound, so the refusal can only come from assertReady.
  const edit = { sessionId: "known", turnIndex: 0, restoreFiles: false };
  await expect(open({ assertReady }).request("agent/rewindTurn", edit, signal)).rejects.toThrow("No model.");
});

test("somebody who takes the usual name of the folder for sockets keeps nobody from connecting", () => {
  const usual = join(folder, "sockets");
  // A plain file stands where the folder should be, so another name has to be chosen.
  writeFileSync(usual, "");
  const other = socketFolder(usual, root);
  expect(other).toMatch(/sockets-\w{6}$/);
  // The daemon stays where it is when the name gets free.
  rmSync(usual);
  // The choice holds for this root even though the usual name is free again.
  expect(socketFolder(usual, root)).toBe(other);
  // Another root has made no such choice and gets the usual name.
  expect(socketFolder(usual, folder)).toBe(usual);
});
