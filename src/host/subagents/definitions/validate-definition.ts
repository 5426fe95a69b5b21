/*
 * Turns an unknown value into a complete subagent definition, or throws a SubagentValidationError
 * for the first rule that it breaks. Unknown fields are refused first; then come the name, the
 * fixed fields, the color, and model and effort together, and the rest is read while the result is
 * put together. The small readers return the checked value or throw with the field's name, so that
 * nothing unchecked reaches definitionOf(), which settles the order of the fields.
 */
import { t } from "../../../shared/language/ui-language.ts";
import type { ModelChoice } from "../../../shared/models/model-choice.ts";
import {
  SUBAGENT_COLORS,
  SUBAGENT_THOUGHT_LEVELS,
  SUBAGENT_TOOL_IDS,
  type SubagentThoughtLevel,
} from "../../../shared/prompts/subagent-names.ts";
import type { SubagentDefinition } from "../../../shared/subagents/subagent-definition.ts";
import { asRecord, type JsonRecord } from "../../../shared/text/json-values.ts";
import { SubagentValidationError } from "./definition-errors.ts";

/**
 * The limits on text count UTF-16 units, as String.length does, not bytes.
 */
const MAX_NAME = 64;
const MAX_DESCRIPTION = 4096;
const MAX_SYSTEM_PROMPT = 262_144;
const MAX_MODEL = 256;
const MAX_TOOLS = 256;
const MAX_TURNS = 1000;
const MAX_TIMEOUT_SECONDS = 86_400;
const DEFAULT_TURNS = 20;
const DEFAULT_TIMEOUT_SECONDS = 600;

/**
 * "qa-bugs" and "v2" pass; "QA", "-qa" and "qa--bugs" don't.
 */
const KEBAB_CASE = /^[a-z0-9]+(?:-[a-z0-9]+)*$/;
/** All control characters except tabs and line breaks. */
const CONTROL_CHARACTERS = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/;
/**
 * At least one character must follow the prefix, so "mcp_" alone is refused.
 */
const MCP_TOOL = /^mcp_[A-Za-z0-9_-]+$/;

/** In the order in which the fields are written. */
export const DEFINITION_FIELDS = [
  "schemaVersion",
  "name",
  "description",
  "enabled",
  "color",
  "model",
  "thoughtLevel",
  "tools",
  "maxTurns",
  "timeoutSeconds",
  "systemPrompt",
] as const satisfies readonly (keyof SubagentDefinition)[];

export interface SubagentDefinitionOptions {
  /** A folder to use instead of the host's state folder. */
  root?: string;
  /** If given, a model that the definition names must be one of these. */
  models?: readonly ModelChoice[];
}

/**
 * Checks an unknown value and returns the definition in it, with defaults for missing fields. Throws for the first
 * error.
 */
export function validateSubagentDefinition(
  value: unknown,
  options: SubagentDefinitionOptions = {},
): SubagentDefinition {
  const input = asRecord(value);
  if (!input) {
    throw new SubagentValidationError(
      t("A definição de um agente deve ser um objeto.", "An agent definition must be an object."),
    );
  }
  // Without this check a misspelled field would vanish silently: "maxTurn: 5" would be dropped and
  // the definition would run with the default of 20 turns.
  const unknown = Object.keys(input).find((key) => !(DEFINITION_FIELDS as readonly string[]).includes(key));
  if (unknown !== undefined) {
    throw new SubagentValidationError(
      t(`Campo desconhecido do agente: ${unknown}.`, `Unknown agent field: ${unknown}.`),
      unknown,
    );
  }
  const name = readName(input);
  // Has to run before the result is built: "enabled !== false" below would turn a value such as
  // "no" or null into true.
  checkFixed(input);
  const color = oneOf(input.color ?? "accent", SUBAGENT_COLORS, "color", unsupportedColor);
  const model = readModel(input.model ?? "inherit");
  const thoughtLevel = oneOf(
    input.thoughtLevel ?? "inherit",
    SUBAGENT_THOUGHT_LEVELS,
    "thoughtLevel",
    unsupportedEffort,
  );
  // Compares two fields with each other, so both must have passed their own checks by now.
  checkEffort(model, thoughtLevel, options.models);
  // The readers in this literal run from top to bottom, so bad tools are reported before a bad
  // description. The order of the keys here doesn't reach the result, because definitionOf()
  // rebuilds it.
  return definitionOf({
    schemaVersion: 1,
    name,
    enabled: input.enabled !== false,
    color,
    model,
    thoughtLevel,
    tools: readTools(input.tools ?? "inherit"),
    description: requiredText(input, "description", MAX_DESCRIPTION),
    maxTurns: readInteger(input, "maxTurns", DEFAULT_TURNS, MAX_TURNS),
    timeoutSeconds: readInteger(input, "timeoutSeconds", DEFAULT_TIMEOUT_SECONDS, MAX_TIMEOUT_SECONDS),
    systemPrompt: requiredText(input, "systemPrompt", MAX_SYSTEM_PROMPT),
  });
}

/** Only the definition's fields, in the order in which they are written and hashed. */
export function definitionOf(info: SubagentDefinition): SubagentDefinition {
  // Walking DEFINITION_FIELDS instead of the object's own keys drops whatever else it carries and
  // gives equal definitions the same JSON text. The copy is shallow: the tools array is still the
  // one passed in.
  return Object.fromEntries(
    DEFINITION_FIELDS.map((key) => [key, info[key]]),
  ) as unknown as SubagentDefinition;
}

/**
 * The pattern sees the trimmed name, so " qa-bugs " is accepted as "qa-bugs". An empty or overlong
 * name already fails in requiredText(), with its more general message.
 */
function readName(input: JsonRecord): string {
  const name = requiredText(input, "name", MAX_NAME);
  if (KEBAB_CASE.test(name)) return name;
  throw new SubagentValidationError(
    t(
      "Use um nome de agente em letras minúsculas, com palavras separadas por hífens, de até 64 caracteres.",
      "Use a lowercase kebab-case agent name, up to 64 characters.",
    ),
    "name",
  );
}

/**
 * Only undefined counts as missing here. An explicit null is refused, whereas the fields read with
 * "??" take null as missing and use their default.
 */
function checkFixed({ schemaVersion, enabled }: JsonRecord): void {
  if (schemaVersion !== undefined && schemaVersion !== 1) {
    throw new SubagentValidationError(
      t("schemaVersion do agente não compatível.", "Unsupported agent schemaVersion."),
      "schemaVersion",
    );
  }
  if (enabled !== undefined && typeof enabled !== "boolean") {
    throw new SubagentValidationError(
      t("enabled deve ser true ou false.", "enabled must be true or false."),
      "enabled",
    );
  }
}

/**
 * Nothing is trimmed: a space anywhere, even at the ends, makes the ID invalid. "inherit" passes
 * as an ordinary string and gets its meaning in checkEffort().
 */
function readModel(model: unknown): string {
  if (
    typeof model === "string" &&
    model !== "" &&
    model.length <= MAX_MODEL &&
    !/[\s\u0000-\u001f]/.test(model)
  ) {
    return model;
  }
  throw new SubagentValidationError(t("ID de modelo inválido.", "Invalid model ID."), "model");
}

/**
 * An inherited model allows only an inherited effort, with or without a list of models, since the
 * model that will run isn't known here.
 */
function checkEffort(
  model: string,
  thoughtLevel: SubagentThoughtLevel,
  models: readonly ModelChoice[] | undefined,
): void {
  if (model === "inherit") {
    if (thoughtLevel === "inherit") return;
    throw new SubagentValidationError(
      t(
        "Um modelo herdado também herda o esforço de raciocínio.",
        "An inherited model also inherits reasoning effort.",
      ),
      "thoughtLevel",
    );
  }
  // Without a list neither the model's existence nor its support for the effort can be judged, so
  // both are accepted as written.
  if (!models) return;
  const choice = models.find(({ id }) => id === model);
  if (!choice) {
    throw new SubagentValidationError(
      t(`O modelo configurado está indisponível: ${model}.`, `Configured model is unavailable: ${model}.`),
      "model",
    );
  }
  // An inherited effort fits any listed model; a named one must be among the levels of that model.
  if (thoughtLevel === "inherit" || choice.thoughtLevels.includes(thoughtLevel)) return;
  throw new SubagentValidationError(
    t(
      `O modelo ${model} não aceita o esforço ${thoughtLevel}.`,
      `Model ${model} does not support ${thoughtLevel} effort.`,
    ),
    "thoughtLevel",
  );
}

/**
 * An empty list is valid and stays distinct from "inherit".
 */
function readTools(tools: unknown): "inherit" | string[] {
  if (tools === "inherit") return tools;
  if (!Array.isArray(tools) || tools.length > MAX_TOOLS) {
    throw new SubagentValidationError(
      t(
        "tools deve ser inherit ou uma lista de IDs de ferramentas.",
        "Tools must be inherit or a list of tool IDs.",
      ),
      "tools",
    );
  }
  for (const entry of tools) {
    if (isToolId(entry)) continue;
    throw new SubagentValidationError(
      t(`ID de ferramenta inválido: ${entry}.`, `Invalid tool ID: ${entry}.`),
      "tools",
    );
  }
  // A Set keeps one of each ID, so ["read", "read"] shrinks from 2 to 1 and is refused.
  if (new Set(tools).size < tools.length) {
    throw new SubagentValidationError(
      t("tools não deve conter IDs duplicados.", "Tools must not contain duplicate IDs."),
      "tools",
    );
  }
  // A copy, so that later changes to the caller's array don't reach the checked definition.
  return [...tools];
}

/**
 * A built-in ID must be listed; an MCP tool is checked by the form of its name only, not for
 * whether it exists.
 */
const isToolId = (entry: unknown) =>
  typeof entry === "string" &&
  ((SUBAGENT_TOOL_IDS as readonly string[]).includes(entry) || MCP_TOOL.test(entry));

/**
 * The length is measured before trimming: a name of 64 letters with one space after it counts 65
 * and fails. Missing, blank and non-text values end in the same error.
 */
function requiredText(input: JsonRecord, key: string, maximum: number): string {
  const value = input[key];
  const isFit = typeof value === "string" && value.length <= maximum && !CONTROL_CHARACTERS.test(value);
  if (isFit && value.trim() !== "") return value.trim();
  throw new SubagentValidationError(t(`Campo inválido: ${key}.`, `Invalid ${key}.`), key);
}

/**
 * The default stands in for undefined and null only. 0, 1.5 and the text "20" are refused, not
 * corrected.
 */
function readInteger(input: JsonRecord, key: string, absent: number, maximum: number): number {
  const value = input[key] ?? absent;
  if (Number.isInteger(value) && (value as number) >= 1 && (value as number) <= maximum)
    return value as number;
  throw new SubagentValidationError(
    t(
      `${key} deve ser um número inteiro de 1 a ${maximum}.`,
      `${key} must be an integer from 1 to ${maximum}.`,
    ),
    key,
  );
}

/**
 * The refusal is a function so that its text is put together only on failure, in the language set
 * at that moment.
 */
function oneOf<Choice extends string>(
  value: unknown,
  choices: readonly Choice[],
  field: string,
  refusal: () => string,
): Choice {
  if ((choices as readonly unknown[]).includes(value)) return value as Choice;
  throw new SubagentValidationError(refusal(), field);
}

const unsupportedColor = () =>
  t("Escolha um token de cor de identificação compatível.", "Choose a supported identity color token.");

const unsupportedEffort = () => t("Esforço de raciocínio não compatível.", "Unsupported reasoning effort.");
