/*
 * Gathers all that a plugin's folder declares into one result, with faults as data next to the
 * parts that could be read. The folder is resolved to its real path first, since the checks that
 * keep paths inside the plugin compare against it. The manifest is read next, because the other
 * readers take their extra paths and declarations from it. Without a manifest, servers, skills and
 * commands are still looked for, but agents and hooks stay empty.
 */
import { existsSync, realpathSync } from "node:fs";
import { join } from "node:path";
import type { McpServerEntry } from "../../../shared/connectors/server-entry.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { inspectHookDeclarations } from "../../hooks/declarations.ts";
import type { HookDeclaration } from "../../hooks/hook-declaration.ts";
import {
  type PluginAgents,
  type PluginFile,
  pluginAgents,
  pluginCommands,
  pluginSkillNames,
  pluginSkillRoots,
} from "./component-files.ts";
import { type PluginManifest, readPluginManifest } from "./manifest.ts";
import { readServerDeclarations, type ServerProblem } from "./server-declarations.ts";

/** Parts of plugins that are not supported. */
const UNSUPPORTED_FOLDERS = ["output-styles", "themes", "monitors", "bin"];

/** The content of a plugin and its faults. Without a manifest the plugin can't be used. */
export interface PluginInspection extends PluginAgents {
  /** The plugin's real path. */
  root: string;
  manifest: PluginManifest | null;
  /** Why the manifest is missing or invalid. */
  error?: string;
  servers: ReadonlyMap<string, McpServerEntry>;
  serverErrors: ServerProblem[];
  /**
   * Real paths of the folders that hold skills; `skills` has the names found in them, each once.
   */
  skillRoots: string[];
  skills: string[];
  commands: PluginFile[];
  hooks: HookDeclaration[];
  hookErrors: string[];
  unsupported: string[];
}

/** Reads a plugin's folder without trusting its content. Never throws. */
export function inspectPlugin(directory: string): PluginInspection {
  let root: string;
  try {
    root = realpathSync(directory);
  } catch {
    // The result has its full shape even here, so callers can read the lists without checking for
    // them. `root` is then the path as it was given, since there is no real one.
    return {
      ...{
        root: directory,
        manifest: null,
        servers: new Map(),
        serverErrors: [],
        skillRoots: [],
        skills: [],
      },
      ...{ commands: [], agents: [], agentErrors: [], hooks: [], hookErrors: [], unsupported: [] },
      error: t("O diretório do plugin não existe.", "The plugin directory does not exist."),
    };
  }
  const read = readPluginManifest(root);
  const { manifest } = read;
  const { servers, errors: serverErrors } = readServerDeclarations(root, manifest);
  const skillRoots = pluginSkillRoots(root, manifest);
  // Hooks are only inspected with a manifest, as their declarations are passed on from it.
  const declared = manifest ? inspectHookDeclarations(root, manifest.hooks) : { hooks: [], diagnostics: [] };
  return {
    root,
    manifest,
    ...("error" in read && { error: read.error }),
    servers,
    serverErrors,
    skillRoots,
    skills: pluginSkillNames(root, skillRoots),
    commands: pluginCommands(root, manifest),
    ...(manifest ? pluginAgents(root, manifest) : { agents: [], agentErrors: [] }),
    hooks: declared.hooks,
    hookErrors: declared.diagnostics,
    unsupported: unsupportedParts(root, manifest?.unsupported ?? [], declared.diagnostics.length > 0),
  };
}

/**
 * Labels come from the manifest and from what is in the folder. Hooks are listed here only if at
 * least one of them led to a diagnostic.
 */
function unsupportedParts(root: string, declared: readonly string[], hasRefusedHooks: boolean): string[] {
  const labels = [
    ...declared,
    ...UNSUPPORTED_FOLDERS.filter((name) => existsSync(join(root, name))),
    ...(hasRefusedHooks ? ["hooks"] : []),
    ...(existsSync(join(root, ".lsp.json")) ? ["lsp"] : []),
  ];
  // The manifest and the folder can yield the same label: "themes" from both is listed once.
  return [...new Set(labels)];
}
