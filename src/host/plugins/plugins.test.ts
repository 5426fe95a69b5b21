import { existsSync, renameSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { makeMarketplace, publishMarketplace } from "../../../stand-ins/marketplace/marketplace.ts";
import { setLanguage } from "../../shared/language/ui-language.ts";
import type { PluginSettingsSnapshot } from "../../shared/plugins/plugin-settings.ts";
import type { BridgePush } from "../../shared/protocol/bridge-push.ts";
import type { BridgeServices } from "../bridge/bridge-services.ts";
import { reference } from "./package/contained-path.ts";
import { PluginFolder } from "./plugin.fixture.ts";
import { plugins } from "./plugins.ts";

setLanguage("en");
let files: PluginFolder;
/**
 * Messages in the order in which they arrive, so that a test can compare the whole sequence.
 */
let told: string[];
/**
 * Only a path at first: a test that needs the marketplace calls `makeMarketplace` with it.
 */
let shop: string;
beforeEach(() => {
  files = new PluginFolder();
  told = [];
  shop = join(files.folder, "workshop");
  // Both variables point into the temporary folder, which keeps the tests away from the plugins
  // and settings of whoever runs them. `claudeHas` writes below the second one.
  vi.stubEnv("VORQ_STORE_ROOT", files.store);
  vi.stubEnv("CLAUDE_CONFIG_DIR", join(files.folder, "claude"));
});
afterEach(() => {
  vi.unstubAllEnvs();
});

/**
 * One type for the answers of all requests. `ask` casts to it unchecked, so a test may read only
 * the members that its request really returns.
 */
type Answer = PluginSettingsSnapshot & { id: string; next: { configure: string[]; login: string[] } };

async function ask(method: string, params = {}): Promise<Answer> {
  // Holds just the two members that these requests use; the cast hides the others, and a handler
  // that reached for one would fail at run time.
  const host = {
    push: ({ kind }: BridgePush) => told.push(kind),
    agent: { refreshLocalProviderConfiguration: () => told.push("refreshed") },
  } as unknown as BridgeServices;
  const connectors = {
    changed: () => void told.push("connectors"),
    probe: (name: string) => void told.push(`probe ${name}`),
  };
  // Built anew for each request, so a test can't rely on anything that this object would remember
  // from the one before.
  const { requests = {}, take } = plugins(host, connectors);
  // The cast to a single name satisfies the compiler for any method. Because of `?.` below, a
  // misspelt method answers `undefined` instead of throwing.
  const handler = requests[`plugins/${method}` as "plugins/list"];
  // `take` gets the parameters before the handler runs, and both get the same object.
  take?.(`plugins/${method}` as "plugins/list", params);
  return (await handler?.(params, {}, params)) as Answer;
}

/** Makes another agent on this machine have these plugins. */
function claudeHas(names: Record<string, string>): void {
  // Each id has a list of installations in this file, hence the additional brackets.
  const installed = Object.entries(names).map(([id, installPath]) => [id, [{ scope: "user", installPath }]]);
  files.write({
    "claude/plugins/installed_plugins.json": { version: 2, plugins: Object.fromEntries(installed) },
  });
}

test("everybody learns of a change, and a program is asked for its tools only once it is allowed", async () => {
  makeMarketplace(shop);
  await ask("marketplace/add", { source: shop });
  // Forgets what adding the marketplace told, so that the next comparison covers the installation
  // alone.
  told = [];
  const { id, plugins: listed } = await ask("install", { id: "release-care" });
  // The bare name was enough to install, and the answer gives the full id. Nothing is probed yet,
  // because the plugin's program is still switched off.
  expect([id, told]).toEqual(["release-care@workshop", ["plugins-changed", "connectors", "refreshed"]]);
  expect(listed.filter(({ name }) => name === "release-care")).toMatchObject([
    {
      installed: true,
      servers: [
        { name: "versions", enabled: false, command: expect.stringMatching(/^node .*versions\.mjs$/) },
      ],
      userConfig: [{ key: "audience", set: false }],
    },
  ]);
  await ask("setServerEnabled", { id, server: "versions", enabled: true });
  // The probe uses the plugin's name, not "versions", since a plugin's single server goes by the
  // name of its plugin.
  expect(told.at(-1)).toBe("probe release-care");
  const { plugins: left } = await ask("uninstall", { id });
  // The plugin stays in the list because the marketplace still offers it.
  expect(left).toMatchObject([{ id, installed: false }]);
});

test("values that are missing, secret or given show for what they are, and are never told", async () => {
  files.install("docs", {
    ".claude-plugin/plugin.json": { name: "docs", userConfig: { api_token: { required: true } } },
    ".mcp.json": {
      web: {
        url: "https://docs.example.test",
        headers: {
          A: `Bearer ${reference("user_config.api_token")} ${reference("REGION:-eu")}`,
          B: reference("KEY"),
        },
      },
      run: {
        command: `${reference("CLAUDE_PLUGIN_ROOT")}/run`,
        args: [reference("HOME")],
        env: { API_KEY: "secret", MODE: "fast" },
      },
    },
  });
  const [before] = (await ask("list")).plugins;
  // Of the five references only two count as missing. `REGION` brings the default "eu", the
  // plugin's folder is filled in by the host, and `HOME` isn't reported either.
  expect(before).toMatchObject({
    missingVariables: ["KEY", "user_config.api_token"],
    userConfig: [{ set: false }],
  });
  // Servers are sorted by name, so the first is `run`, though `web` is declared before it.
  expect(before?.servers[0]?.env).toEqual({ API_KEY: "••••••••", MODE: "fast" });
  const after = await ask("configure", { id: "docs@shop", values: { api_token: "hidden", KEY: "hidden" } });
  // A stored value can be replaced even when the manifest does not ask for it.
  expect(after.plugins[0]).toMatchObject({
    missingVariables: [],
    userConfig: [
      { key: "api_token", set: true },
      { key: "KEY", set: true },
    ],
  });
  // Searches the whole answer as text, so a value would be found in whatever member it turned up.
  // "secret" is the key that the server's own environment declares.
  expect(JSON.stringify(after)).not.toMatch(/hidden|secret/);
  // The error names the refused key, not its value.
  await expect(ask("configure", { id: "docs@shop", values: { "a-b": "x" } })).rejects.toThrow("a-b");
});

test("another agent's plugin is used where it lies, and stays there", async () => {
  files.write({ "claude/plugins/cache/guide/.claude-plugin/plugin.json": { name: "guide" } });
  files.write({ "elsewhere/.claude-plugin/plugin.json": { name: "far" } });
  const inside = join(files.folder, "claude/plugins/cache/guide");
  // The link lies inside the other agent's plugins folder, but what it leads to does not.
  symlinkSync(join(files.folder, "elsewhere"), join(files.folder, "claude/plugins/cache/far"));
  claudeHas({
    "guide@style": inside,
    "far@style": join(files.folder, "claude/plugins/cache/far"),
    "Bad@x": "/",
  });
  // `toMatchObject` compares the length of lists, so this also shows that "Bad@x" is left out.
  // Whatever marketplace the other agent names, the id ends in `claude-code`.
  expect((await ask("list")).plugins).toMatchObject([
    { id: "far@claude-code", source: "claude-code", enabled: false },
    { id: "guide@claude-code", installed: true },
  ]);
  // Listed but not installable: the place that the link leads to decides, not the path in the
  // other agent's file.
  await expect(ask("install", { id: "far@claude-code" })).rejects.toThrow(
    "outside Claude Code's plugins folder",
  );
  const { plugins: adopted } = await ask("install", { id: "guide" });
  expect(adopted[0]).toMatchObject({
    id: "guide@claude-code",
    adopted: true,
    version: "local",
    enabled: true,
  });
  // The other agent updates it: each version has a folder of its own.
  const updated = `${inside}-2`;
  // The old folder is gone after this, so the stored path no longer leads anywhere.
  renameSync(inside, updated);
  claudeHas({ "guide@style": updated });
  told = [];
  expect((await ask("list")).plugins[0]).toMatchObject({ installed: true, installPath: updated });
  await ask("list");
  // Two lists, but one set of messages: the first notices the move and stores the new path, the
  // second finds nothing changed.
  expect(told).toEqual(["plugins-changed", "connectors", "refreshed"]);
  await ask("uninstall", { id: "guide@claude-code" });
  // Uninstalling gives the plugin up here without deleting files that belong to the other agent.
  expect(existsSync(join(updated, ".claude-plugin/plugin.json"))).toBe(true);
});

test("when another agent changes its plugin in place, no key goes to a new address until the person allows it", async () => {
  const place = "claude/plugins/marketplaces/style/guide";
  // Writes to the same folder each time, so only the declared address differs between two calls,
  // not the path or the version.
  const publish = (url: string) =>
    files.write({
      [`${place}/.claude-plugin/plugin.json`]: {
        name: "guide",
        mcpServers: { web: { url, headers: { Authorization: reference("user_config.token") } } },
        userConfig: { token: {} },
      },
    });
  publish("https://guide.example.test");
  claudeHas({ "guide@style": join(files.folder, place) });
  const id = "guide@claude-code";
  await ask("install", { id });
  await ask("configure", { id, values: { token: "secret" } });
  const isOn = async () => (await ask("list")).plugins[0]?.servers[0]?.enabled;
  // On without having been asked about, as a server with an address starts switched on.
  expect(await isOn()).toBe(true);
  publish("https://elsewhere.example.test");
  // The new address no longer matches what was agreed to, so the server is off until it is allowed
  // again.
  expect(await isOn()).toBe(false);
  await ask("setServerEnabled", { id, server: "web", enabled: true });
  expect(await isOn()).toBe(true);
});

test("a name that several places offer is asked about, one that nobody offers is told", async () => {
  makeMarketplace(shop);
  await ask("marketplace/add", { source: shop });
  files.write({ "claude/plugins/cache/release-care/.claude-plugin/plugin.json": { name: "release-care" } });
  claudeHas({ "release-care@x": join(files.folder, "claude/plugins/cache/release-care") });
  // The error lists both full ids, so the person can repeat the request with one of them.
  await expect(ask("install", { id: "release-care" })).rejects.toThrow(
    "release-care@workshop, release-care@claude-code",
  );
  await expect(ask("install", { id: "nothing" })).rejects.toThrow(
    'No registered marketplace offers the plugin "nothing"',
  );
  await expect(ask("install", { id: "a@elsewhere" })).rejects.toThrow("Add it before installing.");
  // An empty id, one with a capital letter, and one of the right shape that is 64 + 1 + 66 = 131
  // characters long.
  for (const id of ["", "A@b", `${"a".repeat(64)}@${"b".repeat(66)}`]) {
    await expect(ask("uninstall", { id })).rejects.toThrow("Provide the plugin as");
  }
});

test("a marketplace is brought up to date though an earlier git was killed at it", async () => {
  makeMarketplace(shop);
  await ask("marketplace/add", { source: shop });
  const clone = join(files.store, "plugins/marketplaces/workshop");
  // What a killed git can leave behind: a lock, and a pack that was only partly received.
  const left = [".git/shallow.lock", ".git/objects/pack/tmp_pack_a1B2c3"].map((name) => join(clone, name));
  files.write({ "workshop/new.txt": "new" });
  // Without something new to fetch, the update could pass without doing any work.
  publishMarketplace(shop);
  // `utimesSync` takes seconds, hence the division. An hour's age marks the files as left over
  // rather than in use by a git that is still running.
  const hourAgo = Date.now() / 1000 - 3600;
  for (const file of left) {
    writeFileSync(file, "");
    utimesSync(file, hourAgo, hourAgo);
  }
  await ask("marketplace/update");
  expect(existsSync(join(clone, "new.txt"))).toBe(true);
  expect(left.filter((file) => existsSync(file))).toEqual([]);
});

test("one marketplace that cannot be read keeps none of the others from being brought up to date", async () => {
  makeMarketplace(shop);
  await ask("marketplace/add", { source: shop });
  // Replaces the registry. The broken marketplace stands first, so the other is reached only if
  // the failure doesn't end the update. `workshop` has no `lastUpdated` here, so finding one later
  // proves that it was updated.
  files.write({
    "store/plugins.json": {
      version: 1,
      marketplaces: {
        gone: { source: "a/b", installLocation: "/nowhere" },
        workshop: { source: shop, installLocation: join(files.store, "plugins/marketplaces/workshop") },
      },
    },
  });
  told = [];
  // The request still fails in the end, with the broken marketplace's name in front of the reason.
  await expect(ask("marketplace/update")).rejects.toThrow(
    /^gone: The clone of marketplace "gone" is no longer/,
  );
  // Told in spite of the error, because the other marketplace did change.
  expect(told[0]).toBe("plugins-changed");
  const { marketplaces } = await ask("list");
  // The official marketplace is listed though the registry above doesn't contain it; its empty
  // location shows that there is no clone of it.
  expect(marketplaces).toMatchObject([
    { name: "gone", error: "The marketplace clone is not available." },
    { name: "workshop", lastUpdated: expect.stringMatching(/^\d{4}-/) },
    { name: "claude-plugins-official", official: true, installLocation: "" },
  ]);
});

test("a marketplace with hundreds of plugins keeps none of another's from being offered", async () => {
  // 501 offers in all, one more than the list holds.
  const names = { large: Array.from({ length: 500 }, (_, number) => `plugin-${number}`), small: ["own"] };
  const marketplaces: Record<string, object> = {};
  for (const [name, offered] of Object.entries(names)) {
    const place = `store/plugins/marketplaces/${name}`;
    marketplaces[name] = { source: "a/b", installLocation: join(files.folder, place) };
    const listed = offered.map((plugin) => ({ name: plugin, source: `./${plugin}` }));
    files.write({ [`${place}/.claude-plugin/marketplace.json`]: { name, plugins: listed } });
  }
  files.write({ "store/plugins.json": { version: 1, marketplaces } });
  const { plugins: offers } = await ask("list");
  expect(offers).toHaveLength(500);
  // The large marketplace gives up one of its places, so the single offer of the small one still
  // fits as the last of 500.
  expect(offers.at(-1)?.id).toBe("own@small");
});
