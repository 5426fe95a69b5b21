import { createServer, type IncomingMessage, request, type ServerResponse } from "node:http";
import { buffer } from "node:stream/consumers";
import { afterEach, expect, test, vi } from "vitest";
import { setLogSink } from "../../diagnostics/log.ts";
import { apiKeyCredential, credentialOf } from "../../gateway/credential.ts";
import type { GatewayCredential } from "../../gateway/gateway-endpoint.ts";
import { type CredentialProvider, setCredentialProvider } from "../../settings/credential-provider.ts";
import { listenOnLoopback } from "./loopback-port.ts";
import { ensureShim, stopShim } from "./shim-server.ts";

/**
 * Emptied by `splice(0)` in the clean-up, so a server is closed once and not again after later
 * tests.
 */
const closing: (() => void)[] = [];
afterEach(() => {
  vi.useRealTimers();
  stopShim();
  setCredentialProvider();
  setLogSink();
  for (const close of closing.splice(0)) close();
});

interface Received {
  method: string | undefined;
  url: string | undefined;
  headers: IncomingMessage["headers"];
  body: string;
}

/** A gateway that answers as told, behind the proxy under test. */
async function gateway(
  answer: (response: ServerResponse, path: string) => void,
  credential: GatewayCredential | null = apiKeyCredential("key"),
  further: Partial<CredentialProvider> = {},
) {
  // Keeps the shim's log lines, such as those about retries, out of the test output.
  setLogSink(() => undefined);
  const received: Received[] = [];
  const server = createServer(async (request, response) => {
    // An entry is added only after the whole body has arrived, so the length of `received` counts
    // complete requests.
    const body = (await buffer(request)).toString();
    received.push({ method: request.method, url: request.url, headers: request.headers, body });
    answer(response, request.url ?? "");
  });
  const port = await listenOnLoopback(server);
  closing.push(() => {
    server.closeAllConnections();
    server.close();
  });
  const baseUrl = `http://127.0.0.1:${port}/api/llm`;
  setCredentialProvider({
    credential: () => credential,
    missing: () => ({ message: "Sign in first.", guidance: "" }),
    endpoint: () => ({ baseUrl, credential }),
    ...further,
  });
  return { received, baseUrl, url: await ensureShim() };
}

/**
 * The default body is a valid empty JSON object, since bodies sent to `/responses` go through
 * `rewriteBody`.
 */
const post = (url: string, body = "{}", headers = {}) => fetch(url, { method: "POST", body, headers });

test("a model call carries the credential in force and none of the child's", async () => {
  const cookie = credentialOf({ cookie: "session=1" });
  const { received, url } = await gateway((response) => {
    response
      .writeHead(201, { "content-type": "text/plain", "x-request-id": "7", "content-length": 2 })
      .end("ok");
  }, cookie);
  // The path still counts as `/responses`: the query and trailing slashes are cut before the
  // comparison. The encoded slash and dots are let through because only the part before "?" is
  // searched for them.
  const answer = await post(`${url}/responses/?a=%2F..`, '{"include":[]}', {
    authorization: "Bearer use-gate",
    "x-mine": "1",
  });
  expect([answer.status, await answer.text()]).toEqual([201, "ok"]);
  expect(Object.fromEntries(answer.headers)).toMatchObject({
    "content-type": "text/plain",
    "cache-control": "no-cache",
  });
  // The shim builds its own head with a content type and a cache rule, so other gateway headers
  // don't reach the child.
  expect(answer.headers.has("x-request-id")).toBe(false);
  expect(received[0]).toMatchObject({ method: "POST", url: "/api/llm/responses/?a=%2F..", body: "{}" });
  expect(received[0]?.headers).toMatchObject({ cookie: "session=1", "x-mine": "1" });
  expect(received[0]?.headers).not.toHaveProperty("authorization");
});

test("only below its own path", async () => {
  const { received, url } = await gateway((response) => response.end());
  // The first target starts with the secret prefix but goes on with "x", neither "/" nor "?"; the
  // second lacks the prefix.
  for (const target of [`${url}x/responses`, new URL("/", url).href]) {
    const answer = await post(target);
    expect([answer.status, await answer.json()]).toEqual([404, { error: { message: "Not found." } }]);
  }
  // Sent with a plain HTTP client, since `fetch` would remove the dots.
  const { pathname } = new URL(url);
  // Two dots count as a step up whether plain or encoded, and whether a slash, a semicolon or the
  // end of the path follows.
  for (const path of ["/../authentication/get-session", "/models/%2E./../x", "/..;/x", "/.."]) {
    const status = await new Promise((resolve) => {
      // `resume` returns the answer itself and drains it, so the connection isn't held by an
      // unread body.
      request(url, { path: pathname + path }, (answer) => resolve(answer.resume().statusCode)).end();
    });
    expect([path, status]).toEqual([path, 404]);
  }
  await post(url);
  await post(`${url}?a=1`);
  // The bare prefix becomes "/", while a query directly after it is appended without a slash.
  expect(received.map((entry) => entry.url)).toEqual(["/api/llm/", "/api/llm?a=1"]);
});

test("without a credential nothing is sent", async () => {
  const { received, url } = await gateway((response) => response.end(), null);
  const answer = await post(`${url}/responses`);
  expect([answer.status, await answer.json()]).toEqual([401, { error: { message: "Sign in first." } }]);
  // The 401 comes from the shim itself, before it contacts the gateway.
  expect(received).toEqual([]);
});

test("a refused credential is reported, and the refusal goes to the child", async () => {
  const unauthorized = vi.fn();
  const credential = apiKeyCredential("old");
  const { baseUrl, url } = await gateway((response) => response.writeHead(401).end("no"), credential, {
    unauthorized,
  });
  const answer = await post(`${url}/responses`);
  expect([answer.status, await answer.text()]).toEqual([401, "no"]);
  expect(unauthorized).toHaveBeenCalledWith({ baseUrl, fingerprint: credential?.fingerprint });
});

test("only the event stream of a model call is repaired", async () => {
  const event = 'data: {"type":"response.created"}\n\n';
  const { url } = await gateway((response) => {
    response.writeHead(200, { "content-type": "text/event-stream; charset=utf-8" }).end(event + event);
  });
  // The repeated event loses its data line, and the newline that ended it stays behind as the one
  // extra "\n".
  expect(await (await post(`${url}/responses`)).text()).toBe(`${event}\n`);
  expect(await (await post(`${url}/other`)).text()).toBe(event + event);
});

test("a missing route is tried again, three times at most", async () => {
  const missing = JSON.stringify({ message: "no Route matched with those values" });
  const { received, url } = await gateway((response, path) => {
    // In upper case the key is no longer `message`, so this 404 isn't taken for a missing route
    // and goes back after one request.
    response.writeHead(404).end(path.endsWith("/other") ? missing.toUpperCase() : missing);
  });
  expect((await post(`${url}/other`)).status).toBe(404);
  // Taking the entries out lets the count for the next call start at zero.
  expect(received.splice(0)).toHaveLength(1);

  // Faking just these two leaves the network working while the pauses of 2, 4 and 6 seconds are
  // skipped.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const answer = post(`${url}/responses`, '{"a":1}');
  // Who asks here has timers too, so nothing tells when the proxy's pause has begun.
  const pass = () => {
    vi.advanceTimersByTime(100);
    // One first attempt and three retries. The pauses add up to 12,000 ms, so about 120 steps of
    // 100 ms get through them.
    return received.length === 4;
  };
  await vi.waitUntil(pass, { interval: 5 });
  expect(await (await answer).text()).toBe(missing);
  expect(received.map((entry) => entry.body)).toEqual(Array(4).fill('{"a":1}'));
});

test("a gateway out of reach", async () => {
  // Breaks the connection before any head, so the shim can still answer with a status of its own.
  const { url } = await gateway((response) => response.destroy());
  const answer = await post(`${url}/responses`);
  expect(answer.status).toBe(502);
  expect(await answer.json()).toMatchObject({
    error: { message: expect.stringMatching(/^Falha ao contatar/) },
  });
});

test("a client that goes away ends the work at the gateway; half a request is never sent on", async () => {
  let left = false;
  const { received, url } = await gateway((response) => {
    response.on("close", () => {
      left = true;
    });
    response.writeHead(200, { "content-type": "text/event-stream" }).write("data: {}\n\n");
  });
  // Announces 100 bytes but sends two, which leaves the shim waiting for the rest of the body.
  const half = request(`${url}/responses`, { method: "POST", headers: { "content-length": 100 } });
  // Destroying the request later emits an error, which would be thrown without a listener.
  half.on("error", () => undefined).write("{}");
  const reader = new AbortController();
  const answer = await fetch(`${url}/responses`, { method: "POST", body: "{}", signal: reader.signal });
  // Having the first bytes proves that the gateway's answer is under way before the client leaves.
  await answer.body?.getReader().read();
  half.destroy();
  reader.abort();
  await vi.waitUntil(() => left);
  expect(received).toHaveLength(1);
});

test("an answer cut off by the gateway reaches the child as cut off", async () => {
  const { url } = await gateway((response) => {
    response.writeHead(200, { "content-type": "text/event-stream" });
    // Destroyed only once the write is done. The child already has status 200 by then, so a broken
    // connection is the only way left to report the failure.
    response.write("data: {}\n\n", () => response.destroy());
  });
  await expect(post(`${url}/responses`).then((answer) => answer.text())).rejects.toThrow();
});

test("one shim for all who ask, and a new one after a stop", async () => {
  const [one, two] = await Promise.all([ensureShim(), ensureShim()]);
  expect(one).toBe(two);
  stopShim();
  // Stopped before its port is open, so the start notices the stop once it listens, closes the
  // server and rejects.
  const abandoned = ensureShim();
  stopShim();
  await expect(abandoned).rejects.toThrow("interrompida");
  expect(await ensureShim()).not.toBe(one);
  await expect(fetch(one)).rejects.toThrow();
});
