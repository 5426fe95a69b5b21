import { t } from "../../../shared/language/ui-language.ts";
import { withoutUnsafe } from "../../../shared/text/unsafe-text.ts";
import type { SkillFamily } from "../skill.ts";
import { type FrontMatter, readFrontMatter } from "./front-matter.ts";
import { safeScalar } from "./yaml-scalars.ts";

const MAX_NAME = 64;
const MAX_CODEX_DESCRIPTION = 1024;
const MAX_CLAUDE_DESCRIPTION = 1536;

interface ManifestMetadata {
  name: string;
  displayName: string;
  description: string;
}

/** The metadata in a SKILL.md, or null when it is invalid for this family of skills. */
export function skillMetadataFor(
  family: SkillFamily,
  text: string,
  folderName: string,
): ManifestMetadata | null {
  if (family === "claude") return claudeMetadata(text, folderName);
  const matter = readFrontMatter(text);
  if (!matter.present || !matter.valid) return null;
  const displayName = oneLine(matter.name) || folderName;
  if (characters(displayName) > MAX_NAME) return null;
  const description = oneLine(matter.description);
  if (family !== "codex") {
    return { name: folderName, displayName, description: description || defaultDescription() };
  }
  const isDescribed = description !== "" && characters(description) <= MAX_CODEX_DESCRIPTION;
  return isDescribed ? { name: displayName, displayName, description } : null;
}

/** The command in a plugin's file; null when the file is not a command. */
export function readCommand(
  text: string,
  name: string,
): (Pick<ManifestMetadata, "displayName" | "description"> & { body: string }) | null {
  const matter = readFrontMatter(text);
  const body = matter.body.trim();
  if (!matter.valid || body === "") return null;
  const { displayName, description } = claudeMetadata(text, name);
  return { displayName, description, body };
}

/** The name and description in a skill's file, before it is installed. */
export function declaredSkill(text: string, fallbackName: string): { name: string; description: string } {
  const { present, valid, name, description } = readFrontMatter(text);
  if (!present || !valid) return { name: fallbackName, description: "" };
  return { name: oneLine(name) || fallbackName, description: oneLine(description) };
}

/** Never fails: missing values are taken from the folder's name and the text. */
function claudeMetadata(text: string, folderName: string): ManifestMetadata {
  const { valid, body, ...matter } = readFrontMatter(text);
  const declared = (value: string | undefined) =>
    valid && value !== undefined ? safeScalar(value, false) : null;
  const description = declared(matter.description) ?? (firstParagraph(body) || defaultDescription());
  return {
    name: folderName,
    displayName: cutCharacters(declared(matter.name) ?? folderName, MAX_NAME),
    description: cutCharacters(description, MAX_CLAUDE_DESCRIPTION),
  };
}

const defaultDescription = () => t("Habilidade local.", "Local skill.");

const oneLine = (text: FrontMatter["name"] = "") => text.replace(/\s+/g, " ").trim();

/** The number of characters, where one of two code units counts once. */
export const characters = (text: string) => (/[\ud800-\udfff]/.test(text) ? [...text].length : text.length);

export const cutCharacters = (text: string, maximum: number) =>
  text.length <= maximum ? text : [...text].slice(0, maximum).join("");

const TERMINAL_SEQUENCE =
  /\x1b\[[\x30-\x3f]*[\x20-\x2f]*[\x40-\x7e]|\x1b\](?:(?!\x07|\x1b\\)[\s\S])*(?:\x07|\x1b\\|$)/g;

/** The first paragraph without Markdown syntax. */
function firstParagraph(body: string): string {
  const paragraph = body
    .replace(/\r\n?/g, "\n")
    .trim()
    .split(/\n[ \t]*\n/)
    .find((text) => text.trim() !== "");
  const plain = (paragraph ?? "")
    .replace(/^#{1,6}[ \t]+/gm, "")
    .replace(/^[ \t]*[-*+>][ \t]+/gm, "")
    .replace(/[`*_~]/g, "")
    .replace(TERMINAL_SEQUENCE, "");
  return oneLine(withoutUnsafe(plain));
}
