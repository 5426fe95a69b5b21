/*
 * Tests the desktop settings and their credentials against a real settings file in a temporary
 * folder. A test usually writes raw JSON, calls the code, then compares either the settings
 * returned or the file itself. The environment, the language and the credential provider are
 * shared by the whole process, so they are set or reset around each test.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { defaultBaseUrl } from "../../shared/settings/protocol-constants.ts";
import { temporaryFolder } from "../files/temporary-folder.fixture.ts";
import {
  gatewayEndpoint,
  missingCredential,
  noteUnauthorized,
  setCredentialProvider,
} from "./credential-provider.ts";
import {
  clearDesktopCredential,
  desktopCredentialExpectation,
  desktopGatewayEndpoint,
  installSessionCredentials,
  persistDesktopSession,
  updateDesktopSessionIdentity,
} from "./desktop-credentials.ts";
import {
  getDesktopSettings,
  patchDesktopSettings,
  publicDesktopSettings,
  saveDesktopSettings,
  withDesktopSettingsTransaction,
} from "./desktop-settings.ts";

const gateway = "https://g.example/llm";
const origin = "https://g.example";
const user = { id: "u1", email: "ana@g.example", name: "Ana" };
const session = { sessionCookieHeader: "s=1", sessionOrigin: origin, sessionUser: user };

let folder: string;
let file: string;
/**
 * Overwrites the whole file directly, without the settings code and its lock.
 */
const store = (value: unknown) => writeFileSync(file, JSON.stringify(value));
const stored = () => JSON.parse(readFileSync(file, "utf8"));

beforeEach(() => {
  folder = temporaryFolder();
  file = join(folder, "settings.json");
  // Has to come before the first read, since it leads the settings code to the temporary folder.
  // The language is set because several tests compare English messages.
  vi.stubEnv("VORQ_STORE_ROOT", folder);
  setLanguage("en");
});

afterEach(() => {
  vi.unstubAllEnvs();
  setLanguage("pt-BR");
  // Without an argument this restores the API key provider, which a test may have replaced for the
  // whole module.
  setCredentialProvider();
});

describe("reading", () => {
  // Numbers are cut to whole ones and kept from 1 to 4, so 2.9 gives 2 and 17 gives 4, while the
  // string "3" is not converted and gives the default. A microphone id that is too long is
  // dropped, not shortened. A file holding an array reads as one without settings.
  test.each([
    [{ agentPanes: 2.9 }, { agentPanes: 2 }],
    [{ agentPanes: 17 }, { agentPanes: 4 }],
    [{ agentPanes: -1 }, { agentPanes: 1 }],
    [{ agentPanes: "3" }, { agentPanes: 1 }],
    [{ microphoneId: "m".repeat(257) }, { microphoneId: "" }],
    [{ baseUrl: "  " }, { baseUrl: defaultBaseUrl() }],
    [{ shortcutOverrides: { palette: "", closePane: 7 } }, { shortcutOverrides: { palette: "" } }],
    [{ sessionUser: { email: "a" } }, { sessionUser: null }],
    [[1], { devLinkDestination: "built-in", permissionNotifications: true, turnNotifications: "unfocused" }],
  ])("%j gives %j", (raw, expected) => {
    store(raw);
    expect(getDesktopSettings()).toMatchObject(expected);
  });

  test("a corrupt file fails every read and write, and stays", () => {
    writeFileSync(file, "{");
    // Saving has to fail as well, because writing a patch over unreadable content would lose
    // whatever the person could still repair.
    for (const use of [getDesktopSettings, () => saveDesktopSettings({ agentPanes: 2 })]) {
      expect(use).toThrow(`Couldn't read ${file}: `);
    }
    expect(readFileSync(file, "utf8")).toBe("{");
  });
});

describe("saving", () => {
  test("changes the patched keys alone, and removes what became empty", () => {
    store({ baseUrl: gateway, verificationUrlOverride: "https://v.example", other: 1, ...session });
    // The new address has the same origin, so the session stays. An empty override is deleted
    // while an empty model is stored, and the unknown key `other` survives.
    const saved = saveDesktopSettings({ baseUrl: `${origin}/v2/`, verificationUrlOverride: "", model: "" });
    expect(saved).toMatchObject({ baseUrl: `${origin}/v2`, verificationUrlOverride: "" });
    expect(stored()).toEqual({ baseUrl: `${origin}/v2`, other: 1, model: "", ...session });
  });

  test("another gateway's credential goes with the URL", () => {
    store({ baseUrl: gateway, apiKey: "k", ...session });
    // The refused address must throw before anything is written.
    expect(() => saveDesktopSettings({ baseUrl: "http://g.example" })).toThrow("Invalid Server URL.");
    saveDesktopSettings({ baseUrl: "https://new.example" });
    expect(stored()).toEqual({ baseUrl: "https://new.example" });
    store({ baseUrl: "http://not.allowed", apiKey: "k" });
    // The stored address is unusable, but this patch doesn't touch it, so the key stays. Moving to
    // a valid address of another origin below removes it.
    saveDesktopSettings({ agentPanes: 2 });
    expect(stored()).toMatchObject({ apiKey: "k" });
    saveDesktopSettings({ baseUrl: gateway });
    expect(stored()).toEqual({ baseUrl: gateway, agentPanes: 2 });
  });

  test("a writer that went around the lock is not overwritten", () => {
    const written = withDesktopSettingsTransaction((snapshot) => {
      // Changes the file between the snapshot and the write, as a program that ignores the lock
      // would.
      store({ agentPanes: 3 });
      return patchDesktopSettings(snapshot, { agentPanes: 2 });
    });
    expect(written).toBe(false);
    expect(stored()).toEqual({ agentPanes: 3 });
  });
});

describe("credentials", () => {
  test("are written only over the one that was seen", () => {
    store({ baseUrl: gateway, apiKey: "k" });
    const before = desktopCredentialExpectation(getDesktopSettings());
    // The first attempt has an origin that doesn't fit the address, the second expects no
    // credential although a key is stored, and only the third matches.
    expect(persistDesktopSession("s=1", user, "https://new.example", before)).toBe(false);
    expect(persistDesktopSession("s=1", user, origin, { ...before, fingerprint: null })).toBe(false);
    expect(persistDesktopSession("s=1", user, origin, before)).toMatchObject(session);
    expect(stored()).toEqual({ baseUrl: gateway, ...session });

    // `before` describes the API key, which the session has replaced by now.
    expect(clearDesktopCredential(before)).toBe(false);
    const now = desktopCredentialExpectation(getDesktopSettings());
    expect(updateDesktopSessionIdentity({ ...user, name: "Eva" }, now)).toBeTruthy();
    // Works with the expectation from before the rename, which shows that the fingerprint doesn't
    // cover the user's name.
    expect(clearDesktopCredential(now)).toBeTruthy();
    expect(stored()).toEqual({ baseUrl: gateway });
  });

  test("a sign-in over a stored URL that can't be used is in force", () => {
    store({ baseUrl: "http://g.example" });
    const before = desktopCredentialExpectation(getDesktopSettings());
    // The origin is taken from the expected address, since persistDesktopSession accepts no other.
    const saved = persistDesktopSession("s=1", user, new URL(before.baseUrl).origin, before);
    expect(saved && desktopGatewayEndpoint(saved).credential).toMatchObject({ headers: { cookie: "s=1" } });
  });

  test("the page sees whose session is in force, and no secret", () => {
    // With both a key and a valid session stored, the session wins, so the page is told that no
    // API key is in use.
    store({ baseUrl: gateway, apiKey: "secret-key", ...session, sessionCookieHeader: "secret-cookie" });
    const shown = publicDesktopSettings(getDesktopSettings());
    expect(shown).toMatchObject({ hasSession: true, hasApiKey: false, sessionUser: user });
    expect(JSON.stringify(shown)).not.toContain("secret");
    // A session of another origin is not in force, and its user is hidden. The key still in the
    // file doesn't take over.
    store({ ...stored(), sessionOrigin: "https://other.example" });
    expect(publicDesktopSettings(getDesktopSettings())).toMatchObject({
      hasSession: false,
      hasApiKey: false,
      sessionUser: null,
    });
  });

  test("a refused session reaches the sign-in once there is one", () => {
    store({ baseUrl: gateway, ...session });
    installSessionCredentials();
    const { baseUrl, credential } = gatewayEndpoint();
    expect(credential?.headers).toEqual({ cookie: "s=1" });
    const against = { baseUrl, fingerprint: credential?.fingerprint ?? null };
    // No sign-in is installed yet, so this report must pass without an error. Only the second one
    // may reach markExpired, which the single recorded call proves.
    noteUnauthorized(against);
    const markExpired = vi.fn();
    installSessionCredentials({ markExpired });
    noteUnauthorized(against);
    expect(markExpired.mock.calls).toEqual([[against]]);
    expect(missingCredential().guidance).toBe(
      "Sign in with your account or configure an API key in VORQ Code.",
    );
  });
});

test("a sign-in to the practice gateway holds whatever port that has, and for no other gateway", () => {
  const practice = { ...session, sessionOrigin: "http://127.0.0.1:22196" };
  const isSignedIn = () => publicDesktopSettings(getDesktopSettings()).hasSession;
  // No address is stored here, so the default one applies.
  store(practice);
  expect(isSignedIn()).toBe(true);
  // Reading must not rewrite the stored origin.
  expect(stored()).toEqual(practice);
  // An explicit address is compared with its port: a session from 22196 doesn't hold for 22197.
  store({ ...practice, baseUrl: "http://127.0.0.1:22197/llm" });
  expect(isSignedIn()).toBe(false);
  store({ ...practice, sessionOrigin: origin });
  expect(isSignedIn()).toBe(false);
});
