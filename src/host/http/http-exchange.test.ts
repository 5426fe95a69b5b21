import { execFileSync } from "node:child_process";
import dns from "node:dns";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import http, { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { createServer as createSecureServer } from "node:https";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { gzipSync } from "node:zlib";
import { afterEach, expect, test, vi } from "vitest";
import { temporaryFolder } from "../files/temporary-folder.fixture.ts";
import { exchange } from "./http-exchange.ts";

/**
 * Holds one server only: a second one in the same test would replace the first, which then stays
 * open.
 */
let server: Server | undefined;

afterEach(() => {
  // Some handlers never answer, and `close` alone would wait for their connections.
  server?.closeAllConnections();
  server?.close();
});

test("sends path, headers and body as given, follows no redirect and decodes the answer", async () => {
  const url = await serve(async (request, response) => {
    // A client that followed the redirect would not report 302. The compressed body echoes what
    // the server saw, so one answer checks both directions.
    response.writeHead(302, { location: "/elsewhere", "content-encoding": "gzip" });
    const { method, url: path, headers } = request;
    response.end(gzipSync(JSON.stringify([method, path, headers["x-own"], await text(request)])));
  });
  // The body has 4 characters but 6 bytes in UTF-8; a length counted in characters would cut it
  // off.
  const options = { method: "POST", headers: { "x-own": "1" }, body: "ação" };
  // Parsing this as a URL would shorten "/a/../b//%7e" to "/b//%7e". The server has to see the
  // dots and the escape as they are written here.
  const answer = await exchange(`${url}/a/../b//%7e?q=%20|`, options);
  expect(answer.status).toBe(302);
  expect(JSON.parse(await text(answer.body))).toEqual(["POST", "/a/../b//%7e?q=%20|", "1", "ação"]);
  // Without a path the request still needs a leading slash, so "?q" arrives as "/?q".
  const bare = await exchange(`${url}?q`);
  expect(JSON.parse(await text(bare.body))[1]).toBe("/?q");
});

test("streams both ways, each part as it comes", async () => {
  const url = await serve((request, response) => void request.pipe(response));
  // The parts are pushed by hand below, so reading has nothing to do.
  const upload = new Readable({ read() {} });
  upload.push("one");
  const { body } = await exchange(url, { method: "POST", body: upload });
  const parts = body[Symbol.asyncIterator]();
  // "two" is pushed only after "one" has come back. An exchange that collected either body first
  // would wait here forever.
  expect(String((await parts.next()).value)).toBe("one");
  upload.push("two");
  expect(String((await parts.next()).value)).toBe("two");
  upload.push(null);
  expect((await parts.next()).done).toBe(true);
});

test("a slow reader holds the sender", async () => {
  let sent = 0;
  const url = await serve((_, response) => {
    const chunk = Buffer.alloc(64 * 1024);
    const push = () => {
      // Up to 400 chunks of 65,536 bytes, together 26,214,400.
      while (sent < 400 * chunk.length) {
        sent += chunk.length;
        // `write` answers false when the buffer is full; going on only at "drain" makes `sent`
        // show how far the reader lets the server get.
        if (!response.write(chunk)) return response.once("drain", push);
      }
      return response.end();
    };
    push();
  });
  const { body } = await exchange(url);
  // Nobody reads meanwhile, so the server runs until the buffers on the way are full. That has to
  // happen well before the 26 million bytes are sent.
  await new Promise((done) => setTimeout(done, 100));
  expect(sent).toBeLessThan(20_000_000);
  let received = 0;
  for await (const part of body) received += part.length;
  expect(received).toBe(sent);
});

test("a request whose answer is lost is not carried out twice", async () => {
  let orders = 0;
  const url = await serve((request, response) => {
    if (request.method === "GET") return void response.end();
    orders += 1;
    // The order is counted before the connection breaks, as if it had been carried out and only
    // its answer were lost.
    response.destroy();
  });
  // Read completely, so that the next request uses the same connection.
  await text((await exchange(url)).body);
  // The reused connection is reset, which would lead to another attempt for a repeatable method.
  // POST is not one, so the error comes out and `orders` stays 1.
  await expect(exchange(url, { method: "POST", body: "pay" })).rejects.toThrow();
  expect(orders).toBe(1);
});

test("can be ended while it waits and while it reads", async () => {
  const closed: Promise<unknown>[] = [];
  const url = await serve((request, response) => {
    closed.push(once(response, "close"));
    // Sends the head and a first part without an end, so that `exchange` answers while the body is
    // still open.
    if (request.url === "/reading") response.write("a");
  });
  const waiting = new AbortController();
  const answer = exchange(url, { signal: waiting.signal });
  // The request must have reached the server before it is aborted, otherwise this would test an
  // exchange that hasn't begun.
  await expect.poll(() => closed.length).toBe(1);
  waiting.abort(new Error("enough"));
  await expect(answer).rejects.toThrow("enough");

  const reading = new AbortController();
  const { body } = await exchange(`${url}/reading`, { signal: reading.signal });
  reading.abort(new Error("enough"));
  await expect(text(body)).rejects.toThrow("enough");
  // The server ends neither response itself, so these events show that both aborts closed the
  // connection.
  await Promise.all(closed);
  // This signal was aborted before the call, so nothing is sent.
  await expect(exchange(url, { signal: reading.signal })).rejects.toThrow("enough");
});

test("a server that answers nothing takes only so many connections, and those who wait for one can give up", async () => {
  let taken = 0;
  const url = await serve(() => {
    taken += 1;
  });
  const [enough, mine] = [new AbortController(), new AbortController()];
  // Each failure is caught at once, since the abort at the end rejects all those still open.
  const others = Array.from({ length: 300 }, () =>
    exchange(url, { signal: enough.signal }).catch(() => null),
  );
  // With 256 connections for 301 requests, 45 have to wait, and this one came last. It must fail
  // at its abort although it never got a connection.
  const waiting = exchange(url, { signal: mine.signal });
  await expect.poll(() => taken).toBe(256);
  mine.abort(new Error("too late"));
  await expect(waiting).rejects.toThrow("too late");
  expect(taken).toBe(256);
  enough.abort();
  await Promise.all(others);
});

test("a connection that the server closed meanwhile is not a failure", async () => {
  let requests = 0;
  const url = await serve((request, response) => {
    // The connection closes at the second request.
    if (++requests === 2) request.socket.destroy();
    else response.end("done");
  });
  // Leaves an idle connection for the PUT to reuse. The server destroys it at request 2, PUT is
  // repeatable, and the new attempt is request 3, which gets "done".
  await text((await exchange(url, { method: "POST", body: "a" })).body);
  expect(await text((await exchange(url, { method: "PUT", body: "b" })).body)).toBe("done");
});

test("an answer that breaks off fails its reader", async () => {
  const url = await serve((_, response) => {
    response.write("half");
    // The delay lets the head arrive first, so the failure meets the reader of the body and not
    // the call of `exchange`.
    setTimeout(() => response.destroy(), 20);
  });
  const { body } = await exchange(url);
  await expect(text(body)).rejects.toThrow("aborted");
  await expect(exchange("http://127.0.0.1:1/")).rejects.toThrow("ECONNREFUSED");
});

test("a slow connection isn't given up for the server's other address, which can't be reached", async () => {
  const url = await serve((_, response) => void response.end("done"));
  // Blocks the thread for 400 ms after giving both addresses: longer than the quarter of a second
  // that Node.js allows by default, shorter than the 2000 ms that `exchange` sets.
  vi.spyOn(dns, "lookup").mockImplementation(((
    _: string,
    __: object,
    found: (...answer: unknown[]) => void,
  ) => {
    found(null, [
      { address: "127.0.0.1", family: 4 },
      { address: "::1", family: 6 },
    ]);
    // The connection begins meanwhile, and is seen only now.
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 400);
  }) as never);
  const { body } = await exchange(url.replace("127.0.0.1", "far.test"));
  expect(await text(body)).toBe("done");
  vi.restoreAllMocks();
});

// Older versions of Node.js know no proxies.
test.skipIf(!("setGlobalProxyFromEnv" in http))(
  "other machines are asked through the person's proxy",
  async () => {
    const proxy = await serve((request, response) => void response.end(request.url));
    // The module reads the proxy settings while it loads, so each setting needs a fresh import.
    const startedWith = (setting: string) => {
      vi.stubEnv("http_proxy", setting);
      vi.resetModules();
      return import("./http-exchange.ts");
    };
    // A setting that is no address must not keep the module from loading.
    await startedWith("http://no address");
    vi.stubEnv("https_proxy", proxy);
    vi.stubEnv("no_proxy", "company.test, 255.0.0.0/8");
    const { exchange: ask } = await startedWith(proxy);
    const { body } = await ask("http://shop.test/a");
    // A proxy is sent the full URL instead of a path, so this echo shows that the request went
    // through it.
    expect(await text(body)).toBe("http://shop.test/a");
    // Exempt by domain ending and by subnet. The proxy would have answered both, so a failure
    // means that they were asked directly.
    for (const url of ["http://models.company.test/", "http://255.255.255.255/"]) {
      await expect(ask(url)).rejects.toThrow();
    }
    // For https the proxy is first sent a CONNECT. It answers after 1100 ms, later than the 1000
    // ms for idle connections, and the refusal must still arrive.
    server?.on("connect", (_, socket) => setTimeout(() => socket.end("HTTP/1.1 403 No\r\n\r\n"), 1100));
    await expect(ask("https://shop.test/")).rejects.toThrow("403");
    vi.unstubAllEnvs();
  },
);

async function serve(
  handle: (request: IncomingMessage, response: ServerResponse) => unknown,
): Promise<string> {
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  server = createServer(handle).listen(0, "127.0.0.1");
  await once(server, "listening");
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test("a server is trusted if the system trusts it, as behind a company's certificate", async () => {
  const folder = temporaryFolder();
  const [key, certificate] = [join(folder, "key.pem"), join(folder, "certificate.pem")];
  const subject = ["-subj", "/CN=127.0.0.1", "-addext", "subjectAltName=IP:127.0.0.1", "-days", "2"];
  const keys = ["-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-nodes"];
  execFileSync("openssl", ["req", "-x509", ...keys, ...subject, "-keyout", key, "-out", certificate], {
    stdio: "ignore",
  });
  server = createSecureServer(
    { key: readFileSync(key), cert: readFileSync(certificate) },
    (request, response) => void request.pipe(response),
  ).listen(0, "127.0.0.1");
  await once(server, "listening");
  const url = `https://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const ask = async () => text((await exchange(url, { method: "POST", body: "one" })).body);
  vi.stubEnv("NODE_EXTRA_CA_CERTS", undefined);
  await expect(ask()).rejects.toThrow("self-signed certificate");
  // A file that can't be read must leave the original error in place.
  vi.stubEnv("NODE_EXTRA_CA_CERTS", join(folder, "gone.pem"));
  await expect(ask()).rejects.toThrow("self-signed certificate");
  // Has to come after the two failures: once loaded, the certificates stay in the module for later
  // requests.
  vi.stubEnv("NODE_EXTRA_CA_CERTS", certificate);
  // Both begin before the certificates are loaded, so both are refused and repeated. Even a POST
  // may be, since the handshake failed before anything of it was sent.
  expect(await Promise.all([ask(), ask()])).toEqual(["one", "one"]);
  vi.unstubAllEnvs();
});
