import { formatTokens } from "../../../../shared/shell-texts/number-texts.ts";
import type { ToolFamily } from "../../../../shared/shell-texts/tool-texts.ts";
import { count, text } from "../../../ui/text.ts";

/** What a step says of a tool: while it runs, after it, and when it waits for consent. */
type Verbs = Record<"runs" | "ran" | "asks", () => string>;

const writes: Verbs = {
  runs: () => text("Escrevendo", "Writing"),
  ran: () => text("Escreveu", "Wrote"),
  asks: () => text("Quer escrever", "Wants to write"),
};
const searches: Verbs = {
  runs: () => text("Buscando", "Searching"),
  ran: () => text("Buscou", "Searched"),
  asks: () => text("Quer buscar", "Wants to search"),
};

export const verbs: Record<ToolFamily, Verbs> = {
  shell: {
    runs: () => text("Executando", "Running"),
    ran: () => text("Executou", "Ran"),
    asks: () => text("Quer executar", "Wants to run"),
  },
  read: {
    runs: () => text("Lendo", "Reading"),
    ran: () => text("Leu", "Read"),
    asks: () => text("Quer ler", "Wants to read"),
  },
  write: writes,
  edit: {
    runs: () => text("Editando", "Editing"),
    ran: () => text("Editou", "Edited"),
    asks: () => text("Quer editar", "Wants to edit"),
  },
  grep: searches,
  glob: searches,
  list: {
    runs: () => text("Explorando", "Exploring"),
    ran: () => text("Explorou", "Explored"),
    asks: () => text("Quer explorar", "Wants to explore"),
  },
  webfetch: {
    runs: () => text("Abrindo", "Opening"),
    ran: () => text("Abriu", "Opened"),
    asks: () => text("Quer abrir", "Wants to open"),
  },
  websearch: {
    runs: () => text("Pesquisando na web", "Searching the web"),
    ran: () => text("Pesquisou na web", "Searched the web"),
    asks: () => text("Quer pesquisar na web", "Wants to search the web"),
  },
  task: {
    runs: () => text("Delegando", "Delegating"),
    ran: () => text("Delegou", "Delegated"),
    asks: () => text("Quer delegar", "Wants to delegate"),
  },
  todo: {
    runs: () => text("Organizando o plano", "Organizing the plan"),
    ran: () => text("Organizou o plano", "Organized the plan"),
    asks: () => text("Quer organizar o plano", "Wants to organize the plan"),
  },
  skill: {
    runs: () => text("Preparando a habilidade", "Preparing the skill"),
    ran: () => text("Usou a habilidade", "Used the skill"),
    asks: () => text("Quer usar a habilidade", "Wants to use the skill"),
  },
  generic: {
    runs: () => text("Usando", "Using"),
    ran: () => text("Usou", "Used"),
    asks: () => text("Quer usar", "Wants to use"),
  },
};

export const texts = {
  thinking: () => text("Pensando…", "Thinking…"),
  thought: () => text("Pensou", "Thought"),
  thoughtFor: (span: string) => text(`Pensou por ${span}`, `Thought for ${span}`),
  worked: () => text("Trabalhou", "Worked"),
  workedFor: (span: string) => text(`Trabalhou por ${span}`, `Worked for ${span}`),

  lines: (lines: number) => count(lines, ["1 linha", "1 line"], [`${lines} linhas`, `${lines} lines`]),
  files: (files: number) => count(files, ["1 arquivo", "1 file"], [`${files} arquivos`, `${files} files`]),
  matches: (matches: number, files: number) =>
    text(`${matches} em ${texts.files(files)}`, `${matches} in ${texts.files(files)}`),
  exitCode: (code: string) => text(`código ${code}`, `code ${code}`),
  failed: () => text("falhou", "failed"),
  refused: () => text("recusada", "denied"),
  stopped: () => text("interrompida", "stopped"),
  noOutput: () => text("Sem saída.", "No output."),

  did: {
    reads: (n: number) => count(n, ["1 leitura", "1 read"], [`${n} leituras`, `${n} reads`]),
    searches: (n: number) => count(n, ["1 busca", "1 search"], [`${n} buscas`, `${n} searches`]),
    edits: (n: number) => count(n, ["1 alteração", "1 change"], [`${n} alterações`, `${n} changes`]),
    commands: (n: number) => count(n, ["1 comando", "1 command"], [`${n} comandos`, `${n} commands`]),
    others: (n: number) => count(n, ["1 etapa", "1 step"], [`${n} etapas`, `${n} steps`]),
  },
  earlierSteps: (steps: number) =>
    count(
      steps,
      ["Mostrar a etapa anterior", "Show the earlier step"],
      [`Mostrar ${steps} etapas anteriores`, `Show ${steps} earlier steps`],
    ),

  edit: () => text("Editar o pedido", "Edit the request"),
  branch: () => text("Nova sessão a partir daqui", "New session from here"),
  undo: () => text("Desfazer arquivos", "Undo files"),
  mark: () => text("Marcar", "Mark"),
  unmark: () => text("Desmarcar", "Unmark"),
  editWarning: () =>
    text(
      "O que veio depois deste pedido sai da conversa.",
      "What came after this request leaves the conversation.",
    ),
  editFiles: () => text("Desfazer também os arquivos", "Undo the files as well"),
  sendAgain: () => text("Enviar de novo", "Send again"),
  cancel: () => text("Cancelar", "Cancel"),
  showAll: () => text("Mostrar tudo", "Show all"),
  showLess: () => text("Mostrar menos", "Show less"),

  undoTitle: () => text("Desfazer arquivos desde este pedido?", "Undo files since this request?"),
  undoRestored: () => text("Voltam a ser como eram", "Go back to what they were"),
  undoDeleted: () => text("São apagados, pois não existiam", "Are deleted, since they did not exist"),
  undoNow: () => text("Desfazer", "Undo"),
  undoUnavailable: {
    "no-checkpoint": () =>
      text(
        "Não há cópia dos arquivos de quando o pedido começou.",
        "No copy of the files was kept at this request.",
      ),
    "no-repo": () =>
      text("Só é possível em uma pasta com Git.", "This is possible only in a folder with Git."),
    "nothing-to-do": () =>
      text("Nenhum arquivo mudou desde este pedido.", "No file has changed since this request."),
  },
  undoFailed: () => text("Estes arquivos não puderam ser desfeitos:", "These files could not be undone:"),

  runFailed: () => text("A execução falhou.", "The run failed."),
  cancelled: () => text("Interrompida por você", "Stopped by you"),
  compacted: (before?: number, after?: number) =>
    before !== undefined && after !== undefined
      ? text(
          `Conversa resumida: ${formatTokens(before)} → ${formatTokens(after)} tokens`,
          `Conversation summarized: ${formatTokens(before)} → ${formatTokens(after)} tokens`,
        )
      : text("Conversa resumida", "Conversation summarized"),
  compactionFailed: () =>
    text("Não foi possível resumir a conversa.", "The conversation could not be summarized."),
  seeAccess: () => text("Ver acesso", "See access"),
  openPreview: () => text("Abrir", "Open"),
};
