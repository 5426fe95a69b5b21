import { createHash } from "node:crypto";
import { isQualifiedSkillId } from "../../shared/prompts/skill-id.ts";

/** One part of an id, with everything except plain letters, digits and marks encoded. */
export const encodeIdPart = (text: string) =>
  encodeURIComponent(text).replace(/[!'()*]/g, (mark) => `%${mark.charCodeAt(0).toString(16).toUpperCase()}`);

/** The id for the path `segments` below a place. If it would be too long, it becomes a digest. */
export function boundedSkillId(prefix: string, segments: readonly string[]): string {
  const id = [prefix, ...segments.map(encodeIdPart)].join("/");
  if (isQualifiedSkillId(id)) return id;
  return `${firstParts(prefix)}/~${createHash("sha256").update(id).digest("hex")}`;
}

/** The part of an id that identifies the place. */
export const firstParts = (id: string) => /^[^/]*\/[^/]*/.exec(id)?.[0] ?? id;
