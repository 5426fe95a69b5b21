/*
 * Turns a plugin's manifest file into a bounded `PluginManifest`, or into an error text for the
 * person. `readPluginManifest` picks one of two places, reads the file with a size limit and hands
 * the value to `parsePluginManifest`, which takes over only the members it knows. An unusable name
 * refuses the whole manifest, while other unusable texts are dropped or replaced by a fallback.
 * Servers and hooks pass through as `unknown`, so their users have to check them first.
 */
import { lstatSync } from "node:fs";
import { join } from "node:path";
import { t } from "../../../shared/language/ui-language.ts";
import { asArray, asRecord, asString, type JsonRecord, str } from "../../../shared/text/json-values.ts";
import { readBoundedJsonFile } from "../registry/bounded-json.ts";
import { validConfigKey, validPluginName, validPluginVersion } from "../registry/plugin-names.ts";
import { containedPath } from "./contained-path.ts";
import { authorName, boundedString, MAX_STRING_LENGTH, safeText } from "./untrusted-text.ts";

/**
 * The order is a preference: `readPluginManifest` turns to the second place only when nothing
 * exists at the first.
 */
export const MANIFEST_FILES = [
  join(".claude-plugin", "plugin.json"),
  join(".codex-plugin", "plugin.json"),
] as const;
export const MAX_MANIFEST_BYTES = 262_144;
const MAX_TITLE_LENGTH = 200;
const MAX_CATEGORY_LENGTH = 100;
const MAX_CONFIG_FIELDS = 64;
/**
 * Counts for each list separately, and for the server files that are read through `pathList` as
 * well.
 */
export const MAX_COMPONENT_PATHS = 16;
/**
 * Consulted only when the manifest does not say whether a setting is sensitive. It matches
 * anywhere in the key and ignores case, so `API_TOKEN` and `apiKey` both count.
 */
const SENSITIVE_KEY = /token|secret|password|passwd|senha|credential|private|api[_-]?key/i;
/**
 * Manifest members, each with the label that `unsupported` shows. Presence alone counts:
 * `outputStyles: null` still yields "output-styles".
 */
const UNSUPPORTED_MEMBERS = {
  lspServers: "lsp",
  outputStyles: "output-styles",
  apps: "apps",
  interface: "interface",
};

/** A setting that the person fills in for a plugin. */
export interface PluginConfigField {
  key: string;
  title: string;
  description: string;
  sensitive: boolean;
  required: boolean;
  /**
   * A text even if the manifest gives a number or a boolean; absent for a sensitive setting.
   */
  default?: string;
}

/** A plugin's manifest. The revisions of its subagents depend on the order of these members. */
export interface PluginManifest {
  name: string;
  displayName: string;
  version?: string;
  description: string;
  author?: string;
  homepage?: string;
  category?: string;
  /** Not checked here, but where they are used. */
  mcpServers?: unknown;
  hooks?: unknown;
  /**
   * Paths as the manifest writes them. Whether they exist and stay inside the plugin is not
   * checked here.
   */
  skillPaths: string[];
  commandPaths: string[];
  agentPaths: string[];
  userConfig: PluginConfigField[];
  /** Parts of the plugin that are not supported. */
  unsupported: string[];
}

type ManifestRead = { manifest: PluginManifest } | { manifest: null; error: string };

/** Whether a folder looks like a plugin. */
export const hasPluginManifest = (folder: string) =>
  MANIFEST_FILES.some((path) => exists(join(folder, path)));

/** `root` is the plugin's real path. */
export function readPluginManifest(root: string): ManifestRead {
  const [usual, other] = MANIFEST_FILES;
  const usualFile = containedPath(root, usual);
  // `exists` does not follow links, so a link that leads out of the plugin still counts as
  // present. The first place then stays chosen and the error names it, instead of the second
  // manifest silently taking over.
  const path = usualFile || exists(join(root, usual)) ? usual : other;
  const file = path === usual ? usualFile : containedPath(root, other);
  if (!file) {
    return {
      manifest: null,
      error: t(
        `O manifesto ${path} não existe ou está fora do diretório do plugin.`,
        `Manifest ${path} is missing or escapes the plugin directory.`,
      ),
    };
  }
  const read = readBoundedJsonFile(file, MAX_MANIFEST_BYTES);
  if (!read) return { manifest: null, error: t(`O plugin não tem ${path}.`, `The plugin has no ${path}.`) };
  return "error" in read ? { manifest: null, error: read.error } : parsePluginManifest(read.value);
}

export function parsePluginManifest(value: unknown): ManifestRead {
  const record = asRecord(value);
  if (!record) {
    return {
      manifest: null,
      error: t("O manifesto do plugin não é um objeto JSON.", "The plugin manifest is not a JSON object."),
    };
  }
  const name = str(record.name);
  if (!validPluginName(name)) {
    return {
      manifest: null,
      error: t(
        "O nome do plugin precisa ser kebab-case (letras minúsculas, dígitos e hífens).",
        "The plugin name must be kebab-case (lowercase letters, digits and hyphens).",
      ),
    };
  }
  const version = str(record.version);
  const author = authorName(record.author);
  const homepage = httpUrl(record.homepage);
  const category = safeText(record.category, MAX_CATEGORY_LENGTH);
  // This literal fixes the order of the members at run time, so it has to follow the interface.
  // Spreading `false`, "" or `undefined` adds nothing, which leaves an unusable optional member
  // without a key.
  return {
    manifest: {
      name,
      displayName: safeText(record.displayName, MAX_TITLE_LENGTH) ?? name,
      ...(validPluginVersion(version) && { version }),
      description: safeText(record.description) ?? "",
      ...(author && { author }),
      ...(homepage && { homepage }),
      ...(category && { category }),
      ...("mcpServers" in record && { mcpServers: record.mcpServers }),
      ...("hooks" in record && { hooks: record.hooks }),
      skillPaths: pathList(record.skills),
      commandPaths: pathList(record.commands),
      agentPaths: pathList(record.agents),
      userConfig: parseUserConfig(record.userConfig),
      unsupported: Object.entries(UNSUPPORTED_MEMBERS).flatMap(([member, label]) =>
        member in record ? label : [],
      ),
    },
  };
}

/** One path or a list of them. */
export function pathList(value: unknown): string[] {
  // Unusable items go before the cut, so they use up none of the 16 places: `["more", 7]` gives
  // `["more"]`. A value that is neither a text nor a list gives an empty list, and duplicates
  // stay.
  const listed = typeof value === "string" ? [value] : (asArray(value) ?? []);
  return listed.flatMap((path) => boundedString(path) ?? []).slice(0, MAX_COMPONENT_PATHS);
}

function exists(path: string): boolean {
  try {
    return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
  } catch {
    // If the file can't be examined, reading it later reports the reason.
    return true;
  }
}

function httpUrl(value: unknown): string | undefined {
  const text = asString(value);
  // `canParse` comes first because `new URL` throws on a text that it can't parse.
  if (!text || text.length > MAX_STRING_LENGTH || !URL.canParse(text)) return undefined;
  return ["http:", "https:"].includes(new URL(text).protocol) ? text : undefined;
}

function parseUserConfig(value: unknown): PluginConfigField[] {
  // Keys are filtered before the cut, so invalid ones take no place. A setting whose value is not
  // a record is kept, with its key as the title.
  return Object.entries(asRecord(value) ?? {})
    .filter(([key]) => validConfigKey(key))
    .slice(0, MAX_CONFIG_FIELDS)
    .map(([key, field]) => configField(key, asRecord(field) ?? {}));
}

function configField(key: string, field: JsonRecord): PluginConfigField {
  const sensitive = typeof field.sensitive === "boolean" ? field.sensitive : SENSITIVE_KEY.test(key);
  const preset = ["string", "number", "boolean"].includes(typeof field.default)
    ? String(field.default)
    : undefined;
  // A default that is too long is dropped rather than cut, since a shortened value would be a
  // different one. The number 8080 becomes "8080"; a list or an object gives no default.
  const hasDefault = preset !== undefined && preset.length <= MAX_STRING_LENGTH && !sensitive;
  return {
    key,
    title: safeText(field.title, MAX_TITLE_LENGTH) ?? key,
    description: safeText(field.description) ?? "",
    sensitive,
    required: field.required === true,
    ...(hasDefault && { default: preset }),
  };
}
