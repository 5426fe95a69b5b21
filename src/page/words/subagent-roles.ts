/*
 * Chooses the description shown for a subagent. For one of the preset scope the Portuguese text
 * comes from the table and the English one is its own description; others keep their own in both
 * languages.
 */
import type { SubagentInfo } from "../../shared/subagents/subagent-definition.ts";
import { text } from "../language.ts";

/** The ready-made subagents, whose own descriptions are written for the agent, in English. */
const READY_MADE: Record<string, string> = {
  "pr-review": "Revisa alterações e o código em volta, à procura de defeitos.",
  "business-requirements": "Define escopo, critérios de aceitação, casos especiais e perguntas em aberto.",
  "qa-bugs": "Reproduz falhas, roda os testes ligados a elas e relata o esperado e o ocorrido.",
  performance: "Mede o desempenho de forma repetível e aponta os gargalos prováveis.",
  implement: "Implementa mudanças e correções, confere e relata o resultado.",
  design: "Projeta e implementa telas bem-acabadas e as confere no navegador.",
  test: "Testa o uso no navegador, roda testes automáticos e relata as falhas.",
};

export function subagentRole({ name, description, source }: SubagentInfo): string {
  // The scope is checked before the name, so a person's own subagent called "test" keeps its
  // description. A preset that the table lacks falls back to its own.
  return source.scope === "preset" ? text(READY_MADE[name] ?? description, description) : description;
}
