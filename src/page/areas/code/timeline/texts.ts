import { formatTokens } from "../../../../shared/shell-texts/number-texts.ts";
import { count, text } from "../../../ui/text.ts";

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
  refused: () => text("você recusou", "you denied it"),
  stopped: () => text("interrompido", "stopped"),
  notAnswered: () => text("Sem resposta", "No answer"),
  noOutput: () => text("Sem saída.", "No output."),

  did: {
    reads: (n: number) => count(n, ["1 leitura", "1 read"], [`${n} leituras`, `${n} reads`]),
    searches: (n: number) => count(n, ["1 busca", "1 search"], [`${n} buscas`, `${n} searches`]),
    edits: (n: number) =>
      count(n, ["1 arquivo alterado", "1 changed file"], [`${n} arquivos alterados`, `${n} changed files`]),
    commands: (n: number) => count(n, ["1 comando", "1 command"], [`${n} comandos`, `${n} commands`]),
    others: (n: number) => count(n, ["1 etapa", "1 step"], [`${n} etapas`, `${n} steps`]),
    more: (n: number) => count(n, ["mais 1 etapa", "1 more step"], [`mais ${n} etapas`, `${n} more steps`]),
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
  showAll: () => text("Mostrar tudo", "Show all"),
  showLess: () => text("Mostrar menos", "Show less"),

  undoTitle: () => text("Desfazer arquivos desde este pedido?", "Undo files since this request?"),
  undoRestored: () => text("Voltam a ser como eram", "Go back to what they were"),
  undoDeleted: () => text("São apagados, pois não existiam", "Are deleted, since they did not exist"),
  undoNow: () => text("Desfazer", "Undo"),
  undoChangedSince: () =>
    text("Você mudou depois; isso também se perde", "You have changed since; that is lost too"),
  undoLeftOut: () =>
    text("Ficam como estão, pois não há cópia deles", "Stay as they are, since there is no copy of them"),
  undone: (files: number) =>
    count(
      files,
      ["Você desfez 1 arquivo", "You undid 1 file"],
      [`Você desfez ${files} arquivos`, `You undid ${files} files`],
    ),

  runFailed: () => text("A execução falhou.", "The run failed."),
  cancelled: () => text("Interrompida por você", "Stopped by you"),
  unanswered: () => text("Terminou sem resposta", "Ended without an answer"),
  compacted: (before?: number, after?: number) =>
    before !== undefined && after !== undefined
      ? text(
          `Conversa resumida: ${formatTokens(before)} → ${formatTokens(after)} tokens`,
          `Conversation summarized: ${formatTokens(before)} → ${formatTokens(after)} tokens`,
        )
      : text("Conversa resumida", "Conversation summarized"),
  compactionFailed: () =>
    text("Não foi possível resumir a conversa.", "The conversation could not be summarized."),
  seeAccess: () => text("Entrar na conta", "Sign in"),
  seePlugin: () => text("Ver plugin", "See the plugin"),
  seeProviders: () => text("Modelos e provedores", "Models and providers"),
};
