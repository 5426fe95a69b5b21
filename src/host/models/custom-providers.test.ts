import { readFileSync, writeFileSync } from "node:fs";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { setLogSink } from "../diagnostics/log.ts";
import { temporaryFolder } from "../files/temporary-folder.fixture.ts";
import {
  customHarnessModelChoices,
  deleteHarnessProvider,
  type HarnessProviderDraft,
  harnessProvidersFile,
  publicHarnessProviderSettings,
  readHarnessProviderRegistry,
  readHarnessProviderRegistryQuietly,
  saveHarnessProvider,
} from "./custom-providers.ts";

let root = "";
beforeEach(() => {
  setLanguage("en");
  setLogSink(() => undefined);
  root = temporaryFolder();
});
afterEach(() => {
  setLanguage("pt-BR");
  setLogSink();
});

const model = { id: "m", name: "", contextWindow: 1_000, maxTokens: 100 };
const draft = (further: Partial<HarnessProviderDraft> = {}): HarnessProviderDraft => ({
  name: " Minha IA! ",
  baseUrl: " HTTP://Models.Example/v1/ ",
  api: "openai-responses",
  clearApiKey: false,
  models: [model],
  ...further,
});
const save = (further?: Partial<HarnessProviderDraft>) => saveHarnessProvider(draft(further), root).providers;
const storedKey = () => readHarnessProviderRegistry(root).providers[0]?.apiKey;

test("a provider keeps its id, its place and its key; the page never sees the key", () => {
  const [first] = save({ apiKey: " secret " });
  save({ name: "模型" });
  expect(first).toEqual({
    id: expect.stringMatching(/^user-minha-ia-[0-9a-f]{8}$/),
    name: "Minha IA!",
    baseUrl: "http://models.example/v1",
    api: "openai-responses",
    models: [{ ...model, name: "m" }],
    hasApiKey: true,
  });
  const id = ` ${first?.id} `;
  const changed = save({
    id,
    name: "Other",
    apiKey: " ",
    models: [{ ...model, thoughtLevels: ["high", "low"] }],
  });
  expect(changed.map((provider) => provider.name)).toEqual(["Other", "模型"]);
  expect(changed[1]?.id).toMatch(/^user-provider-/);
  expect(storedKey()).toBe("secret");
  expect(customHarnessModelChoices(readHarnessProviderRegistry(root))[0]).toEqual({
    id: `${first?.id}/m`,
    thoughtLevels: ["low", "high"],
  });

  save({ id, apiKey: "new", clearApiKey: true });
  expect(storedKey()).toBeUndefined();
  expect(deleteHarnessProvider(first?.id ?? "", root).providers).toHaveLength(1);
  expect(() => deleteHarnessProvider(first?.id ?? "", root)).toThrow("Provider not found.");
});

test("a form that was opened before another window saved the provider doesn't undo that", () => {
  const [seen] = save();
  const { id = "" } = seen ?? {};
  const [changed] = save({ id, seen, models: [model, { ...model, id: "added" }] });
  expect(() => save({ id, seen, name: "Other" })).toThrow("changed in another window");
  expect(save({ id, seen: changed, name: "Other" })[0]?.name).toBe("Other");
});

test.each<[Partial<HarnessProviderDraft>, string]>([
  [{ name: " " }, "Enter a provider name."],
  [{ models: [] }, "Add at least one valid model."],
  [{ models: [{ ...model, contextWindow: 0 }] }, "Review the model fields."],
  [{ models: [model, model] }, "Model IDs must be unique"],
  [{ api: "anthropic-messages", models: [{ ...model, thoughtLevels: ["low"] }] }, "Anthropic-specific"],
  [{ apiKey: "x".repeat(16_385), clearApiKey: true }, "exceeds the safe limit"],
  [{ baseUrl: "x".repeat(2_049) }, "Enter a valid Base URL."],
  [{ baseUrl: "http://me:pass@host" }, "cannot contain embedded credentials"],
  [{ baseUrl: "ftp://host" }, "must use HTTP or HTTPS"],
  [{ id: "user-gone" }, "Provider not found."],
])("%j is refused", (change, message) => {
  expect(() => save(change)).toThrow(message);
  expect(readHarnessProviderRegistry(root).providers).toEqual([]);
});

test("at most 32, of which each can still be changed", () => {
  const provider = { ...draft(), id: "user-0", baseUrl: "http://host", clearApiKey: undefined };
  const providers = Array.from({ length: 32 }, (_, index) => ({ ...provider, id: `user-${index}` }));
  writeFileSync(harnessProvidersFile(root), JSON.stringify({ version: 1, providers }));
  expect(() => save()).toThrow("The local provider limit has been reached.");
  expect(save({ id: "user-31" })).toHaveLength(32);
});

describe("a file that can't be used", () => {
  const provider = { id: "user-a", name: "A", baseUrl: "http://a", api: "openai-responses", models: [model] };
  test.each([
    ["{", "Couldn't read local providers"],
    [JSON.stringify({ version: 2, providers: [] }), "contains invalid data"],
    [JSON.stringify({ version: 1, providers: [provider, provider] }), "contains invalid data"],
    [JSON.stringify({ version: 1, providers: [{ ...provider, id: "vorq" }] }), "contains invalid data"],
  ])("%s is neither overwritten nor half read", (text, message) => {
    const file = harnessProvidersFile(root);
    writeFileSync(file, text);
    expect(() => publicHarnessProviderSettings(readHarnessProviderRegistry(root))).toThrow(message);
    expect(() => save()).toThrow(message);
    expect(readHarnessProviderRegistryQuietly(root).providers).toEqual([]);
    expect(readFileSync(file, "utf8")).toBe(text);
  });
});
