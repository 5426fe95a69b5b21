/*
 * Checks how the registry treats files that are damaged, moved, of another version or full. Each
 * test writes plugins.json directly, bypassing the registry's own checks, and then goes through
 * the public functions to see what is kept, rewritten or refused.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import { PluginFolder } from "../plugin.fixture.ts";
import { pluginsFile } from "./plugin-folders.ts";
import { readPluginRegistry, sortedPluginEntries, updatePluginRegistry } from "./registry.ts";

// The last test compares the text of error messages, which depends on the language.
setLanguage("en");
let plugins: PluginFolder;
beforeEach(() => {
  plugins = new PluginFolder();
});

const store = (value: unknown) => writeFileSync(pluginsFile(plugins.store), JSON.stringify(value));
const plugin = { installPath: "/a", version: "1" };

test("a damaged entry is left out, the rest stays and is written back", () => {
  store({
    version: 1,
    marketplaces: {
      local: { source: "a", installLocation: "b" },
      shop: { source: "a", installLocation: "b" },
    },
    plugins: {
      "b@alpha": { ...plugin, enabled: "true", adopted: "yes", config: { "a-b": "1", ok: "" } },
      "a@beta": { ...plugin, enabled: true, servers: { db: { enabled: true, entryHash: "ABCDEF12" } } },
      "a@alpha": plugin,
      "a@b@c": plugin,
      "c@alpha": { ...plugin, version: "1.0 beta" },
    },
  });
  // Answering true forces a write although nothing was altered, so the cleaned content replaces
  // the damaged file.
  const registry = updatePluginRegistry(plugins.store, () => true);
  // "a@b@c" and the version with a space are gone. "a@beta" comes last because the marketplace is
  // compared before the name.
  expect(sortedPluginEntries(registry).map(([id]) => id)).toEqual(["a@alpha", "b@alpha", "a@beta"]);
  // The text "true" doesn't enable a plugin and "yes" doesn't mark it as adopted. The key "a-b" is
  // dropped, while the empty value of "ok" is kept.
  expect(registry.plugins["b@alpha"]).toEqual({
    ...{ name: "b", marketplace: "alpha", ...plugin, installedAt: "", lastUpdated: "" },
    ...{ enabled: false, config: { ok: "" } },
  });
  // The digest has capital letters, so the decision is dropped but the plugin stays.
  expect(registry.plugins["a@beta"]?.servers).toEqual({});
  // "local" is reserved and can't be a registered marketplace.
  expect(Object.keys(registry.marketplaces)).toEqual(["shop"]);
  expect(readPluginRegistry(plugins.store)).toEqual(registry);
});

test("plugins and marketplaces are found again after the state folder has moved", () => {
  const [clone, copy] = ["plugins/marketplaces/shop", "plugins/cache/shop/a/1"];
  for (const folder of [clone, copy]) mkdirSync(join(plugins.store, folder), { recursive: true });
  store({
    version: 1,
    marketplaces: { shop: { source: "a", installLocation: `/home/former/state/${clone}` } },
    plugins: { "a@shop": { ...plugin, installPath: `/home/former/state/${copy}` } },
  });
  // Reading alone corrects the paths; no update is needed.
  const registry = readPluginRegistry(plugins.store);
  expect(registry.marketplaces.shop?.installLocation).toBe(join(plugins.store, clone));
  expect(registry.plugins["a@shop"]?.installPath).toBe(join(plugins.store, copy));
});

test("a file that cannot be understood is told, and never written over", () => {
  store({ version: 2 });
  const problem = `The plugin registry file contains invalid data. (${pluginsFile(plugins.store)})`;
  expect(() => updatePluginRegistry(plugins.store, () => true)).toThrow(problem);
  expect(readFileSync(pluginsFile(plugins.store), "utf8")).toBe('{"version":2}');
  // Exactly 64 plugins are still allowed, so the file itself reads without an error.
  const many = Object.fromEntries(Array.from({ length: 64 }, (_, index) => [`p${index}@shop`, plugin]));
  store({ version: 1, plugins: many });
  const add = () =>
    updatePluginRegistry(plugins.store, (registry) => {
      // Makes 65 entries in memory. Only the number of keys matters here, so the copied name and
      // marketplace may disagree with the id.
      registry.plugins["one@more"] = { ...registry.plugins["p1@shop"] } as never;
    });
  expect(add).toThrow("At most 64 plugins can be installed.");
});
