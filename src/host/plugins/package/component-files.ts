/*
 * Finds the skills, commands and subagents in a plugin's folder, in the default folders first and
 * then at the paths that the manifest adds. Paths are resolved through `containedPath`, so links
 * that lead out of the plugin are not followed. Skills and commands that don't qualify are left
 * out silently, while agent files that are refused are reported with a reason.
 */
import { basename, extname, join, resolve } from "node:path";
import { t } from "../../../shared/language/ui-language.ts";
import { entryAt } from "../../files/entry-at.ts";
import { isDirectory } from "../../files/is-directory.ts";
import { boundedEntries, boundedNames, containedPath, isFile } from "./contained-path.ts";
import { MAX_COMPONENT_PATHS, type PluginManifest } from "./manifest.ts";

/** Valid names for folders of skills and files of commands. */
const COMPONENT_NAME = /^[A-Za-z0-9][A-Za-z0-9_-]{0,63}$/;
const MAX_AGENT_FILES = 64;

export interface PluginFile {
  name: string;
  file: string;
}

/** The folders with a plugin's skills; `root` is its real path. */
export function pluginSkillRoots(root: string, manifest: PluginManifest | null): string[] {
  const folders = ["skills", ...(manifest?.skillPaths ?? [])]
    .flatMap((path) => containedPath(root, path) ?? [])
    .filter(isDirectory);
  // Duplicates go before the cut, so a folder that is named twice uses up one place of the limit.
  return [...new Set(folders)].slice(0, MAX_COMPONENT_PATHS);
}

export function pluginSkillNames(root: string, skillRoots: readonly string[]): string[] {
  const names = skillRoots.flatMap((skillRoot) =>
    boundedNames(skillRoot).filter((name) => {
      if (!COMPONENT_NAME.test(name)) return false;
      // The folder and its SKILL.md are resolved separately, because either can be a link that
      // leaves the plugin.
      const folder = containedPath(root, join(skillRoot, name));
      const file = folder && containedPath(root, join(folder, "SKILL.md"));
      return file !== null && isFile(file);
    }),
  );
  return [...new Set(names)];
}

/** The Markdown files of commands. If two have the same name, the first counts. */
export function pluginCommands(root: string, manifest: PluginManifest | null): PluginFile[] {
  const commands = new Map<string, string>();
  for (const path of ["commands", ...(manifest?.commandPaths ?? [])]) {
    const target = containedPath(root, path);
    for (const file of target ? filesIn(root, target) : []) {
      const name = basename(file, ".md");
      if (extname(file) === ".md" && COMPONENT_NAME.test(name) && !commands.has(name)) {
        commands.set(name, file);
      }
    }
  }
  return [...commands].map(([name, file]) => ({ name, file }));
}

/** The file itself, or the files directly in the folder. */
function filesIn(root: string, target: string): string[] {
  const entries = boundedEntries(target);
  // There are no entries when the target is not a folder, so it may be a single file that the
  // manifest names.
  if (!entries) return isFile(target) ? [target] : [];
  return entries
    .filter(({ name }) => extname(name) === ".md")
    .flatMap((entry) => {
      const path = join(target, entry.name);
      if (entry.isFile()) return path;
      // A directory entry doesn't follow links, so a link is resolved here. The command is then
      // named after the link's target, not after the link.
      const file = entry.isSymbolicLink() ? containedPath(root, path) : null;
      return file && isFile(file) ? file : [];
    });
}

export interface PluginAgents {
  agents: PluginFile[];
  agentErrors: { path: string; error: string }[];
}

/** The definitions of a plugin's subagents. */
export function pluginAgents(root: string, { agentPaths }: PluginManifest): PluginAgents {
  const found: PluginAgents = { agents: [], agentErrors: [] };
  const seen = new Set<string>();
  const refuse = (path: string, error: string) => void found.agentErrors.push({ path, error });
  // The default folder is optional, so it is only looked at when it exists. A path from the
  // manifest that is missing is an error.
  for (const path of [...(stands(join(root, "agents")) ? ["agents"] : []), ...agentPaths]) {
    const target = containedPath(root, path);
    if (!target) {
      const error = t(
        "O caminho dos agentes não existe ou está fora do diretório do plugin.",
        "The agent path is missing or escapes the plugin directory.",
      );
      refuse(resolve(root, path), error);
      continue;
    }
    const files = isDirectory(target)
      ? boundedNames(target)
          .filter(isMarkdown)
          .map((name) => join(target, name))
      : [target];
    for (const file of files) {
      const real = containedPath(root, file);
      // The real path makes a file that is reached twice, say through a link, count once. A path
      // that can't be resolved stands for itself, so its error is also reported once.
      const identity = real ?? file;
      if (seen.has(identity)) continue;
      // Refused files count as well. The 65th different file adds one error and ends the search,
      // and the agents found so far are kept.
      if (seen.size >= MAX_AGENT_FILES) {
        const error = t(
          `O plugin excede o limite de ${MAX_AGENT_FILES} arquivos de agentes.`,
          `The plugin exceeds the limit of ${MAX_AGENT_FILES} agent files.`,
        );
        refuse(file, error);
        return found;
      }
      seen.add(identity);
      if (real && isMarkdown(real) && isFile(real)) {
        // The extension may be in capitals, which `basename(real, ".md")` would not remove:
        // "Review.MD" becomes "Review".
        found.agents.push({ name: basename(real).slice(0, -3), file: real });
      } else {
        const error = t(
          "O arquivo do agente deve ser Markdown dentro do diretório do plugin.",
          "The agent file must be Markdown inside the plugin directory.",
        );
        refuse(file, error);
      }
    }
  }
  return found;
}

const isMarkdown = (name: string) => name.toLowerCase().endsWith(".md");

const stands = (path: string) => entryAt(path) !== undefined;
