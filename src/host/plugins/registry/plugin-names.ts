/*
 * Decides which texts may serve as plugin names, marketplace names, versions and setting keys, and
 * joins or splits ids of the form "name@marketplace". The patterns admit no slash, and names that
 * are forbidden as JSON keys are refused separately.
 */
import { FORBIDDEN_JSON_KEYS } from "../../state/json-file.ts";

// Names of plugins and their parts, which become keys and names of folders.

const PLUGIN_NAME = /^[a-z0-9][a-z0-9-]{0,63}$/;
/**
 * The first character must be a letter or digit, so ".." can't become a folder name. "1.0 beta"
 * fails because of the space.
 */
const PLUGIN_VERSION = /^[A-Za-z0-9][A-Za-z0-9._+-]{0,63}$/;
const CONFIG_KEY = /^[A-Za-z_][A-Za-z0-9_]{0,63}$/;

/** Plugins installed by another agent on this machine are registered under this marketplace. */
export const CLAUDE_CODE_MARKETPLACE = "claude-code";
export const LOCAL_MARKETPLACE = "local";
const RESERVED_MARKETPLACE_NAMES: readonly string[] = [CLAUDE_CODE_MARKETPLACE, LOCAL_MARKETPLACE];

export const OFFICIAL_MARKETPLACE_NAME = "claude-plugins-official";
export const OFFICIAL_MARKETPLACE_SOURCE = "anthropics/claude-plugins-official";

export const validPluginName = (name: string) =>
  PLUGIN_NAME.test(name) && !FORBIDDEN_JSON_KEYS.includes(name);
/**
 * For marketplaces that a person adds. Ids are parsed with `validPluginName` instead, so that
 * "x@claude-code" remains a valid plugin id.
 */
export const validMarketplaceName = (name: string) =>
  validPluginName(name) && !RESERVED_MARKETPLACE_NAMES.includes(name);
export const validPluginVersion = (version: string) => PLUGIN_VERSION.test(version);
export const validConfigKey = (key: string) => CONFIG_KEY.test(key) && !FORBIDDEN_JSON_KEYS.includes(key);

export const pluginId = (name: string, marketplace: string) => `${name}@${marketplace}`;

export function parsePluginId(id: string): { name: string; marketplace: string } | null {
  // Splits at the first "@". "a@b@c" gives the marketplace "b@c", which is invalid, and an id
  // without "@" gives -1 and so null.
  const at = id.indexOf("@");
  const name = id.slice(0, Math.max(0, at));
  const marketplace = id.slice(at + 1);
  return at > 0 && validPluginName(name) && validPluginName(marketplace) ? { name, marketplace } : null;
}
