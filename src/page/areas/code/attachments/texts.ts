/*
 * Holds the attachment labels in Portuguese and English, as functions, so text() runs at each use.
 */
import { text } from "../../../language.ts";

export const texts = {
  attachments: () => text("Anexos", "Attachments"),
  attach: () => text("Anexar arquivos", "Attach files"),
  attaching: (name: string) => text(`Anexando ${name}…`, `Attaching ${name}…`),
  drop: () => text("Solte para anexar", "Drop to attach"),
};
