import { createHash } from "node:crypto";
import { isQualifiedSkillId } from "../../shared/prompts/skill-id.ts";

/** One part of an id: whatever is no plain letter, digit or mark is written as its bytes. */
export const encodeIdPart = (text: string) =>
  encodeURIComponent(text).replace(/[!'()*]/g, (mark) => `%${mark.charCodeAt(0).toString(16).toUpperCase()}`);

/** The id of what lies at `segments` below a place. One that would be too long becomes a digest. */
export function boundedSkillId(prefix: string, segments: readonly string[]): string {
  const id = [prefix, ...segments.map(encodeIdPart)].join("/");
  if (isQualifiedSkillId(id)) return id;
  return `${firstParts(prefix)}/~${createHash("sha256").update(id).digest("hex")}`;
}

/** What tells one place from the next in an id. */
export const firstParts = (id: string) => /^[^/]*\/[^/]*/.exec(id)?.[0] ?? id;
