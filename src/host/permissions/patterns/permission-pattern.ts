import { createHash } from "node:crypto";
import { t } from "../../../shared/language/ui-language.ts";
import type { RuleScope } from "../../../shared/permissions/rule-offer.ts";

const PERMISSION_PATTERN_VERSION = "sp1";
export const MAX_PATTERN_CHARS = 640;
const FIELD = "|";
const MAX_MATERIAL_CHARS = 4096;

type PatternKind = "cmd" | "tool" | "opaque";

/** The common form of similar requests. Rules and past answers are stored under its key. */
export interface PermissionPattern {
  key: string;
  kind: PatternKind;
  tool: string;
  /** A rule can be stored for it. */
  ruleable: boolean;
  /** Why no rule can be stored for it. */
  rejection?: PatternRejection;
  /** The pattern of similar but harmless commands: who refuses those refuses this one too. */
  refusedAs?: string;
}

export type PatternRejection =
  | "no-command"
  | "command-too-long"
  | "shell-metacharacters"
  | "too-many-tokens"
  | "invalid-binary"
  | "never-ruleable-binary"
  | "unlisted-binary"
  | "no-repository"
  | "forbidden-flag"
  | "missing-subcommand"
  | "outside-repo"
  | "git-directory"
  | "invalid-tool"
  | "explicit-consent-required"
  | "no-resources"
  | "too-many-resources"
  | "unscoped-resource";

export function ruleablePattern(kind: "cmd" | "tool", tool: string, fields: string[]): PermissionPattern {
  return { key: [PERMISSION_PATTERN_VERSION, kind, ...fields].join(FIELD), kind, tool, ruleable: true };
}

/** A pattern for a digest of the request: equal requests are counted together, but no rule can apply to them. */
export function opaquePattern(
  tool: string,
  material: readonly string[],
  rejection?: PatternRejection,
): PermissionPattern {
  const text = JSON.stringify(material.map((part) => part.slice(0, MAX_MATERIAL_CHARS)));
  const digest = createHash("sha256").update(text, "utf8").digest("hex").slice(0, 16);
  return {
    key: [PERMISSION_PATTERN_VERSION, "opaque", digest].join(FIELD),
    kind: "opaque",
    tool: tool || "unknown",
    ruleable: false,
    ...(rejection ? { rejection } : {}),
  };
}

/** The pattern for a person to read: "sp1|cmd|git log <>" becomes "cmd git log any value". */
export function describePermissionPattern(key: string): string {
  const start = `${PERMISSION_PATTERN_VERSION}${FIELD}`;
  const text = (key.startsWith(start) ? key.slice(start.length) : key).replaceAll(FIELD, " ");
  return text.replaceAll("<>", t("qualquer valor", "any value"));
}

export function isRuleablePatternKey(key: string): boolean {
  const kind = patternKindOf(key);
  return (
    key.length <= MAX_PATTERN_CHARS &&
    !/[\u0000-\u001f\u007f]/.test(key) &&
    (kind === "cmd" || kind === "tool")
  );
}

export function patternKindOf(key: string): PatternKind | undefined {
  const [version, kind, ...rest] = key.split(FIELD);
  if (version !== PERMISSION_PATTERN_VERSION || rest.length === 0) return undefined;
  return kind === "cmd" || kind === "tool" || kind === "opaque" ? kind : undefined;
}

/** A tool's pattern contains folders of one repository, so its rule can only be stored there. */
export function isScopeAllowedForPattern(key: string, scope: RuleScope): boolean {
  return scope === "repo" || patternKindOf(key) === "cmd";
}
