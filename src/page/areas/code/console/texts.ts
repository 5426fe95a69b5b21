/*
 * Holds the wording of the console in Portuguese and English. Each entry is a function, so `text`
 * or `count` runs when the wording is needed, not once while the module loads. Entries with
 * parameters put the numbers into both languages before one is picked, so both templates need the
 * same values.
 */
import type { DesktopPreferences } from "../../../../shared/settings/settings.ts";
import { count, text } from "../../../language.ts";

export const texts = {
  message: () => text("Mensagem para o agente", "Message to the agent"),
  placeholders: {
    // The `satisfies` below ties the keys to the values of `followUpBehavior` plus the four named
    // ones: a new behavior without a placeholder, or a placeholder under an unknown key, doesn't
    // compile.
    start: () =>
      text(
        "Descreva o que precisa mudar. Use @ para citar arquivos, # para sessões e / para habilidades.",
        "Describe what needs to change. Use @ to name files, # for sessions and / for skills.",
      ),
    idle: () =>
      text("Peça mais uma coisa, ou pergunte sobre o código", "Ask for one more thing, or about the code"),
    queue: () =>
      text(
        "Acrescente algo; será enviado quando o agente terminar",
        "Add something; it is sent when the agent is done",
      ),
    interrupt: () =>
      text("Acrescente algo; o agente recebe na hora", "Add something; the agent gets it right away"),
    /**
     * Agents on other machines can't read conversations of this one, and an agent in the cloud only knows its own
     * files.
     */
    startOnHost: () =>
      text(
        "Descreva o que precisa mudar. Use @ para citar arquivos e / para habilidades.",
        "Describe what needs to change. Use @ to name files and / for skills.",
      ),
    // Names skills alone, because `suggestionsFor` returns neither agents nor files for
    // `CLOUD_FOLDER`. If that changes, this hint has to change too.
    startInCloud: () =>
      text(
        "Descreva o que precisa mudar. Use / para habilidades.",
        "Describe what needs to change. Use / for skills.",
      ),
  } satisfies Record<
    DesktopPreferences["followUpBehavior"] | "start" | "startOnHost" | "startInCloud" | "idle",
    () => string
  >,
  send: () => text("Enviar", "Send"),
  begin: () => text("Começar", "Start"),
  stop: () => text("Parar", "Stop"),
  implementPlan: () => text("Implementar o plano", "Implement the plan"),
  implementPlanPrompt: () => text("Implemente o plano.", "Implement the plan."),

  tooLong: () =>
    text(
      "Este texto é longo demais para ficar salvo aqui. Envie-o antes de fechar a janela.",
      "This text is too long to be saved here. Send it before you close the window.",
    ),
  earlierModes: () =>
    text(
      "O pedido em andamento continua com o modo e as permissões de antes. Os novos valem para o que você escrever agora.",
      "The running request goes on with the earlier mode and permissions. The new ones count for what you write now.",
    ),
  later: () => text("Depois:", "Next:"),
  delivering: () => text("Entregando:", "Delivering:"),
  editLater: () => text("Editar", "Edit"),
  dropLater: () => text("Remover", "Remove"),
  sendLater: () => text("Enviar agora", "Send now"),

  plan: () => text("Plano", "Plan"),
  planProgress: (done: number, all: number) => text(`Plano ${done} de ${all}`, `Plan ${done} of ${all}`),
  // The first pair is the wording for one file, the second carries the number itself: for 3 it
  // reads "3 arquivos" and "3 files".
  files: (files: number) => count(files, ["1 arquivo", "1 file"], [`${files} arquivos`, `${files} files`]),
  context: () => text("Contexto", "Context"),
  // The number is shown as it comes, without rounding: 41.7 would read "41.7% used".
  contextUsed: (percent: number) => text(`Contexto: ${percent}% usado`, `Context: ${percent}% used`),
  lastCall: () => text("Última chamada", "Last call"),
  modelLimit: () => text("Limite do modelo", "Model limit"),
  wholeSession: () => text("Sessão inteira", "Whole session"),
  compact: () => text("Resumir a conversa", "Summarize the conversation"),
  compacting: () => text("Resumindo a conversa…", "Summarizing the conversation…"),

  // Names the listbox for screen readers; it isn't drawn as visible text there.
  suggestions: () => text("Sugestões", "Suggestions"),
  // Stands in as the detail of a suggested agent when `subagentRole` gives an empty text.
  subagent: () => text("subagente", "subagent"),
};
