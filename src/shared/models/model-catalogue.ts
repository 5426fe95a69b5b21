import { t } from "../language/ui-language.ts";
import { asArray, asBoolean, asRecord, asString, type JsonRecord } from "../text/json-values.ts";
import type { ModelChoice, ThoughtLevel } from "./model-choice.ts";
import { isThoughtLevel, parseModelThoughtLevels } from "./thought-levels.ts";

export const PREFERRED_CHAT_MODEL = "quarnel:deepseek-v4-flash";

/** Shorter display names for some models. */
export const CHAT_MODEL_DISPLAY_IDS: Readonly<Record<string, string>> = {
  [PREFERRED_CHAT_MODEL]: "quarnel:flash",
};

/** The chat models in a gateway's answer, sorted by id and without duplicates. */
export function chatModelChoices(payload: unknown): ModelChoice[] {
  const choices = new Map<string, ModelChoice>();
  for (const entry of asArray(asRecord(payload)?.data) ?? []) {
    const record = asRecord(entry);
    const id = asString(record?.id);
    if (!record || !id || record.model_type !== "llm") continue;
    const choice = modelChoice(id, gatewayThoughtLevels(record), statedImageSupport(record));
    const earlier = choices.get(id);
    choices.set(id, earlier ? commonChoice(earlier, choice) : choice);
  }
  return [...choices.values()].sort((one, other) => one.id.localeCompare(other.id));
}

export function modelChoice(
  id: string,
  thoughtLevels: ThoughtLevel[],
  supportsImages?: boolean,
): ModelChoice {
  return { id, thoughtLevels, ...(supportsImages !== undefined && { supportsImages }) };
}

/** The abilities that two entries for the same model have in common. */
function commonChoice(earlier: ModelChoice, later: ModelChoice): ModelChoice {
  const levels = earlier.thoughtLevels.filter((level) => later.thoughtLevels.includes(level));
  const images =
    earlier.supportsImages === undefined || later.supportsImages === undefined
      ? (earlier.supportsImages ?? later.supportsImages)
      : earlier.supportsImages && later.supportsImages;
  return modelChoice(earlier.id, levels, images);
}

/** The levels in a gateway's entry, which may be given in several forms. */
export function gatewayThoughtLevels(record: JsonRecord): ThoughtLevel[] {
  const advertised = record.thoughtLevels ?? record.reasoning_efforts ?? record.supported_reasoning_efforts;
  if (advertised !== undefined) return parseModelThoughtLevels(advertised) ?? [];

  const thinking = asRecord(record.thinking);
  if (thinking?.mode !== "effort" || thinking.effortRouting !== undefined) return [];
  // If the gateway maps levels to others, there is no real choice.
  if (thinking.effortMap !== undefined && !mapsEachLevelToItself(thinking.effortMap)) return [];
  return parseModelThoughtLevels(thinking.efforts) ?? [];
}

function mapsEachLevelToItself(map: unknown): boolean {
  const record = asRecord(map);
  return record !== null && Object.entries(record).every(([from, to]) => from === to && isThoughtLevel(from));
}

/** Whether the model takes images according to the gateway's entry; undefined when it does not say. */
function statedImageSupport(record: JsonRecord): boolean | undefined {
  const stated = asBoolean(record.supportsImages ?? record.supports_images);
  if (stated !== null) return stated;
  return (asArray(record.input) ?? asArray(record.input_modalities))?.includes("image");
}

/** The default model; "" for an empty list. */
export function defaultChatModelId(models: readonly string[]): string {
  const preferred = [PREFERRED_CHAT_MODEL, "auto"].find((id) => models.includes(id));
  return preferred ?? [...models].sort((one, other) => one.localeCompare(other))[0] ?? "";
}

/** Throws when a subagent's model, or the level in its definition, is not available. */
export function assertSubagentModelChoice(
  model: string,
  thoughtLevel: string | undefined,
  choices: readonly ModelChoice[],
): void {
  const choice = choices.find(({ id }) => id === model);
  if (!choice) {
    throw new Error(t(`Modelo do subagente indisponível: ${model}`, `Subagent model unavailable: ${model}`));
  }
  if (
    !thoughtLevel ||
    thoughtLevel === "inherit" ||
    choice.thoughtLevels.some((level) => level === thoughtLevel)
  )
    return;
  throw new Error(
    t(
      `O modelo ${model} não oferece o esforço de raciocínio ${thoughtLevel}.`,
      `Model ${model} does not support reasoning effort ${thoughtLevel}.`,
    ),
  );
}
