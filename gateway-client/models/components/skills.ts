import {
  boolean,
  type InputOf,
  integer,
  list,
  literal,
  nullable,
  object,
  string,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";

/** An uploaded skill: a named bundle of files, kept in versions. */
export const Skill = object({
  id: string,
  created_at: integer,
  default_version: string,
  description: string,
  latest_version: string,
  name: string,
  object: withDefault(literal("skill"), "skill"),
});
export interface Skill extends ValueOf<typeof Skill> {}

/** One version of a skill. */
export const SkillVersion = object({
  id: string,
  created_at: integer,
  description: string,
  name: string,
  object: withDefault(literal("skill.version"), "skill.version"),
  skill_id: string,
  version: string,
});
export interface SkillVersion extends ValueOf<typeof SkillVersion> {}

/** A skill that the gateway offers ready-made. */
export const PreconfiguredSkill = object({
  name: string,
  description: string,
  object: withDefault(literal("preconfigured_skill"), "preconfigured_skill"),
});
export interface PreconfiguredSkill extends ValueOf<typeof PreconfiguredSkill> {}

/** Makes another version of a skill the default. */
export const SkillUpdateRequest = object({
  default_version: string,
});
export interface SkillUpdateRequest extends InputOf<typeof SkillUpdateRequest> {}

/** One page of skills. */
export const SkillList = object({
  object: withDefault(literal("list"), "list"),
  data: list(Skill),
  first_id: nullable(string),
  has_more: boolean,
  last_id: nullable(string),
});
export interface SkillList extends ValueOf<typeof SkillList> {}

/** One page of a skill's versions. */
export const SkillVersionList = object({
  object: withDefault(literal("list"), "list"),
  data: list(SkillVersion),
  first_id: nullable(string),
  has_more: boolean,
  last_id: nullable(string),
});
export interface SkillVersionList extends ValueOf<typeof SkillVersionList> {}

/** One page of the skills that the gateway offers ready-made. */
export const PreconfiguredSkillList = object({
  object: withDefault(literal("list"), "list"),
  data: list(PreconfiguredSkill),
  first_id: nullable(string),
  has_more: boolean,
  last_id: nullable(string),
});
export interface PreconfiguredSkillList extends ValueOf<typeof PreconfiguredSkillList> {}

/** The answer that confirms the deletion of a skill. */
export const DeletedSkill = object({
  id: string,
  deleted: boolean,
  object: withDefault(literal("skill.deleted"), "skill.deleted"),
});
export interface DeletedSkill extends ValueOf<typeof DeletedSkill> {}

/** The answer that confirms the deletion of one version of a skill. */
export const DeletedSkillVersion = object({
  id: string,
  deleted: boolean,
  object: withDefault(literal("skill.version.deleted"), "skill.version.deleted"),
  version: string,
});
export interface DeletedSkillVersion extends ValueOf<typeof DeletedSkillVersion> {}
