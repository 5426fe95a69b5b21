import { getLanguage } from "../../shared/language/ui-language.ts";
import type { SkillListing } from "../../shared/skills/skill-requests.ts";
import { RecentReadings, SeenPaths } from "../files/seen-paths.ts";
import { type FoundSkills, findSkills, MAX_SKILLS } from "./discovery.ts";
import { characters, cutCharacters } from "./metadata/skill-metadata.ts";
import { type DiscoveredSkill, SKILL_NAME } from "./skill.ts";
import { boundedSkillId, firstParts } from "./skill-ids.ts";
import { globalPlaces, projectPlaces, type SkillEnvironment, skillEnvironment } from "./skill-places.ts";

/** Limit for all descriptions in a list together. */
const MAX_DESCRIPTIONS = 8000;

/** Words with another meaning after "/"; plugins can't use them as short names. */
const RESERVED_SLASH_NAMES: readonly string[] = [
  ...["skills", "help", "new", "resume", "continue", "goal", "handoff", "sessions", "rewind", "compact"],
  ...["model", "plan", "permissions", "login", "logout", "usage", "mcp", "plugins", "config", "doctor"],
  ...["intents", "attach", "clear", "exit"],
];

interface AvailableSkills {
  skills: readonly DiscoveredSkill[];
  listing: SkillListing[];
}

const TEXTS_HOLD_MS = 500;

/** The page asks at every letter of a "/name", mostly without a change since. */
const recent = new RecentReadings<AvailableSkills>(4);

/** The skills for a folder, or without one, in the order in which they are shown. */
export const availableSkills = async (cwd?: string, environment = skillEnvironment()) =>
  (await readSkills(cwd, environment, 0)).skills;

/** The same as a list for the page; a changed description may appear half a second later. */
export const listSkills = async (cwd?: string, environment = skillEnvironment()) =>
  (await readSkills(cwd, environment, TEXTS_HOLD_MS)).listing;

async function readSkills(
  cwd: string | undefined,
  environment: SkillEnvironment,
  textsHoldMs: number,
): Promise<AvailableSkills> {
  const places = [...(cwd ? await projectPlaces(cwd) : []), ...globalPlaces(environment)];
  const key = [getLanguage(), environment.storeRoot, ...places.map(({ root }) => root)].join("\0");
  const known = recent.recall(key, textsHoldMs);
  if (known) return known;
  const seen = new SeenPaths();
  const skills = inOrder(await findSkills(places, environment.storeRoot, seen));
  const available = { skills, listing: describe(skills) };
  recent.keep(key, seen, available);
  return available;
}

function inOrder({ found, builtins }: FoundSkills): DiscoveredSkill[] {
  const named = withoutTwins(found);
  const listed = [...named, ...shortNames(named, builtins)].sort(
    (a, b) => a.presentationOrder - b.presentationOrder || (a.logicalPath < b.logicalPath ? -1 : 1),
  );
  return [...listed.slice(0, MAX_SKILLS - builtins.length), ...builtins];
}

function describe(skills: readonly DiscoveredSkill[]): SkillListing[] {
  let room = MAX_DESCRIPTIONS;
  return skills.map((skill) => {
    const { id, name, displayName, source, provider, scope, locationLabel } = skill;
    const description = cutCharacters(skill.description, room);
    room -= characters(description);
    return { id, name, displayName, description, source, provider, scope, locationLabel };
  });
}

/** The folders of the named skills, by their names in lower case. */
export async function skillDirectories(
  cwd: string | undefined,
  names: readonly string[],
  environment = skillEnvironment(),
): Promise<Map<string, string>> {
  const wanted = names.map((name) => name.trim().toLowerCase()).filter((name) => name !== "");
  const directories = new Map<string, string>();
  if (wanted.length === 0) return directories;
  for (const { name, directory } of await availableSkills(cwd, environment)) {
    const key = name.toLowerCase();
    if (wanted.includes(key) && directory !== "" && !directories.has(key)) directories.set(key, directory);
  }
  return directories;
}

/** Keeps only one skill for each name among those in ".claude" folders and plugins. */
function withoutTwins(skills: readonly DiscoveredSkill[]): DiscoveredSkill[] {
  const holders = new Map<string, DiscoveredSkill>();
  for (const skill of skills) {
    if (skill.family !== "claude") continue;
    const name = skill.name.toLowerCase();
    const holder = holders.get(name);
    if (!holder || precedence(skill) > precedence(holder)) holders.set(name, skill);
  }
  return skills.filter(
    (skill) => skill.family !== "claude" || holders.get(skill.name.toLowerCase()) === skill,
  );
}

function precedence({ provider, scope }: DiscoveredSkill): number {
  if (provider !== "claude") return 1;
  return scope === "global" ? 3 : 2;
}

/** A plugin's skill can also be called without the plugin's name if no other skill has that name. */
function shortNames(
  skills: readonly DiscoveredSkill[],
  builtins: readonly DiscoveredSkill[],
): DiscoveredSkill[] {
  const taken = new Set([...skills, ...builtins].map(({ name }) => name.toLowerCase()));
  return skills.flatMap((skill) => {
    const { provider, claudeOwner, baseName, id, logicalPath } = skill;
    const name = baseName.toLowerCase();
    if (provider !== "plugin" || claudeOwner === undefined || taken.has(name)) return [];
    if (RESERVED_SLASH_NAMES.includes(name) || !SKILL_NAME.test(baseName)) return [];
    taken.add(name);
    return {
      ...skill,
      id: boundedSkillId(`${firstParts(id)}/alias`, [baseName]),
      name: baseName,
      logicalPath: `${logicalPath}~alias`,
    };
  });
}
