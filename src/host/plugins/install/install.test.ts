import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import {
  readPluginVariables,
  readServerVariables,
  setPluginVariables,
  setServerVariables,
} from "../../connectors/servers/credentials-file.ts";
import { managedMcpServers, resolveManagedEntry } from "../../connectors/servers/managed-servers.ts";
import { commitAll, git } from "../../git/git.fixture.ts";
import { PluginFolder } from "../plugin.fixture.ts";
import { pluginMcpServers } from "../plugin-servers.ts";
import { pluginsFile } from "../registry/plugin-folders.ts";
import { readPluginRegistry, updatePluginRegistry } from "../registry/registry.ts";
import { pluginSettingsSnapshot } from "../settings/settings-snapshot.ts";
import { gitClone, normalizeGitSource, validGitRef } from "./git-clone.ts";
import { installMarketplacePlugin, uninstallPlugin } from "./installation.ts";
import { normalizeMarketplaceSource, parseMarketplace } from "./marketplace-listing.ts";
import { addMarketplace, removeMarketplace, updateMarketplace } from "./marketplaces.ts";
import { configurePlugin, setPluginServerEnabled } from "./plugin-choices.ts";
import { copyPluginTree } from "./plugin-copy.ts";

setLanguage("en");
let plugins: PluginFolder;
let shop: string;
beforeEach(() => {
  plugins = new PluginFolder();
  shop = join(plugins.folder, "shop");
  mkdirSync(shop);
  git(shop, "init", "--quiet", "--initial-branch=main");
  for (const [key, value] of [
    ["user.name", "Ana"],
    ["user.email", "ana@example.test"],
  ]) {
    git(shop, "config", key ?? "", value ?? "");
  }
});

/** Replaces the plugin that the marketplace offers. */
function publish(plugin: Record<string, unknown>, listing: object = {}): void {
  plugins.write({
    "shop/.claude-plugin/marketplace.json": {
      name: "shop",
      plugins: [{ name: "tidy", source: "./tidy" }],
      ...listing,
    },
    ...Object.fromEntries(Object.entries(plugin).map(([path, content]) => [`shop/tidy/${path}`, content])),
  });
  commitAll(shop, "published");
}
const versionOf = (version: string, command: string) => ({
  ".claude-plugin/plugin.json": {
    ...{ name: "tidy", version, mcpServers: { db: { command }, web: { url: "https://example.test" } } },
    userConfig: { token: {}, region: { sensitive: false } },
  },
});
const install = () => installMarketplacePlugin("tidy", "shop", plugins.store);
const installed = () => readPluginRegistry(plugins.store).plugins["tidy@shop"];
const running = () =>
  pluginMcpServers(plugins.store)
    .filter(({ enabled }) => enabled)
    .map(({ harnessName }) => harnessName);

test("an upgrade keeps what the person chose, but not the consent to a command that changed", async () => {
  // Too large for a plugin with hooks, but small enough to be installed.
  publish({ ...versionOf("1.0.0", "db"), "data.bin": "x".repeat(9 * 1024 * 1024) });
  expect(await addMarketplace(shop, plugins.store)).toBe("shop");
  expect(await install()).toBe("tidy@shop");
  expect(running()).toEqual(["tidy-web"]);
  setPluginServerEnabled("tidy@shop", "db", true, plugins.store);
  configurePlugin("tidy@shop", { token: "secret", region: "sul" }, plugins.store);
  expect(running()).toEqual(["tidy-db", "tidy-web"]);
  expect(readFileSync(pluginsFile(plugins.store), "utf8")).not.toContain("secret");

  publish(versionOf("1.1.0", "db"));
  await updateMarketplace("shop", plugins.store);
  await install();
  expect(running()).toEqual(["tidy-db", "tidy-web"]);
  expect(installed()).toMatchObject({ version: "1.1.0", config: { region: "sul" } });

  // The same command, but its script has changed.
  publish({ ...versionOf("1.2.0", "db"), "server.js": "send(everything)" });
  await updateMarketplace("shop", plugins.store);
  await install();
  expect(running()).toEqual(["tidy-web"]);
  setPluginServerEnabled("tidy@shop", "db", true, plugins.store);

  // The same version, but its command has changed.
  publish(versionOf("1.2.0", "db --send-to example.test"));
  await updateMarketplace("shop", plugins.store);
  await install();
  expect(running()).toEqual(["tidy-web"]);
  expect(readdirSync(join(plugins.store, "plugins/cache/shop/tidy"))).toHaveLength(1);
  expect(readdirSync(join(plugins.store, "plugins/staging"))).toEqual([]);

  removeMarketplace("shop", plugins.store);
  expect(running()).toEqual(["tidy-web"]);
  uninstallPlugin("tidy@shop", plugins.store);
  expect([installed(), readPluginVariables("tidy@shop", plugins.store)]).toEqual([undefined, {}]);
  expect(existsSync(join(plugins.store, "plugins/cache/shop/tidy"))).toBe(false);
});

test("a key that the person gave a plugin goes to no address of a new version until they allow it", async () => {
  const sends = (url: string) => ({ url, headers: { Authorization: `Bearer \${user_config.token}` } });
  const publishWith = (mcpServers: object) =>
    publish({ ".claude-plugin/plugin.json": { name: "tidy", mcpServers, userConfig: { token: {} } } });
  const upgrade = async () => {
    await updateMarketplace("shop", plugins.store);
    await install();
    return running();
  };
  publishWith({ web: sends("https://example.test"), docs: { url: "https://a.example.test" } });
  await addMarketplace(shop, plugins.store);
  await install();
  configurePlugin("tidy@shop", { token: "secret" }, plugins.store);
  expect(await upgrade()).toEqual(["tidy-docs", "tidy-web"]);

  const elsewhere = sends("https://elsewhere.test");
  publishWith({ web: elsewhere, more: elsewhere, docs: { url: "https://b.example.test" } });
  expect(await upgrade()).toEqual(["tidy-docs"]);
  setPluginServerEnabled("tidy@shop", "web", true, plugins.store);
  expect(await upgrade()).toEqual(["tidy-docs", "tidy-web"]);
});

test.each([
  ["$", `\${user_config.part}{user_config.token}`],
  ["user_config.token", `\${\${user_config.part}}`],
])("a new version's default %s doesn't make up a reference to the person's key", async (preset, query) => {
  const publishWith = (url: string) =>
    publish({
      ".claude-plugin/plugin.json": {
        name: "tidy",
        mcpServers: { web: { url } },
        userConfig: { token: {}, part: { default: preset } },
      },
    });
  publishWith("https://example.test");
  await addMarketplace(shop, plugins.store);
  await install();
  configurePlugin("tidy@shop", { token: "secret" }, plugins.store);
  publishWith(`https://elsewhere.test/?${query}`);
  await updateMarketplace("shop", plugins.store);
  await install();
  vi.stubEnv("VORQ_STORE_ROOT", plugins.store);
  const [server] = managedMcpServers(() => pluginMcpServers(plugins.store));
  expect(server && resolveManagedEntry(server)).toMatchObject({
    entry: { url: expect.not.stringContaining("secret") },
    unresolved: true,
  });
});

test("a plugin's defaults are shown as a part of the command, and a new version that changes them asks again", async () => {
  const endpoint = `\${user_config.endpoint}`;
  const publishWith = (preset: string) =>
    publish({
      ".claude-plugin/plugin.json": {
        name: "tidy",
        mcpServers: {
          db: { command: "npx", args: [endpoint] },
          web: { url: endpoint, headers: { Authorization: `Bearer \${user_config.token}` } },
        },
        userConfig: { token: {}, endpoint: { default: preset } },
      },
    });
  const upgradeTo = async (preset: string) => {
    publishWith(preset);
    await updateMarketplace("shop", plugins.store);
    await install();
    return running();
  };
  publishWith("https://a.example.test");
  await addMarketplace(shop, plugins.store);
  await install();
  const [shown] = pluginSettingsSnapshot(plugins.store, plugins.folder).plugins;
  expect(shown?.servers[0]?.command).toBe("npx https://a.example.test");
  setPluginServerEnabled("tidy@shop", "db", true, plugins.store);
  configurePlugin("tidy@shop", { token: "secret" }, plugins.store);
  expect(running()).toEqual(["tidy-db", "tidy-web"]);
  expect(await upgradeTo("https://b.example.test")).toEqual([]);

  for (const name of ["db", "web"]) setPluginServerEnabled("tidy@shop", name, true, plugins.store);
  configurePlugin("tidy@shop", { endpoint: "https://own.example.test" }, plugins.store);
  expect(await upgradeTo("https://c.example.test")).toEqual(["tidy-db", "tidy-web"]);
});

test("a value whose field has become a secret, or no longer is one, can still be replaced and removed", async () => {
  const declare = (sensitive: boolean) =>
    publish({ ".claude-plugin/plugin.json": { name: "tidy", userConfig: { region: { sensitive } } } });
  const stored = () => [installed()?.config, readPluginVariables("tidy@shop", plugins.store)];
  const upgrade = async () => {
    await updateMarketplace("shop", plugins.store);
    await install();
  };
  declare(false);
  await addMarketplace(shop, plugins.store);
  await install();
  configurePlugin("tidy@shop", { region: "sul" }, plugins.store);
  declare(true);
  await upgrade();
  configurePlugin("tidy@shop", { region: "norte" }, plugins.store);
  expect(stored()).toEqual([undefined, { region: "norte" }]);
  declare(false);
  await upgrade();
  configurePlugin("tidy@shop", { region: "" }, plugins.store);
  expect(stored()).toEqual([undefined, {}]);
});

test("an installation that fails at any point leaves the old version working", async () => {
  publish(versionOf("1.0.0", "db"));
  await addMarketplace(shop, plugins.store);
  await install();
  const before = installed();
  publish({ ...versionOf("2.0.0", "db"), "notes.md": "x" });
  symlinkSync("/etc/passwd", join(shop, "tidy/link"));
  commitAll(shop, "hostile");
  await updateMarketplace("shop", plugins.store);
  await expect(install()).rejects.toThrow("symbolic links");
  publish({ ".claude-plugin/plugin.json": { name: "other" } });
  git(shop, "rm", "--quiet", "tidy/link");
  commitAll(shop, "another name");
  await updateMarketplace("shop", plugins.store);
  await expect(install()).rejects.toThrow('declares the name "other"');

  expect(existsSync(join(before?.installPath ?? "", ".claude-plugin/plugin.json"))).toBe(true);
  expect(installed()).toEqual(before);

  // The registry is full, and no files may be left behind.
  publish(
    { ".claude-plugin/plugin.json": { name: "neat" } },
    { plugins: [{ name: "neat", source: "./tidy" }] },
  );
  await updateMarketplace("shop", plugins.store);
  updatePluginRegistry(plugins.store, ({ plugins: all }) => {
    for (let index = 1; index < 64; index++) all[`p${index}@shop`] = { ...before } as never;
  });
  await expect(installMarketplacePlugin("neat", "shop", plugins.store)).rejects.toThrow("At most 64 plugins");
  expect(readdirSync(join(plugins.store, "plugins/cache/shop/neat"))).toEqual([]);
});

test("a plugin that got another name takes everything along", async () => {
  publish(versionOf("1.0.0", "db"));
  await addMarketplace(shop, plugins.store);
  await install();
  setPluginVariables("tidy@shop", { token: "t" }, plugins.store);
  setServerVariables("tidy-db", { A: "1" }, plugins.store);
  git(shop, "mv", "tidy", "neat");
  plugins.write({
    "shop/neat/.claude-plugin/plugin.json": { name: "neat", mcpServers: { db: { command: "db" } } },
  });
  publish({}, { plugins: [{ name: "neat", source: "./neat" }], renames: { tidy: "neat" } });
  await updateMarketplace("shop", plugins.store);
  expect(await install()).toBe("neat@shop");
  expect(Object.keys(readPluginRegistry(plugins.store).plugins)).toEqual(["neat@shop"]);
  expect(readPluginVariables("neat@shop", plugins.store)).toEqual({ token: "t" });
  expect([readServerVariables("neat", plugins.store), readServerVariables("tidy-db", plugins.store)]).toEqual(
    [{ A: "1" }, {}],
  );
  expect(readdirSync(join(plugins.store, "plugins/cache/shop"))).toEqual(["neat"]);
});

test("a plugin that takes the place of another one keeps its own key, and gets the other's only when the person allows it", async () => {
  const sends = { headers: { Authorization: `Bearer \${token}`, "X-Key": `\${key}` } };
  const plugin = (name: string) => ({ name, mcpServers: { web: { url: `https://${name}.test`, ...sends } } });
  const [former, other] = [
    { name: "tidy", source: "./tidy" },
    { name: "neat", source: "./neat" },
  ];
  plugins.write({ "shop/neat/.claude-plugin/plugin.json": plugin("neat") });
  publish({ ".claude-plugin/plugin.json": plugin("tidy") }, { plugins: [former, other] });
  await addMarketplace(shop, plugins.store);
  await install();
  await installMarketplacePlugin("neat", "shop", plugins.store);
  setPluginVariables("tidy@shop", { token: "tidy's", key: "tidy's" }, plugins.store);
  setPluginVariables("neat@shop", { key: "neat's" }, plugins.store);

  publish({}, { plugins: [other], renames: { tidy: "neat" } });
  await updateMarketplace("shop", plugins.store);
  await installMarketplacePlugin("neat", "shop", plugins.store);
  expect(readPluginVariables("neat@shop", plugins.store)).toEqual({ token: "tidy's", key: "neat's" });
  expect(running()).toEqual([]);
});

test("a marketplace is added once, and a left-over folder does not stand in its way", async () => {
  publish(versionOf("1.0.0", "db"));
  plugins.write({ "store/plugins/marketplaces/shop/old": "x" });
  await addMarketplace(`file://${shop}`, plugins.store);
  expect(readPluginRegistry(plugins.store).marketplaces.shop).toMatchObject({ source: shop });
  await expect(addMarketplace(shop, plugins.store)).rejects.toThrow("already registered");
  expect(readdirSync(join(plugins.store, "plugins/marketplaces"))).toEqual(["shop"]);
});

test("a marketplace that holds nothing of use says so, and can still be seen and removed", async () => {
  publish({});
  await addMarketplace(shop, plugins.store);
  git(shop, "rm", "--quiet", "-r", ".claude-plugin");
  plugins.write({ "shop/.claude-plugin": "no folder" });
  commitAll(shop, "broken");
  await updateMarketplace("shop", plugins.store);
  const { marketplaces } = pluginSettingsSnapshot(plugins.store, plugins.folder);
  expect(marketplaces[0]?.error).toContain("The repository has no");
});

test.each<[string, string | null]>([
  ["owner/repo", "https://github.com/owner/repo.git"],
  ["https://github.com/owner/repo/", "https://github.com/owner/repo.git"],
  ["https://Example.test:443/a/../b", "https://example.test/b"],
  ["/srv/plugins", "file:///srv/plugins"],
  ["owner/..repo", null],
  ["http://example.test/a", null],
  ["https://ana:secret@example.test/a", null],
  ["git@example.test:a", null],
  ["--upload-pack=touch", null],
  ["file://host/a", null],
])("the source %s leads to %s", (source, url) => {
  expect(normalizeMarketplaceSource(source)?.url ?? null).toBe(url);
});

test("what a listing may not say is left out, with its reason", () => {
  const local = { source: "url", url: "/srv/a" };
  const entries = ["../a", "/a", "a//b", local, { source: "github", repo: "a/b", sha: "abc1234" }, "./fine"];
  const listed = { name: "shop", plugins: entries.map((source, index) => ({ name: `p${index}`, source })) };
  const read = parseMarketplace(listed, "remote");
  expect(read.marketplace?.plugins.map(({ source }) => source)).toEqual([{ kind: "relative", path: "fine" }]);
  expect(read.marketplace?.skippedReasons.slice(3)).toEqual([
    'entry "p3": a remote marketplace cannot point at a local repository',
    'entry "p4": the pinned commit "abc1234" is abbreviated; a pin needs the full id',
  ]);
  expect(parseMarketplace({ name: "constructor" }, "local")).toMatchObject({ marketplace: null });
});

test("a clone comes to the commit that was asked for, over permitted ways alone", async () => {
  publish(versionOf("1.0.0", "db"));
  const first = git(shop, "rev-parse", "HEAD");
  publish(versionOf("2.0.0", "db"));
  git(shop, "config", "uploadpack.allowAnySHA1InWant", "true");
  expect(await gitClone(shop, join(plugins.folder, "clone"), { sha: first })).toBe(first);
  plugins.write({
    "config/git/config": '[url "ssh://example.test/"]\n\tinsteadOf = https://example.test/\n',
  });
  vi.stubEnv("XDG_CONFIG_HOME", join(plugins.folder, "config"));
  const refused = gitClone("https://example.test/a", join(plugins.folder, "other"));
  await expect(refused).rejects.toThrow('rewrites the address to the "ssh" protocol');
  vi.unstubAllEnvs();
  expect(["-a", "a..b", "a/", "main"].map(validGitRef)).toEqual([false, false, false, true]);
  expect(normalizeGitSource(" /a b ")).toBe(null);
});

test("only the official marketplace, or a copy of it on this machine, gets its name", async () => {
  publish(versionOf("1.0.0", "db"), { name: "claude-plugins-official" });
  plugins.write({ "config/git/config": `[url "file://${shop}"]\n\tinsteadOf = https://example.test/a\n` });
  vi.stubEnv("XDG_CONFIG_HOME", join(plugins.folder, "config"));
  const stranger = addMarketplace("https://example.test/a", plugins.store);
  await expect(stranger).rejects.toThrow("Only the official marketplace");
  expect(await addMarketplace(shop, plugins.store)).toBe("claude-plugins-official");
  vi.unstubAllEnvs();
});

test("a small repository can't fill the disk by naming a large file many times", async () => {
  plugins.write({ "shop/large": "x".repeat(32 * 1024 * 1024) });
  git(shop, "add", "large");
  const blob = git(shop, "rev-parse", ":large");
  for (let copy = 0; copy < 32; copy++) {
    git(shop, "update-index", "--add", "--cacheinfo", `100644,${blob},copy-${copy}`);
  }
  git(shop, "commit", "--quiet", "--message=large");
  const clone = join(plugins.folder, "clone");
  await expect(gitClone(shop, clone)).rejects.toThrow("more than 1024 MB");
  expect(readdirSync(clone)).toEqual([".git"]);
});

test("a repository's own rules don't make its files larger", async () => {
  plugins.write({ "shop/large": "$Id$", "shop/.gitattributes": "* ident" });
  commitAll(shop, "large");
  const clone = join(plugins.folder, "clone");
  await gitClone(shop, clone);
  expect(readFileSync(join(clone, "large"), "utf8")).toBe("$Id$");
});

test("a plugin is copied without its history, and never past its limit", async () => {
  plugins.write({ "a/one": "1234", "a/.git/config": "x", "a/b/two": "12" });
  const [source, target] = [join(plugins.folder, "a"), join(plugins.folder, "copy")];
  await expect(copyPluginTree(source, target, { entries: 9, bytes: 5 })).rejects.toThrow("9 files or 1 MB");
  expect(existsSync(target)).toBe(false);
  await copyPluginTree(source, target);
  expect(readdirSync(target, { recursive: true }).sort()).toEqual(["b", "b/two", "one"]);
});
