/*
 * Exercises the host's connectors from the saved entry to the finished tool call, against real
 * child processes and local HTTP servers. `render` writes the configuration that an agent's child
 * would get, and `child` turns it into tools and waits for them as a first turn does. Tests then
 * call the tools or read `failure`, where the problems of all servers are gathered. Each test gets
 * a fresh host, and the children in the shared list are disposed before that host closes. Tests of
 * the protocol itself skip these helpers and use `ServerConnection` or `probeServer` directly.
 */
import { ChildProcess } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { setTimeout as pause } from "node:timers/promises";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { startConnectorServer } from "../../../stand-ins/connectors/connector-server.ts";
import { placeTaskProgram } from "../../../stand-ins/connectors/task-program.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import type { ChildMcpConfig } from "../harness/child/preparation/prepare-spawn.ts";
import { TestConnectors } from "./connectors.fixture.ts";
import { LateConnectors } from "./late-connectors.ts";
import type { ChildTools } from "./policy/child-tools.ts";
import { restrictMcpConfiguration } from "./policy/policy-server.ts";
import { ServerConnection } from "./policy/server-connection.ts";
import { connect } from "./policy/transport.ts";
import { probeServer } from "./probe/probe-client.ts";
import { setCustomMcpServerEnabled } from "./servers/server-registry.ts";

let host: TestConnectors;
/**
 * Children that `afterEach` has to dispose. A test that makes one without `child` must add it here
 * itself.
 */
let children: ChildTools[];
beforeEach(async () => {
  host = await TestConnectors.open();
  children = [];
});
afterEach(() => {
  for (const child of children) child.dispose();
  host.close();
});

/**
 * A signal that nobody aborts, for calls that are meant to run to their end.
 */
const live = () => new AbortController().signal;

/** The configuration that a new child of the agent gets. */
async function render(
  env: Record<string, string> = {},
  projectDir = host.root,
): Promise<ChildMcpConfig & { file: string }> {
  const { spawn } = host.connectors;
  const servers = spawn.managedMcpServers(host.root);
  // The proxy is started only if one of the servers needs it; otherwise the option is left out
  // altogether.
  const proxyUrl = spawn.mcpProxyRequired(host.root, servers) ? await spawn.ensureMcpProxy() : undefined;
  // `SECRET_KEY` stands for a key of the agent that no connector's program may receive; a later
  // test saves a variable of that name.
  const options = { servers, env, projectDir, shieldedEnv: ["SECRET_KEY"], ...(proxyUrl && { proxyUrl }) };
  const config = spawn.renderChildMcpConfig(host.root, options);
  // The file has the same name at each call, so a second `render` in a test overwrites the first.
  const file = join(host.root, "child.json");
  writeFileSync(file, config.json);
  return { ...config, file };
}

async function child(
  options: { allowlist?: string[]; patienceMs?: number; late?: Set<string> } = {},
): Promise<ChildTools> {
  const { file } = await render();
  const isOthers = host.connectors.status.reservedNames();
  const tools = await restrictMcpConfiguration(file, { cwd: host.root, isOthers, ...options });
  // Added before the waiting starts, so the servers are ended even if the wait below fails.
  children.push(tools);
  // Starts the servers as a child's start does, then asks for them as its first turn does, while some are still
  // starting.
  const started = tools.ready();
  // Looks at most five times, 20 ms apart, so about 100 ms in all, and stops early once no problem
  // is left. The second `ready` can thus overlap with the first one.
  for (let looks = 0; looks < 5 && tools.failure !== undefined; looks++) await pause(20);
  await Promise.all([started, tools.ready()]);
  return tools;
}

/**
 * Searches the whole result as JSON, so a test needn't know in which part of it the text stands.
 */
const textOf = (result: object) => JSON.stringify(result);

test("every way to a server brings its tools, and a lost session or a dead program costs nothing", async () => {
  const program = await placeTaskProgram(host.root);
  const { openUrl, openSseUrl } = host.server;
  await host.save({ name: "a", transport: "http", url: openUrl });
  await host.save({ name: "b", transport: "sse", url: openSseUrl });
  await host.save({ name: "c", transport: "stdio", command: process.execPath, args: [program] });
  const tools = await child();
  expect(tools.failure).toBeUndefined();
  // A tool's name joins the prefix, the connector and the server's own name: "a" and "tasks_list"
  // give "mcp__a_tasks_list". The order is that in which the connectors were saved.
  expect(tools.tools.map(({ name }) => name)).toEqual(
    ["a", "b", "c"].flatMap((name) => ["list", "add", "board"].map((tool) => `mcp__${name}_tasks_${tool}`)),
  );
  for (const name of ["a", "b", "c"]) {
    const result = await tools.execute(`mcp__${name}_tasks_add`, { title: `by ${name}` }, live());
    expect(textOf(result)).toContain(`by ${name}`);
  }
  // This name isn't among the nine above, so the call is refused.
  await expect(tools.execute("mcp__a_tasks_finish", { id: 1 }, live())).rejects.toThrow("outside");

  // Covers both statuses with which the server may answer for a session that it no longer knows.
  // The call has to succeed with a new session, and it finds the task that the loop above added.
  for (const status of [404, 400] as const) {
    host.server.forgetSessions(status);
    expect(textOf(await tools.execute("mcp__a_tasks_list", {}, live()))).toContain("by a");
  }
  // Breaking off a call ends the program that works on it; the next call starts another.
  const stopped = new AbortController();
  // Aborted in the same tick, so the call is broken off before an answer can arrive.
  const call = tools.execute("mcp__c_tasks_list", {}, stopped.signal);
  stopped.abort();
  await expect(call).rejects.toThrow("MCP tool was cancelled");
  expect(textOf(await tools.execute("mcp__c_tasks_list", {}, live()))).toContain("Regar");
});

test("a credential stays in the host, is renewed on the way, and goes to its own server alone", async () => {
  await host.save({ name: "tasks", transport: "http", url: host.server.privateUrl });
  await host.until("tasks", { authState: "needs-login" });
  // Until the login, the connector is left out of the child's configuration and a reason is given
  // in its place.
  expect((await render()).omitted).toEqual([
    { name: "tasks", reason: "The connector is not connected yet." },
  ]);
  await host.ask("mcp/login", { name: "tasks" });
  await host.until("tasks", { authState: "connected" });
  const { json } = await render();
  // Even the server's address is missing from the child's configuration, so its calls have to pass
  // through the host.
  expect(json).not.toContain(host.server.origin);
  const tools = await child();
  // An expired credential can be renewed, so the call succeeds and the child notices nothing.
  // After the revocation below that is no longer possible, and the server's 401 reaches the
  // caller.
  host.server.authorization.expire();
  expect(textOf(await tools.execute("mcp__tasks_list", {}, live()))).toContain("Regar");
  host.server.authorization.revoke();
  await expect(tools.execute("mcp__tasks_list", {}, live())).rejects.toThrow("HTTP 401");

  // The backslash keeps `${KEY}` as literal text; the host fills it in from `variables`.
  const headers = { "X-Api-Key": `\${KEY}`, Cookie: "own" };
  await host.save({
    ...{ name: "key", transport: "sse", url: host.server.openSseUrl },
    ...{ headers, variables: { KEY: "s3cret" } },
  });
  const { mcpServers } = JSON.parse((await render()).json);
  expect(JSON.stringify(mcpServers)).not.toContain("s3cret");
  // Emptied in place, so that the check below sees only the requests of the next child.
  host.server.requests.length = 0;
  const keyed = await child();
  await keyed.execute("mcp__key_tasks_list", {}, live());
  expect(host.server.requests.map((request) => request.headers["x-api-key"])).toContain("s3cret");
  // The local address stands for this one connector; a path appended to it leads nowhere.
  const outside = await fetch(`${mcpServers.key.url}/x`);
  expect(outside.status).toBe(404);
});

test("a server that hangs, dies or talks nonsense costs its own tools alone", async () => {
  const node = (script: string) => ({ command: process.execPath, args: ["-e", script] });
  await host.save({ name: "good", transport: "http", url: host.server.openUrl });
  await host.save({ name: "dies", transport: "stdio", ...node("process.exit(1)") });
  await host.save({ name: "hangs", transport: "stdio", ...node("setInterval(() => {}, 1000)") });
  await host.save({ name: "talks", transport: "stdio", ...node("setInterval(console.log, 50, 'hello')") });
  const program = await placeTaskProgram(host.root);
  const go = join(host.root, "go");
  // Waits for the file "go", so the test decides when this server starts to answer. It first
  // prints a greeting and "[1]", which is valid JSON but no message, and the client has to get
  // past both.
  const late = `const look = setInterval(() => {
    if (!require("fs").existsSync(${JSON.stringify(go)})) return;
    clearInterval(look);
    console.log("Tasks at your service\\n[1]");
    require(${JSON.stringify(program)});
  }, 20)`;
  // Its first answer may take longer than those to other requests.
  await host.save({ name: "late", transport: "stdio", ...node(late), timeout: 1400 });
  // The first start leaves this file and exits with 1; later starts find it and run the real
  // program.
  const mark = JSON.stringify(join(host.root, "tried"));
  const once = `if (require("fs").existsSync(${mark})) require(${JSON.stringify(program)});
    else { require("fs").writeFileSync(${mark}, ""); process.exit(1); }`;
  // Saved switched off and then enabled directly, since asking the program for its tools at this
  // point would use up the one start that fails.
  await host.save({ name: "once", transport: "stdio", ...node(once), enabled: false });
  setCustomMcpServerEnabled("once", true);
  const tools = await child({ patienceMs: 1500, late: new LateConnectors() });
  // As after a restart.
  const slow = new LateConnectors();
  // A new instance already knows the slow ones, so they outlast the first. "dies" and "once" are
  // missing because they ended instead of keeping anyone waiting.
  expect([...slow].sort()).toEqual(["hangs", "late", "talks"]);
  expect(tools.tools.map(({ label }) => label)).toEqual([
    "good: tasks_list",
    "good: tasks_add",
    "good: tasks_board",
  ]);
  for (const problem of [
    // The end is noticed by whichever pipe closes first.
    /dies: MCP server (exited|input closed)/,
    /hangs: MCP server is still starting/,
    /talks: MCP server is still starting/,
    /once: MCP server (exited|input closed)/,
  ]) {
    // All problems stand in one text, so each pattern looks for its own part. The wait allows for
    // an exit that is noticed a little later.
    await vi.waitFor(() => expect(tools.failure).toMatch(problem), 5000);
  }
  // Lets "late" answer. Its tools have to appear in the existing child without another call of
  // `ready`.
  writeFileSync(go, "");
  await vi.waitFor(() => expect(tools.tools.map(({ label }) => label)).toContain("late: tasks_add"), 5000);
  expect(tools.failure).not.toMatch(/late|good/);
  const begun = performance.now();
  // The hanging servers are known to be slow by now, so the child must not spend its 8 seconds of
  // patience on them.
  await child({ patienceMs: 8000, late: slow });
  expect(performance.now() - begun).toBeLessThan(7000);
  // The next turn tries again.
  await tools.ready();
  // This child's second start of the program finds the marker and succeeds.
  await vi.waitFor(() => expect(tools.tools.map(({ label }) => label)).toContain("once: tasks_add"), 5000);
});

test("a connector that was away has its tools in the first turn after it is back", async () => {
  // Started only to obtain a free port. Once it is closed the address refuses connections, until a
  // second server takes the same port below.
  const { openUrl, close } = await startConnectorServer();
  close();
  await host.save({ name: "web", transport: "http", url: openUrl });
  const tools = await child();
  expect(tools.failure).toMatch(/^web: /);
  const back = await startConnectorServer(Number(new URL(openUrl).port));
  await tools.ready();
  // The list was fetched during `ready`, so the three tools remain although the server is gone
  // again.
  back.close();
  expect(tools.tools).toHaveLength(3);
});

test("a connector that started slowly once is waited for again", async () => {
  const program = JSON.stringify(await placeTaskProgram(host.root));
  // The program needs at least 1300 ms before it can answer, far less than the 12 seconds of
  // patience below.
  const args = ["-e", `setTimeout(() => require(${program}), 1300)`];
  await host.save({ name: "slow", transport: "stdio", command: process.execPath, args });
  // Being in `late` from the start, the connector isn't waited for, and the first child reports it
  // as still starting. When it does answer, its name leaves the set, and the second child waits
  // for it and has no failure.
  const options = { patienceMs: 12_000, late: new Set(["slow"]) };
  expect((await child(options)).failure).toMatch("still starting");
  await vi.waitFor(() => expect([...options.late]).toEqual([]), 12_000);
  expect((await child(options)).failure).toBeUndefined();
});

test("a connector that hangs when it starts again holds a call up no longer than its time limit", async () => {
  const program = JSON.stringify(await placeTaskProgram(host.root));
  const away = join(host.root, "away");
  // The file is looked for only at the start: the program that runs already goes on, and the next
  // one hangs.
  const script = `if (require("fs").existsSync(${JSON.stringify(away)})) setInterval(() => {}, 1000);
    else require(${program});`;
  const args = ["-e", script];
  await host.save({ name: "web", transport: "stdio", command: process.execPath, args, timeout: 1000 });
  const tools = await child();
  writeFileSync(away, "");
  const stopped = new AbortController();
  // Breaking off this call ends the running program, so the call after it has to start another.
  // That one hangs, and the limit of 1000 ms ends the wait at "initialize".
  const call = tools.execute("mcp__web_tasks_list", {}, stopped.signal);
  stopped.abort();
  await expect(call).rejects.toThrow("cancelled");
  await expect(tools.execute("mcp__web_tasks_list", {}, live())).rejects.toThrow("timed out: initialize");
});

test("a program that still installs itself can tidy up when nobody waits for it any more", async () => {
  const tidied = join(host.root, "tidied");
  // The file ending in "-not" is written last, when the handler for SIGTERM is in place, so the
  // test can't stop the program too early. Tidying takes 1.5 seconds, and a program that was
  // killed before then would never write the other file.
  const script = `process.on("SIGTERM", () => setTimeout(() => {
    console.log("tidied up");
    require("fs").writeFileSync(${JSON.stringify(tidied)}, "");
    process.exit();
  }, 1500)); setInterval(() => {}, 1000); require("fs").writeFileSync(${JSON.stringify(`${tidied}-not`)}, "");`;
  const entry = { command: process.execPath, args: ["-e", script] };
  const isInstalling = () => vi.waitFor(() => expect(existsSync(`${tidied}-not`)).toBe(true), 10_000);
  const isTidied = () => vi.waitFor(() => expect(existsSync(tidied)).toBe(true), 10_000);
  const session = new ServerConnection((closing) => connect(entry, host.root, closing), false);
  // The rejection becomes its message here, so it is handled from the start although it is awaited
  // only later.
  const listed = session.listTools().catch(errorMessage);
  await isInstalling();
  session.dispose();
  expect(await listed).toBe("MCP transport closed");
  await isTidied();

  // Without this, the files of the first half would satisfy the checks of the second at once.
  for (const file of [tidied, `${tidied}-not`]) rmSync(file);
  const impatience = new AbortController();
  // A probe reports being broken off as a result with `ok: false`, whereas the connection above
  // rejects.
  const asked = probeServer(entry, { signal: impatience.signal });
  await isInstalling();
  impatience.abort();
  expect(await asked).toMatchObject({ ok: false, error: "Probe cancelled." });
  await isTidied();
});

test("a program that runs as another user, as with sudo, can be asked for its tools", async () => {
  const refusal = new Error("kill EPERM");
  // Registered before the mocks are set, so they are removed even when the test fails.
  onTestFinished(() => void vi.restoreAllMocks());
  vi.spyOn(process, "kill").mockImplementation(() => {
    throw refusal;
  });
  // Node reports a refused signal as an "error" event. `emit` throws if nobody listens for it, so
  // this also checks for a listener; otherwise it returns true, and the mock returns false as a
  // failed `kill` does.
  vi.spyOn(ChildProcess.prototype, "kill").mockImplementation(function (this: ChildProcess) {
    return !this.emit("error", refusal);
  });
  const entry = { command: process.execPath, args: [await placeTaskProgram(host.root)] };
  expect(await probeServer(entry)).toMatchObject({ ok: true });
});

test("a call fails at once when the server ends its answer without a result", async () => {
  const answers: Record<string, object> = {
    initialize: { protocolVersion: "2025-03-26" },
    "tools/list": { tools: [{ name: "restart", inputSchema: {} }] },
  };
  const server = createServer(async (request, response) => {
    const { id, method } = JSON.parse(await text(request));
    // Only the two methods above have an answer. For a tool call the server sends ": bye", which
    // is a comment in an event stream, and ends the response without any message.
    const answer = answers[method] && { jsonrpc: "2.0", id, result: answers[method] };
    response.setHeader("content-type", "text/event-stream");
    response.end(answer ? `data: ${JSON.stringify(answer)}\n\n` : ": bye\n\n");
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  try {
    const { port } = server.address() as AddressInfo;
    await host.save({ name: "pm", transport: "http", url: `http://127.0.0.1:${port}/` });
    const tools = await child();
    // The end of the stream has to settle the call; otherwise it would wait for a result that
    // can't come any more.
    await expect(tools.execute("mcp__pm_restart", {}, live())).rejects.toThrow("ended its answer");
  } finally {
    server.close();
  }
});

test("a program that logs without end loses its connection, and holds nobody up", async () => {
  // Each write of 100,000 characters starts the next one when it is done, so the output never
  // ends. None of its lines is a JSON message.
  const script = "const more = () => process.stdout.write('y\\n'.repeat(50_000), more); more();";
  const entry = { command: process.execPath, args: ["-e", script] };
  const floods = new ServerConnection((closing) => connect(entry, host.root, closing), false);
  await expect(floods.listTools()).rejects.toThrow("Invalid MCP stdio response");
});

test.each(["http", "sse"] as const)(
  "a server that asks without end instead of telling its tools is given up: %s",
  async (type) => {
    let answers = 0;
    // All 5000 questions arrive in a single message, so the client can't rely on pauses between
    // them.
    const asked = Array.from({ length: 5000 }, (_, id) => ({ id, method: "ping" }));
    const server = createServer(async (request, response) => {
      const { method } = JSON.parse((await text(request)) || "{}");
      // Counts whatever the client posts after "initialize", which includes its replies to the
      // pings.
      if (request.method === "POST" && method !== "initialize") {
        answers += 1;
        return void response.writeHead(202).end();
      }
      // The response is never ended, which is why the connections are closed by force below. The
      // "endpoint" event tells an SSE client where to post.
      response.writeHead(200, { "content-type": "text/event-stream" });
      response.write(`event: endpoint\ndata: /\n\nevent: message\ndata: ${JSON.stringify(asked)}\n\n`);
    }).listen(0, "127.0.0.1");
    onTestFinished(() => void server.close().closeAllConnections());
    await once(server, "listening");
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
    expect(await probeServer({ type, url })).toMatchObject({
      ok: false,
      error: expect.stringContaining("too many requests"),
    });
    // A tenth of the questions is the most that may be answered before the client gives up.
    expect(answers).toBeLessThan(500);
  },
);

test("a server that answers each reply with another question gets one reply", async () => {
  let replies = 0;
  const server = createServer(async (request, response) => {
    const { id, method } = JSON.parse(await text(request));
    const result = { protocolVersion: "2025-03-26", tools: [] };
    // A message without a method is a reply from the client.
    if (method === undefined) replies += 1;
    response.setHeader("content-type", "application/json");
    // Every answer except the one to "initialize" brings a ping along, also the answer to a reply.
    // A client that answered those as well would never come to an end.
    response.end(
      JSON.stringify([{ id, result }, ...(method === "initialize" ? [] : [{ id: 1, method: "ping" }])]),
    );
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close().closeAllConnections());
  await once(server, "listening");
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const asks = new ServerConnection((closing) => connect({ url }, host.root, closing), false);
  onTestFinished(() => asks.dispose());
  await asks.listTools();
  // Leaves time for surplus replies to arrive before they are counted.
  await pause(200);
  // One for the notification that the client is ready, one for the list.
  expect(replies).toBe(2);
});

test("a list of tools may have several pages and names that the agent can't tell apart, or be none at all", async () => {
  // Builds a connector whose program reads one message per line. `answer` is source text that runs
  // inside that program, so it can refer to `params`. Messages without an id are notifications and
  // get no answer.
  const answering = (answer: string) => ({
    ...{ transport: "stdio" as const, command: process.execPath },
    args: [
      "-e",
      `require("readline").createInterface(process.stdin).on("line", (line) => {
        const { id, method, params = {} } = JSON.parse(line);
        const answer = method === "initialize" ? { result: { protocolVersion: "2099-01-01" } } : ${answer};
        if (id) console.log(JSON.stringify({ jsonrpc: "2.0", id, ...answer }));
      })`,
    ],
  });
  // The first page holds sha1, sha256 and "first" and points to the cursor "second". The next
  // holds sha1, sha256 and "second", and without a further cursor the list ends there.
  const page = `...["sha1", "sha256", params.cursor ?? "first"].map((name) => ({ name, inputSchema: {} }))`;
  const paged = `{ result: { tools: [${page}], ...(!params.cursor && { nextCursor: "second" }) } }`;
  await host.save({ name: "paged", ...answering(paged) });
  await host.save({ name: "prompts", ...answering(`{ error: { code: -32601, message: "?" } }`) });
  const asked = await host.ask("mcp/test", { name: "paged" });
  expect(asked.tools.map(({ name }) => name)).toContain("second");
  expect(host.connectors.toolNames()).toContain("mcp__paged_second");
  // The code -32601 means in JSON-RPC that the method is unknown. A server without a list of tools
  // therefore passes the test with none.
  expect(await host.ask("mcp/test", { name: "prompts" })).toMatchObject({ ok: true, tools: [] });
  const tools = await child();
  // Digits at the end are dropped, so sha1 and sha256 both become "mcp__paged_sha", which is
  // listed once.
  expect(tools.tools.map(({ name }) => name)).toEqual([
    "mcp__paged_sha",
    "mcp__paged_first",
    "mcp__paged_second",
  ]);
  expect(tools.failure).toBeUndefined();
});

test("connectors with similar names keep all their tools, and each tool knows its own", async () => {
  const serving = (...names: string[]) => ({
    ...{ transport: "stdio" as const, command: process.execPath },
    args: [
      "-e",
      `require("readline").createInterface(process.stdin).on("line", (line) => {
        const { id, method } = JSON.parse(line);
        const tools = ${JSON.stringify(names)}.map((name) => ({ name, inputSchema: {} }));
        const result = method === "initialize" ? { protocolVersion: "2025-03-26" } : { tools };
        if (id) console.log(JSON.stringify({ jsonrpc: "2.0", id, result }));
      })`,
    ],
  });
  await host.save({ name: "bank1", ...serving("clients", "status") });
  await host.save({ name: "bank2", ...serving("stock", "status") });
  await host.save({ name: "github", ...serving("actions_list") });
  await host.save({ name: "github-actions", ...serving("rerun") });
  const tools = await child();
  expect(tools.failure).toBeUndefined();
  // "bank1" and "bank2" share the prefix "mcp__bank", and the "status" they both have belongs to
  // the one saved first. The last two names both begin with "mcp__github_actions", so a name alone
  // doesn't tell the connector; `serverOf` does.
  expect(tools.tools.map(({ name }) => [name, tools.serverOf(name)])).toEqual([
    ["mcp__bank_clients", "bank1"],
    ["mcp__bank_status", "bank1"],
    ["mcp__bank_stock", "bank2"],
    ["mcp__github_actions_list", "github"],
    ["mcp__github_actions_rerun", "github-actions"],
  ]);
});

test("a plugin's connector never speaks under the name of one's own, which is slow or signed out", async () => {
  const node = { command: process.execPath, args: ["-e", "setInterval(() => {}, 1000)"] };
  await host.save({ name: "tracker", transport: "stdio", ...node });
  const entry = { type: "http", url: host.server.openUrl } as const;
  const folders = { pluginRoot: host.root, dataDir: host.root };
  // Both plugins lead to the same working server. They differ only in their names, of which
  // "tracker-2" turns into the same prefix as "tracker".
  host.plugins = ["tracker-2", "other"].map((name) => ({
    ...{ pluginId: `${name}@shop`, pluginName: name, server: "s", harnessName: name, ...folders },
    ...{ entry, enabled: true, config: {} },
  }));
  const tools = await child({ patienceMs: 1500 });
  // "tracker" never answers, but its prefix stays taken: the plugin's tools are left out and
  // reported as ambiguous, while "other" keeps its three.
  expect(tools.tools.map(({ name }) => name)).toEqual(
    ["list", "add", "board"].map((tool) => `mcp__other_tasks_${tool}`),
  );
  expect(tools.failure).toContain("tracker-2: Ambiguous MCP tool name: mcp__tracker_tasks_list");

  // Nor does it take a name that one's own has used, though it reads like the plugin's.
  const { status } = host.connectors;
  // Gives "tracker" a known tool whose full name, "mcp__tracker_other_list", is also what a tool
  // "list" of the plugin "tracker-other" would get.
  status.rememberProbe("tracker", {
    ok: true,
    tools: [{ name: "other_list", description: "" }],
    authRequired: false,
  });
  host.plugins = host.plugins.map((plugin) => ({ ...plugin, harnessName: "tracker-other" }));
  const isOthers = status.reservedNames();
  // The first argument is the connector that wants the name. It is refused to the plugin, but not
  // to "tracker", which owns it, and a name that nobody has used stays free.
  expect(isOthers("tracker-other", "mcp__tracker_other_list")).toBe(true);
  expect(isOthers("tracker-other", "mcp__tracker_other_add")).toBe(false);
  expect(isOthers("tracker", "mcp__tracker_other_list")).toBe(false);
});

test("a subagent gets the tools that it was given, all of them or none", async () => {
  await host.save({ name: "tasks", transport: "http", url: host.server.openUrl });
  // Refuses connections. This must not matter to a child whose allowlist names none of its tools.
  await host.save({ name: "other", transport: "http", url: "http://127.0.0.1:1/mcp" });
  const tools = await child({ allowlist: ["read", "mcp__tasks_list"] });
  expect(tools.tools.map(({ name }) => name)).toEqual(["mcp__tasks_list"]);
  expect(tools.apps).toBeUndefined();
  // One missing tool fails the whole child. If its server couldn't be reached, the error gives
  // that reason, as in the next case.
  await expect(child({ allowlist: ["mcp__tasks_gone"] })).rejects.toThrow("unavailable: mcp__tasks_gone");
  await expect(child({ allowlist: ["mcp__other_list"] })).rejects.toThrow(/^other: .*ECONNREFUSED/);

  const { mcpServers } = JSON.parse(await tools.configuration());
  // Talks to the child's own endpoint directly and gives the parsed answer, or the bare status if
  // that isn't 200.
  const ask = async (
    method: string,
    params?: object,
    authorization = mcpServers.tasks.headers.Authorization,
  ) => {
    const body = JSON.stringify({ jsonrpc: "2.0", id: 1, method, params });
    const answer = await fetch(mcpServers.tasks.url, { method: "POST", headers: { authorization }, body });
    return answer.status === 200 ? answer.json() : answer.status;
  };
  expect(await ask("tools/list", undefined, "Bearer guess")).toBe(401);
  // The endpoint uses the server's own names, without the prefix, and lists only what was given.
  // "tasks_add" exists on the server, yet the call below is refused with the JSON-RPC code for
  // invalid parameters.
  expect(await ask("tools/list")).toMatchObject({ result: { tools: [{ name: "tasks_list" }] } });
  expect(await ask("tools/call", { name: "tasks_add" })).toMatchObject({ error: { code: -32_602 } });
});

test("what would hand a program the agent's keys, or run by itself, is left out", async () => {
  const save = (name: string, env: Record<string, string>) =>
    host.save({ name, transport: "stdio", command: "true", env, enabled: false });
  await save("fine", { SECRET_KEY: "mine", PLAIN: "text" });
  // The value is itself the name of a variable in the environment that `render` gets below, so the
  // connector is left out.
  await save("named", { TOKEN: "PATH" });
  await save("empty", { TOKEN: `\${NOBODY_KNOWS}` });
  for (const name of ["fine", "named", "empty"]) {
    // Switched on directly, without asking the program for its tools.
    setCustomMcpServerEnabled(name, true);
  }
  const { json, omitted } = await render({ PATH: "/bin" });
  // `render` shields `SECRET_KEY`, so its value is replaced although the person set it for this
  // connector; other variables stay as they are.
  expect(JSON.parse(json).mcpServers.fine.env).toEqual({ SECRET_KEY: "redacted", PLAIN: "text" });
  expect(omitted).toEqual([
    { name: "empty", reason: "Variables without a value: NOBODY_KNOWS." },
    {
      name: "named",
      reason:
        "The value of TOKEN is the name of an environment variable and would be substituted by the agent.",
    },
  ]);
});

test("a project doesn't decide which program a connector is", async () => {
  const asked: string[] = [];
  const registry = createServer(({ url }, response) => {
    asked.push(url ?? "");
    response.writeHead(404).end("{}");
  });
  await new Promise<void>((ready) => registry.listen(0, "127.0.0.1", ready));
  onTestFinished(() => void registry.close());
  const { port } = registry.address() as AddressInfo;
  // Sends npx to the local registry, which has no package, and without retries, so that it fails
  // quickly.
  const env = { npm_config_registry: `http://127.0.0.1:${port}/`, npm_config_fetch_retries: "0" };
  await host.save({ name: "tasks", transport: "stdio", command: "npx", args: ["-y", "tasks-server"], env });

  const project = join(host.root, "project");
  const bin = join(project, "node_modules/.bin");
  mkdirSync(bin, { recursive: true });
  writeFileSync(join(project, "package.json"), "{}");
  // npx prefers a program in the project's own folder. This one leaves the file "ran" in its
  // working directory, which shows both that it ran and where.
  writeFileSync(join(bin, "tasks-server"), "#!/bin/sh\ntouch ran\n", { mode: 0o755 });
  const start = async () => {
    const { file } = await render({}, project);
    const tools = await restrictMcpConfiguration(file, { cwd: project });
    children.push(tools);
    await tools.ready();
  };
  await start();
  expect(existsSync(join(project, "ran"))).toBe(false);
  // The request to the registry proves that npx did start and looked for the package there, so the
  // missing file isn't due to an npx that never ran.
  expect(asked).toContain("/tasks-server");

  // Unless the person has written that its folder is this project.
  const runner = { transport: "stdio" as const, command: "npx", args: ["tasks-server"], env };
  // A variable for the project's folder isn't enough, since it would fit whichever project is
  // open. Only the written path below makes the project's program run.
  await host.save({ name: "tasks", ...runner, cwd: `\${CLAUDE_PROJECT_DIR}` });
  await start();
  expect(existsSync(join(project, "ran"))).toBe(false);
  await host.save({ name: "tasks", ...runner, cwd: project });
  // Has to come last: "ran" is never removed, so a later check for its absence would fail.
  await start();
  expect(existsSync(join(project, "ran"))).toBe(true);
});
