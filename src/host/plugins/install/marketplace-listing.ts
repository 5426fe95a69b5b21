import { lstatSync, realpathSync } from "node:fs";
import { join } from "node:path";
import { t } from "../../../shared/language/ui-language.ts";
import { asArray, asRecord, asString, str } from "../../../shared/text/json-values.ts";
import { UNSAFE_TEXT } from "../../../shared/text/unsafe-text.ts";
import { containedPath } from "../package/contained-path.ts";
import { authorName, isPlain, safeText } from "../package/untrusted-text.ts";
import { readBoundedJsonFile } from "../registry/bounded-json.ts";
import {
  OFFICIAL_MARKETPLACE_SOURCE,
  validMarketplaceName,
  validPluginName,
  validPluginVersion,
} from "../registry/plugin-names.ts";
import { MAX_SOURCE_LENGTH, normalizeGitSource, validGitRef, validGitSha } from "./git-clone.ts";

const MARKETPLACE_FILE = join(".claude-plugin", "marketplace.json");
const MAX_MARKETPLACE_BYTES = 2 * 1024 * 1024;
export const MAX_MARKETPLACE_ENTRIES = 500;
const MAX_SKIPPED_REASONS = 32;
const MAX_CATEGORY_LENGTH = 100;
const MAX_PATH_LENGTH = 1024;
const MAX_FORMER_NAME_LENGTH = 100;
const GITHUB_REPO = /^[A-Za-z0-9_.-]{1,100}\/[A-Za-z0-9_.-]{1,100}$/;
const GITHUB = "https://github.com";

/** Only a marketplace from this machine may point at repositories on it. */
type MarketplaceOrigin = "local" | "remote";

export type PluginSource =
  | { kind: "relative"; path: string }
  | { kind: "url"; url: string; sha?: string }
  | { kind: "git-subdir"; url: string; path: string; ref?: string; sha?: string }
  | { kind: "github"; repo: string; url: string };

interface MarketplacePlugin {
  name: string;
  description: string;
  author?: string;
  category?: string;
  homepage?: string;
  version?: string;
  source: PluginSource;
}

export interface Marketplace {
  name: string;
  description: string;
  owner: string;
  /** From a plugin's former name to its present one. */
  renames: ReadonlyMap<string, string>;
  plugins: MarketplacePlugin[];
  /** How many entries can't be used, and why the first one can't. */
  skipped: number;
  skippedReasons: string[];
}

export type MarketplaceRead = { marketplace: Marketplace } | { marketplace: null; error: string };

/** The address of a marketplace, and how its source is shown; null when it is no valid source. */
export function normalizeMarketplaceSource(source: string): { url: string; display: string } | null {
  const text = source.trim();
  if (text === "" || text.length > MAX_SOURCE_LENGTH) return null;
  const onGithub = text.startsWith(`${GITHUB}/`)
    ? text.slice(GITHUB.length + 1).replace(/(?:\.git)?\/?$/, "")
    : text;
  if (GITHUB_REPO.test(onGithub) && !onGithub.includes("..")) {
    return { url: githubAddress(onGithub), display: onGithub };
  }
  const url = normalizeGitSource(text);
  return url ? { url, display: url.replace(/^file:\/\//, "") } : null;
}

export const isOfficialSource = (source: string) =>
  normalizeMarketplaceSource(source)?.display === OFFICIAL_MARKETPLACE_SOURCE;

export const marketplaceOrigin = (source: string): MarketplaceOrigin =>
  normalizeMarketplaceSource(source)?.url.startsWith("file://") ? "local" : "remote";

/** Reads the listing in the clone of a marketplace. */
export function readMarketplace(folder: string, origin: MarketplaceOrigin): MarketplaceRead {
  const missing = () => ({
    marketplace: null,
    error: t(`O repositório não tem ${MARKETPLACE_FILE}.`, `The repository has no ${MARKETPLACE_FILE}.`),
  });
  let root: string;
  try {
    root = realpathSync(folder);
  } catch {
    return missing();
  }
  if ([join(root, ".claude-plugin"), join(root, MARKETPLACE_FILE)].some(isLink)) {
    return {
      marketplace: null,
      error: t(
        `O arquivo ${MARKETPLACE_FILE} é um link simbólico e não é aceito.`,
        `The file ${MARKETPLACE_FILE} is a symbolic link and is not accepted.`,
      ),
    };
  }
  const file = containedPath(root, MARKETPLACE_FILE);
  const read = file && readBoundedJsonFile(file, MAX_MARKETPLACE_BYTES);
  if (!read) return missing();
  return "error" in read ? { marketplace: null, error: read.error } : parseMarketplace(read.value, origin);
}

/** Former names lead to the plugin as well. */
export function findMarketplacePlugin({ renames, plugins }: Marketplace, name: string) {
  const current = renames.get(name) ?? name;
  return plugins.find((plugin) => plugin.name === current);
}

function isLink(path: string): boolean {
  try {
    return lstatSync(path).isSymbolicLink();
  } catch {
    // Reading it later reports that it is missing.
    return false;
  }
}

export function parseMarketplace(value: unknown, origin: MarketplaceOrigin): MarketplaceRead {
  const record = asRecord(value);
  if (!record) {
    const error = t("O marketplace.json não é um objeto JSON.", "The marketplace.json is not a JSON object.");
    return { marketplace: null, error };
  }
  const name = str(record.name);
  if (!validMarketplaceName(name)) {
    const error = t(
      'O nome do marketplace precisa ser kebab-case e não pode ser "claude-code" nem "local".',
      'The marketplace name must be kebab-case and cannot be "claude-code" or "local".',
    );
    return { marketplace: null, error };
  }
  const plugins = new Map<string, MarketplacePlugin>();
  const reasons: string[] = [];
  for (const item of asArray(record.plugins) ?? []) {
    const plugin = parsePlugin(item, origin);
    if (typeof plugin === "string") reasons.push(plugin);
    else if (plugins.has(plugin.name)) {
      reasons.push(entryProblem(plugin.name, t("nome repetido", "duplicate name")));
    } else if (plugins.size >= MAX_MARKETPLACE_ENTRIES) {
      const past = t(
        `além do limite de ${MAX_MARKETPLACE_ENTRIES} entradas`,
        `past the ${MAX_MARKETPLACE_ENTRIES}-entry limit`,
      );
      reasons.push(entryProblem(plugin.name, past));
    } else plugins.set(plugin.name, plugin);
  }
  return {
    marketplace: {
      name,
      description: safeText(record.description) ?? "",
      owner: authorName(record.owner) ?? "",
      renames: parseRenames(record.renames),
      plugins: [...plugins.values()],
      skipped: reasons.length,
      skippedReasons: reasons.slice(0, MAX_SKIPPED_REASONS),
    },
  };
}

function parseRenames(value: unknown): Map<string, string> {
  const renames = Object.entries(asRecord(value) ?? {}).flatMap(([former, current]): [string, string][] =>
    validPluginName(str(current)) && isPlain(former, MAX_FORMER_NAME_LENGTH) ? [[former, str(current)]] : [],
  );
  return new Map(renames);
}

const entryProblem = (name: string, reason: string) =>
  t(`entrada "${name}": ${reason}`, `entry "${name}": ${reason}`);

/** The plugin, or the reason why the entry is left out. */
function parsePlugin(value: unknown, origin: MarketplaceOrigin): MarketplacePlugin | string {
  const record = asRecord(value);
  const name = str(record?.name);
  if (!record || !validPluginName(name)) {
    return t("entrada sem um nome kebab-case", "entry without a kebab-case name");
  }
  const source = parseSource(record.source, origin);
  if (typeof source === "string") return entryProblem(name, source);
  const author = authorName(record.author);
  const category = safeText(record.category, MAX_CATEGORY_LENGTH);
  const homepage = httpsUrl(record.homepage);
  const version = str(record.version);
  return {
    name,
    description: safeText(record.description) ?? "",
    ...(author && { author }),
    ...(category && { category }),
    ...(homepage && { homepage }),
    ...(validPluginVersion(version) && { version }),
    source,
  };
}

function parseSource(value: unknown, origin: MarketplaceOrigin): PluginSource | string {
  const invalid = t("a origem é inválida", "the source is invalid");
  if (typeof value === "string") {
    const path = relativeSourcePath(value);
    return path ? { kind: "relative", path } : invalid;
  }
  const record = asRecord(value);
  const kind = asString(record?.source);
  if (!record || !kind) return invalid;
  const sha = asString(record.sha) ?? undefined;
  if (sha !== undefined && !validGitSha(sha)) {
    return /^[0-9a-f]{4,63}$/.test(sha)
      ? t(
          `o commit fixado "${sha}" é abreviado; a fixação precisa do id completo`,
          `the pinned commit "${sha}" is abbreviated; a pin needs the full id`,
        )
      : t("o commit fixado é inválido", "the pinned commit is invalid");
  }
  const pinned = sha === undefined ? {} : { sha };
  if (kind === "github") {
    const repo = str(record.repo);
    return GITHUB_REPO.test(repo) ? { kind, repo, url: githubAddress(repo) } : invalid;
  }
  if (kind !== "url" && kind !== "git-subdir") return invalid;
  const path = kind === "url" ? "" : relativeSourcePath(str(record.path));
  const ref = kind === "url" ? undefined : (asString(record.ref) ?? undefined);
  if (path === null || (ref !== undefined && !validGitRef(ref))) return invalid;
  const url = normalizeGitSource(str(record.url));
  if (!url) {
    return t(
      "a origem não é uma URL https nem um repositório local",
      "the source is not an https URL or a local repository",
    );
  }
  if (url.startsWith("file://") && origin === "remote") {
    return t(
      "um marketplace remoto não pode apontar para um repositório local",
      "a remote marketplace cannot point at a local repository",
    );
  }
  return kind === "url"
    ? { kind, url, ...pinned }
    : { kind, url, path, ...(ref !== undefined && { ref }), ...pinned };
}

const githubAddress = (repo: string) => `${GITHUB}/${repo}.git`;

/** The path with "/" as separator; null when it could lead out of the folder. */
function relativeSourcePath(value: string): string | null {
  const path = value.replace(/^\.\//, "");
  if (path.length > MAX_PATH_LENGTH || /^\/|^[A-Za-z]:/.test(path)) return null;
  const parts = path.split(/[/\\]/);
  const isSound = parts.every((part) => !["", ".", ".."].includes(part) && !UNSAFE_TEXT.test(part));
  return isSound ? parts.join("/") : null;
}

function httpsUrl(value: unknown): string | undefined {
  const text = str(value);
  if (text.length > MAX_SOURCE_LENGTH || !URL.canParse(text)) return undefined;
  const url = new URL(text);
  return url.protocol === "https:" && !url.username && !url.password ? text : undefined;
}
