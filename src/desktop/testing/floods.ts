/*
 * Measures how long this process stays busy while another process pours data at it. `longestWait`
 * starts the script in `PROGRAM` as a server, opens the chosen entries of `DOORS` together and
 * compares the thread's worked time around short pauses. Doors that use the network read from that
 * server; doors that read a program's output start the same script again in its "lines" mode. Both
 * kinds of run append to one file in the shared folder, and its size tells the measuring loop when
 * enough readers have been reached. After that the signal in `Source` and the end of the server
 * have to bring every opened door to its end.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { chmodSync, mkdirSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { askAccountService } from "../../host/account/account-service.ts";
import { NOOP_ANALYTICS } from "../../host/analytics/events.ts";
import { Connectors } from "../../host/connectors/connectors.ts";
import { fetchJson } from "../../host/connectors/oauth/oauth-request.ts";
import { networkTransport } from "../../host/connectors/policy/network-transport.ts";
import { stdioTransport } from "../../host/connectors/policy/stdio-transport.ts";
import { probeServer } from "../../host/connectors/probe/probe-client.ts";
import { ConnectorProxy } from "../../host/connectors/proxy/connector-proxy.ts";
import { readGateway } from "../../host/gateway/ask-gateway.ts";
import { apiKeyCredential } from "../../host/gateway/credential.ts";
import { HarnessProcess } from "../../host/harness/child/child-channel.ts";
import { preparedSpawn } from "../../host/harness/child/scripted-child.fixture.ts";
import { ensureShim, stopShim } from "../../host/harness/gateway-shim/shim-server.ts";
import { boundedFetch } from "../../host/http/bounded-fetch.ts";
import { exchange } from "../../host/http/http-exchange.ts";
import { createSessionContextExtractor } from "../../host/sessions/context/model-extractor.ts";
import { saveDesktopSettings } from "../../host/settings/desktop-settings.ts";
import { speech } from "../../host/speech/speech.ts";
import { deferred } from "../../host/waiting/deferred.ts";
import type { ShellEvent } from "../../shared/protocol/shell-protocol.ts";
import { createFakeShell } from "../../shell/fake-shell.ts";
import { chat } from "../chat/chat.ts";
import { askAgent, streamAgentEvents } from "../cloud/agent-client.ts";
import { completeText } from "../completions/ask-model.ts";
import { createRemoteTransport } from "../remote/connection/transport.ts";
import { workedMs } from "./worked-time.ts";

/**
 * What a hostile or broken peer sends: endless messages, huge ones full of values, one that breaks off, or slow
 * bytes.
 */
export const FLOODS = ["endless", "huge", "broken", "slow"] as const;
/**
 * Follows the array, so a new kind is added there alone. `PROGRAM` pours a kind that it has no
 * case for like "endless".
 */
export type Flood = (typeof FLOODS)[number];

/**
 * A program that sends a flood to every client that connects, as events or records, or as lines to the process that
 * started it. It runs in a process of its own, so that this one's time goes into reading alone. Each reader that it
 * reaches makes a file beside it grow.
 */
const PROGRAM = `
const { createServer } = require("node:http");
const { appendFileSync } = require("node:fs");
const [kind, place] = process.argv.slice(-2);
const message = {
  type: "response.output_text.delta", delta: "word ",
  jsonrpc: "2.0", method: "notifications/message", event: { type: "sessions" },
};
const many = '{"type":"many","values":[' + "{},".repeat(1_300_000) + "{}]}";
const one = kind === "huge" ? many : JSON.stringify(message);

const arrived = () => appendFileSync(__dirname + "/arrived", ".");

function pour(out, before, after) {
  const text = before + one + after;
  out.on("error", () => {});
  const first = { slow: 1, broken: 50 }[kind] ?? 10_000;
  // Whoever has had enough ends this program at once, so it tells first.
  out.write(text.slice(0, first), () => {
    arrived();
    goOn(out, text, first);
  });
}

function goOn(out, text, first) {
  let place = first;
  if (kind === "slow") return void setInterval(() => out.write(text[place++ % text.length]), 20);
  if (kind === "broken") {
    return void setTimeout(() => (out === process.stdout ? process.exit() : out.destroy()), 50);
  }
  out.write(text.slice(first));
  const piece = kind === "huge" ? text : text.repeat(400);
  const go = () => {
    while (out.write(piece));
    out.once("drain", go);
  };
  go();
}

if (place === "lines") pour(process.stdout, "", "\\n");
else {
  const server = createServer((request, response) => {
    const sendsEvents = /event/.test(request.url + request.headers.accept.split(",")[0]);
    response.setHeader("content-type", sendsEvents ? "text/event-stream" : "application/json");
    if (sendsEvents) pour(response, "data: ", "\\n\\n");
    else if (kind === "huge") {
      arrived();
      response.end(many);
    } else {
      response.write("[");
      pour(response, "", ",");
    }
  });
  server.listen(0, "127.0.0.1", () => process.stdout.write(String(server.address().port)));
}
`;

/** A machine with much to do starts and ends programs slowly. */
const LATEST_MS = 40_000;

/**
 * What `longestWait` hands to each door. All doors of one run share the same object.
 */
interface Source {
  /**
   * Has no slash at its end, since doors append their paths. A path with "event" in it makes the
   * server answer with an event stream, whatever the client accepts.
   */
  url: string;
  /** Arguments for Node.js that start the flood as lines. */
  args: string[];
  /**
   * Holds the flood program and its "arrived" file; the agent's door puts its start script here
   * too.
   */
  folder: string;
  /** Fires when the flood is over. */
  signal: AbortSignal;
}

/**
 * The flood server looks only at the path and the `accept` header, so any key will do.
 */
const endpointOf = ({ url }: Source) => ({ baseUrl: url, credential: apiKeyCredential("practice") });
const question = { model: "practice", instructions: "", text: "?" };

/**
 * Makes a door that sends one request. The flood's messages carry no `id`, so none of them answers
 * it, and the door stays open while they pour in.
 */
function connector(type: "http" | "sse", path: string) {
  return async ({ url, signal }: Source) => {
    // The transport takes a controller instead of a signal, so the end of the flood is passed on
    // to one made for this door.
    const closing = new AbortController();
    signal.addEventListener("abort", () => closing.abort(new Error("over")));
    // As long as the doors have for being reached, since a shorter timeout could end the request
    // in the middle of the measurement.
    const options = { timeout: LATEST_MS, stringIds: false, closing };
    const transport = await networkTransport({ type, url: `${url}${path}` }, {}, options);
    await transport.request("tools/list");
  };
}

/** All places where something comes in from outside, each as its users open it. */
export const DOORS: Readonly<Record<string, (source: Source) => unknown>> = {
  "the gateway's records": (source) => readGateway(endpointOf(source), `${source.url}/models`),
  "the account": ({ url }) =>
    askAccountService(boundedFetch, `${url}/get-session`, {
      headers: { accept: "*/*" },
    }),
  "a model's answer to one question": (source) => completeText(endpointOf(source), question, LATEST_MS),
  "a model's answer in chat": async ({ signal }) => {
    // This door takes no address from its source. `longestWait` saves the server's address in the
    // desktop settings before it opens any door.
    const { promise: ended, resolve: end } = deferred();
    const tell = (event: ShellEvent) => {
      // Deltas are the flood itself and pass by. The first chat event of another kind resolves
      // `ended`, and with it the door.
      if (event.kind === "chat" && event.event.kind !== "delta") end();
    };
    const { requests } = chat({ shell: createFakeShell(), tell, analytics: NOOP_ANALYTICS });
    // A missing handler gives undefined. For "create" the destructuring below then throws, and
    // `longestWait` notes that error as the door's end.
    const ask = (method: "create" | "send" | "stop", params: object) =>
      requests?.[`app/chat/${method}`]?.({ ...params }, {}, params);
    const { conversation } = (await ask("create", {})) as { conversation: { id: string } };
    await ask("send", { id: conversation.id, text: "?" });
    // The whole conversation can serve as the parameters because it carries the `id`.
    signal.addEventListener("abort", () => ask("stop", conversation));
    await ended;
  },
  "what is heard in a recording": () =>
    speech().requests?.["speech/transcribe"]?.({ audioBase64: "AAAA", mime: "audio/webm" }, {}, {}),
  "what is read of earlier tasks": (source) =>
    createSessionContextExtractor("practice", {
      readProviders: () => ({ version: 1, providers: [] }),
      gatewayEndpoint: () => endpointOf(source),
    })({
      ...{ instruction: "", strategy: "relevant", query: "", excerpts: [], phase: "extract" },
      ...{ signal: source.signal, maxOutputBytes: 1000 },
    }),
  "the agent's model": async ({ signal }) => {
    const shim = await ensureShim();
    signal.addEventListener("abort", stopShim);
    const { body } = await exchange(`${shim}/responses?events`, {
      method: "POST",
      body: "{}",
      signal,
      headers: { accept: "text/event-stream" },
    });
    // The pieces are dropped, but they must be read: without a reader, backpressure would stop the
    // flow and nothing would be measured.
    for await (const _ of body);
  },
  "the cloud's records": () => askAgent("session", "/session"),
  "the cloud's events": ({ signal }) =>
    streamAgentEvents({ sessionId: "session", signal, onConnected() {}, onEvent() {} }),
  "a connector that answers with records": connector("http", "/mcp"),
  "a connector that answers with events": connector("http", "/events"),
  "a connector with one stream for all": connector("sse", "/events"),
  "a connector that the agent speaks to": async ({ url, signal }) => {
    const proxy = new ConnectorProxy(new Connectors().tokens);
    signal.addEventListener("abort", () => proxy.dispose());
    const route = { name: "flood", upstreamUrl: `${url}/events`, headers: {}, oauth: false };
    // The template is evaluated from left to right, so the proxy is running before the route is
    // registered with it.
    const address = `${await proxy.ensure()}/${proxy.register({ ...route, transport: "sse" })}`;
    const { body } = await exchange(address, { signal, headers: { accept: "text/event-stream" } });
    for await (const _ of body);
  },
  "a connector that is a program": async ({ args, folder, signal }) => {
    const closing = new AbortController();
    signal.addEventListener("abort", () => closing.abort(new Error("over")));
    const options = { timeout: LATEST_MS, stringIds: false, closing };
    // The arguments are the script, the kind and "lines". The script reads its last two, so it
    // pours to its standard output instead of opening a port.
    const server = { command: process.execPath, args };
    await stdioTransport(server, folder, process.env as Record<string, string>, options).request(
      "tools/list",
    );
  },
  "a connector's test over the network": ({ url, signal }) =>
    probeServer({ type: "http", url: `${url}/events` }, { signal }),
  "a connector's test as a program": ({ args, signal }) =>
    probeServer({ type: "stdio", command: process.execPath, args }, { signal }),
  "a connector's sign-in": ({ url, signal }) => fetchJson(url, {}, signal),
  "a remote host": async ({ args, signal }) => {
    const transport = createRemoteTransport(spawn(process.execPath, args));
    // Takes about a millisecond for each message without occupying the thread, as a subscriber
    // with work of its own would.
    transport.subscribe(() => delay(1));
    signal.addEventListener("abort", () => transport.close());
    await transport.request("sessions/list");
  },
  "an agent": async ({ args, folder, signal }) => {
    const program = join(folder, "agent");
    // The variable set below names a single file and has no room for arguments, so a small script
    // supplies them. `exec` replaces the shell with Node.js, so a signal sent to the started
    // process reaches the flood itself.
    writeFileSync(program, `#!/bin/sh\nexec '${process.execPath}' ${args.join(" ")}\n`);
    chmodSync(program, 0o700);
    // Holds for this whole process, so it is deleted again as soon as the start has settled,
    // whether it succeeded or failed.
    process.env.VORQ_HARNESS_BIN = program;
    const prepared = preparedSpawn(folder);
    mkdirSync(prepared.agentDir, { recursive: true });
    await HarnessProcess.start(
      folder,
      "build",
      "auto",
      prepared,
      () => {},
      () => {},
      signal,
    ).finally(() => delete process.env.VORQ_HARNESS_BIN);
  },
};

/**
 * Pours a flood into some doors until a while after all have been reached, and answers the longest time in
 * milliseconds that `ask` had to wait because the host was busy. Other programs on the machine don't count. Fails
 * when the flood does not reach a door, or a door does not end with it.
 */
export async function longestWait(
  doors: readonly string[],
  flood: Flood,
  folder: string,
  ask: () => Promise<unknown>,
  lastsMs = 300,
): Promise<number> {
  // The extension makes Node.js read it as CommonJS, which its `require` calls need, whatever
  // package surrounds the folder.
  const program = join(folder, "flood.cjs");
  writeFileSync(program, PROGRAM);
  // Standard output is piped because the server reports its port there; its errors appear among
  // those of the tests.
  const server = spawn(process.execPath, [program, flood, "server"], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  const over = new AbortController();
  const arrived = join(folder, "arrived");
  // Creates the file, as `statSync` below would throw without it, and clears the count of an
  // earlier run in the same folder.
  writeFileSync(arrived, "");
  let longest = 0;
  try {
    const url = `http://127.0.0.1:${await firstOutput(server)}`;
    // Must come before the doors are opened, because some of them are given no address.
    saveDesktopSettings({ baseUrl: url, apiKey: "practice", model: "practice" });
    const source = { url, args: [program, flood, "lines"], folder, signal: over.signal };
    const open = new Set(doors);
    const ends: string[] = [];
    const passed = doors.map(async (door) => {
      // A failure is an end like any other here. It is turned into text, which is shown only if
      // the flood misses a door.
      const end = await Promise.resolve(DOORS[door]?.(source)).catch(String);
      ends.push(`${door}: ${end}`);
      open.delete(door);
    });
    const latest = performance.now() + LATEST_MS;
    // Also serves as a flag: while it equals `latest`, not all doors have been reached.
    let end = latest;
    while (performance.now() < end) {
      const before = workedMs();
      // Lets the event loop take in what has arrived. A long piece of work that falls into this
      // pause counts as waiting as well.
      await delay(5);
      await ask();
      // If the thread worked 30 ms between the two readings, the wait is 30, and the idle part of
      // the pause adds nothing. Where `workedMs` falls back to the clock, the pause counts too, so
      // the result is then about 5 at least.
      longest = Math.max(longest, workedMs() - before);
      // Each reached reader adds one byte, so three doors need a size of three. From then on the
      // loop runs `lastsMs` longer, and the changed `end` keeps this from being set again.
      if (end === latest && statSync(arrived).size >= doors.length) end = performance.now() + lastsMs;
    }
    if (end === latest) {
      const reached = statSync(arrived).size;
      throw new Error(`The flood reached ${reached} of ${doors.join(", ")}. Ended: ${ends.join("; ")}`);
    }
    over.abort(new Error("The flood is over."));
    // Ends the doors that don't use the signal, such as the account's: their connection breaks
    // off.
    server.kill("SIGKILL");
    // The timer doesn't keep the process alive when the doors end first.
    await Promise.race([Promise.all(passed), delay(LATEST_MS, undefined, { ref: false })]);
    if (open.size > 0) throw new Error(`No end of ${[...open].join(", ")}.`);
  } finally {
    // Repeats both steps for the paths that threw before reaching them. After a normal run they
    // have no further effect.
    over.abort();
    server.kill("SIGKILL");
  }
  return longest;
}

/**
 * Answers the first piece of output, which is the server's port. A program that ends or can't be
 * started before that rejects instead, so the caller doesn't wait forever.
 */
async function firstOutput(program: ChildProcess): Promise<string> {
  // Also rejects when the server is killed later on. The race has handled this promise by then, so
  // no unhandled rejection follows.
  const failed = once(program, "exit").then(() => Promise.reject(new Error("The flood can't begin.")));
  const [port] = await Promise.race([once(program.stdout ?? program, "data"), failed]);
  return String(port);
}
