import { readFileSync } from "node:fs";
import { setImmediate } from "node:timers/promises";
import { inspect } from "node:util";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { expect, test } from "vitest";
import { llmFilesDelete } from "./funcs/llmFilesDelete.ts";
import { HTTPClient, SDK } from "./index.ts";
import type { ClientSDK } from "./lib/client.ts";
import type { SDKOptions } from "./lib/config.ts";
import { placeFields } from "./lib/endpoint.ts";
import * as errors from "./models/errors/index.ts";
import { localServer, type Received, type Reply } from "./testing/local-server.ts";

const clientOf = (serverURL: string, options: SDKOptions = {}) =>
  new SDK({ serverURL, bearerAuth: "client-key", retryConfig: { strategy: "none" }, ...options });

async function exchange(call: (sdk: SDK) => Promise<unknown>, ...replies: Reply[]) {
  const { url, received } = await localServer(...replies);
  const outcome = await call(clientOf(url)).catch((error: unknown) => error);
  return { outcome, request: received[0] as Received, received };
}

const bytes = (text: string) => new TextEncoder().encode(text);
const streamOf = (...parts: string[]) => new Response(parts.join("")).body as ReadableStream<Uint8Array>;
const deletion = { id: "f", object: "file", deleted: true };

test("every operation of the gateway is found in its place, at its address", () => {
  const expected = readFileSync(new URL("operations.txt", import.meta.url), "utf8")
    .trim()
    .split("\n");
  expect(expected).toHaveLength(452);
  expect([...operationsOf(new SDK())].sort()).toEqual(expected.sort());
});

interface Declared {
  declaration: Parameters<typeof placeFields>[0];
}

/** Every operation below a group: where it is found, its address, and its parameters in the query and the headers. */
function* operationsOf(group: ClientSDK, place = ""): Generator<string> {
  const members = Object.getOwnPropertyDescriptors(Object.getPrototypeOf(Object.getPrototypeOf(group)));
  for (const [name, { get, value }] of Object.entries(members)) {
    if (get) yield* operationsOf(get.call(group), `${place}${name}.`);
    else if ("declaration" in value) yield `${place}${name} ${describe((value as Declared).declaration)}`;
  }
}

function describe(declaration: Declared["declaration"]): string {
  const request = (declaration.request ?? {}) as { shape?: object };
  const { query, headers } = placeFields(declaration, { ...request.shape });
  const names = [Object.keys(query).length > 0 && `?${Object.keys(query)}`, Object.keys(headers).join()];
  return [declaration.at, ...names].filter(Boolean).join(" ");
}

test.each<[kind: string, call: (sdk: SDK) => Promise<unknown>, reply: unknown, sent: Partial<Received>]>([
  [
    "nothing but a path, in one segment",
    (sdk) => sdk.llm.files.delete({ fileId: "a/b c" }),
    deletion,
    { method: "DELETE", url: "/api/v1/llm/files/a%2Fb%20c", body: "" },
  ],
  [
    "a query with its defaults, in order",
    (sdk) => sdk.llm.skills.list({ after: "s1" }),
    { object: "list", data: [], first_id: null, last_id: null, has_more: false },
    { method: "GET", url: "/api/v1/llm/skills?after=s1&limit=20&order=desc" },
  ],
  [
    "a list in the query",
    (sdk) => sdk.llm.usage.files({ startTime: 0, userIds: ["a", "b"] }),
    { object: "page", data: [], has_more: false, next_page: null },
    { url: "/api/v1/llm/usage/files?bucket_width=1d&start_time=0&user_ids=a&user_ids=b" },
  ],
  [
    "one field as JSON",
    (sdk) => sdk.llm.conversations.update({ conversationId: "c", update: { metadata: { some_key: "1" } } }),
    { id: "c", object: "conversation", created_at: 1, deleted_at: null },
    { method: "POST", url: "/api/v1/llm/conversations/c", body: '{"metadata":{"some_key":"1"}}' },
  ],
  [
    "the whole request as JSON",
    (sdk) => sdk.budgets.setCurrency({ currency: "EUR" }),
    { currency: "EUR" },
    { method: "PUT", url: "/api/v1/budgeting/settings/currency", body: '{"currency":"EUR"}' },
  ],
  [
    "exactly the bytes of a view",
    (sdk) =>
      sdk.sandbox.uploadFile({ sessionId: "s", filePath: "a.ts", requestBody: bytes("1234").subarray(1, 3) }),
    {},
    { method: "PUT", url: "/api/v1/sandbox/sessions/s/workspace/files/a.ts", body: "23" },
  ],
])("sends %s", async (_, call, body, sent) => {
  const { outcome, request } = await exchange(call, { body });
  expect(outcome).not.toBeInstanceOf(Error);
  expect(request).toMatchObject(sent);
  expect(request.headers["content-type"] !== undefined).toBe(request.body !== "");
});

test("a form holds its parts in turn, each file with its name and type", async () => {
  const { request } = await exchange((sdk) =>
    sdk.llm.skills.createVersion({
      skillId: "s",
      requestBody: {
        files: [
          { fileName: "SKILL.md", content: streamOf("# A", "B") },
          { fileName: "strange.kind", content: bytes("x") },
        ],
        default: false,
      },
    }),
  );
  expect(request.headers["content-type"]).toMatch(/^multipart\/form-data; boundary=/);
  const parts = request.body
    .split(/--+\S+\r\n/)
    .map((part) => part.split("\r\n").filter(Boolean).slice(0, 3));
  expect(parts.filter((part) => part.length > 0)).toEqual([
    ['Content-Disposition: form-data; name="default"', "false"],
    [
      'Content-Disposition: form-data; name="files[]"; filename="SKILL.md"',
      "Content-Type: text/markdown",
      "# AB",
    ],
    [
      'Content-Disposition: form-data; name="files[]"; filename="strange.kind"',
      "Content-Type: application/octet-stream",
      "x",
    ],
  ]);
});

test("an upload without a usable name is never sent", async () => {
  for (const file of [new Blob(["x"]), new File(["x"], " "), { fileName: "blob", content: bytes("x") }]) {
    const { outcome, received } = await exchange((sdk) =>
      sdk.llm.speech.transcribe({ requestBody: { file } }),
    );
    expect(outcome).toMatchObject({ name: "UnexpectedClientError", cause: { name: "InvalidRequestError" } });
    expect(received).toHaveLength(0);
  }
});

test("a path value that would lead elsewhere is refused", async () => {
  for (const fileId of ["", ".", ".."]) {
    const { outcome, received } = await exchange((sdk) => sdk.llm.files.delete({ fileId }));
    expect(outcome).toBeInstanceOf(errors.InvalidRequestError);
    expect(received).toHaveLength(0);
  }
});

const COOKIE = "__Secure-vorq-auth-v2.session_token";

test.each<
  [credential: string, call: (sdk: SDK) => Promise<unknown>, headers: Record<string, string | undefined>]
>([
  [
    "the client's",
    (sdk) => sdk.llm.models.listCatalog(),
    { authorization: "Bearer client-key", cookie: undefined },
  ],
  [
    "a key of the call",
    (sdk) =>
      sdk.analytics.capture(
        { analyticsCaptureKey: "k" },
        { analyticsCaptureRequest: { idempotencyKey: "i", events: [] } },
      ),
    { "x-analytics-key": "k", authorization: undefined, cookie: undefined },
  ],
  [
    "a token of the call",
    (sdk) =>
      sdk.flags.environments.evaluate({ evaluationKeyAuth: "t" }, { env: "e", xOnBehalfOf: "some one" }),
    { authorization: "Bearer t", "x-on-behalf-of": "some one" },
  ],
  [
    "the session",
    (sdk) => sdk.session.getPendingInvitation({ sessionCookie: "c" }, {}),
    { cookie: `${COOKIE}=c` },
  ],
  [
    "the second of two",
    (sdk) => sdk.auth.orgs.getById({ sessionCookie: "c" }, { orgId: "o" }),
    { cookie: `${COOKIE}=c`, authorization: undefined },
  ],
  [
    "none",
    (sdk) => sdk.auth.orgs.getById(null, { orgId: "o" }),
    { authorization: undefined, cookie: undefined },
  ],
])("carries %s credential", async (_, call, headers) => {
  const { request } = await exchange(call);
  for (const [name, value] of Object.entries(headers)) expect(request.headers[name]).toBe(value);
});

test("answers come in every form", async () => {
  const headersSent = {
    "content-type": "text/csv; charset=utf-8",
    "x-rows": "2",
    ["__proto__"]: "a name like any other",
  };
  const csv = { headers: headersSent, body: "a,b\n1,2" };
  const { outcome: table } = await exchange((sdk) => sdk.llm.feedback.exportResponseFeedback({}), csv);
  const { headers, result } = table as Awaited<ReturnType<SDK["llm"]["feedback"]["exportResponseFeedback"]>>;
  expect(headers["x-rows"]).toEqual(["2"]);
  expect(Object.keys(headers)).toContain("__proto__");
  expect(await new Response(result).text()).toBe("a,b\n1,2");

  const events = { headers: { "content-type": "text/event-stream" }, body: "event: a\ndata: 1\n\n" };
  const { outcome: wholeStream } = await exchange(
    (sdk) => sdk.agentRuns.streamAgentRunEvents({ agentId: "a", runId: "r" }),
    events,
  );
  expect(wholeStream).toBe(events.body);

  const evaluate = (sdk: SDK) => sdk.flags.environments.evaluate({}, { env: "e" });
  expect(await exchange(evaluate, { status: 304 })).toMatchObject({ outcome: undefined });

  const price = { effective_at: "2026-01-01T00:00:00Z", version: 1, volume_storage_usd_per_gib_hour: 0.5 };
  const getPricing = (sdk: SDK) => sdk.computePricing.getPricing({});
  expect((await exchange(getPricing, { body: price })).outcome).toMatchObject({
    headers: { "content-type": ["application/json"] },
    result: { volumeStorageUsdPerGibHour: 0.5 },
  });
  // Any other good status is an answer too, but without its headers.
  expect((await exchange(getPricing, { status: 203, body: price })).outcome).toMatchObject({ headers: {} });
});

test("a response that streams goes on after events that nobody knows", async () => {
  const body = [
    'event: response.surprise\ndata: {"type":"response.surprise","sequence_number":0}',
    'data: {"type":"response.output_text.delta","sequence_number":"one"}',
    'data: {"type":"error","sequence_number":2,"code":"c","message":"m"}',
    "data: {broken",
  ].join("\n\n");
  const { outcome, request } = await exchange(
    (sdk) =>
      sdk.llm.responses.create(
        { responsesCreateRequest: { model: "m", input: "hello", stream: true } },
        { acceptHeaderOverride: "text/event-stream" },
      ),
    { headers: { "content-type": "text/event-stream" }, body: `${body}\n\n` },
  );
  expect(request.headers.accept).toBe("text/event-stream");
  const types: unknown[] = [];
  await expect(async () => {
    for await (const { data } of outcome as AsyncIterable<{ data: { type: string } }>) types.push(data.type);
  }).rejects.toThrow("malformed json");
  expect(types).toEqual(["UNKNOWN", "UNKNOWN", "error"]);
});

test.each<[what: string, reply: Reply, error: object]>([
  [
    "its own class",
    { status: 404, body: { message: "no such team" } },
    { name: "GetTeamAuthTeamsResponse404ResponseBody", message: "no such team", statusCode: 404 },
  ],
  [
    "its own class without a message",
    { status: 400, body: { message: "" } },
    {
      name: "GetTeamResponseBody",
      message: expect.stringContaining('API error occurred: {"message":"","request$":{}'),
    },
  ],
  [
    "its own class, but another body",
    { status: 404, body: {} },
    { name: "ResponseValidationError", rawMessage: "Response validation failed" },
  ],
  [
    "no class of its own",
    { status: 418, headers: { "content-type": "text/html; charset=utf-8" }, body: "oops" },
    {
      name: "APIError",
      message: 'API error occurred: Status 418 Content-Type "text/html; charset=utf-8". Body: oops',
    },
  ],
  [
    "an empty body",
    { status: 502, headers: { "content-type": "application/json" } },
    { message: 'API error occurred: Status 502. Body: ""' },
  ],
  [
    "a long body",
    { status: 502, headers: { "content-type": "application/json" }, body: "x".repeat(10_005) },
    { message: `API error occurred: Status 502\nBody: ${"x".repeat(10_000)}...and 5 more chars` },
  ],
  [
    "a status that is no answer",
    { status: 201, body: {} },
    { name: "APIError", message: "Unexpected Status or Content-Type: Status 201. Body: {}" },
  ],
  [
    "JSON that is none",
    { headers: { "content-type": "application/json" }, body: "{" },
    { name: "SyntaxError" },
  ],
])("fails with %s", async (_, reply, error) => {
  const { outcome } = await exchange((sdk) => sdk.auth.teams.get({ orgId: "o", teamId: "t" }), reply);
  expect(outcome).toMatchObject(error);
});

test("an endpoint function tells failures apart without throwing", async () => {
  const { url } = await localServer({ wait: 500, body: deletion });
  const call = (request: object, options = {}) =>
    llmFilesDelete(clientOf(url), request as { fileId: string }, options);
  const outcome = async (pair: ReturnType<typeof call>) => {
    const [result, { status }] = await pair.$inspect();
    return [status, result.ok ? result.value : result.error.name];
  };
  expect(await outcome(call({}))).toEqual(["invalid", "SDKValidationError"]);
  expect(await outcome(call({ fileId: "f" }, { serverURL: "" }))).toEqual(["invalid", "InvalidRequestError"]);
  expect(await outcome(call({ fileId: "f" }, { timeoutMs: 50 }))).toEqual([
    "request-error",
    "RequestTimeoutError",
  ]);
  const fetchOptions = { signal: AbortSignal.timeout(50) };
  expect(await outcome(call({ fileId: "f" }, { fetchOptions }))).toEqual([
    "request-error",
    "RequestAbortedError",
  ]);
  const nobody = { serverURL: "http://127.0.0.1:1" };
  expect(await outcome(call({ fileId: "f" }, nobody))).toEqual(["request-error", "ConnectionError"]);
  expect(await outcome(call({ fileId: "f" }))).toEqual(["complete", deletion]);
  for (const timeoutMs of [20_000.5, Number.POSITIVE_INFINITY]) {
    expect(await outcome(call({ fileId: "f" }, { timeoutMs }))).toEqual(["complete", deletion]);
  }
  expect(await call({ fileId: "f" })).toEqual({ ok: true, value: deletion });
});

test("requests go through the program's own agent, or that of the call, and outlast its patience", async () => {
  const currency = { currency: "EUR" };
  const { url } = await localServer({ wait: 1500, body: currency }, { body: currency });
  const agents = globalThis as Record<symbol, unknown>;
  const GLOBAL = Symbol.for("undici.globalDispatcher.1");
  // Node.js makes its agent when it is needed first.
  new Request(url);
  const before = agents[GLOBAL] as { dispatch(options: object, handler: object): boolean };
  const used: string[] = [];
  const agent = (name: string) => ({
    dispatch(options: object, handler: object) {
      used.push(name);
      return before.dispatch({ headersTimeout: 100, ...options, origin: url }, handler);
    },
  });
  const sdk = clientOf("http://gateway.invalid");
  agents[GLOBAL] = agent("program's");
  try {
    expect(await sdk.budgets.getCurrency()).toEqual(currency);
    const fetchOptions = { dispatcher: agent("call's") } as object;
    expect(await sdk.budgets.getCurrency({ fetchOptions })).toEqual(currency);
  } finally {
    agents[GLOBAL] = before;
  }
  expect(used).toEqual(["program's", "call's"]);
});

test("an answer that has begun waits for its reader, and can still be ended", async () => {
  setFlagsFromString("--expose-gc");
  const collectGarbage = runInNewContext("gc") as () => void;
  const headers = { "content-type": "application/zip" };
  const { url } = await localServer({ headers, body: "PK", endless: true });
  const caller = new AbortController();
  const fetchOptions = { signal: caller.signal };
  const content = await clientOf(url).llm.skills.content({ skillId: "s" }, { fetchOptions });
  for (let round = 0; round < 3; round++) {
    collectGarbage();
    await setImmediate();
  }
  const reader = content.getReader();
  expect((await reader.read()).value).toEqual(bytes("PK"));
  caller.abort();
  await expect(reader.read()).rejects.toMatchObject({ name: "AbortError" });
});

test("tries again with the same body while it helps", async () => {
  const { url, received } = await localServer(
    { status: 503 },
    { status: 429, headers: { "retry-after": "0" } },
    { body: { currency: "EUR" } },
  );
  const retryConfig = {
    strategy: "backoff",
    backoff: { initialInterval: 1, maxInterval: 2, exponent: 1.5, maxElapsedTime: 5000 },
  } as const;
  const sdk = clientOf(url, { retryConfig });
  expect(await sdk.budgets.setCurrency({ currency: "EUR" })).toEqual({ currency: "EUR" });
  expect(received.map(({ body }) => body)).toEqual(Array(3).fill('{"currency":"EUR"}'));
  await expect(sdk.budgets.getCurrency({ retryCodes: [] })).resolves.toEqual({ currency: "EUR" });
});

test("an order whose answer is lost is not placed again, a question is asked again", async () => {
  const order = { agentId: "a", createAgentRunRequest: { input: "buy" } };
  const { url, received } = await localServer({ lost: true }, { lost: true }, { body: { currency: "EUR" } });
  const sdk = clientOf(url, { retryConfig: undefined });
  await expect(sdk.agentRuns.createAgentRun(order)).rejects.toMatchObject({ name: "ConnectionError" });
  expect(received).toHaveLength(1);
  expect(await sdk.budgets.getCurrency()).toEqual({ currency: "EUR" });
  expect(received).toHaveLength(3);
});

test("groups share the options, hooks and HTTP client of the root, and its path and query", async () => {
  const { url, received } = await localServer({ body: { currency: "EUR" } });
  const statuses: number[] = [];
  const httpClient = new HTTPClient()
    .addHook("beforeRequest", (request) => {
      request.headers.delete("authorization");
    })
    .addHook("response", ({ status }) => statuses.push(status));
  const sdk = clientOf(`${url}/gateway//?tenant=t&limit=5#x`, { httpClient, userAgent: "mine" });
  expect(sdk.budgets).toBe(sdk.budgets);
  await sdk.budgets.getCurrency({ headers: { accept: "a/b", "user-agent": "other" } });
  expect(received[0]).toMatchObject({ url: "/gateway/api/v1/budgeting/settings/currency?tenant=t&limit=5" });
  expect(received[0]?.headers).toMatchObject({ accept: "a/b", "user-agent": "mine" });
  expect(received[0]?.headers.authorization).toBeUndefined();
  expect(statuses).toEqual([200]);
});

test("no credential shows in a log or an error", async () => {
  const lines: unknown[] = [];
  const { url } = await localServer({
    status: 400,
    headers: { "set-cookie": "a=secret" },
    body: { message: "no" },
  });
  const sdk = clientOf(url, {
    bearerAuth: async () => "secret",
    debugLogger: { log: (...line) => lines.push(...line) },
  });
  const shown = async (call: Promise<unknown>) =>
    inspect(await call.catch((error: unknown) => error), { depth: 9 });
  const texts = [
    await shown(sdk.auth.teams.get({ orgId: "o", teamId: "t" })),
    await shown(sdk.sandbox.getWorkspace({ sessionId: "s", sessionToken: "secret" })),
    await shown(sdk.session.getPendingInvitation({ sessionCookie: "secret\n" }, {})),
    await shown(
      sdk.computeSecrets.createComputeSecret({ computeSecretCreate: { name: "n", data: { a: "secret" } } }),
    ),
    await shown(
      sdk.computeSecrets.createComputeSecret({
        computeSecretCreate: { name: 1, data: { a: "secret" } },
      } as never),
    ),
    await shown(sdk.llm.files.get({ fileId: "f" }, { headers: { authorization: "secret\n" } })),
    await shown(sdk.budgets.list({ serverURL: "http://me:secret@a.example" })),
    lines.join("\n"),
    inspect(clientOf(url, { bearerAuth: "secret" }), { depth: 9 }),
  ];
  for (const text of texts) expect(text).not.toContain("secret\\n");
  expect(texts.join("\n").replaceAll(/compute\/secrets|computeSecret\w*/g, "")).not.toContain("secret");
  expect(lines.join("\n")).toContain("authorization: ***");
});

test("a tool whose settings are refused does not go out without them", async () => {
  const tools = [{ type: "file_search", vectorStoreIds: ["vs_1"], maxNumResults: 2.5 }];
  const { outcome, received } = await exchange((sdk) =>
    sdk.llm.responses.create({ responsesCreateRequest: { model: "m", input: "x", tools } } as never),
  );
  expect(outcome).toMatchObject({ message: "Input validation failed" });
  expect(received).toEqual([]);
});

test("a response that sleeps is woken", async () => {
  const woken = { object: "response.sleep_wake", response_id: "r", created_at: "2026-05-27T10:00:00Z" };
  const { outcome } = await exchange(
    (sdk) => sdk.llm.responses.wake({ responseId: "r", requestBody: { input: "go on" } }),
    { body: woken },
  );
  expect(outcome).toMatchObject({ object: "response.sleep_wake", responseId: "r" });
});

test("the pieces of a chat that come without a name are messages", async () => {
  const chunk = { id: "c", object: "chat.completion.chunk", created: 1, model: "m", choices: [] };
  const { outcome } = await exchange(
    (sdk) =>
      sdk.llm.chat.stream({ openAIChatCompletionRequestParams: { model: "m", messages: [] } } as never),
    { headers: { "content-type": "text/event-stream" }, body: `data: ${JSON.stringify(chunk)}\n\n` },
  );
  const events = [];
  for await (const event of outcome as AsyncIterable<unknown>) events.push(event);
  expect(events).toMatchObject([{ event: "message", data: { id: "c" } }]);
});
