/*
 * Reads the harness's two YAML files strictly: one with general settings, one with providers and
 * their models. Both are flattened to dotted names and checked against tables of known settings,
 * so an unknown, missing or mistyped setting throws instead of being ignored. Only a few values go
 * into the results; the others are just checked. To allow a new setting, add it to its table
 * first.
 */
import { readFileSync } from "node:fs";
import type { HistoryForm } from "../models/history.ts";
import { readYaml, type YamlMap, type YamlValue } from "./yaml.ts";

type Api = "openai-responses" | "openai-completions" | "anthropic-messages";

/**
 * `readModels` fills in what the file says and starts both sets empty. The rest is learned while
 * the process runs, so a model is changed in place and must be shared, not copied, for the
 * knowledge to last.
 */
export interface Model extends HistoryForm {
  provider: string;
  id: string;
  api: Api;
  baseUrl: string;
  /** The environment variable with the provider's key; undefined for a provider without one. */
  keyName: string | undefined;
  contextWindow: number;
  maxTokens: number;
  input: string[];
  efforts: string[];
  /** These are learned from refusals of the server. */
  otherLimitName?: boolean;
  thoughts?: "all" | "none";
  /** Whether it has thought. Many models do even if the person has chosen no levels for them. */
  thinks?: boolean;
  /** Whether the server expects an answer between the results of tools and the person's next message. */
  answersResults?: boolean;
  /** How many pictures a request may have. */
  mostPictures?: number;
  /** The optional parts of a request that the server doesn't accept. */
  leftOut: Set<string>;
  /** The tools that are offered without their schema. */
  simpleTools: Set<string>;
  /** The number of characters that a tool's description may have. */
  longestDescription?: number;
}

export interface Config {
  /** The tools whose calls always need approval. */
  promptedTools: Set<string>;
  /** Native tools that the configuration disables. */
  switchedOff: Set<string>;
}

/**
 * "texts" is a list of strings; the other kinds are single values.
 */
type Kind = "text" | "flag" | "number" | "texts";

/** All settings allowed in config.yml; those ending in "?" may be absent. */
const SETTINGS: Record<string, Kind> = {
  enabledModels: "texts",
  disabledProviders: "texts",
  "modelRoles.vision?": "text",
  extensions: "texts",
  "startup.quiet": "flag",
  "startup.setupWizard": "flag",
  "startup.checkUpdate": "flag",
  "startup.changelogMode": "text",
  "marketplace.autoUpdate": "text",
  "dev.autoqa": "flag",
  "dev.autoqaConsent": "text",
  "mcp.enableProjectConfig": "flag",
  "mcp.notifications": "flag",
  "lsp.enabled": "flag",
  "lsp.shared": "flag",
  "async.enabled": "flag",
  "bash.autoBackground.enabled": "flag",
  "memory.backend": "text",
  "advisor.enabled": "flag",
  "prewalk.enabled": "flag",
  "autolearn.enabled": "flag",
  "tools.xdev": "flag",
  "ask.enabled": "flag",
  "astGrep.enabled": "flag",
  "astEdit.enabled?": "flag",
  "inspect_image.mode?": "text",
};

/**
 * `models` isn't listed, since `readModels` takes it out before the check.
 */
const PROVIDER_SETTINGS: Record<string, Kind> = {
  baseUrl: "text",
  api: "text",
  "apiKey?": "text",
  "auth?": "text",
  authHeader: "flag",
};

/**
 * `name` and `thinking.mode` are checked but don't become part of a Model.
 */
const MODEL_SETTINGS: Record<string, Kind> = {
  id: "text",
  name: "text",
  contextWindow: "number",
  maxTokens: "number",
  "input?": "texts",
  "thinking.mode?": "text",
  "thinking.efforts?": "texts",
};

/**
 * Maps a tool's name to the setting that can disable it. Each setting must also be in SETTINGS, or
 * the check refuses a file that uses it.
 */
const SWITCHES: Record<string, string> = {
  ask: "ask.enabled",
  lsp: "lsp.enabled",
  ast_grep: "astGrep.enabled",
  ast_edit: "astEdit.enabled",
  inspect_image: "inspect_image.mode",
};

export function readConfig(file: string, provider: string): Config {
  const document = asMap(readYaml(readFileSync(file, "utf8")), "the document");
  const tools = document.tools === undefined ? {} : asMap(document.tools, "tools");
  const approval = tools.approval === undefined ? {} : asMap(tools.approval, "tools.approval");
  // Approval can only be demanded here: a value other than "prompt" throws.
  for (const [tool, wanted] of Object.entries(approval)) {
    if (wanted !== "prompt") throw new Error(`tools.approval.${tool} must be prompt`);
  }
  // The names under `approval` are tools, which no table can list, so they are taken out before
  // the check for unknown settings.
  const { approval: _, ...otherTools } = tools;
  const settings = checkSettings({ ...document, tools: otherTools }, SETTINGS);
  if (!(settings.enabledModels as string[]).includes(`${provider}/*`)) {
    throw new Error(`enabledModels does not list ${provider}/*`);
  }
  // A switch is off with `false` or, for settings that are texts, with "off". An optional setting
  // that is absent is undefined, so its tool stays on.
  return {
    promptedTools: new Set(Object.keys(approval)),
    switchedOff: new Set(
      Object.entries(SWITCHES).flatMap(([tool, setting]) =>
        settings[setting] === false || settings[setting] === "off" ? [tool] : [],
      ),
    ),
  };
}

export function readModels(file: string): Model[] {
  const document = asMap(readYaml(readFileSync(file, "utf8")), "the document");
  const { providers, ...others } = document;
  // Undefined if `providers` is the only key; otherwise the first other key is reported.
  const [unknown] = Object.keys(others);
  if (unknown) throw new Error(`${unknown} is no known setting`);
  return Object.entries(asMap(providers, "providers")).flatMap(([provider, value]) => {
    const { models, ...rest } = asMap(value, provider);
    const settings = checkSettings(rest, PROVIDER_SETTINGS, `${provider}.`);
    const keyName = settings.apiKey as string | undefined;
    if (!isApi(settings.api)) throw new Error(`${provider}.api must name one of the three protocols`);
    // Two combinations pass: a key with `authHeader: true` and an `auth` other than "none" or
    // absent, or no key with `authHeader: false` and `auth: none`. For example, a key together
    // with `authHeader: false` fails the first condition.
    if (
      settings.authHeader !== (keyName !== undefined) ||
      (settings.auth === "none") === settings.authHeader
    ) {
      throw new Error(`${provider}: apiKey, auth and authHeader contradict each other`);
    }
    const api = settings.api;
    if (!Array.isArray(models)) throw new Error(`${provider}.models must be a list`);
    return models.map((entry): Model => {
      const model = checkSettings(asMap(entry, `${provider}.models`), MODEL_SETTINGS, `${provider}.models.`);
      // The kinds are already checked, so the conversions here satisfy the type checker and change
      // no value. Without `input` a model takes text only, and without efforts its list is empty.
      // Each model gets sets of its own, so what one learns doesn't affect another.
      return {
        provider,
        id: String(model.id),
        api,
        baseUrl: String(settings.baseUrl),
        keyName,
        contextWindow: Number(model.contextWindow),
        maxTokens: Number(model.maxTokens),
        input: (model.input as string[] | undefined) ?? ["text"],
        efforts: (model["thinking.efforts"] as string[] | undefined) ?? [],
        leftOut: new Set(),
        simpleTools: new Set(),
      };
    });
  });
}

function isApi(value: unknown): value is Api {
  return value === "openai-responses" || value === "openai-completions" || value === "anthropic-messages";
}

/** Returns the settings by their dotted names; throws for an unknown name or a wrong type. */
function checkSettings(map: YamlMap, known: Record<string, Kind>, prefix = ""): YamlMap {
  const found: YamlMap = {};
  // The prefix is left out here, as the tables hold names without it; it serves only the error
  // messages.
  flatten(map, "", found);
  // Drops the "?" that marks optional names. A Map has no inherited keys, so a setting called
  // "constructor" is unknown like any other.
  const kinds = new Map(Object.entries(known).map(([name, kind]) => [name.replace("?", ""), kind]));
  for (const [name, value] of Object.entries(found)) {
    const kind = kinds.get(name);
    if (!kind) throw new Error(`${prefix}${name} is no known setting`);
    if (!isKind(value, kind)) throw new Error(`${prefix}${name} must be a ${kind}`);
  }
  // Runs over the table, not the file, because a missing setting leaves no trace in `found`.
  for (const name of Object.keys(known)) {
    if (!name.endsWith("?") && !(name in found)) throw new Error(`${prefix}${name} is missing`);
  }
  return found;
}

/**
 * Writes each value that isn't a map into `into` under its full path: `{ startup: { quiet: true }
 * }` gives "startup.quiet" with true. Lists stay whole. An empty map adds nothing, so required
 * settings below it are reported as missing.
 */
function flatten(map: YamlMap, prefix: string, into: YamlMap): void {
  for (const [name, value] of Object.entries(map)) {
    if (typeof value === "object" && !Array.isArray(value)) flatten(value, `${prefix}${name}.`, into);
    else into[prefix + name] = value;
  }
}

function isKind(value: YamlValue, kind: Kind): boolean {
  // An empty list passes.
  if (kind === "texts") return Array.isArray(value) && value.every((item) => typeof item === "string");
  return typeof value === { text: "string", flag: "boolean", number: "number" }[kind];
}

function asMap(value: YamlValue | undefined, name: string): YamlMap {
  // `typeof` gives "object" for lists too, hence the second condition. An absent value throws as
  // well, so callers with an optional map test for undefined first.
  if (typeof value !== "object" || Array.isArray(value)) throw new Error(`${name} must be a map`);
  return value;
}
