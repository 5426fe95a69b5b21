/*
 * Runs the SDK against a local gateway that all tests in the file share. The gateway counts
 * requests, keeps captured batches and collects complaints, so what one test sends can be seen by
 * a later one. The complaints are checked once, after the last test.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Gateway, startGateway } from "../stand-ins/gateway/gateway.ts";
import { HTTPClient, SDK } from "./index.ts";

let gateway: Gateway;
beforeAll(async () => {
  gateway = await startGateway();
});
afterAll(async () => {
  await gateway.close();
  // Checked after closing, so a complaint from any test fails the file even when each test passed
  // by itself.
  expect(gateway.complaints).toEqual([]);
});

const client = (bearerAuth = "practice") => new SDK({ serverURL: gateway.origin, bearerAuth });

test("models answer, whole and piece by piece, and their use is counted", async () => {
  const { llm } = client();
  const request = { responsesCreateRequest: { model: "practice", input: "list the files" } };
  const whole = await llm.responses.create(request);
  expect(whole).toMatchObject({ object: "response", status: "completed" });

  const pieces = await llm.responses.create({
    responsesCreateRequest: { ...request.responsesCreateRequest, stream: true },
  });
  const types: string[] = [];
  // With stream set to true, the answer is read as an async iterable; the cast names just the part
  // of each event that is used here.
  for await (const { data } of pieces as AsyncIterable<{ data: { type: string } }>) types.push(data.type);
  expect(types.at(0)).toBe("response.created");
  expect(types.at(-1)).toBe("response.completed");
  expect(types).not.toContain("UNKNOWN");

  // Start of the current UTC day in seconds, though Date.now() gives milliseconds. For
  // 1,700,000,000,000 the division floors to 19,675 days, which gives 1,699,920,000.
  const today = Math.floor(Date.now() / 86_400_000) * 86_400;
  const usage = await llm.usage.responses({ startTime: today, groupBy: ["model"], limit: 1 });
  // The two requests are the whole answer and the streamed one above. Another call to this model
  // earlier in the file would change the count.
  expect(usage.data[0]?.results).toMatchObject([{ model: "practice", num_model_requests: 2 }]);
});

test("budgets belong to an account", async () => {
  const { data } = await client().budgets.list();
  expect(data).toMatchObject([
    { scope: "user", period: "monthly", limit: 10, spend: { costSpent: 0, status: "ok" } },
  ]);
  await expect(client("wrong").budgets.list()).rejects.toMatchObject({ name: "APIError", statusCode: 401 });
});

// The first item of each row fills %s in the title. A row passes when the call resolves to
// something defined, so values aren't compared.
test.each<[what: string, ask: (sdk: SDK) => Promise<unknown>]>([
  ["its models", ({ llm }) => llm.models.list({})],
  ["the cost of each model", ({ llm }) => llm.usage.costs({ startTime: 0, endTime: 1, groupBy: "model" })],
  ["all costs", ({ usage }) => usage.costs({ startTime: 0, endTime: 1 })],
  ["the account's repositories", ({ sandbox }) => sandbox.github.getConnection({})],
  ["sandboxes", ({ sandbox }) => sandbox.list({})],
])("tells %s as the client was promised", async (_, ask) => {
  await expect(ask(client())).resolves.toBeDefined();
});

test("a captured batch counts once and carries no credential but its key", async () => {
  // Strips the authorization header just before sending, leaving the capture key as the
  // credential.
  const httpClient = new HTTPClient().addHook("beforeRequest", ({ headers }) =>
    headers.delete("authorization"),
  );
  const { analytics } = new SDK({ serverURL: gateway.origin, httpClient });
  const event = {
    eventId: "e",
    eventName: "opened",
    timestamp: new Date(),
    distinctId: "d",
    properties: { a: 1 },
  };
  // Both sends share one idempotency key and one event. Retries are off, so a repeat can come only
  // from the second call.
  const send = () =>
    analytics.capture(
      { analyticsCaptureKey: "key" },
      { analyticsCaptureRequest: { idempotencyKey: "batch", events: [event] } },
      { retries: { strategy: "none" }, fetchOptions: { credentials: "omit", redirect: "error" } },
    );
  expect(await send()).toMatchObject({ duplicate: false, eventCount: 1 });
  expect(await send()).toMatchObject({ duplicate: true });
  // The array match also checks length, so two sends must leave one batch. The event's eventName
  // has become event_name.
  expect(gateway.batches).toMatchObject([
    { key: "batch", events: [{ event_name: "opened", properties: { a: 1 } }] },
  ]);
});
