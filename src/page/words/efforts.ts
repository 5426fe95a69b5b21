/*
 * Names the thought levels in the person's language. Each entry is a function, so the language is
 * looked up when the name is needed, not when the module loads.
 */
import type { SubagentThoughtLevel } from "../../shared/prompts/subagent-names.ts";
import { text } from "../language.ts";

/** How much a model thinks before it answers. */
export const effortNames: Record<SubagentThoughtLevel, () => string> = {
  inherit: () => text("Padrão do modelo", "The model's default"),
  off: () => text("Desligado", "Off"),
  minimal: () => text("Mínimo", "Minimal"),
  low: () => text("Baixo", "Low"),
  medium: () => text("Médio", "Medium"),
  high: () => text("Alto", "High"),
  xhigh: () => text("Muito alto", "Very high"),
  max: () => text("Máximo", "Maximum"),
};
