/*
 * Wording of the search inside a session, in Portuguese and English; each entry is a function, so
 * text() runs at the call, not at import.
 */
import { numberText, text } from "../../../language.ts";

export const texts = {
  find: () => text("Buscar nesta sessão", "Find in this session"),
  place: (place: number, all: number) =>
    text(`${numberText(place)} de ${numberText(all)}`, `${numberText(place)} of ${numberText(all)}`),
  nothing: () => text("Nada encontrado", "Nothing found"),
  next: () => text("Próximo", "Next"),
  previous: () => text("Anterior", "Previous"),
  close: () => text("Fechar a busca", "Close the search"),
};
