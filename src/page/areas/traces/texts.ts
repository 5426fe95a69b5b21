/*
 * Holds the wording of the traces pages in Portuguese and English. The entries are functions, so
 * the language is chosen at the time of drawing, and some take a name, a count or a time to put
 * into the sentence.
 */
import { type ToolFamily, toolFamily } from "../../../shared/activity-texts/tool-texts.ts";
import { EXECUTION_TRACE_LIMITS } from "../../../shared/traces/execution-trace.ts";
import { count, text } from "../../language.ts";

/**
 * Partial on purpose: a family without an entry here is shown by the tool's own name. Two families
 * may share a word, as read and list do.
 */
const TOOLS: Partial<Record<ToolFamily, () => string>> = {
  shell: () => text("Comando", "Command"),
  read: () => text("Leitura", "Read"),
  list: () => text("Leitura", "Read"),
  write: () => text("Escrita", "Write"),
  edit: () => text("Edição", "Edit"),
  grep: () => text("Busca", "Search"),
  glob: () => text("Busca", "Search"),
  todo: () => text("Plano", "Plan"),
};

export const texts = {
  title: () => text("Rastros de execução", "Execution traces"),
  // The number of days comes from the shared limits, so the sentence follows a change made there.
  intro: () =>
    text(
      `Mostram o que levou tempo em cada execução neste computador. Ficam aqui por ${EXECUTION_TRACE_LIMITS.retentionDays} dias.`,
      `They show what took time in each run on this computer. They stay here for ${EXECUTION_TRACE_LIMITS.retentionDays} days.`,
    ),
  record: () => text("Gravar as próximas execuções", "Record the next runs"),
  prompts: () => text("Salvar também o que foi enviado ao agente", "Also save what was sent to the agent"),
  bodies: () => text("Salvar também respostas, comandos e saídas", "Also save answers, commands and outputs"),
  bodiesHelp: () =>
    text(
      "Senhas e chaves reconhecidas são removidas antes.",
      "Recognized passwords and keys are removed first.",
    ),

  recorded: () => text("Execuções gravadas", "Recorded runs"),
  none: () => text("As execuções que você gravar aparecem aqui.", "Runs you record appear here."),
  more: () => text("Mostrar mais", "Show more"),
  clear: () => text("Excluir todas…", "Delete all…"),
  clearTitle: () => text("Excluir todas as execuções gravadas?", "Delete all recorded runs?"),
  clearDetail: () => text("As conversas ficam como estão.", "The conversations stay as they are."),
  clearNow: () => text("Excluir", "Delete"),

  // Stands in for the title when neither the current nor the archived sessions contain the traced
  // one.
  unknownSession: () => text("Sessão anterior ou excluída", "Earlier or deleted session"),
  subagentOf: (title: string) => text(`Subagente, em ${title}`, `Subagent, in ${title}`),
  // The first pair is the singular and the second the plural, each with Portuguese before English.
  events: (events: number) =>
    count(events, ["1 evento", "1 event"], [`${events} eventos`, `${events} events`]),
  outcomes: {
    // Empty so that the row of a successful run leaves the outcome out; the row drops empty parts
    // before joining them. The keys must match the outcomes of a summary, since the row looks them
    // up directly.
    success: () => "",
    error: () => text("falhou", "failed"),
    cancelled: () => text("interrompida por você", "stopped by you"),
    unknown: () => text("sem fim gravado", "no recorded end"),
  },

  openSession: () => text("Abrir a sessão", "Open the session"),
  model: () => text("Modelo", "Model"),
  modelAgain: () => text("Modelo, de novo", "Model, again"),
  tools: () => text("Ferramentas", "Tools"),
  rest: () => text("Resto", "Rest"),
  // Looks up the family first, then falls back to the name as recorded.
  tool: (name: string) => TOOLS[toolFamily(name)]?.() ?? name,
  firstOutput: (after: string) => text(`primeira saída após ${after}`, `first output after ${after}`),
  failed: () => text("Terminou com erro.", "Ended with an error."),
  // Shown for a chosen step without any texts; the sentence about cut content needs at least one.
  notSaved: () => text("O conteúdo não foi gravado.", "Its content was not recorded."),
  cut: () =>
    text("O conteúdo era longo e foi gravado só em parte.", "Its content was long and only partly recorded."),
  // Concerns the whole run, whereas the sentence above concerns a single step.
  incomplete: () =>
    text("Parte desta execução não pôde ser gravada.", "Part of this run could not be recorded."),
  noSteps: () => text("Nenhuma etapa foi gravada.", "No steps were recorded."),
};
