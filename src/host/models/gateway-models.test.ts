import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type Gateway, startGateway } from "../../../stand-ins/gateway/gateway.ts";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { setLogSink } from "../diagnostics/log.ts";
import { temporaryStore } from "../files/temporary-folder.fixture.ts";
import { apiKeyCredential } from "../gateway/credential.ts";
import { setCredentialProvider } from "../settings/credential-provider.ts";
import { saveHarnessProvider } from "./custom-providers.ts";
import {
  fetchModels,
  listModelChoices,
  listModelChoicesInTime,
  listModelChoicesQuietly,
  listModels,
  listSubagentModels,
  probeApiKey,
} from "./gateway-models.ts";
import { contextLimit, messageModelId, readUsage, withSubagentUsage } from "./token-usage.ts";

let gateway: Gateway;
const unauthorized = vi.fn();

beforeEach(async () => {
  setLanguage("en");
  setLogSink(() => undefined);
  temporaryStore();
  gateway = await startGateway();
  useKey("practice");
});
afterEach(async () => {
  setCredentialProvider();
  setLanguage("pt-BR");
  setLogSink();
  unauthorized.mockClear();
  await gateway.close();
});

function useKey(key: string, baseUrl = gateway.baseUrl): void {
  const credential = apiKeyCredential(key);
  const missing = () => ({ message: "No key.", guidance: "Enter a key." });
  setCredentialProvider({
    credential: () => credential,
    missing,
    unauthorized,
    endpoint: () => ({ baseUrl, credential }),
  });
}

test("the list is kept for its credential, and handed out as copies", async () => {
  const first = await listModelChoices();
  first[0]?.thoughtLevels.push("max");
  expect(await listModels()).toEqual(["practice", "practice-text"]);
  expect((await listModelChoices())[0]?.thoughtLevels).toEqual(["low", "medium", "high"]);
  expect(gateway.requests).toHaveLength(1);

  useKey("other");
  await listModels();
  expect(gateway.requests).toHaveLength(2);
  gateway.play({ route: "/models", status: 500 });
  await expect(listModels(true)).rejects.toThrow("The server returned an error (500).");
  expect(await listModels()).toHaveLength(2);
  expect(gateway.requests).toHaveLength(3);
});

test("an account without models is asked again, since it may have got some", async () => {
  gateway.play({ route: "/models", body: { data: [] } });
  expect(await listModels()).toEqual([]);
  expect(await listModels()).toHaveLength(2);
});

test("a refusal retires the credential in force, not a key that is only tried", async () => {
  await expect(probeApiKey("wrong", gateway.baseUrl)).rejects.toThrow("Invalid credential");
  expect(unauthorized).not.toHaveBeenCalled();
  expect(await probeApiKey(" good ", gateway.baseUrl)).toContain("practice");
  useKey("wrong");
  expect(await listModelChoicesQuietly()).toEqual([]);
  expect(unauthorized).toHaveBeenCalledTimes(1);
});

test.each([
  ["x".repeat(16_385), "http://127.0.0.1:1", "Enter a valid API key."],
  [" ", "http://127.0.0.1:1", "Enter a valid API key."],
  ["key", "http://models.example", "Invalid Base URL."],
])("a key or address that can't be used is not sent", async (key, baseUrl, message) => {
  await expect(probeApiKey(key, baseUrl)).rejects.toThrow(message);
});

test("no credential, no connection, no time", async () => {
  useKey("");
  await expect(listModels()).rejects.toThrow("Enter a key.");
  const credential = apiKeyCredential("practice");
  const ask = (baseUrl: string, limit = 8_000) =>
    fetchModels({ baseUrl, credential, guidance: "", invalidateOnUnauthorized: true }, limit);
  await expect(ask(" / ")).rejects.toThrow("Base URL not configured.");
  await expect(ask("http://127.0.0.1:1")).rejects.toThrow(
    /^Couldn't connect to the endpoint: .*ECONNREFUSED/,
  );
  gateway.play({ route: "/models", waitHead: 500 });
  await expect(ask(gateway.baseUrl, 20)).rejects.toThrow("Timed out while contacting the endpoint.");
});

test("a gateway that was silent is asked again at once, but not by those who can do without", async () => {
  gateway.play({ route: "/models", status: 503, waitHead: 1100 });
  await expect(listModels()).rejects.toThrow("503");
  expect(await listModelChoicesInTime(1000)).toEqual([]);
  expect(gateway.requests).toHaveLength(1);
  expect(await listModels()).toHaveLength(2);
  expect(await listModelChoicesInTime(1000)).toHaveLength(2);
});

test("subagents can run with the person's own models while the gateway is away", async () => {
  useKey("practice", "http://127.0.0.1:1");
  await expect(listSubagentModels()).rejects.toThrow("Couldn't connect");
  const model = { id: "m", name: "m", contextWindow: 1, maxTokens: 1 };
  const provider = {
    name: "Mine",
    baseUrl: "http://host",
    api: "openai-responses" as const,
    clearApiKey: false,
  };
  saveHarnessProvider({ ...provider, models: [model] });
  expect(await listSubagentModels()).toEqual([
    { id: expect.stringMatching(/^user-mine-.*\/m$/), thoughtLevels: [] },
  ]);
  await expect(listSubagentModels(false, AbortSignal.abort())).rejects.toThrow();
});

test.each([
  [" OPENAI:GPT-4o ", 128_000],
  ["openai:gpt-4.1-mini", 1_047_576],
  ["openai:gpt-4", 128_000],
  ["openai:gpt-5", 272_000],
])("context of %s", (model, tokens) => expect(contextLimit(model)).toBe(tokens));

test("usage of the cloud harness", () => {
  const tokens = { input: 1, output: "none", reasoning: 4, cache: { read: 2, write: 3 } };
  const usage = { inputTokens: 6, outputTokens: 4, contextLimit: 0 };
  expect(readUsage({ tokens }, "m", 0)).toEqual(usage);
  expect(readUsage({ tokens: { input: 0 } }, "m")).toBeNull();
  expect([messageModelId({ modelID: "Managed" }, "m"), messageModelId({ modelID: " x " }, "m")]).toEqual([
    "m",
    "x",
  ]);
  expect(withSubagentUsage(usage, 5)).toEqual(usage);
  expect(withSubagentUsage({ ...usage, totalTokens: 10 }, 5).totalTokens).toBe(15);
});
