/*
 * Runs the harness as a child process and judges it from outside, by its frames, exit code,
 * standard error, journal and the files it leaves. Model answers come from the practice gateway,
 * from scripts that a message starts with `[[play:name]]`, or from a small HTTP server built here.
 * The helpers build on each other: one starts a process, the next waits for its "ready" frame, and
 * others add a model server; what they open goes into one shared list that is emptied after each
 * test. A prompt is acknowledged while its run still goes on, so results are examined only after a
 * later frame such as "agent_end".
 */
import { execFileSync, spawnSync } from "node:child_process";
import { once } from "node:events";
import { copyFileSync, existsSync, readFileSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { type AddressInfo, createServer as createNetServer } from "node:net";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { afterEach, expect, test, vi } from "vitest";
import { temporaryFolder } from "../../src/host/files/temporary-folder.fixture.ts";
import { asArray, asRecord, type JsonRecord } from "../../src/shared/text/json-values.ts";
import { startGateway } from "../gateway/gateway.ts";
import { harnessExecutable } from "./executable.ts";
import { ARGUMENTS, type HarnessOptions, startHarness, type TestHarness } from "./test-harness.ts";

const cleanUps: (() => Promise<unknown>)[] = [];
afterEach(async () => {
  // `splice(0)` empties the list before the first function runs, so nothing is left over for the
  // next test if one throws. The reverse order closes a harness before the gateway it talks to,
  // because the gateway is registered first.
  for (const cleanUp of cleanUps.splice(0).reverse()) await cleanUp();
});

/**
 * Doesn't wait for "ready", so that tests can also watch a start that ends in an exit. The process
 * is registered for closing at once, before an expectation can fail.
 */
async function start(options: HarnessOptions = {}): Promise<TestHarness> {
  const harness = await startHarness(options);
  cleanUps.push(harness.close);
  return harness;
}

async function ready(options: HarnessOptions = {}): Promise<TestHarness> {
  const harness = await start(options);
  await harness.next("ready");
  return harness;
}

/** A harness that uses the practice gateway as its model. */
async function practising(options: HarnessOptions = {}) {
  // The gateway has to run first, because its address is one of the options for the harness.
  const gateway = await startGateway();
  // Runs after the harness has closed, so complaints from its last requests count too. A complaint
  // fails the test even if all its own expectations held.
  cleanUps.push(async () => {
    await gateway.close();
    expect(gateway.complaints).toEqual([]);
  });
  // The caller's options come last and win: a test that passes `approvalMode: "always-ask"`
  // replaces "yolo".
  return { gateway, harness: await ready({ baseUrl: gateway.baseUrl, approvalMode: "yolo", ...options }) };
}

/**
 * Carries one message through to the end of its run and returns the last finished message. The
 * response to the request only says that the prompt was accepted, hence the second wait.
 */
async function prompt(harness: TestHarness, message: string): Promise<JsonRecord> {
  await harness.request("prompt", { message });
  await harness.next("agent_end");
  // A run with a tool call finishes several messages, such as user, assistant, tool result and
  // assistant, and the frames of earlier prompts are still in the list. Searching from the end
  // finds the final answer.
  return asRecord(harness.frames.findLast(({ type }) => type === "message_end")?.message) ?? {};
}

// The file has no extension, so Node.js takes the module type from the nearest package.json. The
// bundle is CommonJS and must also work where "module" applies and `require` isn't provided. The
// temporary folder also shows that it needs no packages beside it.
test("the file runs alone, whatever package it is copied into", async () => {
  const folder = temporaryFolder();
  copyFileSync(await harnessExecutable(), join(folder, "omp"));
  for (const type of ["module", "commonjs"]) {
    writeFileSync(join(folder, "package.json"), JSON.stringify({ type }));
    // The file is started directly, not through `node`, so this also needs its first line and its
    // executable mode. A failing exit code would make the call throw.
    expect(execFileSync(join(folder, "omp"), ["--version"], { encoding: "utf8" })).toBe("omp 17.2.12\n");
  }
});

/**
 * Arguments that the cases below spoil in one respect each, so that the expected reason can only
 * come from that change.
 */
const usual = ARGUMENTS("read", "write");

// Each row holds a name for the title, the options that spoil the start, and the expected reason.
// In the first row, `slice(2)` drops the leading two words, so the list begins with `--provider`
// where `--mode` is expected, although `--mode` follows at the end.
test.each<[string, HarnessOptions, RegExp]>([
  ["another order", { args: [...usual.slice(2), "--mode", "rpc-ui"] }, /--mode expected, not --provider/],
  ["an argument too many", { args: [...usual, "--resume"] }, /--resume is no known argument/],
  ["no tools without the flag", { args: ARGUMENTS("", "write") }, /--no-tools goes with an empty --tools/],
  [
    "an unlisted model",
    { args: usual.map((word) => word.replace("/practice", "/new")) },
    /does not list .*\/new/,
  ],
  ["a missing prompt file", { args: [...usual, "--append-system-prompt", "/none.md"] }, /\/none\.md: ENOENT/],
  [
    "a key of the person",
    { environment: { openai_api_key: "x" } },
    /openai_api_key must not reach the agent/,
  ],
  ["a key nobody named", { environment: { VORQ_HARNESS_PROVIDER_2_KEY: "x" } }, /must not reach the agent/],
  [
    "a folder outside",
    { environment: { PI_CODING_AGENT_SESSION_DIR: "/tmp" } },
    /SESSION_DIR must be a folder inside/,
  ],
  [
    "an unknown setting",
    { config: (text) => `${text}plugins:\n  enabled: true\n` },
    /plugins\.enabled is no known/,
  ],
  [
    "a missing setting",
    { config: (text) => text.replace("  quiet: true\n", "") },
    /startup\.quiet is missing/,
  ],
])("a start with %s is refused with the reason", async (_, options, reason) => {
  // Uses `start`, since a refused process exits instead of becoming ready.
  const harness = await start(options);
  expect(await harness.exited).toBe(64);
  expect(harness.errors()).toMatch(reason);
  // The reason must be a single line, so a stack trace would fail here. Without `trim`, the final
  // line feed would count as a second, empty line.
  expect(harness.errors().trim().split("\n")).toHaveLength(1);
});

test("commands that break the protocol are refused, and the journal keeps no key", async () => {
  const harness = await ready();
  // Gives the error text of the response. If a command is accepted by mistake, this is undefined
  // and the expectation fails.
  const refused = async (type: string, payload: JsonRecord) => (await harness.request(type, payload)).error;
  expect(await refused("reload", {})).toBe('There is no command "reload".');
  expect(await refused("prompt", { text: "hi" })).toBe('prompt has no field "text".');
  // An array is also of type "object" in JavaScript, so a plain `typeof` check would let these
  // parameters pass.
  expect(await refused("set_host_tools", { tools: [{ name: "x", parameters: [] }] })).toMatch(
    /must be an object/,
  );
  expect(await refused("set_model", { provider: "user-practice", modelId: "none" })).toMatch(/no model/);
  expect(await refused("switch_session", { sessionPath: "/none.jsonl" })).toMatch(/ENOENT/);
  expect(await refused("compact", {})).toMatch(/nada para compactar/);
  // This is no request and gets no response, so the complaint about the unknown id is awaited on
  // standard error.
  harness.send({ type: "host_tool_result", id: "host-9", result: { content: [] } });
  await vi.waitFor(() => expect(harness.errors()).toMatch(/"host-9", which is not open/));
  const journal = readFileSync(join(harness.home, "journal"), "utf8");
  // The variable's name stays in the journal and only its value is replaced. The next check covers
  // the whole journal, so the key may not appear in another record either.
  expect(journal).toMatch(/"VORQ_HARNESS_PROVIDER_1_KEY":"\(hidden\)"/);
  expect(journal).not.toContain("practice-key");
});

test("a conversation can be paged, branched, compacted and opened again by the next process", async () => {
  const { harness } = await practising();
  // Each prompt leaves four messages: user, assistant, tool result and assistant. Three prompts
  // make 12, so pages of 10 split them into 10 and 2.
  for (const name of ["one", "two", "three"]) await prompt(harness, `create ${name}.txt with ${name}`);
  const state = asRecord((await harness.request("get_state")).data);
  const page = async (payload: JsonRecord) =>
    asRecord((await harness.request("get_messages_page", payload)).data);
  const first = await page({ limit: 10 });
  const rest = await page({ limit: 10, cursor: first?.nextCursor });
  const roles = [first, rest]
    .flatMap((one) => asArray(one?.messages) ?? [])
    .map((one) => asRecord(one)?.role);
  expect(roles).toEqual(Array(3).fill(["user", "assistant", "toolResult", "assistant"]).flat());
  // A missing cursor is the sign that no page follows.
  expect(rest?.nextCursor).toBeUndefined();

  const branches = asRecord((await harness.request("get_branch_messages")).data)?.messages as JsonRecord[];
  expect(branches.map(({ text }) => text)).toEqual(
    ["one", "two", "three"].map((n) => `create ${n}.txt with ${n}`),
  );
  // Branching at the second user message keeps only what came before it, the four messages of the
  // first prompt. The branch gets a file of its own, so the first conversation can be opened again
  // below.
  await harness.request("branch", { entryId: branches[1]?.entryId });
  const branched = asRecord((await harness.request("get_state")).data);
  expect(branched?.sessionFile).not.toBe(state?.sessionFile);
  expect((await page({ limit: 200 }))?.messages).toHaveLength(4);
  // The cursor belongs to the conversation before the branch. It must be refused with its own
  // code, as it would otherwise point into a different list of messages.
  const stale = await harness.request("get_messages_page", { limit: 10, cursor: first?.nextCursor });
  expect(stale).toMatchObject({ success: false, code: "stale_cursor" });

  // A conversation stays readable when its process ended while writing a line.
  writeFileSync(String(state?.sessionFile), '{"type":"mess', { flag: "a" });
  await harness.request("switch_session", { sessionPath: state?.sessionFile });
  expect(await harness.request("compact")).toMatchObject({ success: true });
  await prompt(harness, "list the files");
  await harness.request("switch_session", { sessionPath: state?.sessionFile });
  expect((await harness.request("get_state")).data).toMatchObject({ sessionId: state?.sessionId });
  // The 12 earlier messages and 4 from the last prompt. Compacting therefore removes nothing from
  // the pages, and the torn line neither counts as a message nor swallows the one written after
  // it.
  expect((await page({ limit: 200 }))?.messages).toHaveLength(16);
});

test("steering reaches the run, and a second prompt does not", async () => {
  // The `wait` step holds the run open after the first answer until steering arrives, which leaves
  // time for the second prompt to be refused.
  const scripts = { talk: [{ say: "Working." }, { end: "stop" }, { wait: "steer" }, { say: "Understood." }] };
  const harness = await ready({ scripts });
  await harness.request("prompt", { message: "[[play:talk]]" });
  expect(await harness.request("prompt", { message: "again" })).toMatchObject({ success: false });
  await harness.request("steer", { message: "  faster " });
  await harness.next("agent_end");
  const announced = harness.frames
    .filter(({ type }) => type === "message_start")
    .map(({ message }) => message);
  // The order is user, assistant, steering, assistant, so the steering message has index 2. Its
  // spaces must survive unchanged. A fifth message would mean that the refused prompt got in.
  expect(announced[2]).toEqual({ role: "user", content: "  faster ", steering: true });
  expect(announced).toHaveLength(4);
});

test("an abort ends the command that runs, the host's call that waits, and the run", async () => {
  const { harness } = await practising();
  // `echo $$` prints the id of the command's shell, and `sleep` keeps the command running until
  // the abort.
  await harness.request("prompt", { message: "run `echo $$; sleep 60`" });
  const update = await harness.next("tool_execution_update");
  // In the JSON text a line feed is written as a backslash and an "n", which is what the pattern
  // looks for after the digits.
  const group = Number(JSON.stringify(update.partialResult).match(/(\d+)\\n/)?.[1]);
  await harness.request("abort");
  await harness.next("agent_end");
  expect(harness.frames.at(-3)).toMatchObject({ type: "message_end", message: { stopReason: "aborted" } });
  // Signal 0 delivers nothing and only tests whether the process exists; it throws once the
  // process is gone. The shell must have ended by the time the run has.
  expect(() => process.kill(group, 0)).toThrow();

  const parameters = { type: "object" };
  const tool = { name: "mcp__notes_list", label: "Notes", loadMode: "full", description: "", parameters };
  await harness.request("set_host_tools", { tools: [tool] });
  // The script is written while the harness is already running, so scripts must be found when a
  // message plays them and not only at the start.
  writeFileSync(
    join(harness.home, "scripts/call.json"),
    JSON.stringify([{ host: tool.name, args: { all: true } }]),
  );
  await harness.request("prompt", { message: "[[play:call]]" });
  // The test never answers this call, so it is still open when the abort comes. The cancellation
  // must name the id of this very call.
  const call = await harness.next("host_tool_call");
  expect(call).toMatchObject({ toolName: tool.name, arguments: { all: true } });
  await harness.request("abort");
  expect(await harness.next("host_tool_cancel")).toMatchObject({ targetId: call.id });
});

test("a command that is stopped may tidy up", async () => {
  const { harness } = await practising();
  // A shell runs a trap only after its foreground command has ended, but `wait` is interrupted by
  // the signal. That is why `sleep` runs in the background here.
  await harness.request("prompt", { message: "run `trap 'touch tidy; exit' TERM; echo on; sleep 9 & wait`" });
  // The output of `echo on` proves that the trap is already set; an earlier abort would end the
  // shell without it.
  await harness.next("tool_execution_update");
  await harness.request("abort");
  // There is no polling here: the response to the abort may only come after the command has tidied
  // up.
  expect(existsSync(join(harness.folder, "tidy"))).toBe(true);
});

test("nothing that a command started outlives a harness that is killed at once", async () => {
  const { harness } = await practising();
  // A background loop that lengthens the file about every 50 ms, so a file that no longer grows
  // shows that the loop has ended.
  const loop = "(while sleep 0.05; do echo x >> beat; done) & wait";
  await harness.request("prompt", { message: `run \`echo x > beat; ${loop}\`` });
  const beats = () => statSync(join(harness.folder, "beat")).size;
  // Looks again on every turn of the event loop, so that the kill follows the start of the command
  // as closely as possible.
  while (!existsSync(join(harness.folder, "beat"))) await sleep(0);
  // SIGKILL can't be handled, so the harness has no chance to end its commands itself.
  harness.child.kill("SIGKILL");
  await harness.exited;
  // The loop may live for a moment after the harness. The check repeats until the size stays the
  // same for 300 ms, several rounds of the loop.
  await vi.waitFor(async () => {
    const last = beats();
    await sleep(300);
    expect(beats()).toBe(last);
  });
});

test("a server that a command left running outlives the harness, but not the workbench", async () => {
  // The word after the script becomes `$0`, and the harness with its arguments becomes `"$@"`.
  // When the harness ends, the shell turns into `sleep` under the same process id, so
  // `harness.child` is the workbench here and outlives the harness.
  const workbench = ["sh", "-c", '"$@"; exec sleep 60', "workbench"];
  const { harness } = await practising({ launcher: workbench });
  // The loop also writes to standard output, so it must survive that the harness no longer reads
  // it.
  const server = "(while sleep 0.05; do echo x; echo x >> beat; done) &";
  await prompt(harness, `run \`${server} echo $PPID > pid\``);
  const beats = () => statSync(join(harness.folder, "beat")).size;
  const harnessId = Number(readFileSync(join(harness.folder, "pid"), "utf8"));
  // Closing standard input ends the harness while the workbench lives on. Its own id, which the
  // command saved from `$PPID`, shows when it is gone.
  harness.child.stdin?.end();
  await vi.waitFor(() => expect(() => process.kill(harnessId, 0)).toThrow(), 5000);
  // Leaves time for a late kill to take effect, so that growth measured from here on means the
  // server really survived.
  await sleep(300);
  const later = beats();
  await vi.waitFor(() => expect(beats()).toBeGreaterThan(later), 5000);
  // Ends the process that stands for the workbench, and now the server has to stop as well.
  harness.child.kill("SIGKILL");
  await vi.waitFor(async () => {
    const last = beats();
    await sleep(300);
    expect(beats()).toBe(last);
  }, 5000);
});

// Runs only where the `ss` command exists and succeeds; without it `status` is null and the test
// is skipped.
test.runIf(spawnSync("ss").status === 0)(
  "when the workbench ends, a server can still save; an editor's window and what began with nohup stay",
  async () => {
    const workbench = ["sh", "-c", '"$@"; exec sleep 60', "workbench"];
    const { harness } = await practising({ launcher: workbench });
    const file = (name: string) => join(harness.folder, name);
    // A Unix socket takes the place of the display's. The connection to it is what makes the
    // Node.js process below count as an editor with a window.
    const screen = createNetServer().listen(file("wayland-9"));
    // The listener must be in place before the command runs, or a quick connection would be missed
    // and the wait would never end.
    const isShown = once(screen, "connection");
    await prompt(harness, `run \`node -e 'net.connect("wayland-9")' & echo $! > editor\``);
    const editor = Number(readFileSync(file("editor"), "utf8"));
    // The editor is meant to survive the workbench, so the test has to end it itself.
    cleanUps.push(async () => process.kill(editor) && screen.close());
    await isShown;
    // Ends when the test removes the folder.
    const training = "nohup sh -c 'while [ -e steps ]; do echo x; sleep 0.05; done' > steps &";
    await prompt(harness, `run \`${training}\``);
    // Saving takes 0.2 s after SIGTERM, so the file "saved" only appears if the server gets that
    // time before anything harsher. "ready" is written after the trap is set, which makes it the
    // earliest moment for the kill.
    const server =
      "(trap 'sleep 0.2; echo all > saved; exit' TERM; echo > ready; while :; do sleep 0.05; done) &";
    await prompt(harness, `run \`${server}\``);
    await expect.poll(() => existsSync(file("ready")), { timeout: 10_000 }).toBe(true);
    harness.child.kill("SIGKILL");
    await expect.poll(() => existsSync(file("saved")), { timeout: 10_000 }).toBe(true);
    // Checked only after the server has saved, when the clean-up is known to have begun; an
    // earlier check would prove nothing.
    expect(process.kill(editor, 0)).toBe(true);
    const steps = () => statSync(file("steps")).size;
    const before = steps();
    await expect.poll(steps, { timeout: 10_000 }).toBeGreaterThan(before);
  },
);

test("a refused call is told to the model and does nothing", async () => {
  const { harness } = await practising({ approvalMode: "always-ask" });
  await harness.request("prompt", { message: "create a.txt with something" });
  const ask = await harness.next("extension_ui_request");
  expect(ask).toMatchObject({ method: "confirm", title: "Allow tool write?" });
  // The answer must carry the id of the question, which is how the harness matches the two.
  harness.send({ type: "extension_ui_response", id: ask.id, confirmed: false });
  await harness.next("agent_end");
  expect(existsSync(join(harness.folder, "a.txt"))).toBe(false);
  // The last message of the run repeats the refusal, which shows that the model was told of it.
  const { message } = harness.frames.findLast(({ type }) => type === "message_end") ?? {};
  expect(JSON.stringify(message)).toContain("write: refused.");
});

// The paths lead out of the folder, into files of Git, or through a link. `.bare` has an ordinary
// name, so it must be recognised as a repository by its content.
test.each([
  ["write", "../out.txt"],
  ["write", ".git/config"],
  ["write", ".bare/hooks/post-commit"],
  ["write", "link/out.txt"],
  ["read", "../out.txt"],
  ["read", "link/out.txt"],
])("to %s %s asks also where changes pass", async (tool, path) => {
  const { harness } = await practising({ approvalMode: "write" });
  // The link points to the parent folder, so `link/out.txt` is really `../out.txt` although its
  // text looks as if it stayed inside.
  symlinkSync("..", join(harness.folder, "link"));
  execFileSync("git", ["init", "--quiet", "--bare", join(harness.folder, ".bare")]);
  const message = tool === "write" ? `create ${path} with something` : `read ${path}`;
  await harness.request("prompt", { message });
  const ask = await harness.next("extension_ui_request");
  expect(ask).toMatchObject({ title: `Allow tool ${tool}?`, message: `Path: ${path}` });
  harness.send({ type: "extension_ui_response", id: ask.id, confirmed: false });
  await harness.next("agent_end");
});

test.each([
  [{ tool: "bash", args: { command: "ls" } }, 'There is no tool "bash"'],
  [{ tool: "write", args: { path: "../a" } }, 'argument "content"'],
  [{ tool: "read", args: { path: "/workspace/nowhere/a.ts" } }, "There is no /workspace/nowhere/a.ts"],
])("nobody is asked to allow what can't be done: %j", async (call, problem) => {
  // Only "read" and "write" are offered, so "bash" is unknown. The other two calls lack an
  // argument or name a missing file, and all must fail before the approval.
  const harness = await ready({ approvalMode: "write", tools: "read,write", scripts: { call: [call] } });
  await harness.request("prompt", { message: "[[play:call]]" });
  const end = await harness.next("tool_execution_end");
  expect(end.isError).toBe(true);
  // Quotes are escaped in the JSON of the result, so the expected text is escaped the same way:
  // `tool "bash"` becomes `tool \"bash\"`. `slice(1, -1)` removes the outer quotes that
  // `JSON.stringify` adds.
  expect(JSON.stringify(end.result)).toContain(JSON.stringify(problem).slice(1, -1));
  expect(harness.frames.filter(({ type }) => type === "extension_ui_request")).toEqual([]);
});

test("scripts play tools, requests, raw frames and false answers", async () => {
  // The first entry changes answers to a request instead of adding to the run: from the second
  // `get_state` on, and once only, "read" is left out. The others play in order, with tool outputs
  // given in the script instead of produced by a command.
  const steps = [
    { answer: "get_state", without: ["read"], from: 2, times: 1 },
    { think: "Hm." },
    { tool: "bash", args: { command: "x".repeat(300) }, output: "done", updates: ["do"], ask: "select" },
    {
      together: [
        { tool: "read", args: { path: "a" }, output: "A" },
        { tool: "read", args: {}, output: "B" },
      ],
    },
    { frame: { type: "notice", level: "error", message: "odd" } },
    { say: "End.", pieces: ["En", "d."] },
    { end: "length", usage: { input: 7 } },
  ];
  const harness = await ready({ scripts: { play: steps } });
  await harness.request("prompt", { message: "anything [[play:play]]" });
  const ask = await harness.next("extension_ui_request");
  expect(ask).toMatchObject({ method: "select", options: ["Approve", "Deny"] });
  // Of the 300 characters, the first and last 100 are shown and the 100 between them are only
  // counted.
  expect(ask.message).toMatch(/^Command: x{100}\[…100ch elided…\]x{100}$/);
  harness.send({ type: "extension_ui_response", id: ask.id, value: "Approve" });
  await harness.next("notice");
  await harness.next("agent_end");
  // The two pieces are joined to "End.", and the stop reason and the usage are those of the
  // script's last step.
  expect(harness.frames.findLast(({ type }) => type === "message_end")).toMatchObject({
    message: { stopReason: "length", usage: { input: 7 }, content: [{ type: "text", text: "End." }] },
  });
  const tools = async () => JSON.stringify(asRecord((await harness.request("get_state")).data)?.dumpTools);
  // The array awaits its requests one after the other, so the three results match the first,
  // second and third answer: complete, without "read", complete again.
  expect([await tools(), await tools(), await tools()].map((list) => list.includes('"read"'))).toEqual([
    true,
    false,
    true,
  ]);
});

/**
 * A model server with the "anthropic-messages" protocol; `blockOf` returns the only part of each answer as it is
 * streamed.
 */
async function messagesServer(blockOf: (round: number) => [content_block: JsonRecord, delta: JsonRecord]) {
  const received: JsonRecord[] = [];
  const server = createServer(async (request, response) => {
    let body = "";
    for await (const chunk of request) body += chunk;
    received.push({ url: request.url, key: request.headers["x-api-key"], body: JSON.parse(body) });
    // The request has just been added, so the first one is round 0.
    const [content_block, delta] = blockOf(received.length - 1);
    response.writeHead(200, { "content-type": "text/event-stream" });
    // Every answer ends with "end_turn", even one that calls a tool, so the harness must go on
    // because of the call itself. The output count starts at 1 and is replaced by 9 near the end.
    for (const event of [
      { type: "message_start", message: { usage: { input_tokens: 5, output_tokens: 1 } } },
      { type: "content_block_start", index: 0, content_block },
      { type: "content_block_delta", index: 0, delta },
      { type: "content_block_stop", index: 0 },
      { type: "message_delta", delta: { stop_reason: "end_turn" }, usage: { output_tokens: 9 } },
      { type: "message_stop" },
    ]) {
      // The empty line after the data is what ends an event in this stream format.
      response.write(`event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`);
    }
    response.end();
  });
  // Port 0 lets the system choose a free port, which is only known once the server listens; the
  // address below is read after that.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  cleanUps.push(async () => server.close());
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`;
  return { received, harness: await ready({ baseUrl, api: "anthropic-messages" }) };
}

/**
 * The input starts empty and arrives as JSON text in the delta. The id also names the file: "t1"
 * reads `t1.txt`.
 */
const reads = (id: string): [JsonRecord, JsonRecord] => [
  { type: "tool_use", id, name: "read", input: {} },
  { type: "input_json_delta", partial_json: `{"path":"${id}.txt"}` },
];
const says = (text: string): [JsonRecord, JsonRecord] => [
  { type: "text", text: "" },
  { type: "text_delta", text },
];

test("a model server of the third protocol can be used as well", async () => {
  const { received, harness } = await messagesServer((round) =>
    round === 0 ? reads("t1") : says("It says hello."),
  );
  writeFileSync(join(harness.folder, "t1.txt"), "hello\n");
  const last = await prompt(harness, "What does t1.txt say?");
  // The output of 9 shows that the later count replaces the earlier 1 instead of being added to
  // it.
  expect(last).toMatchObject({ content: [{ text: "It says hello." }], usage: { input: 5, output: 9 } });
  // The second request must carry the whole exchange: the question, the call with its assembled
  // input, and the result under the user's role, without the file's final line feed.
  expect(received[1]).toMatchObject({
    url: "/v1/messages",
    key: "practice-key",
    body: {
      messages: [
        { role: "user" },
        { role: "assistant", content: [{ type: "tool_use", id: "t1", input: { path: "t1.txt" } }] },
        { role: "user", content: [{ type: "tool_result", content: [{ text: "hello" }], is_error: false }] },
      ],
    },
  });
});

test("a task of many steps is carried out to its end", async () => {
  // Rounds 0 to 59 each call a tool, and the 61st request gets the final text. The test creates
  // none of the files, so failed reads may not end the run either.
  const { harness } = await messagesServer((round) => (round < 60 ? reads(`t${round}`) : says("Done.")));
  expect(await prompt(harness, "Work.")).toMatchObject({ content: [{ text: "Done." }] });
});

test("the agent doesn't write over what the person saved since it read the file", async () => {
  const { harness } = await practising();
  const file = join(harness.folder, "notes.md");
  writeFileSync(file, "old\n");
  await prompt(harness, "read notes.md");
  // The file changes after the agent has read it, so what the agent knows is out of date when it
  // is asked to write.
  writeFileSync(file, "old\nand an hour of work\n");
  await prompt(harness, "create notes.md with new");
  expect(readFileSync(file, "utf8")).toContain("an hour of work");
});

// A shell expands "~", but the write tool gets the path as plain text and could take it for a
// folder. The call is refused with an explanation instead.
test('a file below "~" is not created in a folder of that name', async () => {
  const { harness } = await practising();
  await prompt(harness, "create ~/notes.md with new");
  expect(existsSync(join(harness.folder, "~"))).toBe(false);
  expect(JSON.stringify(harness.frames)).toContain("only works in commands");
});

test("a server in the background lives on when it writes", async () => {
  const { harness } = await practising({ approvalMode: "yolo" });
  // The background part writes after its shell has ended. If its output led to a closed pipe, the
  // first `echo` would end it and `alive` would never appear.
  await prompt(harness, "run `(sleep 0.5; echo one; echo two; touch alive) & echo started`");
  await vi.waitFor(() => expect(existsSync(join(harness.folder, "alive"))).toBe(true), 3000);
});

test("a command that looks for a program doesn't find itself", async () => {
  const { harness } = await practising();
  // `pgrep -f` searches whole command lines, so a shell that carried the command's text as an
  // argument would be found. Exit code 1 means no match and gives the file `looked1`.
  await prompt(harness, "run `pgrep -f no-such-server; touch looked$?`");
  expect(existsSync(join(harness.folder, "looked1"))).toBe(true);
});

test("a busy server is waited for, and one that hangs up is asked again", async () => {
  const { gateway, harness } = await practising();
  const body = { error: { message: "Too many requests." } };
  // The wait of 2600 ms is told to the person in whole seconds, as 3 s in the text expected below.
  gateway.play({ route: "/responses", status: 429, headers: { "retry-after-ms": "2600" }, body });
  // This answer breaks off after six events, so the harness has to ask again in the middle of a
  // stream, within the same prompt.
  gateway.play({ route: "/responses", cutAfterEvents: 6 });
  expect(await prompt(harness, "please list the files")).toMatchObject({ stopReason: "stop" });
  // Frames of other types have no such event and give undefined. The notice about waiting has to
  // arrive as streamed text, where the person sees it.
  const shown = harness.frames.map(({ assistantMessageEvent }) => asRecord(assistantMessageEvent)?.delta);
  expect(shown).toContain("The model's server answered 429: Too many requests. (trying again in 3 s)\n\n");
});

test("a model that can't answer ends the run with the reason, in the person's language", async () => {
  const { gateway, harness } = await practising();
  // Two refusals, one for each of the next two prompts: a 401 ends the run at once and isn't tried
  // again.
  gateway.play({ route: "/responses", status: 401, times: 2, body: { error: "Wrong key: practice-key" } });
  // The server repeats the key in its message, and the harness must replace it with "…" before the
  // text reaches the person.
  expect(await prompt(harness, "what is in the folder?")).toMatchObject({
    stopReason: "error",
    errorMessage: "The model's server answered 401: Wrong key: …",
  });
  // The same refusal after a Portuguese message: the harness's own words change their language,
  // while the server's text stays as it came.
  expect(await prompt(harness, "o que há na pasta? não mexa em nada e diga o que achou")).toMatchObject({
    errorMessage: "O servidor do modelo respondeu 401: Wrong key: …",
  });
  // The host knows the language better than a short message tells it.
  const told = await practising({ environment: { UI_LANGUAGE: "en" } });
  told.gateway.play({ route: "/responses", status: 401, body: { error: "Wrong key" } });
  expect(await prompt(told.harness, "go")).toMatchObject({
    errorMessage: "The model's server answered 401: Wrong key",
  });
});
