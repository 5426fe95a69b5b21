/*
 * Checks the cloud requests against a local gateway: a test stages answers with `gateway.play`,
 * makes a request, and compares its answer, what the gateway received or which addresses were
 * opened. The hooks give each test a new gateway, a temporary store and an empty `opened`. The
 * clone test brings its own clock, so its long waits take no real time.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type Gateway, startGateway } from "../../../stand-ins/gateway/gateway.ts";
import { temporaryStore } from "../../host/files/temporary-folder.fixture.ts";
import { saveDesktopSettings } from "../../host/settings/desktop-settings.ts";
import { storeRoot } from "../../host/state/state-directory.ts";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { cloudRequests } from "./cloud-requests.ts";
import { cloudRepositories, createCloudSession } from "./cloud-sessions.ts";
import { checkSandboxCredential } from "./sandbox-sessions.ts";
import { cloneRepository, dismissRepository } from "./session-repositories.ts";

let gateway: Gateway;
let opened: string[];

beforeEach(async () => {
  setLanguage("en");
  temporaryStore();
  gateway = await startGateway();
  // With an address, a key and a model saved, requests get through by default; a test that wants
  // one missing overwrites it.
  saveDesktopSettings({ baseUrl: gateway.baseUrl, apiKey: "practice", model: "practice" });
  opened = [];
});
afterEach(async () => {
  await gateway.close();
  setLanguage("pt-BR");
  // Comes last, so that the gateway is closed and the language restored even when a complaint
  // fails the test.
  expect(gateway.complaints).toEqual([]);
});

/**
 * An account check that reports an ended session whenever it is asked. Its sentence differs from
 * the sandbox's own, so a test can see which of the two was used.
 */
const expired = {
  checkSession: async () => ({ ok: false as const, failure: { message: "It has expired." } }),
};
const requests = cloudRequests({
  auth: expired,
  analytics: { bind: () => null } as never,
  // `void` drops the new length that `push` returns, so the promise resolves to undefined.
  openAddress: async (url) => void opened.push(url),
  sessionsChanged: () => {},
});
/**
 * Calls a request by name with loosely typed parameters, which lets tests pass malformed ones.
 * Being async, it also turns a synchronous throw into a rejection, as `rejects` needs.
 */
const ask = async (method: keyof typeof requests, params: object = {}) =>
  (requests[method] as (params: object) => unknown)(params);

// Each row has a status, a body and what the page is told: a string is compared with `error`, an
// object with `failure`. The 300 characters of the second row come back as 200, the limit for a
// detail. The row with status 200 is refused for its shape, not its status.
test.each([
  [500, "no JSON", "The server answered 500."],
  [500, { detail: "x".repeat(300) }, `The server answered 500: ${"x".repeat(200)}`],
  [403, {}, "This credential isn't allowed on the sandbox routes."],
  [200, "[]", "Couldn't validate the session."],
  [
    422,
    { detail: [{ loc: ["body", "repositories", 0, "ref"], msg: "No such branch" }] },
    { code: "repository_ref_invalid", message: "No such branch", retryable: false },
  ],
  [
    409,
    { detail: { code: "busy", message: "Later", retryable: true } },
    { code: "busy", message: "Later", retryable: true },
  ],
  [
    422,
    { detail: [{ loc: ["body", "network_access"], msg: "Unknown" }] },
    expect.objectContaining({ code: "network_access_invalid" }),
  ],
])("an environment that the service refuses with %i %o", async (status, body, told) => {
  gateway.play({ route: "/environments", status, body });
  const answer = await ask("app/environments/save", { save: { name: " e " } });
  expect(answer).toMatchObject({
    ok: false,
    ...(typeof told === "string" ? { error: told } : { failure: told }),
  });
});

test("a service without the setting for the network says what to choose", async () => {
  // The same refusal as in the last row above, but here the sentence counts: the service's
  // "Unknown" is replaced by advice on what to choose.
  const detail = [{ loc: ["body", "network_access"], msg: "Unknown" }];
  gateway.play({ route: "/environments", status: 422, body: { detail } });
  const answer = await ask("app/environments/save", { save: { name: "e", networkAccess: "full" } });
  expect(answer).toMatchObject({ error: expect.stringContaining("Keep “Package managers only” to save.") });
});

test("what a service lacks is no failure", async () => {
  gateway.play({ route: "/environments", status: 404 });
  // The 404 becomes an empty list with this program's own repository limit, 5.
  expect(await ask("app/environments/list")).toEqual({ ok: true, maxRepositories: 5, environments: [] });
  gateway.play({ route: "/connections", status: 404 });
  // A failed refresh does not fail the whole answer: `ok` stays true and the error stands beside
  // it.
  gateway.play({ route: "/repositories/refresh", status: 500, body: "" });
  const refreshError = "The server answered 500.";
  expect(await ask("app/sandbox/github", { refresh: true })).toEqual({ ok: true, refreshError });
});

test("the service is asked to compress its answers", async () => {
  await ask("app/environments/list");
  expect(gateway.requests.at(-1)?.headers).toMatchObject({ "accept-encoding": "gzip" });
});

test("a session goes before a key, and only its own account tells whether it has ended", async () => {
  const check = () => checkSandboxCredential(expired);
  // With a key, a 401 is told in the sandbox's words; the ended account session plays no part.
  gateway.play({ route: "/sessions", status: 401 });
  expect(await check()).toMatchObject({ error: "The sandbox did not accept this credential." });
  const cookie = "better-auth.session_token=practice-1";
  saveDesktopSettings({ sessionCookieHeader: cookie, sessionOrigin: gateway.origin });
  // The key is still saved, yet the answer's kind and the cookie in the last request show that the
  // session was used.
  expect(await check()).toEqual({ ok: true, kind: "session", sessions: 0 });
  expect(gateway.requests.at(-1)?.headers).toMatchObject({ cookie });
  // The same 401 with a session leads to the account check, whose sentence is then the answer.
  gateway.play({ route: "/sessions", status: 401 });
  expect(await check()).toEqual({ ok: false, error: "It has expired." });

  const sent = gateway.requests.length;
  // The session now belongs to another origin than the server's, so it is not presented, and the
  // saved key does not step in for it.
  saveDesktopSettings({ sessionOrigin: "https://elsewhere.example" });
  expect(await check()).toMatchObject({ error: expect.stringContaining("or configure an API key.") });
  // A model of one space counts as none chosen.
  saveDesktopSettings({ sessionCookieHeader: "", apiKey: "practice", model: " " });
  expect(await ask("app/sandbox/create")).toMatchObject({
    error: "Choose a model before starting a cloud session.",
  });
  // Both refusals were made here: the count taken before them has not moved.
  expect(gateway.requests.length).toBe(sent);
});

test("GitHub's page opens only at a secure address", async () => {
  gateway.play({ route: "/intents", status: 200, body: { authorize_url: "http://github.test/in" } });
  expect(await ask("app/sandbox/github/connect")).toEqual({ ok: false });
  gateway.play({ route: "/intents", status: 200, body: { authorize_url: "https://github.test/in" } });
  expect(await ask("app/sandbox/github/connect")).toEqual({ ok: true });
  // One address for two attempts: the `http:` page was refused without being opened.
  expect(opened).toEqual(["https://github.test/in"]);
});

// `as const` keeps the method names as literals, so that they fit the parameter of `ask`. The
// messages may be parts of the whole, since `toThrow` looks for a substring.
test.each([
  ["app/sandbox/create", { environmentId: null }, "Invalid environment id."],
  ["app/sandbox/create", { environmentId: 2.5 }, "Invalid environment id."],
  ["app/environments/save", { save: { name: "e", setupScript: "" } }, "Invalid environment parameters."],
  ["app/environments/save", { save: { name: "e", environmentVariables: { A: 1 } } }, "Invalid environment"],
  [
    "app/environments/save",
    { save: { name: "e", networkAccess: "open" } },
    "Invalid environment parameters.",
  ],
  ["app/sandbox/setup", { sessionId: "" }, "Missing required parameter: sessionId."],
  ["app/sandbox/clone", { sessionId: "s", clone: {} }, "Invalid clone parameters."],
  ["app/sandbox/createPullRequest", { sessionId: "s" }, "Missing session or repository."],
] as const)("%s with %o is malformed", async (method, params, message) => {
  // Malformed parameters reject the call, unlike refusals by the service, which are answered with
  // `ok: false`.
  await expect(ask(method, params)).rejects.toThrow(message);
  expect(gateway.requests).toEqual([]);
});

test("a clone waits for the computer, and names its present start", async () => {
  const { sessionId } = await createCloudSession();
  let now = 0;
  // Sleeping just moves `now` forward, so the waiting can be measured exactly.
  const clock = {
    now: () => now,
    async sleep(ms: number) {
      now += ms;
    },
  };
  const clone = () => cloneRepository(sessionId, { repositoryId: 101, ref: null }, clock);
  const session = { session_id: sessionId, github_repository_manifest_version: 1 };
  const route = `/sessions/${sessionId}`;
  const waiting = {
    ...session,
    status: "idle",
    assignment_generation: 1,
    environment_setup_status: "pending",
  };
  // Played answers for one route are used in turn: the first reading finds the computer running,
  // the next finds it idle.
  gateway.play({ route, body: { ...session, status: "running" } });
  gateway.play({ route, body: waiting });
  expect(await clone()).toMatchObject({ repositoryId: 101, status: "ready" });
  // The wait between the two readings, on the test's clock.
  expect(now).toBe(2000);

  // The computer restarts between the reading and the change: first once, then every time.
  gateway.play({ route, body: { ...waiting, assignment_generation: 7 } });
  // One reading names generation 7, which is not the computer's present one. The dismissal still
  // works, because the session is read again after the refusal.
  await dismissRepository(sessionId, 101);
  expect(await cloudRepositories(sessionId)).toMatchObject({ manifest: { repositories: [] } });
  // Two outdated readings use up the second attempt as well, so the refusal reaches the caller.
  gateway.play({ route, body: { ...waiting, assignment_generation: 7 }, times: 2 });
  await expect(clone()).rejects.toMatchObject({ failure: { code: "assignment_generation_changed" } });

  // Enough "running" answers to outlast the wait, which gives up after more than 180,000 ms of the
  // test's clock.
  gateway.play({ route, body: { ...session, status: "running" }, times: 1000 });
  await expect(clone()).rejects.toThrow("The session never became ready to clone (status: running).");
  expect(now).toBeGreaterThan(180_000);
});

test("a session that can't be listed here fails at once, and its computer goes to sleep", async () => {
  // Unreadable as a session list, so the new session can't be claimed in it.
  writeFileSync(join(storeRoot(), "sessions.json"), "damaged");
  expect(await ask("app/sandbox/create")).toEqual({
    ok: false,
    error: "The cloud session could not be saved.",
  });
  // Polled because the failure is answered without waiting for the suspension, whose request may
  // arrive later.
  await expect.poll(() => gateway.requests.some(({ path }) => path.endsWith("/suspend"))).toBe(true);
});
