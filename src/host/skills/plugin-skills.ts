/*
 * Turns the enabled plugins in the registry into sources of skills. `skillPlugins` resolves each
 * one to its real folder and manifest, and its result feeds two paths: `pluginSkillPlaces`
 * describes skill folders for a later search, while `pluginCommandSkills` reads command files and
 * builds finished skills at once. Both start their ids with the encoded plugin id. The shared
 * `seen` collects the paths consulted on the way, since the skill list keeps its result together
 * with them.
 */
import { realpathSync } from "node:fs";
import { join } from "node:path";
import { readBoundedFile } from "../files/bounded-read.ts";
import type { SeenPaths } from "../files/seen-paths.ts";
import { type PluginFile, pluginCommands, pluginSkillRoots } from "../plugins/package/component-files.ts";
import { MANIFEST_FILES, readPluginManifest } from "../plugins/package/manifest.ts";
import { pluginsFile } from "../plugins/registry/plugin-folders.ts";
import { readPluginRegistryQuietly, sortedPluginEntries } from "../plugins/registry/registry.ts";
import { readCommand } from "./metadata/skill-metadata.ts";
import { type DiscoveredSkill, ownedName } from "./skill.ts";
import { boundedSkillId, encodeIdPart } from "./skill-ids.ts";
import type { SkillPlace } from "./skill-places.ts";

const MAX_COMMAND_BYTES = 256 * 1024;
/**
 * Counts usable commands only, as the cut comes after invalid files are dropped: 70 files with 10
 * invalid ones still give 60 skills.
 */
const MAX_COMMANDS_PER_PLUGIN = 64;

/** The parts of an enabled plugin that contain skills. */
interface SkillPlugin {
  id: string;
  name: string;
  root: string;
  skillRoots: string[];
  commands: PluginFile[];
}

/** The enabled plugins in their order. Notes all files read for this in `seen`. */
export function skillPlugins(storeRoot: string, seen: SeenPaths): SkillPlugin[] {
  // Noted before reading, so that an empty result for a missing registry also depends on this
  // file.
  seen.see(pluginsFile(storeRoot));
  const registry = readPluginRegistryQuietly(storeRoot);
  return (registry ? sortedPluginEntries(registry) : []).flatMap(([id, { name, installPath, enabled }]) => {
    // Must precede `realpathSync.native`, which throws for a missing path.
    if (!enabled || !seen.see(installPath)) return [];
    const root = realpathSync.native(installPath);
    // Notes the manifest's places up to the first that exists, which is the one that counts.
    MANIFEST_FILES.find((path) => seen.see(join(root, path)));
    const { manifest } = readPluginManifest(root);
    if (!manifest) return [];
    const { skillPaths, commandPaths } = manifest;
    // The two default folders are noted even if the manifest doesn't name them.
    for (const path of ["skills", "commands", ...skillPaths, ...commandPaths]) seen.see(join(root, path));
    const skillRoots = pluginSkillRoots(root, manifest);
    return { id, name, root, skillRoots, commands: pluginCommands(root, manifest) };
  });
}

/**
 * Encoding keeps "/" out of the id, so `firstParts` can cut after the second part: "a/b" gives
 * "plugin/a%2Fb/skills", then "plugin/a%2Fb".
 */
export const pluginSkillPlaces = ({ id, name, root, skillRoots }: SkillPlugin): SkillPlace[] =>
  skillRoots.map((skillRoot) => ({
    ...{ root: skillRoot, provider: "plugin", family: "claude", scope: "global", source: "user" },
    idPrefix: `plugin/${encodeIdPart(id)}/skills`,
    ...{ locationLabel: `plugin:${name}`, recursive: false, claudeOwner: name, boundary: root },
  }));

/** The plugin's commands as skills into whose text the arguments are inserted. */
export function pluginCommandSkills(
  { id, name: owner, root, commands }: SkillPlugin,
  presentationOrder: number,
  seen: SeenPaths,
): DiscoveredSkill[] {
  return commands
    .flatMap(({ name, file }): DiscoveredSkill[] => {
      const text = readText(file);
      if (text === null) seen.seeText(file);
      else seen.hasRead(file);
      const command = text === null ? null : readCommand(text, name);
      // Invalid front matter or an empty body drops this command alone.
      if (!command) return [];
      const { body, ...described } = command;
      return [
        {
          id: boundedSkillId(`plugin/${encodeIdPart(id)}/commands`, [name]),
          ...{ name: ownedName(owner, name), baseName: name, ...described, manifest: body, directory: root },
          ...{ provider: "plugin", family: "claude", scope: "global", source: "user" },
          ...{ locationLabel: `plugin:${owner}`, claudeOwner: owner, presentationOrder },
          ...{ logicalPath: `commands/${name}`, argumentTemplate: true },
        },
      ];
    })
    .slice(0, MAX_COMMANDS_PER_PLUGIN);
}

function readText(file: string): string | null {
  try {
    const text = readBoundedFile(file, ({ size }) => size <= MAX_COMMAND_BYTES)?.toString("utf8") ?? null;
    // Checked again after decoding, because each invalid byte can become a three-byte replacement
    // character: 100 KiB of them grow to 300 KiB.
    return text !== null && Buffer.byteLength(text) <= MAX_COMMAND_BYTES ? text : null;
  } catch {
    return null;
  }
}
