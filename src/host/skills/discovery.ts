import { SeenPaths } from "../files/seen-paths.ts";
import { builtinSkills } from "./builtin-skills.ts";
import { pluginCommandSkills, pluginSkillPlaces, skillPlugins } from "./plugin-skills.ts";
import type { DiscoveredSkill } from "./skill.ts";
import { managedPlace, type SkillPlace, type SkillRoot, skillEnvironment } from "./skill-places.ts";
import { SkillScan } from "./skill-scan.ts";

export const MAX_SKILLS = 512;

export interface FoundSkills {
  /** In the order in which they were found: of two with the same name the first one counts. */
  found: readonly DiscoveredSkill[];
  builtins: readonly DiscoveredSkill[];
}

/** Skills that were installed for the product itself. */
export async function installedSkills(environment = skillEnvironment()): Promise<DiscoveredSkill[]> {
  const place = { ...managedPlace(environment), presentationOrder: 0 };
  return new SkillScan(new SeenPaths()).skillsIn(place, MAX_SKILLS);
}

/** All skills in these places and in enabled plugins. Unreadable files are skipped. */
export async function findSkills(
  places: readonly SkillPlace[],
  storeRoot: string,
  seen: SeenPaths,
): Promise<FoundSkills> {
  const plugins = skillPlugins(storeRoot, seen);
  const roots = [...places, ...plugins.flatMap(pluginSkillPlaces)].map(
    (place, presentationOrder): SkillRoot => ({ ...place, presentationOrder }),
  );
  const builtins = builtinSkills(roots.length + plugins.length);
  const limit = MAX_SKILLS - builtins.length;
  const scan = new SkillScan(seen);
  const accept = nameRules(builtins);
  const found: DiscoveredSkill[] = [];
  for (const root of roots.toSorted((a, b) => rankOf(a) - rankOf(b))) {
    if (found.length >= limit) break;
    found.push(...(await scan.skillsIn(root, limit - found.length, accept)));
  }
  const commands = plugins.flatMap((plugin, index) =>
    pluginCommandSkills(plugin, roots.length + index, seen),
  );
  for (const command of commands) {
    if (found.length < limit && scan.retains(command.manifest)) found.push(command);
  }
  return { found, builtins };
}

/** The person's own skills come first, then the project's, then synchronised ones. */
function rankOf({ provider, scope }: SkillRoot): number {
  if (scope === "project") return 1;
  if (provider === "claude") return 0;
  if (provider === "claude-sync") return 2;
  return provider === "plugin" ? 4 : 3;
}

/**
 * Decides which of several ".claude" skills with the same name keeps it. Other skills are distinguished by their ids.
 */
function nameRules(builtins: readonly DiscoveredSkill[]): (skill: DiscoveredSkill) => boolean {
  const reserved = new Set(builtins.map(({ name }) => name.toLowerCase()));
  const personal = new Set<string>();
  const project = new Set<string>();
  const local = new Set<string>();
  const synced = new Set<string>();
  const takes = (names: Set<string>, name: string) => !names.has(name) && names.add(name) !== undefined;
  return ({ family, provider, scope, claudeOwner, baseName }) => {
    if (family !== "claude" || provider === "plugin") return true;
    const name = baseName.toLowerCase();
    if (provider === "claude-sync") return !reserved.has(name) && !local.has(name) && takes(synced, name);
    local.add(name);
    if (claudeOwner !== undefined) return true;
    if (scope === "global") return takes(personal, name);
    return !personal.has(name) && takes(project, name);
  };
}
