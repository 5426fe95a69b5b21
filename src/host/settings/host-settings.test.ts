import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { defaultSettings } from "../../shared/settings/protocol-constants.ts";
import { setLogSink } from "../diagnostics/log.ts";
import { temporaryFolder } from "../files/temporary-folder.fixture.ts";
import { sessionFingerprint } from "../gateway/credential.ts";
import {
  gatewayEndpoint,
  missingCredential,
  noteUnauthorized,
  setCredentialProvider,
} from "./credential-provider.ts";
import {
  apiKeyWriteExpectation,
  clearCredential,
  currentCredentialFingerprint,
  getSettings,
  persistSession,
  publicSettings,
  saveApiKey,
  saveSettings,
  updateSessionIdentity,
} from "./host-settings.ts";

const gateway = "https://g.example/llm";
const origin = "https://g.example";
const user = { id: "u1", email: "ana@g.example", name: "Ana", team: { id: "t1", name: "" } };
const session = { sessionCookieHeader: "s=1", sessionOrigin: origin, sessionUser: user };

let folder: string;
let file: string;
const store = (value: unknown) => writeFileSync(file, JSON.stringify(value));
const stored = () => JSON.parse(readFileSync(file, "utf8"));

beforeEach(() => {
  folder = temporaryFolder();
  file = join(folder, "settings.json");
  vi.stubEnv("VORQ_STORE_ROOT", folder);
  setLanguage("en");
  setLogSink(() => {});
});

afterEach(() => {
  vi.unstubAllEnvs();
  setLanguage("pt-BR");
  setLogSink();
  setCredentialProvider();
});

describe("reading", () => {
  test("the defaults without a file or with one that can't be read, which stays", () => {
    expect(getSettings()).toEqual(defaultSettings());
    writeFileSync(file, "{");
    expect(getSettings()).toEqual(defaultSettings());
    expect(() => saveSettings({ theme: "dark" })).toThrow(`Couldn't read ${file}: `);
    expect(readFileSync(file, "utf8")).toBe("{");
  });

  test("a value that breaks its rule counts as absent", () => {
    store({ apiKey: "k".repeat(16_385), model: 7, theme: "blue", permissionMode: "yolo", language: "en" });
    expect(getSettings()).toEqual({ ...defaultSettings(), language: "en" });
  });

  test.each([
    ["a session of another gateway", { baseUrl: "https://new.example", apiKey: "k", ...session }, {}],
    ["an origin that is none", { baseUrl: gateway, ...session, sessionOrigin: 7 }, {}],
    ["a URL that can't be used", { baseUrl: "http://g.example", apiKey: "k", ...session }, {}],
    ["the origin of a session that is gone", { apiKey: "k", sessionOrigin: origin }, { apiKey: "k" }],
    ["nothing of a session that fits", { baseUrl: gateway, ...session }, session],
    [
      "nothing, but binds a session that has no origin yet",
      { baseUrl: gateway, sessionCookieHeader: "s=1" },
      { sessionCookieHeader: "s=1", sessionOrigin: origin },
    ],
  ])("removes %s", (_, before, credential) => {
    store({ ...before, agentPanes: 2 });
    const settings = getSettings();
    const { baseUrl } = before as { baseUrl?: string };
    expect(stored()).toEqual({ ...(baseUrl && { baseUrl }), agentPanes: 2, ...credential });
    const { apiKey, sessionCookieHeader, sessionOrigin } = settings;
    expect({ apiKey, sessionCookieHeader, sessionOrigin }).toEqual({
      apiKey: "",
      ...credential,
      sessionUser: undefined,
    });
  });
});

describe("changing", () => {
  test("keeps other keys, and the credential within one origin", () => {
    store({ baseUrl: gateway, ...session, agentPanes: 2 });
    saveSettings({ baseUrl: `${origin}/v2/`, permissionMode: "yolo", apiKey: "mine" });
    expect(stored()).toMatchObject({
      baseUrl: `${origin}/v2`,
      permissionMode: "auto",
      agentPanes: 2,
      ...session,
    });
    expect(saveSettings({ baseUrl: "https://new.example" }).sessionCookieHeader).toBeUndefined();
    expect(Object.keys(stored())).not.toContain("sessionUser");
  });

  test("never takes a key along from a URL that can't be used to the default gateway", () => {
    store({ baseUrl: "http://g.example", apiKey: "k" });
    expect(saveSettings({ theme: "dark" }).apiKey).toBe("");
  });

  test.each([
    [{ baseUrl: "http://g.example" }, "Invalid Server URL."],
    [{ baseUrl: 7 }, "Invalid Server URL."],
    [{ model: "m".repeat(513) }, "Invalid model."],
  ])("refuses %j", (patch, message) => expect(() => saveSettings(patch)).toThrow(message));
});

describe("credentials", () => {
  test("an API key is saved only when nothing changed while it was tried", () => {
    store({ baseUrl: gateway, ...session });
    const seen = apiKeyWriteExpectation();
    saveSettings({ theme: "dark" });
    expect(() => saveApiKey("key", seen.baseUrl, undefined, seen.version)).toThrow(
      "Settings changed during validation. Try again.",
    );
    expect(() => saveApiKey("key", "https://old.example")).toThrow("The Base URL changed during validation.");
    expect(() => saveApiKey(" ")).toThrow("Enter a valid API key.");
    const { version } = apiKeyWriteExpectation();
    expect(saveApiKey(" key ", gateway, "https://new.example/", version)).toMatchObject({
      baseUrl: "https://new.example",
      apiKey: "key",
    });
    expect(stored().sessionCookieHeader).toBeUndefined();
  });

  test("a session replaces the key that was there when the sign-in began, and no other", () => {
    store({ baseUrl: gateway, apiKey: "key" });
    const before = currentCredentialFingerprint(getSettings());
    expect(() => persistSession("s=1", user, origin, null)).toThrow("The session or its origin changed");
    expect(() => persistSession("s=1", user, "https://new.example", before)).toThrow(
      "The session or its origin",
    );
    expect(() => persistSession("s=1", { name: "Ana" }, origin, before)).toThrow("Invalid session.");
    persistSession("s=1", { ...user, extra: 1 }, origin, before);
    expect(stored()).toEqual({ baseUrl: gateway, ...session });
    expect(publicSettings()).toMatchObject({ sessionUser: user, hasSession: true, hasApiKey: false });

    expect(clearCredential({ baseUrl: gateway, fingerprint: before })).toBe(false);
    expect(clearCredential({ baseUrl: gateway, fingerprint: sessionFingerprint("s=1") })).toBeTruthy();
    expect(stored()).toEqual({ baseUrl: gateway });
  });

  test("a sign-in over a stored URL that can't be used lasts", () => {
    store({ baseUrl: "http://g.example" });
    persistSession("s=1", user, "", null);
    expect(getSettings().sessionCookieHeader).toBe("s=1");
  });

  test("an account is refreshed only for its own session, and written only when it changed", () => {
    store({ baseUrl: gateway, ...session });
    const text = readFileSync(file, "utf8");
    const expected = { origin, fingerprint: sessionFingerprint("s=1") };
    expect(updateSessionIdentity(expected, { ...user })).toBe(true);
    expect(updateSessionIdentity({ ...expected, fingerprint: "0" }, { ...user, name: "Eva" })).toBe(false);
    expect(readFileSync(file, "utf8")).toBe(text);
    expect(updateSessionIdentity(expected, { ...user, name: "Eva" })).toBe(true);
    expect(stored().sessionUser.name).toBe("Eva");
  });
});

describe("the credential of the process", () => {
  test("is the API key until an entry says otherwise", () => {
    store({ baseUrl: gateway, apiKey: "key" });
    expect(gatewayEndpoint()).toMatchObject({
      baseUrl: gateway,
      credential: { headers: { authorization: "Bearer key" } },
    });
    expect(missingCredential().message).toBe("API key not configured.");
    const fixed = { baseUrl: "https://fixed.example", credential: null };
    setCredentialProvider({ credential: () => null, missing: missingCredential, endpoint: () => fixed });
    expect(gatewayEndpoint()).toBe(fixed);
    expect(gatewayEndpoint(() => getSettings()).baseUrl).toBe(gateway);
  });

  test("a refusal reaches the provider only for the credential in force, and never fails", () => {
    const refused = vi.fn(() => {
      throw new Error("busy");
    });
    const credential = { headers: {}, fingerprint: "new" };
    setCredentialProvider({
      credential: () => credential,
      missing: missingCredential,
      unauthorized: refused,
    });
    noteUnauthorized({ baseUrl: gateway, fingerprint: "old" });
    expect(refused).not.toHaveBeenCalled();
    noteUnauthorized({ baseUrl: gateway, fingerprint: "new" });
    expect(refused).toHaveBeenCalledOnce();
  });
});
