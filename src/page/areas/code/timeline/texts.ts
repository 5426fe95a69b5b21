/*
 * Collects the timeline's wording in both languages, from step outcomes and summaries to the undo
 * dialog and error remedies. Each entry is a function that is called during rendering; Portuguese
 * comes first in every pair. Amounts go through `count`, which takes a singular pair and a plural
 * pair.
 */
import { formatTokens } from "../../../../shared/activity-texts/number-texts.ts";
import { count, text } from "../../../language.ts";

export const texts = {
  thinking: () => text("Pensando…", "Thinking…"),
  thought: () => text("Pensou", "Thought"),
  // Expects a span that is already formatted, as spanText returns it, and not milliseconds.
  thoughtFor: (span: string) => text(`Pensou por ${span}`, `Thought for ${span}`),
  worked: () => text("Trabalhou", "Worked"),
  workedFor: (span: string) => text(`Trabalhou por ${span}`, `Worked for ${span}`),

  lines: (lines: number) => count(lines, ["1 linha", "1 line"], [`${lines} linhas`, `${lines} lines`]),
  files: (files: number) => count(files, ["1 arquivo", "1 file"], [`${files} arquivos`, `${files} files`]),
  // Calls `texts.files` for the second amount so that it gets its own singular: 3 matches in one
  // file read "3 in 1 file". Referring to `texts` here works because the function runs only after
  // the object exists.
  matches: (matches: number, files: number) =>
    text(`${matches} em ${texts.files(files)}`, `${matches} in ${texts.files(files)}`),
  exitCode: (code: string) => text(`código ${code}`, `code ${code}`),
  failed: () => text("falhou", "failed"),
  refused: () => text("recusado", "denied"),
  // For a call that has no result although its turn is over; a refused call says "denied" instead.
  stopped: () => text("interrompido", "stopped"),
  notAnswered: () => text("Sem resposta", "No answer"),
  noOutput: () => text("Sem saída.", "No output."),

  did: {
    // The labels in this group are joined with " · " into the summary of folded work, and amounts
    // of zero are left out. Two reads, one command and three other steps give "2 reads · 1 command
    // · 3 more steps".
    reads: (n: number) => count(n, ["1 leitura", "1 read"], [`${n} leituras`, `${n} reads`]),
    searches: (n: number) => count(n, ["1 busca", "1 search"], [`${n} buscas`, `${n} searches`]),
    edits: (n: number) =>
      count(n, ["1 arquivo alterado", "1 changed file"], [`${n} arquivos alterados`, `${n} changed files`]),
    commands: (n: number) => count(n, ["1 comando", "1 command"], [`${n} comandos`, `${n} commands`]),
    // Stands alone, when the work has no reads, searches, edits or commands; the number is then
    // that of all steps.
    others: (n: number) => count(n, ["1 etapa", "1 step"], [`${n} etapas`, `${n} steps`]),
    // Follows at least one of the named amounts, hence "more".
    more: (n: number) => count(n, ["mais 1 etapa", "1 more step"], [`mais ${n} etapas`, `${n} more steps`]),
  },
  // The number is how many elements are hidden, not how many a click reveals. With 150 elements
  // and 100 shown it says 50; with 1000 it says 900, of which one click adds 400.
  earlierSteps: (steps: number) =>
    count(
      steps,
      ["Mostrar a etapa anterior", "Show the earlier step"],
      [`Mostrar ${steps} etapas anteriores`, `Show ${steps} earlier steps`],
    ),

  edit: () => text("Editar o pedido", "Edit the request"),
  branch: () => text("Nova sessão a partir daqui", "New session from here"),
  undo: () => text("Desfazer alterações", "Undo changes"),
  mark: () => text("Marcar", "Mark"),
  editWarning: () =>
    text(
      "Tudo o que veio depois deste pedido sai da conversa.",
      "Everything after this request is removed from the conversation.",
    ),
  editFiles: () => text("Desfazer também as alterações nos arquivos", "Undo the file changes as well"),
  showAll: () => text("Mostrar tudo", "Show all"),
  showLess: () => text("Mostrar menos", "Show less"),

  undoTitle: () =>
    text("Desfazer as alterações feitas desde este pedido?", "Undo the changes made since this request?"),
  undoRestored: () => text("Voltam a ser como eram", "Restored to how they were"),
  undoDeleted: () => text("São apagados, pois não existiam", "Deleted, as they did not exist before"),
  undoNow: () => text("Desfazer", "Undo"),
  undoChangedSince: () =>
    text(
      "Talvez você tenha mudado estes; isso também será desfeito",
      "You may have changed these; that will be undone too",
    ),
  undoBesideCommand: () =>
    text(
      "Mudaram enquanto um comando rodava; o que você mesmo escreveu neles também será desfeito",
      "Changed while a command ran; anything that you wrote in them yourself will be undone too",
    ),
  undoReplacedGo: {
    "to-trash": (isRemote: boolean) =>
      isRemote
        ? text(
            "O que é apagado ou substituído vai para a lixeira do host remoto, em geral ~/.local/share/Trash.",
            "What is deleted or replaced goes to the trash of the remote host, usually ~/.local/share/Trash.",
          )
        : text(
            "O que é apagado ou substituído vai para a lixeira.",
            "What is deleted or replaced goes to the trash.",
          ),
    // Needs no `isRemote`, unlike its sibling, since the loss is the same on either host.
    nowhere: () =>
      text(
        "Não há lixeira para esta pasta: o que é apagado ou substituído se perde.",
        "There is no trash for this folder: what is deleted or replaced is lost.",
      ),
  },
  // These files stay as they are, whereas those under `undoGone` are already deleted and cannot be
  // restored.
  undoLeftOut: () =>
    text(
      "São mantidos, pois não há cópia deles ou um programa os usa",
      "Kept, because there is no copy of them or a program is using them",
    ),
  undoGone: () =>
    text(
      "Foram apagados e não voltam, pois não há cópia deles",
      "Deleted for good, because there is no copy of them",
    ),
  // Appears in the turn only if one of its items may have changed files.
  undone: () => text("Você desfez as alterações deste pedido", "You undid the changes made for this request"),

  // Put in bold before the message of a "failed" note; an "error" note shows its message alone.
  runFailed: () => text("A execução falhou.", "The run failed."),
  cancelled: () => text("Interrompida por você", "Stopped by you"),
  // Chosen over `unanswered` when a tool call has neither a result nor a refusal, or when an
  // answer was cut off.
  interrupted: () => text("Interrompido", "Interrupted"),
  unanswered: () => text("Terminou sem resposta", "Ended without an answer"),
  // Both amounts are needed for the detailed text. They are compared with undefined, so an amount
  // of 0 is still shown; with just one of them the plain sentence is used.
  compacted: (before?: number, after?: number) =>
    before !== undefined && after !== undefined
      ? text(
          `Conversa resumida: ${formatTokens(before)} → ${formatTokens(after)} tokens`,
          `Conversation summarized: ${formatTokens(before)} → ${formatTokens(after)} tokens`,
        )
      : text("Conversa resumida", "Conversation summarized"),
  compactionFailed: () =>
    text("Não foi possível resumir a conversa.", "The conversation could not be summarized."),
  seePlugin: () => text("Ver plugin", "View plugin"),
  seeConnectors: () => text("Ver conectores", "View connectors"),
  // Replaces `seeConnectors` when the session's folder is on a remote host, because the agent
  // there has its own connectors.
  seeHosts: () => text("Ver hosts remotos", "View remote hosts"),
  // Offered for errors with a custom model, where signing in would not help.
  seeProviders: () => text("Modelos e provedores", "Models and providers"),
};
