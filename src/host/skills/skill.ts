import type { SkillScope, SkillSource } from "../../shared/prompts/skill-envelope.ts";
import type { SkillProvider } from "../../shared/prompts/skill-id.ts";

/** The rules for a skill's names and for its SKILL.md. */
export type SkillFamily = "codex" | "claude" | "vorq" | "builtin";

/** The origin of a skill, the same for all in one place. */
export interface SkillOrigin {
  provider: SkillProvider;
  family: SkillFamily;
  scope: SkillScope;
  locationLabel: string;
  /** The place's position in the list. */
  presentationOrder: number;
  /** Comes before the skill's name: a folder of the project, or a plugin. */
  claudeOwner?: string;
}

export interface DiscoveredSkill extends SkillOrigin {
  id: string;
  source: SkillSource;
  /** The full name, with its owner. */
  name: string;
  /** The name without its owner. */
  baseName: string;
  displayName: string;
  description: string;
  /** The real path of the folder with the skill's files; "" when it has none. */
  directory: string;
  /** The text for the agent. */
  manifest: string;
  /** Its path within the place. */
  logicalPath: string;
  /** Arguments are inserted into the text itself. */
  argumentTemplate?: true;
}

/** Valid names for managed skills, commands and built-in skills. */
export const SKILL_NAME = /^[A-Za-z0-9][\w-]{0,63}$/;

/** Adds the owner's name to skills of plugins and inner folders. */
export const ownedName = (owner: string | undefined, baseName: string) =>
  owner === undefined ? baseName : `${owner}:${baseName}`;
