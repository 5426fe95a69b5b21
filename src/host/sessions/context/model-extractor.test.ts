/*
 * Runs the extractor against a real HTTP server on the loopback address, which records what it
 * receives and gives a prepared answer. Tests can thereby check both ends: the address, headers
 * and body that were sent, and how the answer was turned into a result or an error. The server and
 * the list of calls are shared by the tests; modelServer empties the list when it starts a new
 * server.
 */
import { once } from "node:events";
import { createServer, type RequestListener, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, describe, expect, test } from "vitest";
import type { JsonRecord } from "../../../shared/text/json-values.ts";
import { apiKeyCredential } from "../../gateway/credential.ts";
import type { HarnessProvider } from "../../models/custom-providers.ts";
import { createSessionContextExtractor, type ExtractorNeeds } from "./model-extractor.ts";

let server: Server | undefined;
// Connections are closed by force as well, since an answer that was never ended would keep its
// connection open.
afterEach(() => server?.close().closeAllConnections());

async function listen(listener: RequestListener): Promise<string> {
  // Port 0 lets the system pick a free one, which can be read only once the server is listening.
  server = createServer(listener).listen(0, "127.0.0.1");
  await once(server, "listening");
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

interface Call {
  url: string | undefined;
  headers: Record<string, unknown>;
  body: JsonRecord;
}
const calls: Call[] = [];

async function modelServer(
  answer: unknown,
  status = 200,
  headers: Record<string, string> = {},
): Promise<string> {
  calls.length = 0;
  return listen(async (request, response) => {
    const body = JSON.parse(Buffer.concat(await request.toArray()).toString());
    calls.push({ url: request.url, headers: request.headers, body });
    // A string is sent as it is, so that a test can also answer with something that isn't JSON.
    response.writeHead(status, headers).end(typeof answer === "string" ? answer : JSON.stringify(answer));
  });
}

const request = (fields = {}) => ({
  instruction: "INSTRUCTION",
  strategy: "relevant" as const,
  query: "q",
  excerpts: [{ text: "a", reference: { kind: "goal" as const } }],
  signal: new AbortController().signal,
  phase: "extract" as const,
  maxOutputBytes: 12_000,
  ...fields,
});
const credential = apiKeyCredential("not-a-real-key");
/**
 * No providers are configured here, so the model falls through to the gateway endpoint given
 * below.
 */
const gateway = (baseUrl: string, more: Partial<ExtractorNeeds> = {}) =>
  createSessionContextExtractor("vendor/model", {
    readProviders: () => ({ version: 1, providers: [] }),
    gatewayEndpoint: () => ({ baseUrl, credential }),
    ...more,
  });
const said = (...texts: string[]) => ({
  error: null,
  output: texts.map((text) => ({ type: "message", content: [{ type: "output_text", text }] })),
});

test("a gateway model is asked with the credential and the least effort it offers", async () => {
  const baseUrl = `${await modelServer(said("one", "two"))}/api/`;
  const extract = gateway(baseUrl, { thoughtLevels: ["off", "low", "high"] });
  expect(await extract(request())).toEqual({ content: "one\ntwo" });
  const [call] = calls;
  expect(call?.url).toBe("/api/responses");
  expect(call?.headers.authorization).toBe("Bearer not-a-real-key");
  // Off doesn't count as an effort, so low is the least. The 12,000 bytes of the request divided
  // by 3 give 4,000 tokens.
  expect(call?.body).toMatchObject({ reasoning: { effort: "low" }, max_output_tokens: 4000, store: false });
  const [question] = (call?.body.input ?? []) as { content: string }[];
  expect(JSON.parse(question?.content ?? "")).toEqual({
    strategy: "relevant",
    phase: "extract",
    query: "q",
    excerpts: [{ excerptIndex: 0, text: "a", reference: { kind: "goal" } }],
  });
});

describe("a model of the person's own", () => {
  const provider = (api: HarnessProvider["api"], baseUrl: string): HarnessProvider => ({
    id: "user-acme",
    name: "Acme",
    api,
    baseUrl,
    apiKey: "own-key",
    models: [{ id: "o3-mini", name: "", contextWindow: 1, maxTokens: 300, thoughtLevels: ["medium"] }],
  });
  const ask = (own: HarnessProvider, model = "user-acme/o3-mini") =>
    createSessionContextExtractor(model, {
      readProviders: () => ({ version: 1, providers: [own] }),
      // A use of the gateway throws, which would make the extraction fail.
      gatewayEndpoint: () => {
        throw new Error("not for the gateway");
      },
    })(request());

  test("is asked at its provider, in the provider's form", async () => {
    // The address ends with /v1/ already, and the path must still contain the version just once.
    const messages = await modelServer({ content: [{ type: "text", text: "x" }], stop_reason: "max_tokens" });
    expect(await ask(provider("anthropic-messages", `${messages}/v1/`))).toEqual({
      content: "x",
      truncated: true,
    });
    expect(calls[0]).toMatchObject({
      url: "/v1/messages",
      headers: { "x-api-key": "own-key", "anthropic-version": "2023-06-01" },
      body: { model: "o3-mini", max_tokens: 300 },
    });
    expect(calls[0]?.body).not.toHaveProperty("reasoning_effort");
    // The next server replaces this one in the shared variable, where afterEach could no longer
    // close it.
    server?.close();

    const completions = await modelServer({
      choices: [{ message: { content: "<think>\nx\n</think>\n\ny" } }],
    });
    expect(await ask(provider("openai-completions", `${completions}/v1`))).toEqual({ content: "y" });
    expect(calls[0]).toMatchObject({
      url: "/v1/chat/completions",
      headers: { authorization: "Bearer own-key" },
      body: { reasoning_effort: "medium", max_completion_tokens: 300 },
    });

    // The reasoning is removed even when only its closing tag is there.
    const unmarked = await modelServer({ choices: [{ message: { content: "x\n</think>\n\ny" } }] });
    expect(await ask(provider("openai-completions", `${unmarked}/v1`))).toEqual({ content: "y" });
  });

  test("never goes to the gateway when it is gone", async () => {
    const own = provider("openai-responses", "http://127.0.0.1:1");
    // The provider exists but lacks the model; in the next case the provider itself is unknown.
    await expect(ask(own, "user-acme/gone")).rejects.toThrow("extraction failed");
    await expect(ask(own, "user-gone/model")).rejects.toThrow("extraction failed");
  });
});

test("a long answer is cut between characters", async () => {
  const extract = gateway(await modelServer(said("é".repeat(6500))));
  // An é takes two bytes, so 12,001 bytes have room for 6,000 of them and the odd byte stays
  // unused.
  expect(await extract(request({ maxOutputBytes: 12_001 }))).toEqual({
    content: "é".repeat(6000),
    truncated: true,
  });
});

// These cases end with the same error after a single call: nothing is asked twice, and the
// redirect isn't followed. The 530,000 characters exceed the limit of 524,288 bytes for a
// response.
test.each<[string, unknown, number]>([
  ["an error beside the answer", { ...said("x"), error: { code: 1 } }, 200],
  ["a failed answer", { ...said("x"), status: "failed" }, 200],
  ["no text", said(" "), 200],
  ["no JSON", "<html>", 200],
  ["too much", `{"output_text":"${"x".repeat(530_000)}"}`, 200],
  ["a redirect", said("x"), 302],
])("%s fails", async (_name, answer, status) => {
  const extract = gateway(await modelServer(answer, status, { location: "/elsewhere" }));
  await expect(extract(request())).rejects.toThrow("Prior task context extraction failed.");
  expect(calls).toHaveLength(1);
});

test("a refused credential is reported with the address it was sent to", async () => {
  const baseUrl = await modelServer({}, 401);
  const reported: unknown[] = [];
  const extract = gateway(baseUrl, { noteUnauthorized: (against) => reported.push(against) });
  await expect(extract(request())).rejects.toThrow("extraction failed");
  // The address is the configured one, without the path that was added for the call.
  expect(reported).toEqual([{ baseUrl, fingerprint: credential?.fingerprint }]);
});

test("an answer that never ends fails in time, or when the caller gives up", async () => {
  // Headers and a first byte arrive but the end never does, so reading the body has to be
  // interrupted.
  const url = await listen((_request, response) => response.writeHead(200).write("{"));
  await expect(gateway(url, { timeoutMs: 20 })(request())).rejects.toThrow("extraction failed");
  const caller = new AbortController();
  // Keeps the usual time limit of a minute, so it is the caller's abort after 20 ms that ends it.
  const running = gateway(url)(request({ signal: caller.signal }));
  setTimeout(() => caller.abort(), 20);
  await expect(running).rejects.toMatchObject({ name: "AbortError" });
});
