import type { SkillScope, SkillSource } from "../../shared/prompts/skill-envelope.ts";
import type { SkillProvider } from "../../shared/prompts/skill-id.ts";

/** How a skill's folder is read: which names it may have, and what its SKILL.md must say. */
export type SkillFamily = "codex" | "claude" | "vorq" | "builtin";

/** Where a skill belongs, the same for all that lie in one place. */
export interface SkillOrigin {
  provider: SkillProvider;
  family: SkillFamily;
  scope: SkillScope;
  locationLabel: string;
  /** The place's position in the list. */
  presentationOrder: number;
  /** Stands before the skill's name: a folder of the project, or a plugin. */
  claudeOwner?: string;
}

export interface DiscoveredSkill extends SkillOrigin {
  id: string;
  source: SkillSource;
  /** How it is called. */
  name: string;
  /** The same without its owner. */
  baseName: string;
  displayName: string;
  description: string;
  /** The real path of what its files refer to; "" when there are none. */
  directory: string;
  /** What the agent gets to read. */
  manifest: string;
  /** Its position within its place. */
  logicalPath: string;
  /** Arguments are put into the manifest itself. */
  argumentTemplate?: true;
}

/** What a managed skill, a command or a built-in one may be called. */
export const SKILL_NAME = /^[A-Za-z0-9][\w-]{0,63}$/;

/** Skills of plugins and of inner folders carry their owner's name. */
export const ownedName = (owner: string | undefined, baseName: string) =>
  owner === undefined ? baseName : `${owner}:${baseName}`;
