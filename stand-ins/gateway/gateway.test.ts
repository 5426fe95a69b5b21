/*
 * Starts a real gateway on a free port for each test and speaks to it over HTTP, mostly through
 * one helper that returns the status, the text and any parsed JSON. The tests follow a sign-in
 * from its code to a revoked session, then check refusals, usage counts, repeated batches and
 * simulated faults. The gateway variable is shared with the hooks, so a test that restarts the
 * gateway must assign the new one for it to be closed at the end.
 */
import { request } from "node:http";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type Gateway, startGateway } from "./gateway.ts";

let gateway: Gateway;
beforeEach(async () => {
  gateway = await startGateway();
});
afterEach(() => gateway.close());

const key = { authorization: "Bearer practice" };

interface CallOptions {
  headers?: Record<string, string>;
  body?: unknown;
}

/**
 * A body turns the request into a POST. A string goes out unchanged, which the sign-in form needs,
 * and other values are sent as JSON. The path may also be a complete URL, because the URL
 * constructor then ignores the gateway's origin.
 */
async function call(path: string, { body, ...options }: CallOptions = {}) {
  const answer = await fetch(new URL(path, gateway.origin), {
    method: body === undefined ? "GET" : "POST",
    ...options,
    ...(body === undefined ? {} : { body: typeof body === "string" ? body : JSON.stringify(body) }),
  });
  const text = await answer.text();
  const json = answer.headers.get("content-type")?.startsWith("application/json")
    ? JSON.parse(text)
    : undefined;
  return { status: answer.status, text, json };
}

const LLM = "/api/v1/llm";
const AUTH = "/api/v1/authentication";

test("a person signs in with one click on the page, and stays signed in after a restart", async () => {
  const client_id = "vorq-code";
  const begun = await call(`${AUTH}/device/code`, {
    body: { client_id, scope: "read:sandbox write:sandbox" },
  });
  const grant_type = "urn:ietf:params:oauth:grant-type:device_code";
  // The same device code is polled three times: before the approval it is pending, after it the
  // tokens come back, and a further poll finds the code used up.
  const poll = () => {
    return call(`${AUTH}/device/token`, {
      body: { grant_type, device_code: begun.json.device_code, client_id },
    });
  };
  expect((await poll()).json.error).toBe("authorization_pending");

  const page = await call(begun.json.verification_uri_complete);
  expect(page.text).toContain(begun.json.user_code);
  const form = new URLSearchParams({ user_code: begun.json.user_code, decision: "approve" });
  expect((await call("/device", { body: form.toString() })).text).toContain("Pronto / Done");

  const { access_token, session_cookie } = (await poll()).json;
  expect(access_token).toBe(session_cookie);
  expect((await poll()).json.error).toBe("expired_token");

  // Everything startGateway keeps in its state is created anew, and the second call gets nothing
  // from the first, so the old cookie has to be accepted without it.
  await gateway.close();
  gateway = await startGateway();
  const cookie = `better-auth.session_token=${session_cookie}`;
  expect((await call(`${AUTH}/get-session`, { headers: { cookie } })).json.user.id).toBe("practice-user");
  // The same cookie worked a moment ago, so the 401 below can only come from the revocation.
  gateway.revoke(session_cookie);
  expect((await call(`${AUTH}/get-session`, { headers: { cookie } })).status).toBe(401);
});

test("a refused sign-in is told, and a page shows no markup from its address", async () => {
  const client_id = "vorq-code";
  const { device_code } = (await call(`${AUTH}/device/code`, { body: { client_id } })).json;
  // Without a user code the decision applies to the newest pending sign-in, here the one just
  // begun.
  expect(gateway.refuseSignIn()).toBe(true);
  const grant_type = "urn:ietf:params:oauth:grant-type:device_code";
  const poll = await call(`${AUTH}/device/token`, { body: { grant_type, device_code, client_id } });
  expect(poll).toMatchObject({ status: 400, json: { error: "access_denied" } });
  // The escaped value decodes to a script tag, so the page must not repeat it as it stands.
  expect((await call("/device?user_code=%3Cscript%3E")).text).not.toContain("<script>");
});

/**
 * Each credential is sent in its own header; the row that uses this expects the combination itself
 * to be refused.
 */
const both = { ...key, cookie: "better-auth.session_token=practice-1" };
const input = [{ role: "user", content: "hi" }];
// A row holds the title, path, request, status and the pattern of the complaint. An undefined
// pattern means that nothing may be recorded, as with the two 401 rows.
test.each<[string, string, CallOptions, number, RegExp | undefined]>([
  ["no credential", `${LLM}/models`, {}, 401, undefined],
  ["a wrong key", `${LLM}/models`, { headers: { authorization: "Bearer wrong" } }, 401, undefined],
  ["two credentials", `${LLM}/models`, { headers: both }, 400, /came together/],
  [
    "the agent's placeholder",
    `${LLM}/models`,
    { headers: { authorization: "Bearer use-gate" } },
    400,
    /placeholder/,
  ],
  ["an unknown address", `${LLM}/model`, { headers: key }, 404, /no such address/],
  [
    "a credential with analytics",
    "/api/v1/analytics/capture",
    { headers: key, body: {} },
    400,
    /must carry no/,
  ],
  ["no model", `${LLM}/responses`, { headers: key, body: { input } }, 400, /model is missing/],
  [
    "old reasoning",
    `${LLM}/responses`,
    { headers: key, body: { model: "m", input: [{ type: "reasoning" }] } },
    400,
    /reasoning/,
  ],
  [
    "an answer to no call",
    `${LLM}/responses`,
    {
      headers: key,
      body: { model: "m", input: [{ type: "function_call_output", call_id: "x", output: "" }] },
    },
    400,
    /not in the input/,
  ],
  [
    "a tool without strict",
    `${LLM}/responses`,
    { headers: key, body: { model: "m", input, tools: [{ type: "function", name: "x" }] } },
    400,
    /strict/,
  ],
])("%s is refused with the reason", async (_, path, options, status, complaint) => {
  const answer = await call(path, options);
  expect(answer.status).toBe(status);
  expect(answer.json.error.message).toBe(answer.json.message);
  // Each test has a new gateway, so the list must hold exactly this one complaint, or none.
  expect(gateway.complaints).toEqual(complaint ? [expect.stringMatching(complaint)] : []);
});

test("a name on the web that points here is not served", async () => {
  const status = await new Promise((resolve) => {
    // The connection still goes to the local address and the key is valid, so only the host header
    // can cause the 403.
    const headers = { ...key, host: "evil.example" };
    request(`${gateway.baseUrl}/models`, { headers }, (answer) => resolve(answer.resume().statusCode)).end();
  });
  expect(status).toBe(403);
});

test("answers are counted as usage, and a batch sent twice counts once", async () => {
  const body = { model: "quarnel:some", input: "please wait" };
  const { json } = await call(`${LLM}/responses`, { headers: key, body });
  expect(json.output_text).toMatch(/^Practice model: /);
  // The start is given in seconds, 29 days ago. Together with today that makes the 30 entries
  // expected below, which a limit of 31 doesn't shorten. The request just made is in the last
  // entry.
  const start = Math.floor(Date.now() / 1000) - 29 * 86_400;
  const usage = (await call(`${LLM}/usage/responses?start_time=${start}&limit=31`, { headers: key })).json;
  expect(usage.data).toHaveLength(30);
  expect(usage.data.at(-1).results).toMatchObject([{ model: "quarnel:some", num_model_requests: 1 }]);

  const event = { event_id: "1", event_name: "a", timestamp: "t", distinct_id: "d", properties: {} };
  const batch = { headers: { "x-analytics-key": "k" }, body: { idempotency_key: "one", events: [event] } };
  // The awaits run one after the other, so the first batch is complete before its repetition is
  // sent.
  const [first, second] = [
    await call("/api/v1/analytics/capture", batch),
    await call("/api/v1/analytics/capture", batch),
  ];
  expect([first.status, first.json.duplicate, second.json]).toEqual([
    202,
    false,
    { ...first.json, duplicate: true },
  ]);
});

test("faults are played as often as asked, and a client that leaves is seen", async () => {
  const ask = { headers: key, body: { model: "m", input: "hello", stream: true } };
  // The first request lowers "after" from 1 to 0 and is answered normally. The next two lower
  // "times" from 2 to 0, which removes the fault, so the fourth gets 200 again.
  gateway.play({
    route: "/responses",
    after: 1,
    times: 2,
    status: 503,
    headers: { "retry-after": "1" },
    body: {},
  });
  const statuses = [];
  for (let round = 0; round < 4; round++) statuses.push((await call(`${LLM}/responses`, ask)).status);
  expect(statuses).toEqual([200, 503, 503, 200]);

  // The head with status 200 has already arrived when the connection breaks, so the failure shows
  // up while the text is read.
  gateway.play({ route: "/responses", cutAfterEvents: 3 });
  await expect(call(`${LLM}/responses`, ask)).rejects.toThrow();

  gateway.play({ route: "/responses", endless: true });
  const leaving = new AbortController();
  const answer = await fetch(`${gateway.baseUrl}/responses`, {
    method: "POST",
    headers: key,
    body: JSON.stringify(ask.body),
    signal: leaving.signal,
  });
  // fetch resolves once the head is there, while the endless body keeps this request open; the
  // earlier ones have closed.
  expect(gateway.requests.filter(({ open }) => open)).toHaveLength(1);
  leaving.abort();
  await expect(answer.text()).rejects.toThrow();
  // The server notices the disconnect some time after the client aborts, hence the repeated check.
  await vi.waitFor(() => expect(gateway.requests.at(-1)).toMatchObject({ open: false, clientLeft: true }));
});
