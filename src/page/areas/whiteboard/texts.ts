/*
 * Holds the wording of the whiteboard, each text with a Portuguese and an English version. Each
 * entry is a function, so the wording is chosen when it is called and not when the module loads.
 */
import { count, text } from "../../language.ts";

export const texts = {
  title: () => text("Quadro", "Whiteboard"),
  agentDraws: () => text("O agente edita o quadro", "The agent edits the whiteboard"),
  empty: () =>
    text(
      "Aqui você e o agente explicam um ao outro: notas, diagramas e trechos de código.",
      "Here you and the agent explain things to each other: notes, diagrams and pieces of code.",
    ),
  write: () => text("Escrever uma nota", "Write a note"),
  note: () => text("Nota", "Note"),
  edit: () => text("Editar", "Edit"),
  remove: () => text("Remover", "Remove"),
  removeTitle: () => text("Remover do quadro?", "Remove it from the whiteboard?"),
  removeDetail: () => text("O agente também deixa de ver isto.", "The agent will no longer see it either."),
  cancel: () => text("Cancelar", "Cancel"),
  save: () => text("Salvar", "Save"),
  reload: () => text("Recarregar", "Reload"),
  tryAgain: () => text("Tentar novamente", "Try again"),
  openFile: (path: string) => text(`Mostrar ${path}`, `Show ${path}`),
  moreLines: (lines: number) =>
    count(lines, ["mais 1 linha", "1 more line"], [`mais ${lines} linhas`, `${lines} more lines`]),
  // Describes a diagram by its size: "Login" with 3 boxes and 1 link reads "Login: 3 boxes, 1
  // link" in English.
  flow: (title: string, boxes: number, links: number) => {
    const all = [
      count(boxes, ["1 caixa", "1 box"], [`${boxes} caixas`, `${boxes} boxes`]),
      count(links, ["1 ligação", "1 link"], [`${links} ligações`, `${links} links`]),
    ].join(", ");
    // With an empty title the counts stand alone, without a leading colon.
    return title ? `${title}: ${all}` : all;
  },
  sequence: (title: string, actors: readonly string[]) => {
    const between = actors.join(", ");
    // Unlike in flow, a title replaces the description entirely. Only an empty one leads to the
    // actors: A and B give "Sequence between A, B".
    return title || text(`Sequência entre ${between}`, `Sequence between ${between}`);
  },
};
