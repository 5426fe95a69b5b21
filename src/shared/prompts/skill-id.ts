/** The possible origins of a skill. */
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

/** Whether the value is a skill's id with its origin, as it follows the "@" of an invocation. */
export function isQualifiedSkillId(value: unknown): value is string {
  return (
    typeof value === "string" &&
    value.length <= MAX_QUALIFIED_SKILL_ID_CHARACTERS &&
    /^[A-Za-z0-9][A-Za-z0-9._~/%:-]*$/.test(value)
  );
}
