/*
 * Turns the text of an agent file into a checked definition and back. Reading limits the size,
 * evens out line breaks, divides the text at its `---` lines, parses the settings and adds the
 * instructions as `systemPrompt`; a plugin's tool names are translated before the shared
 * validation. Writing validates first and keeps to the same size limit, so its result can be read
 * again. Failures in size, layout or a plugin's model are thrown as `SubagentValidationError`.
 */
import { createHash } from "node:crypto";
import { t } from "../../../shared/language/ui-language.ts";
import type {
  SubagentDefinition,
  SubagentInfo,
  SubagentSource,
} from "../../../shared/subagents/subagent-definition.ts";
import type { JsonRecord } from "../../../shared/text/json-values.ts";
import { SubagentValidationError } from "./definition-errors.ts";
import { parseFrontMatter } from "./front-matter.ts";
import {
  DEFINITION_FIELDS,
  type SubagentDefinitionOptions,
  validateSubagentDefinition,
} from "./validate-definition.ts";

export const MAX_SUBAGENT_BYTES = 524_288;

/** The names that plugins written for other agents use for the tools. */
const PLUGIN_TOOL_IDS: ReadonlyMap<unknown, string> = new Map([
  ["Read", "read"],
  ["Bash", "bash"],
  ["Edit", "edit"],
  ["Write", "write"],
  ["Glob", "glob"],
  ["Grep", "grep"],
  ["AskUserQuestion", "ask"],
  ["TodoWrite", "todo"],
]);
const PLUGIN_MODEL_ALIASES: readonly unknown[] = ["sonnet", "opus", "haiku"];

/** Parses the file of a personal or project subagent. */
export function parseSubagentDefinition(
  text: string,
  options: SubagentDefinitionOptions = {},
): SubagentDefinition {
  return validateSubagentDefinition(readFile(text), options);
}

/** Parses a plugin's agent file, which may use other names for tools and models. */
export function parsePluginSubagentDefinition(
  text: string,
  options: SubagentDefinitionOptions = {},
): SubagentDefinition {
  const record = readFile(text);
  const { tools, model } = record;
  // An absent, null or "inherit" value is left to the validation. "Read, Grep" becomes ["Read",
  // "Grep"] and then ["read", "grep"]; names without an entry in the map pass unchanged, so the
  // validation judges them.
  if (tools !== undefined && tools !== null && tools !== "inherit") {
    const listed = typeof tools === "string" ? tools.split(",").map((name) => name.trim()) : tools;
    record.tools = Array.isArray(listed) ? listed.map((id) => PLUGIN_TOOL_IDS.get(id) ?? id) : listed;
  }
  // An alias is accepted when one of the given models has exactly that ID. Without a list of
  // models it is refused.
  if (PLUGIN_MODEL_ALIASES.includes(model) && !options.models?.some(({ id }) => id === model)) {
    throw new SubagentValidationError(
      t(
        "Aliases de modelos do Claude não são compatíveis. Use inherit ou um ID de modelo disponível.",
        "Claude model aliases are unsupported. Use inherit or an available model ID.",
      ),
      "model",
    );
  }
  return validateSubagentDefinition(record, options);
}

/** Writes a definition in its standard form; parsing that gives the same definition. */
export function serializeSubagentDefinition(input: SubagentDefinition): string {
  const definition = validateSubagentDefinition(input);
  // JSON keeps each setting on one line: a line feed in a description is written as an escape, so
  // it can't begin a `---` line that would end the head early.
  const head = DEFINITION_FIELDS.filter((field) => field !== "systemPrompt").map(
    (field) => `${field}: ${JSON.stringify(definition[field])}`,
  );
  const text = ["---", ...head, "---", "", definition.systemPrompt, ""].join("\n");
  checkSize(text);
  return text;
}

/**
 * Hashes the text as given, so a change to a YAML comment or a line break also makes a new
 * revision.
 */
export const subagentRevision = (text: string) => createHash("sha256").update(text).digest("hex");

export function subagentId({ scope, path, pluginId }: SubagentSource): string {
  return scope === "plugin" ? `plugin:${pluginId}:${path}` : `${scope}:${path}`;
}

export function subagentInfo(
  definition: SubagentDefinition,
  source: SubagentSource,
  revision: string,
): SubagentInfo {
  // A single definition counts as in force here, since nothing in this function compares it with
  // others of its name.
  return { ...definition, id: subagentId(source), source, revision, effective: true };
}

function readFile(text: string): JsonRecord {
  checkSize(text);
  // `divide` looks for `---` at the very start and for plain line feeds, so a byte order mark or
  // Windows line breaks would hide the head.
  const plain = text.replace(/^\uFEFF/, "").replace(/\r\n?/g, "\n");
  const { head, body } = divide(plain);
  // The body comes last and therefore wins over a `systemPrompt` among the settings.
  return { ...parseFrontMatter(head), systemPrompt: body };
}

/** Splits a file into the settings between the two `---` lines and the instructions below them. */
function divide(text: string): { head: string; body: string } {
  // For "---\n\n---\nx" the opening is 5 characters long and `start` is 4, which leaves
  // "\n---\nx": an empty head and the body "x". For "---\n---\nx" `start` is also 4, but no line
  // break precedes the second `---`, so the text is refused.
  const [opening, space = ""] = /^---(\s*\n)/.exec(text) ?? [];
  // Skips blank lines before the settings, but keeps the line break that the closing `---` of an empty head needs.
  const start = (opening?.length ?? 0) - (space.indexOf("\n") < space.length - 1 ? 1 : 0);
  const rest = text.slice(start);
  const closing = opening && /\n---[ \t]*(?:\n|$)/.exec(rest);
  if (!closing) {
    throw new SubagentValidationError(
      t(
        "Um agente requer um cabeçalho YAML seguido de instruções em Markdown.",
        "An agent requires YAML frontmatter followed by a Markdown prompt.",
      ),
    );
  }
  return {
    head: rest.slice(0, closing.index).replace(/^\n/, ""),
    body: rest.slice(closing.index + closing[0].length),
  };
}

function checkSize(text: string): void {
  // Counts bytes, not characters, so accented letters weigh more than one; exactly the maximum
  // still passes.
  if (Buffer.byteLength(text) <= MAX_SUBAGENT_BYTES) return;
  throw new SubagentValidationError(
    t("O arquivo do agente excede 512 KiB.", "The agent file exceeds 512 KiB."),
  );
}
