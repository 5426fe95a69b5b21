/** Where a skill can come from. */
export const SKILL_PROVIDERS = [
  "agents",
  "codex",
  "claude",
  "claude-sync",
  "vorq",
  "builtin",
  "plugin",
] as const;
export type SkillProvider = (typeof SKILL_PROVIDERS)[number];

const MAX_QUALIFIED_SKILL_ID_CHARACTERS = 511;

/** A skill's id together with where it comes from, as it stands after the "@" of an invocation. */
export function isQualifiedSkillId(value: unknown): value is string {
  return (
    typeof value === "string" &&
    value.length <= MAX_QUALIFIED_SKILL_ID_CHARACTERS &&
    /^[A-Za-z0-9][A-Za-z0-9._~/%:-]*$/.test(value)
  );
}
