/*
 * Supplies the wording of the code area in two languages, Portuguese first and English second.
 * Each entry is a function, so text is called when the wording is needed, not once when the module
 * loads. A caller passes in the names, paths and numbers that an entry needs, and they are placed
 * into both versions before text or count receives them. Nothing is stored here, so the entries
 * can be called in any order.
 */
import { count, text } from "../../language.ts";

export const texts = {
  untitled: () => text("Nova sessão", "New session"),
  tryAgain: () => text("Tentar novamente", "Try again"),
  reading: () => text("Lendo…", "Reading…"),
  cancel: () => text("Cancelar", "Cancel"),
  close: () => text("Fechar", "Close"),
  more: () => text("Mais", "More"),
  closePane: () => text("Fechar o painel", "Close the pane"),
  chooseModel: () => text("Escolha outro modelo abaixo.", "Choose another model below."),
  copyPath: (folder: string) => text(`Copiar o caminho: ${folder}`, `Copy the path: ${folder}`),
  pathCopied: () => text("Caminho copiado", "Path copied"),

  now: () => text("Agora", "Now"),
  sessionsOf: (project: string) => text(`Sessões de ${project}`, `Sessions of ${project}`),
  fewerSessions: () => text("menos", "fewer"),
  archived: () => text("Arquivadas", "Archived"),
  noSessions: () => text("As sessões que você começar aparecem aqui.", "Sessions you start appear here."),
  // Both the singular and the plural pair are built before count picks between them. With 1 the
  // sentence speaks of "its account"; with 3 it becomes "3 more sessions appear once their account
  // is confirmed." Zero has no wording of its own here.
  withheld: (sessions: number) =>
    count(
      sessions,
      [
        "Mais 1 sessão aparece quando a conta dela for confirmada.",
        "1 more session appears once its account is confirmed.",
      ],
      [
        `Mais ${sessions} sessões aparecem quando a conta delas for confirmada.`,
        `${sessions} more sessions appear once their account is confirmed.`,
      ],
    ),
  pinned: () => text("Fixada", "Pinned"),
  rename: () => text("Renomear", "Rename"),
  pin: () => text("Fixar", "Pin"),
  unpin: () => text("Desafixar", "Unpin"),
  archive: () => text("Arquivar", "Archive"),
  unarchive: () => text("Desarquivar", "Unarchive"),
  delete: () => text("Excluir…", "Delete…"),
  deleteTitle: () => text("Excluir esta sessão?", "Delete this session?"),
  deleteDetail: (title: string) =>
    text(
      `A conversa “${title}” e o quadro dela são apagados. Os arquivos da pasta ficam como estão.`,
      `The conversation “${title}” and its whiteboard are deleted. The files in the folder stay as they are.`,
    ),
  // An empty branch drops the whole branch clause, because && then yields the empty string itself.
  // With folder "/w/a" and branch "b1" the sentence ends "stays in /w/a, on branch b1."; without a
  // branch it ends "stays in /w/a."
  deleteDetailOfOwnFolder: (title: string, folder: string, branch: string) =>
    text(
      `A conversa “${title}” e o quadro dela são apagados. O trabalho continua em ${folder}${branch && `, na branch ${branch}`}.`,
      `The conversation “${title}” and its whiteboard are deleted. The work stays in ${folder}${branch && `, on branch ${branch}`}.`,
    ),
  // Kept as a separate sentence so that it can accompany either of the two deletion details above.
  deleteStops: () =>
    text(
      "O agente está trabalhando nela e é interrompido.",
      "The agent is working on it and will be stopped.",
    ),
  deleteNow: () => text("Excluir", "Delete"),
  sessionName: () => text("Nome da sessão", "Session name"),

  marks: () => text("Marcados", "Marked"),
  noMarks: () => text("Nenhum pedido marcado", "No marked requests"),
  conversation: () => text("Conversa", "Conversation"),
  historyUnavailable: () =>
    text("Não foi possível ler esta conversa.", "This conversation could not be read."),
  conversationWithheld: () =>
    text(
      "Esta conversa aparece quando a conta dela for confirmada.",
      "This conversation appears once its account is confirmed.",
    ),
  toEnd: () => text("Ir para o fim", "Go to the end"),
  earlierWork: () => text("Antes do primeiro pedido", "Before the first request"),

  modes: { build: () => text("Construir", "Build"), plan: () => text("Planejar", "Plan") },
  modeDetails: {
    // The keys match those of modes, so one mode key finds both the name and its description.
    build: () => text("Lê, altera arquivos e executa comandos", "Reads, changes files and runs commands"),
    plan: () => text("Só lê, e responde com um plano", "Only reads, and answers with a plan"),
  },
  mode: () => text("Modo", "Mode"),
};
