/*
 * Exercises reading and changing the settings against a real settings.json in a temporary folder.
 * Most tests write a raw record with `store`, call the settings or credential functions, and
 * compare both the result and what `stored` finds in the file afterwards, since a credential may
 * be unusable and still have to stay on disk. The environment, language, log sink and credential
 * provider are state shared by the whole module, so they are set before a test and put back after
 * it.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { setLogSink } from "../diagnostics/log.ts";
import { temporaryFolder } from "../files/temporary-folder.fixture.ts";
import {
  gatewayEndpoint,
  missingCredential,
  noteUnauthorized,
  setCredentialProvider,
} from "./credential-provider.ts";
import {
  apiKeyWriteExpectation,
  getSettings,
  publicSettings,
  saveApiKey,
  saveSettings,
} from "./host-settings.ts";
import { readSettings } from "./read-settings.ts";

/**
 * The path matters: a session is bound to the origin alone, so the address and `origin` must
 * differ for the tests to tell them apart.
 */
const gateway = "https://g.example/llm";
const origin = "https://g.example";
const user = { id: "u1", email: "ana@g.example", name: "Ana", team: { id: "t1", name: "" } };
const session = { sessionCookieHeader: "s=1", sessionOrigin: origin, sessionUser: user };

let folder: string;
let file: string;
/**
 * Writes without the lock and without validation, so a test can put in values that `saveSettings`
 * would refuse.
 */
const store = (value: unknown) => writeFileSync(file, JSON.stringify(value));
const stored = () => JSON.parse(readFileSync(file, "utf8"));

beforeEach(() => {
  folder = temporaryFolder();
  file = join(folder, "settings.json");
  vi.stubEnv("VORQ_STORE_ROOT", folder);
  // The expected error messages below are the English ones.
  setLanguage("en");
  setLogSink(() => {});
});

afterEach(() => {
  vi.unstubAllEnvs();
  setLanguage("pt-BR");
  setLogSink();
  // A provider left behind would answer `gatewayEndpoint` in later tests, which expect the
  // credential from the file.
  setCredentialProvider();
});

describe("reading", () => {
  test("the defaults without a file or with one that can't be read, which stays", () => {
    const defaults = readSettings({});
    expect(getSettings()).toEqual(defaults);
    // A lone brace is broken JSON. Reading falls back to the defaults, but saving has to throw,
    // because writing defaults over the file would destroy what a person could still repair.
    writeFileSync(file, "{");
    expect(getSettings()).toEqual(defaults);
    expect(() => saveSettings({ theme: "dark" })).toThrow(`Couldn't read ${file}: `);
    expect(readFileSync(file, "utf8")).toBe("{");
  });

  test("a value that breaks its rule counts as absent", () => {
    // The key is one character over the limit of 16,384, the model is no text, and the theme and
    // mode are not among the allowed values. Only the language is left, so the result equals that
    // of a record with nothing else.
    store({ apiKey: "k".repeat(16_385), model: 7, theme: "blue", permissionMode: "yolo", language: "en" });
    expect(getSettings()).toEqual(readSettings({ language: "en" }));
  });

  test.each([
    ["a session of another gateway", { baseUrl: "https://new.example", apiKey: "k", ...session }, undefined],
    ["an origin that is none", { baseUrl: gateway, ...session, sessionOrigin: 7 }, undefined],
    ["a URL that can't be used", { baseUrl: "http://g.example", apiKey: "k", ...session }, undefined],
    [
      "the origin of a session that is gone",
      { apiKey: "k", sessionOrigin: origin },
      { authorization: "Bearer k" },
    ],
    ["nothing of a session that fits", { baseUrl: gateway, ...session }, { cookie: "s=1" }],
  ])("counts for nothing: %s", (_, before, headers) => {
    store(before);
    // With no credential the optional chaining gives undefined, which is why the refused cases
    // expect undefined and not null.
    expect(gatewayEndpoint().credential?.headers).toEqual(headers);
    // The public flags have to agree with the credential in force, not with what the file holds.
    expect(publicSettings()).toMatchObject({
      hasSession: headers !== undefined && "cookie" in headers,
      hasApiKey: headers !== undefined && "authorization" in headers,
    });
    // The file keeps the credential, so it counts again once the address is corrected or allowed.
    expect(stored()).toEqual(before);
  });

  test("a session without an origin belongs to the gateway that was set when it was first read", () => {
    // A cookie without an origin makes the first `getSettings` write the origin of the present
    // address into the file.
    store({ baseUrl: gateway, sessionCookieHeader: "s=1", agentPanes: 2 });
    expect(getSettings().sessionOrigin).toBe(origin);
    // Spreads the stored record so that the origin just written survives. The new address then no
    // longer fits it, and the session doesn't count.
    store({ ...stored(), baseUrl: "https://new.example" });
    expect(gatewayEndpoint().credential).toBeNull();
    expect(stored()).toMatchObject({ sessionOrigin: origin, agentPanes: 2 });
  });
});

describe("changing", () => {
  test("keeps other keys, and the credential within one origin", () => {
    store({ baseUrl: gateway, ...session, agentPanes: 2 });
    // The new path lies on the same origin, so the session stays. The trailing slash is dropped,
    // "yolo" is left out as invalid, and `apiKey` is ignored because `saveSettings` doesn't pass
    // it on.
    saveSettings({ baseUrl: `${origin}/v2/`, permissionMode: "yolo", apiKey: "mine" });
    expect(stored()).toMatchObject({
      baseUrl: `${origin}/v2`,
      agentPanes: 2,
      ...session,
    });
    expect(getSettings().permissionMode).toBe("auto");
    // Another origin ends the session: the cookie reads as the default "", and the keys that
    // described it leave the file too.
    expect(saveSettings({ baseUrl: "https://new.example" }).sessionCookieHeader).toBe("");
    expect(Object.keys(stored())).not.toContain("sessionUser");
  });

  test("never takes a key along from a URL that can't be used to the default gateway", () => {
    store({ baseUrl: "http://g.example", apiKey: "k" });
    // A change of theme must leave the unusable address in place. If it were replaced by the
    // default one, the key beside it would start to count for a gateway it wasn't entered for.
    saveSettings({ theme: "dark" });
    expect(gatewayEndpoint().credential).toBeNull();
    expect(stored()).toMatchObject({ baseUrl: "http://g.example", apiKey: "k", theme: "dark" });
    // Correcting http to https gives another origin, so the key is dropped and has to be entered
    // again.
    expect(saveSettings({ baseUrl: gateway }).apiKey).toBe("");
    expect(Object.keys(stored())).not.toContain("apiKey");
  });

  // A bad address or model is an error, unlike a bad theme or mode, which is left out in silence.
  // 513 is one more than the longest model name allowed.
  test.each([
    [{ baseUrl: "http://g.example" }, "Invalid Server URL."],
    [{ baseUrl: 7 }, "Invalid Server URL."],
    [{ model: "m".repeat(513) }, "Invalid model."],
  ])("refuses %j", (patch, message) => expect(() => saveSettings(patch)).toThrow(message));
});

test("an API key is saved only when nothing changed while it was tried", () => {
  store({ baseUrl: gateway, ...session });
  const seen = apiKeyWriteExpectation();
  // Any write changes the version, so the key is refused although the address is still the same.
  saveSettings({ theme: "dark" });
  expect(() => saveApiKey("key", seen.baseUrl, undefined, seen.version)).toThrow(
    "Settings changed during validation. Try again.",
  );
  // Without an expected version only the address is compared.
  expect(() => saveApiKey("key", "https://old.example")).toThrow("The Base URL changed during validation.");
  expect(() => saveApiKey(" ")).toThrow("Enter a valid API key.");
  // Takes a new expectation, since the one in `seen` is out of date after the theme was saved.
  const { version } = apiKeyWriteExpectation();
  // The key is trimmed and the next address loses its slash. The expected address is compared with
  // the present one, not with the next.
  expect(saveApiKey(" key ", gateway, "https://new.example/", version)).toMatchObject({
    baseUrl: "https://new.example",
    apiKey: "key",
  });
  // The key replaces the session, so the two are never stored together here.
  expect(stored().sessionCookieHeader).toBeUndefined();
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
    // `toBe` requires the very object that the provider returned, so its endpoint is passed on
    // unchanged.
    expect(gatewayEndpoint()).toBe(fixed);
    // Given its own source of settings, the call takes the address from there and not from the
    // provider's endpoint.
    expect(gatewayEndpoint(() => getSettings()).baseUrl).toBe(gateway);
  });

  test("a refusal reaches the provider only for the credential in force, and never fails", () => {
    // Throws on purpose: the last call below would fail the test if the error got through
    // `noteUnauthorized`.
    const refused = vi.fn(() => {
      throw new Error("busy");
    });
    const credential = { headers: {}, fingerprint: "new" };
    setCredentialProvider({
      credential: () => credential,
      missing: missingCredential,
      unauthorized: refused,
    });
    // This refusal belongs to a credential that has since been replaced, so it says nothing about
    // the present one.
    noteUnauthorized({ baseUrl: gateway, fingerprint: "old" });
    expect(refused).not.toHaveBeenCalled();
    noteUnauthorized({ baseUrl: gateway, fingerprint: "new" });
    expect(refused).toHaveBeenCalledOnce();
  });
});
