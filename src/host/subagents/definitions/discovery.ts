/*
 * Collects subagent definitions from project folders, the personal folder, the presets and enabled
 * plugins, and decides which definition a name refers to. One Search object passes through the
 * readers and carries the file and byte counts, the agents found so far and the diagnostics. The
 * readers must run in order of precedence, because withPrecedence lets the first agent of a name
 * win by its position in the found list. Failures while reading a source become diagnostics, so
 * one bad file doesn't end the search. resolveSubagentIdentity repeats the whole search, picks one
 * exact definition and compares revisions to notice changes.
 */
import { existsSync, lstatSync, readdirSync, realpathSync } from "node:fs";
import { dirname, join } from "node:path";
import { t } from "../../../shared/language/ui-language.ts";
import type {
  SubagentDefinition,
  SubagentDiagnostic,
  SubagentDiagnosticCode,
  SubagentDiscovery,
  SubagentIdentity,
  SubagentInfo,
  SubagentSource,
} from "../../../shared/subagents/subagent-definition.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { isWithin } from "../../files/path-containment.ts";
import { inspectPlugin, type PluginInspection } from "../../plugins/package/inspection.ts";
import {
  type PluginRegistryEntry,
  readPluginRegistry,
  sortedPluginEntries,
} from "../../plugins/registry/registry.ts";
import { storeRoot } from "../../state/state-directory.ts";
import { readSubagentText, subagentDirectory } from "../storage.ts";
import { SubagentRevisionError, SubagentValidationError } from "./definition-errors.ts";
import {
  parsePluginSubagentDefinition,
  parseSubagentDefinition,
  subagentInfo,
  subagentRevision,
} from "./definition-file.ts";
import { OVERRIDES_FILE, personalPresetSubagents } from "./preset-overrides.ts";
import { bundledSubagents } from "./presets.ts";
import { subagentProjectDirectories } from "./project-folders.ts";
import type { SubagentDefinitionOptions } from "./validate-definition.ts";

/**
 * Both limits cover one whole search, with project folders, the personal folder and plugins
 * counted together, not folder by folder.
 */
const MAX_FILES = 1024;
const MAX_BYTES = 8_388_608;

/** The state of one search for subagents. */
interface Search {
  readonly options: SubagentDefinitionOptions;
  /**
   * Counts files before they are read, so files that turn out to be invalid use up the limit too.
   */
  files: number;
  bytes: number;
  /**
   * The order of this list is the precedence: an earlier entry hides later ones of the same name.
   */
  readonly found: SubagentInfo[];
  /** Names that a folder defines twice, with that folder. Later definitions of such a name are not used either. */
  readonly blocked: Map<string, string>;
  readonly diagnostics: SubagentDiagnostic[];
  report(path: string, code: SubagentDiagnosticCode, message: string): void;
}

/**
 * All subagents available in a folder: the project's, the person's own, the presets and those of plugins. The first
 * one of a name is used. A damaged file is reported, and the others still work.
 */
export async function discoverSubagents(
  folder: string,
  options: SubagentDefinitionOptions = {},
): Promise<SubagentDiscovery> {
  const { cwd, repoRoot, directories } = subagentProjectDirectories(folder);
  // This is outside any try block, so a store root that doesn't exist rejects the whole search
  // instead of giving a diagnostic.
  const root = realpathSync(options.root ?? storeRoot());
  const search = newSearch(options);
  // The order of directories matters: if two project folders define the same name, the one read
  // first wins.
  for (const directory of directories) {
    readFolder(search, join(directory, ".agents", "agents"), "project", directory);
  }
  readPersonalFolder(search, root);
  addPresets(search, root);
  addPluginAgents(search, root);
  const agents = withPrecedence(search);
  // The list agents keeps hidden definitions too, so that they can be shown with what hides them,
  // while resolved holds just the effective ones.
  return {
    cwd,
    repoRoot,
    agents,
    resolved: agents.filter(({ effective }) => effective),
    diagnostics: search.diagnostics,
  };
}

/** The definition for an identity; throws if it has changed since the person saw it. */
export async function resolveSubagentIdentity(
  folder: string,
  identity: SubagentIdentity,
  options: SubagentDefinitionOptions = {},
): Promise<SubagentInfo> {
  const { agents } = await discoverSubagents(folder, options);
  const { id, source, revision } = identity;
  // Path and plugin id are compared as well as the id, so an agent of the same name from another
  // place isn't taken instead. A hidden definition can also be found here, since effective isn't
  // checked.
  const found = agents.find(
    (agent) =>
      agent.id === id &&
      agent.source.scope === source.scope &&
      agent.source.path === source.path &&
      agent.source.pluginId === source.pluginId,
  );
  if (!found) {
    throw new Error(
      t(
        "A origem do agente não está mais disponível neste diretório de trabalho.",
        "The agent source is no longer available in this working directory.",
      ),
    );
  }
  if (found.revision !== revision) throw new SubagentRevisionError();
  return found;
}

function newSearch(options: SubagentDefinitionOptions): Search {
  const diagnostics: SubagentDiagnostic[] = [];
  return {
    ...{ options, files: 0, bytes: 0, found: [], blocked: new Map(), diagnostics },
    report: (path, code, message) => void diagnostics.push({ path, code, message }),
  };
}

/**
 * Finding the folder can already throw, and that is reported like an unsafe folder, so presets and
 * plugins are still searched.
 */
function readPersonalFolder(search: Search, root: string): void {
  let folder: string;
  try {
    folder = subagentDirectory(root);
  } catch (error) {
    search.report(join(root, "agents"), "unsafe-path", errorMessage(error));
    return;
  }
  readFolder(search, folder, "personal", root);
}

function readFolder(
  search: Search,
  folder: string,
  scope: "project" | "personal",
  allowedRoot: string,
): void {
  // A missing folder is normal and gives no diagnostic.
  if (!existsSync(folder)) return;
  let entries: string[];
  try {
    // The folder must be checked before it is listed, so that nothing is read through a link that
    // leads out of its root.
    assertSafeFolder(folder, scope, allowedRoot);
  } catch (error) {
    search.report(folder, "unsafe-path", errorMessage(error));
    return;
  }
  try {
    entries = readdirSync(folder).filter((entry) => /\.md$/i.test(entry));
  } catch (error) {
    search.report(folder, "read-error", errorMessage(error));
    return;
  }
  const read: SubagentInfo[] = [];
  // Sorting makes the result independent of the order in which the file system lists entries. This
  // also settles which files are left out when a limit is reached.
  for (const entry of entries.sort()) {
    search.files += 1;
    // File 1024 is still read and file 1025 stops the loop. The count isn't reset, so a later
    // folder with Markdown files stops at its first one and reports the limit too.
    if (search.files > MAX_FILES) {
      search.report(folder, "limit", tooManyFiles());
      break;
    }
    const file = join(folder, entry);
    try {
      const text = readContained(folder, file);
      // The size is known only after reading. The file that crosses the limit is dropped, but the
      // ones read before it are kept.
      search.bytes += Buffer.byteLength(text);
      if (search.bytes > MAX_BYTES) {
        search.report(folder, "limit", tooManyBytes());
        break;
      }
      const definition = parseSubagentDefinition(text, search.options);
      read.push(subagentInfo(definition, { scope, path: file }, subagentRevision(text)));
    } catch (error) {
      // An error concerns this file alone, and the loop goes on with the next one.
      search.report(file, "invalid-definition", errorMessage(error));
    }
  }
  // Duplicates can only be judged once the folder has been read, so agents are collected first and
  // added together. This also runs after a limit has ended the loop early.
  addUnique(search, read, (name) => duplicateIn(name, folder), folder);
}

function assertSafeFolder(folder: string, scope: "project" | "personal", allowedRoot: string): void {
  // A linked folder is refused even if its target lies within the root. Both paths are resolved
  // before they are compared, so a link higher up in the path can't hide where the folder really
  // is.
  if (isLink(folder) || !isWithin(realpathSync(allowedRoot), realpathSync(folder))) {
    throw new Error(
      t(
        "O diretório de agentes está fora de sua raiz ou é um link simbólico.",
        "The agent directory escapes its root or is a symbolic link.",
      ),
    );
  }
  // A project folder ends in .agents/agents, so its parent is .agents. The check above would
  // accept a linked .agents whose target is elsewhere in the same project.
  if (scope === "project" && isLink(dirname(folder))) {
    throw new Error(
      t(
        "O diretório .agents do projeto não pode ser um link simbólico.",
        "The project .agents directory must not be a symbolic link.",
      ),
    );
  }
  if (!lstatSync(folder).isDirectory()) {
    throw new Error(t("O local dos agentes não é um diretório.", "The agent location is not a directory."));
  }
}

/**
 * Checks the file before its text is read; the caller turns the error into a diagnostic for this
 * file.
 */
function readContained(folder: string, file: string): string {
  if (isLink(file) || !isWithin(folder, realpathSync(file))) {
    throw new SubagentValidationError(
      t(
        "Os arquivos de agentes devem permanecer em seu diretório e não podem ser links simbólicos.",
        "Agent files must not escape their directory or be symbolic links.",
      ),
    );
  }
  return readSubagentText(file);
}

/**
 * Adds the agents whose name is unique in their place. Of agents with the same name none is used, since either could
 * be meant.
 */
function addUnique(
  search: Search,
  read: readonly SubagentInfo[],
  duplicate: (name: string) => string,
  blockingFolder?: string,
): void {
  for (const agent of read) {
    const { name, source } = agent;
    // The count includes the agent itself, so 1 means unique. If two files both declare "review",
    // both count 2: each is reported and neither is added.
    if (read.filter((other) => other.name === name).length === 1) {
      search.found.push(agent);
      continue;
    }
    search.report(source.path, "duplicate-name", duplicate(name));
    // A name that an earlier source has already supplied stays usable, since that definition wins
    // anyway. Otherwise the name is blocked, so that a later source, such as a preset, doesn't
    // silently take the place of the ambiguous definitions. Plugins pass no folder and so block
    // nothing.
    if (blockingFolder && !search.found.some((known) => known.name === name)) {
      search.blocked.set(name, blockingFolder);
    }
  }
}

function addPresets(search: Search, root: string): void {
  try {
    // The resolved root replaces the one in the options, so overrides are read from the same store
    // as the personal agents.
    search.found.push(...personalPresetSubagents({ ...search.options, root }));
  } catch (error) {
    search.report(join(root, "agents", OVERRIDES_FILE), "invalid-overrides", errorMessage(error));
    // The unreadable file says which presets the person has switched off, so all of them are.
    search.found.push(...bundledSubagents().map((preset) => ({ ...preset, enabled: false })));
  }
}

function addPluginAgents(search: Search, root: string): void {
  try {
    for (const [id, entry] of sortedPluginEntries(readPluginRegistry(root))) {
      if (entry.enabled) addPlugin(search, id, entry);
    }
  } catch (error) {
    // Agents of plugins handled before the error stay in the found list.
    search.report(join(root, "plugins.json"), "invalid-plugins", errorMessage(error));
  }
}

function addPlugin(search: Search, id: string, entry: PluginRegistryEntry): void {
  const contents = inspectPlugin(entry.installPath);
  // An unreadable manifest has no name and so fails this comparison too; its own error then takes
  // the place of the mismatch message.
  if (contents.manifest?.name !== entry.name) {
    const message =
      contents.error ??
      t(
        "O nome do manifesto não corresponde ao plugin instalado.",
        "The manifest name does not match the installed plugin.",
      );
    search.report(entry.installPath, "invalid-plugin", message);
    return;
  }
  // Agent files that the inspection refused are reported, and the remaining agents of the plugin
  // are still read.
  for (const { path, error } of contents.agentErrors) search.report(path, "unsafe-plugin-agent", error);
  const read: SubagentInfo[] = [];
  for (const { file } of contents.agents) {
    search.files += 1;
    // Unlike in a folder, the bytes are checked before reading, so once the limit is reached no
    // further plugin file is opened.
    if (search.files > MAX_FILES || search.bytes >= MAX_BYTES) {
      const message = t(
        "A descoberta de agentes excedeu seus limites de arquivos ou bytes.",
        "Agent discovery exceeded its file or byte limits.",
      );
      search.report(contents.root, "limit", message);
      break;
    }
    try {
      read.push(readPluginAgent(search, id, entry, contents, file));
    } catch (error) {
      search.report(file, "invalid-definition", errorMessage(error));
    }
  }
  addUnique(search, read, (name) =>
    t(
      `Nome de agente duplicado: ${name}. Renomeie uma definição antes de invocar este agente.`,
      `Duplicate agent name: ${name}. Rename one definition before invoking this role.`,
    ),
  );
}

function readPluginAgent(
  search: Search,
  id: string,
  { version, lastUpdated }: PluginRegistryEntry,
  { manifest, root }: PluginInspection,
  file: string,
): SubagentInfo {
  const text = readSubagentText(file);
  search.bytes += Buffer.byteLength(text);
  // The caller reports this throw for the single file. If more files follow, the next pass finds
  // the count over the limit and stops the loop.
  if (search.bytes > MAX_BYTES) throw new Error(tooManyBytes());
  const definition: SubagentDefinition = parsePluginSubagentDefinition(text, search.options);
  const source: SubagentSource = { scope: "plugin", path: file, pluginId: id };
  // A plugin's agent depends on more than its own file.
  const revision = subagentRevision(JSON.stringify({ text, manifest, id, root, version, lastUpdated }));
  // The prefix keeps agents of different plugins apart: "review" from a plugin with the id "tools"
  // becomes "tools:review". The revision covers manifest, version and update time, so updating the
  // plugin makes an earlier identity outdated even if the agent's text is the same.
  return subagentInfo({ ...definition, name: `${id}:${definition.name}` }, source, revision);
}

/**
 * Goes through the agents in the order they were found and marks each one that can't be used under
 * its name. Whether an agent is enabled plays no part, so a disabled definition still hides later
 * ones of its name.
 */
function withPrecedence({ found, blocked }: Search): SubagentInfo[] {
  const winners = new Map<string, SubagentInfo>();
  return found.map((agent) => {
    const { name } = agent;
    const winner = winners.get(name);
    const folder = blocked.get(name);
    if (!winner && folder === undefined) {
      winners.set(name, agent);
      return agent;
    }
    // Without a winner the name is blocked. No single definition is responsible then, so a made-up
    // identity points to the folder with the duplicates.
    const shadowedBy = winner
      ? { id: winner.id, name, source: winner.source }
      : { id: `invalid:${folder}`, name, source: { scope: "project", path: folder ?? "" } as const };
    return { ...agent, effective: false, shadowedBy };
  });
}

/**
 * Uses lstat because stat would follow the link and describe its target. It throws if nothing
 * exists at the path.
 */
const isLink = (path: string) => lstatSync(path).isSymbolicLink();

const tooManyFiles = () =>
  t(
    `A descoberta de agentes excedeu ${MAX_FILES} arquivos Markdown.`,
    `Agent discovery exceeded ${MAX_FILES} Markdown files.`,
  );

const tooManyBytes = () => t("A descoberta de agentes excedeu 8 MiB.", "Agent discovery exceeded 8 MiB.");

const duplicateIn = (name: string, folder: string) =>
  t(
    `Nome de agente duplicado, ${name}, em ${folder}. Renomeie uma definição antes de invocar este agente.`,
    `Duplicate agent name ${name} in ${folder}. Rename one definition before invoking this role.`,
  );
