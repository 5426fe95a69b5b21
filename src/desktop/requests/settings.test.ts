/*
 * Runs the settings requests on a real Bridge, with a settings file in a temporary store and a
 * local gateway in place of the server. The tests look at three places at once: the answer to the
 * page, the file on disk and the listeners told of a change. Together they pin down that
 * credentials stay out of answers and that a failed attempt leaves the file alone.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { type Gateway, startGateway } from "../../../stand-ins/gateway/gateway.ts";
import { Bridge } from "../../host/bridge/bridge.ts";
import { temporaryStore } from "../../host/files/temporary-folder.fixture.ts";
import { installSessionCredentials } from "../../host/settings/desktop-credentials.ts";
import { getLanguage } from "../../shared/language/ui-language.ts";
import { settingsRequests } from "./settings.ts";

let gateway: Gateway;
let root: string;
// The order counts: the gateway's address goes into the settings, and the file needs the new root.
beforeEach(async () => {
  gateway = await startGateway();
  root = temporaryStore();
  store({ language: "en", baseUrl: gateway.baseUrl });
  installSessionCredentials();
});
afterEach(async () => {
  // A complaint of the gateway fails the test even if its own expectations held.
  expect(gateway.complaints).toEqual([]);
  await gateway.close();
});

const settingsFile = () => join(root, "settings.json");
/**
 * Replaces the whole file, so settings left out of the call are gone.
 */
const store = (settings: object) => writeFileSync(settingsFile(), JSON.stringify(settings));

/**
 * Builds the bridge with its spies. Tests that need other settings store them before calling this.
 * The bridge is disposed of when the test ends.
 */
function start() {
  const bridge = new Bridge(() => undefined);
  onTestFinished(() => bridge.dispose());
  const changed = vi.fn();
  bridge.auth.onChange(changed);
  const refreshAgents = vi.spyOn(bridge.agent, "refreshLocalProviderConfiguration");
  const onSaved = vi.fn();
  return { requests: settingsRequests(bridge, onSaved), changed, refreshAgents, onSaved };
}

test("a page changes what it may, and only to what fits", () => {
  // Drops the language and address that beforeEach stored, too.
  store({ theme: "dark", apiKey: "not-a-key", shortcutOverrides: { palette: "CmdOrCtrl+J" } });
  const { requests, onSaved } = start();
  // The save below must still answer, although this callback throws.
  onSaved.mockImplementation(() => {
    throw new Error("what follows can't undo the save");
  });
  // Mixes fitting values with ones to be clamped (7.9 panes), ignored (an unknown theme, an id
  // that is too long, an unknown name) or withheld (the key).
  const patch = {
    agentPanes: 7.9,
    theme: "blue",
    language: "pt-BR",
    apiKey: "other",
    microphoneId: "m".repeat(257),
    shortcutOverrides: {},
    more: 1,
  };
  const { settings } = requests["app/settings/save"]({ patch });
  // 7.9 panes become 4, the unknown theme leaves "dark" in place, and the empty overrides replace
  // the stored ones instead of merging with them.
  expect(settings).toMatchObject({ agentPanes: 4, theme: "dark", language: "pt-BR", shortcutOverrides: {} });
  expect(JSON.stringify(settings)).not.toContain("not-a-key");
  const stored = JSON.parse(readFileSync(settingsFile(), "utf8"));
  // The key is still on disk, neither overwritten by the patch nor lost in the rewrite.
  expect(stored).toMatchObject({ apiKey: "not-a-key" });
  expect(stored).not.toHaveProperty("more");
  expect(getLanguage()).toBe("pt-BR");
  expect(onSaved).toHaveBeenCalledWith(expect.objectContaining({ language: "pt-BR" }));
});

test("another usual model also answers in conversations that are open", () => {
  const { requests, refreshAgents } = start();
  // A change that doesn't concern the model must leave the agents alone.
  requests["app/settings/save"]({ patch: { agentPanes: 2 } });
  expect(refreshAgents).not.toHaveBeenCalled();
  requests["app/settings/save"]({ patch: { model: "another" } });
  expect(refreshAgents).toHaveBeenCalledOnce();
});

test("a key is tried before it takes the place of what was there", async () => {
  const { requests, changed } = start();
  const before = readFileSync(settingsFile(), "utf8");
  // The gateway refuses the key, so the request has to reject before anything is written.
  gateway.play({ route: "/models", status: 401, body: {} });
  await expect(requests["app/auth/useApiKey"]({ apiKey: "wrong" })).rejects.toThrow();
  // Compared as text, so even a rewrite with other formatting would fail.
  expect(readFileSync(settingsFile(), "utf8")).toBe(before);
  expect(changed).not.toHaveBeenCalled();

  await requests["app/auth/useApiKey"]({ apiKey: "not-a-key" });
  expect(changed).toHaveBeenCalled();
  expect(await requests["app/connection/test"]({})).toMatchObject({ ok: true, models: expect.any(Array) });
  // The saved key isn't tried on an address other than the saved one.
  expect(await requests["app/connection/test"]({ baseUrl: "https://elsewhere.example" })).toMatchObject({
    error: expect.stringMatching(/Server URL|URL do servidor/),
  });
  // The page is to get a sentence with the status, not a raw error.
  gateway.play({ route: "/models", status: 500 });
  const refused = {
    ok: false,
    error: expect.stringMatching(/^(O servidor respondeu|The server answered) 500\.$/),
  };
  expect(await requests["app/connection/test"]({})).toEqual(refused);
});

test("another server's account leaves with its address, and everybody hears of it", () => {
  store({ language: "en", baseUrl: gateway.baseUrl, apiKey: "not-a-key" });
  const { requests, changed } = start();
  // Saves an address and tells whether a key is still there afterwards.
  const move = (baseUrl: string) => requests["app/settings/save"]({ patch: { baseUrl } }).settings.hasApiKey;
  // Another path on the same server keeps the key, and no listener is called.
  expect(move(`${gateway.baseUrl}/v2`)).toBe(true);
  expect(changed).not.toHaveBeenCalled();
  // Another host loses the key, and the listeners get a new revision.
  expect(move("https://elsewhere.example")).toBe(false);
  expect(changed).toHaveBeenLastCalledWith(expect.objectContaining({ revision: 1 }));
});

test("without a credential nothing is asked of the gateway", async () => {
  const { requests } = start();
  expect(await requests["app/connection/test"]({})).toMatchObject({ ok: false });
  expect(await requests["app/models/list"]({ force: true })).toEqual({ models: [] });
  // Checked on the gateway's side: even force: true mustn't cause a request.
  expect(gateway.requests).toEqual([]);
});
