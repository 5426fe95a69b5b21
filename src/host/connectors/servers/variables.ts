import type { McpServerEntry } from "../../../shared/connectors/server-entry.ts";
import { withoutInvisible } from "../../gateway/entered-key.ts";
import { stringRecord } from "./server-entry.ts";

/** The name of a variable: one word, or two with a dot between them. */
const NAME = "[A-Za-z_][A-Za-z0-9_]*(?:\\.[A-Za-z_][A-Za-z0-9_-]*)?";
const REFERENCE = new RegExp(`\\$\\{(${NAME})(?::-([^}]*))?\\}`, "g");
export const VARIABLE_NAME = new RegExp(`^${NAME}$`);

/** Comes before the name of a plugin's setting that the person has filled in. */
const USER_CONFIG_PREFIX = "user_config.";

/** Where the values of variables come from. */
interface VariableSources {
  variables?: Readonly<Record<string, string>>;
  env?: Readonly<Record<string, string | undefined>>;
  userConfig?: Readonly<Record<string, string>>;
  pluginRoot?: string;
  dataDir?: string;
  projectDir?: string;
}

export interface SubstitutedEntry {
  entry: McpServerEntry;
  /** The variables without a value. */
  missing: string[];
  /** Whether the agent would still find a reference, also one that came with a value. */
  unresolved: boolean;
}

export function referencedVariables(text: string): string[] {
  return [...new Set([...text.matchAll(REFERENCE)].map(([, name = ""]) => name))];
}

/** The name of the plugin's setting, or of the variable, that a reference means. */
export const settingOf = (name: string) =>
  name.startsWith(USER_CONFIG_PREFIX) ? name.slice(USER_CONFIG_PREFIX.length) : name;

/**
 * Puts a plugin's defaults in place of references to its settings, unless that makes up another reference: nobody would
 * have asked the person whether that value may go there.
 */
export function withDefaults(text: string, defaults: Readonly<Record<string, string>>): string {
  const filled = text.replace(
    REFERENCE,
    (reference, name: string) => valueIn(defaults, settingOf(name)) ?? reference,
  );
  const known = referencedVariables(text);
  return referencedVariables(filled).every((name) => known.includes(name)) ? filled : text;
}

/**
 * Replaces references by their values. References inside a value stay as they are. What is sent to an address loses
 * invisible characters, which come along when one copies a token.
 */
export function substituteEntry(entry: McpServerEntry, sources: VariableSources): SubstitutedEntry {
  const missing = new Set<string>();
  const fill = (text: string) => {
    const { value, missing: names } = substituteVariables(text, sources);
    for (const name of names) missing.add(name);
    return value;
  };
  const fillSent = (text: string) => withoutInvisible(fill(text));
  const fillRecord = (record: Record<string, string>, fillOne = fill) =>
    Object.fromEntries(Object.entries(record).map(([name, text]) => [name, fillOne(text)]));
  const { url, command, cwd, args, env, headers } = entry;
  const filled: McpServerEntry = {
    ...entry,
    ...(url !== undefined && { url: fillSent(url) }),
    ...(command !== undefined && { command: fill(command) }),
    ...(cwd !== undefined && { cwd: fill(cwd) }),
    ...(args && { args: args.map(fill) }),
    ...(env && { env: fillRecord(env) }),
    ...(headers && { headers: fillRecord(headers, fillSent) }),
  };
  const unresolved = entryTexts(filled).some((text) => text.includes("${"));
  return { entry: filled, missing: [...missing], unresolved };
}

function substituteVariables(text: string, sources: VariableSources): { value: string; missing: string[] } {
  const missing = new Set<string>();
  const value = text.replace(REFERENCE, (reference, name: string, fallback: string | undefined) => {
    const found = lookup(name, sources) ?? fallback;
    if (found === undefined) missing.add(name);
    return found ?? reference;
  });
  return { value, missing: [...missing] };
}

function lookup(name: string, sources: VariableSources): string | undefined {
  const { variables = {}, env = {}, userConfig = {}, pluginRoot, dataDir, projectDir } = sources;
  if (name === "CLAUDE_PLUGIN_ROOT") return pluginRoot;
  if (name === "CLAUDE_PLUGIN_DATA") return dataDir;
  if (name === "CLAUDE_PROJECT_DIR") return projectDir;
  if (name.startsWith(USER_CONFIG_PREFIX)) {
    const key = name.slice(USER_CONFIG_PREFIX.length);
    return valueIn(userConfig, key) ?? valueIn(variables, key);
  }
  return valueIn(variables, name) ?? valueIn(env, name);
}

/** An empty value counts as none. */
function valueIn(record: Readonly<Record<string, string | undefined>>, name: string): string | undefined {
  return (Object.hasOwn(record, name) && record[name]) || undefined;
}

function entryTexts({ url, command, cwd, args = [], env, headers }: McpServerEntry): string[] {
  const single = [url, command, cwd].filter((text) => text !== undefined);
  return [...single, ...args, ...Object.values(stringRecord(env)), ...Object.values(stringRecord(headers))];
}
