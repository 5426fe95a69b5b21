/*
 * Takes a server through sign-in, renewal and sign-out, with host.server acting as both the
 * service and its authorization server. A login request returns before the person has come back,
 * so tests wait with host.until() for the authState that follows. Replacing host.browser changes
 * what the person does, and writing a grant with setOauthCredential() brings about an expiry
 * without waiting for it. Those changes reach the host through the credentials file, which is also
 * where the tests look for what is left.
 */
import { once } from "node:events";
import { readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test } from "vitest";
import { TestConnectors } from "./connectors.fixture.ts";
import { AccessTokens } from "./oauth/access-tokens.ts";
import { readOauthCredential, setOauthCredential } from "./servers/credentials-file.ts";

let host: TestConnectors;
beforeEach(async () => {
  host = await TestConnectors.open();
});
afterEach(() => host.close());

/**
 * Brings "tasks" to a stored grant, which several tests start from. The order matters: the server
 * must first have been found to need a login, and "opened" only says that the browser was started,
 * so the last wait is what makes the grant certain.
 */
const signIn = async () => {
  await host.save({ name: "tasks", transport: "http", url: host.server.privateUrl });
  await host.until("tasks", { authState: "needs-login" });
  expect(await host.ask("mcp/login", { name: "tasks" })).toMatchObject({ opened: true });
  await host.until("tasks", { authState: "connected" });
};

test("a server asks for a sign-in, and lists its tools once the person has come back", async () => {
  await signIn();
  expect(host.info("tasks")?.tools?.map(({ name }) => name)).toContain("tasks_add");
  expect(await host.ask("mcp/test", { name: "tasks" })).toMatchObject({ ok: true, authState: "connected" });

  // The same client comes back without being registered again.
  const registrations = () => host.server.requests.filter(({ path }) => path === "/register").length;
  await host.ask("mcp/login", { name: "tasks" });
  await host.until("tasks", { authState: "connected" });
  // The one registration is that of signIn(). The recorded requests aren't emptied in between, so
  // a second one would count.
  expect(registrations()).toBe(1);

  await host.ask("mcp/logout", { name: "tasks" });
  expect(host.info("tasks")).toMatchObject({ authState: "needs-login" });
  expect(readFileSync(join(host.root, "mcp-credentials.json"), "utf8")).not.toContain("accessToken");
});

test("a refused token is renewed once for everybody; one that can't be ends the sign-in", async () => {
  await signIn();
  const { tokens } = host.connectors;
  const { privateUrl, authorization, requests } = host.server;
  const stale = readOauthCredential("tasks")?.accessToken ?? "";
  // Drops the requests of the sign-in, so that the count of "/token" below covers renewals alone.
  requests.length = 0;
  // A second instance, so renewing once can't rest on a field of a single object. Three calls with
  // the same stale token must share one request: a server that replaces the refresh token at each
  // use would refuse the second.
  const ofAnotherWorkbench = new AccessTokens(host.connectors.status);
  const renewed = await Promise.all(
    [tokens, tokens, ofAnotherWorkbench].map((one) => one.renew("tasks", stale, privateUrl)),
  );
  expect(new Set(renewed).size).toBe(1);
  expect(renewed[0]).not.toBe(stale);
  expect(requests.filter(({ path }) => path === "/token")).toHaveLength(1);
  // The grant belongs to the server's address. For another address there is no token, even under
  // the same name.
  expect(await tokens.tokenFor("tasks", "http://127.0.0.1:1/mcp")).toBeUndefined();

  authorization.revoke();
  expect(await host.ask("mcp/test", { name: "tasks" })).toMatchObject({
    ok: false,
    authState: "needs-login",
  });
  expect(host.info("tasks")).toMatchObject({
    authState: "needs-login",
    authError: "The authorization expired or was revoked; connect again.",
  });
  // A refusal by the authorization server itself removes the grant, unlike the failed renewals in
  // the test on expiry below.
  expect(readOauthCredential("tasks")).toBeUndefined();
});

test("a token that only holds for minutes is not renewed for every request", async () => {
  // Has to be set before the sign-in, since the token gets its lifetime when it is issued.
  host.server.authorization.lifetime = 300;
  await signIn();
  const ask = () => host.connectors.tokens.tokenFor("tasks", host.server.privateUrl);
  const first = await ask();
  // If tokens were renewed at a fixed margin before their end, and that margin were longer than
  // this lifetime, every call would count as due and fetch another one.
  expect([await ask(), await ask()]).toEqual([first, first]);
});

test("a token is used until it expires, also when it can't be renewed at present or at all", async () => {
  await signIn();
  const { tokens } = host.connectors;
  const { privateUrl, origin } = host.server;
  const stored = readOauthCredential("tasks");
  if (!stored) throw new Error("There is no grant.");
  // "lasting" is the grant without its refresh token and with a minute left. The next line spreads
  // "stored" first and so puts the refresh token back: that grant may try to renew, but at an
  // endpoint that is of no use.
  const { refreshToken: _, ...lasting } = { ...stored, expiresAt: Date.now() + 60_000 };
  setOauthCredential("tasks", { ...stored, ...lasting, tokenEndpoint: `${origin}/away` });
  expect(await tokens.tokenFor("tasks", privateUrl)).toBe(stored.accessToken);
  // So a company's network refuses whoever has left it.
  const gate = createServer((_, response) => void response.writeHead(403).end("<html>Forbidden</html>"));
  // Registered before anything can fail, so the gate is closed whatever the outcome.
  onTestFinished(() => void gate.close());
  // Port 0 lets the system choose a free port, which address() can tell only once the server is
  // listening.
  await once(gate.listen(0, "127.0.0.1"), "listening");
  const tokenEndpoint = `http://127.0.0.1:${(gate.address() as AddressInfo).port}`;
  // Now the token has run out and the renewal gets a 403 with a web page. There is no token to
  // give, yet the grant stays, because such an answer says nothing about the grant and a later
  // attempt may succeed.
  setOauthCredential("tasks", { ...stored, expiresAt: Date.now(), tokenEndpoint });
  expect(await tokens.tokenFor("tasks", privateUrl)).toBeUndefined();
  expect(readOauthCredential("tasks")).toBeDefined();
  setOauthCredential("tasks", lasting);
  expect(await tokens.tokenFor("tasks", privateUrl)).toBe(stored.accessToken);
  // Expired and without a refresh token: nothing is left to try, so the person has to sign in
  // again.
  setOauthCredential("tasks", { ...lasting, expiresAt: Date.now() });
  expect(await tokens.tokenFor("tasks", privateUrl)).toBeUndefined();
  expect(host.info("tasks")?.authState).toBe("needs-login");
});

test("a sign-in that is refused, cancelled or answered by somebody else", async () => {
  await host.save({ name: "tasks", transport: "http", url: host.server.privateUrl });
  await host.until("tasks", { authState: "needs-login" });
  // Plays a person who declines. The request follows the redirects, so the refusal arrives at the
  // callback as it would from a browser.
  host.browser = (url) => fetch(`${url}&decision=refuse`);
  await host.ask("mcp/login", { name: "tasks" });
  await host.until("tasks", {
    authState: "error",
    authError: "The authorization was refused (access_denied).",
  });

  // A browser that does nothing keeps the sign-in pending. Reopening must then give the same
  // address, since a new one would make the page that the person may still have open worthless.
  host.browser = () => undefined;
  const { authorizationUrl } = await host.ask("mcp/login", { name: "tasks" });
  expect(host.info("tasks")?.authState).toBe("pending");
  expect(await host.ask("mcp/login", { name: "tasks", reopen: true })).toMatchObject({ authorizationUrl });
  const callback = new URL(new URL(authorizationUrl).searchParams.get("redirect_uri") ?? "");
  // A wrong state gets a 400 and leaves the sign-in pending; otherwise anyone who can reach the
  // callback could end it.
  callback.search = "?state=guessed&code=stolen";
  expect((await fetch(callback)).status).toBe(400);
  expect(host.info("tasks")?.authState).toBe("pending");
  await host.ask("mcp/cancelLogin", { name: "tasks" });
  expect(host.info("tasks")).toMatchObject({ authState: "needs-login" });
  // The request fails instead of getting a status, so cancelling has closed the listener.
  await expect(fetch(callback)).rejects.toThrow();

  // What a hostile server would do: send the person to an honest one, to get its code.
  const other = await host.ask("mcp/login", { name: "tasks" });
  const asked = new URL(other.authorizationUrl).searchParams;
  // The state is the right one here. What gives the answer away is "iss", which names a different
  // authorization server from the one that was asked.
  const words = { state: asked.get("state") ?? "", code: "honest", iss: "https://honest.example" };
  await fetch(`${asked.get("redirect_uri")}?${new URLSearchParams(words)}`);
  await host.until("tasks", {
    authState: "error",
    authError: "The authorization was refused (another server answered).",
  });
});

test("a server that wants no sign-in says so, and a grant never goes to another address", async () => {
  await host.save({ name: "tasks", transport: "http", url: host.server.openUrl });
  await expect(host.ask("mcp/login", { name: "tasks" })).rejects.toThrow("doesn't require a sign-in");
  expect(host.info("tasks")?.authState).toBe("not-required");

  // Writes a grant by hand for the address that is saved at present. The save below changes that
  // address, and the grant must go with the old one.
  setOauthCredential("tasks", {
    ...{ serverUrl: host.server.openUrl, tokenEndpoint: "x", clientId: "c", accessToken: "t" },
  });
  await host.save({ name: "tasks", transport: "http", url: "https://elsewhere.example/mcp", enabled: false });
  expect(readOauthCredential("tasks")).toBeUndefined();
});

test("a service that only speaks the older protocol is asked in it from the sign-in on", async () => {
  const url = `${host.server.origin}/gone/mcp`;
  await host.save({ name: "asana", transport: "http", catalogId: "asana", url, enabled: false });
  await expect(host.ask("mcp/login", { name: "asana" })).rejects.toThrow("The server answered 404.");
  const stored = JSON.parse(readFileSync(join(host.root, "mcp.json"), "utf8"));
  // The login failed, but the entry has been changed: "/gone/mcp" has become "/sse" with the
  // origin kept, and the type is now "sse".
  expect(stored.mcpServers.asana).toEqual({ type: "sse", url: `${host.server.origin}/sse` });
});

test("what can't be stored or forgotten is told, and nothing is lost from sight", async () => {
  await signIn();
  writeFileSync(join(host.root, "mcp-credentials.json"), "{ broken");
  // Both requests resolve in spite of the broken file, and the failure appears in the server's
  // state. Deleting rejects instead and keeps the server listed, as its grant could not be
  // removed.
  for (const request of ["mcp/login", "mcp/logout"] as const) {
    await host.ask(request, { name: "tasks" });
    await host.until("tasks", { authState: "error", authError: expect.stringContaining("credentials") });
  }
  await expect(host.ask("mcp/delete", { name: "tasks" })).rejects.toThrow("credentials");
  expect(host.info("tasks")).toBeDefined();
});

test("a credentials file that can't be read is never written over", async () => {
  const file = join(host.root, "mcp-credentials.json");
  // This is valid JSON, so it takes a check of the content, not just of the syntax, to refuse it.
  writeFileSync(file, '{"version": 2}');
  await host.save({ name: "tasks", transport: "http", url: host.server.openUrl });
  const draft = { name: "tasks", transport: "http", variables: { TOKEN: "x" } } as const;
  await expect(host.save(draft)).rejects.toThrow("contains invalid data");
  expect(readFileSync(file, "utf8")).toBe('{"version": 2}');
});
