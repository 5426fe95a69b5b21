import type { PreviewErrorCode } from "../../../shared/documents/documents.ts";
import { text } from "../../ui/text.ts";

export type Refusal = PreviewErrorCode | "password" | "silent";

const reasons: Record<Refusal, () => string> = {
  "invalid-request": () => text("O caminho não é o de um documento.", "The path is not that of a document."),
  "invalid-format": () =>
    text(
      "O conteúdo não é o que o nome diz. O arquivo pode estar incompleto ou ter outro formato.",
      "Its content is not what the name says. The file may be incomplete or have another format.",
    ),
  "unsupported-format": () =>
    text(
      "Ele contém macros, outros documentos ou imagens que a prévia não mostra. Abra-o no programa dele.",
      "It holds macros, other documents or images that the preview does not show. Open it in its own program.",
    ),
  busy: () => text("Outros documentos estão sendo abertos.", "Other documents are being opened."),
  "unknown-session": () => text("A sessão não existe mais.", "The session does not exist any more."),
  "unavailable-session": () =>
    text("A pasta desta sessão não está neste computador.", "This session’s folder is not on this computer."),
  "outside-workspace": () =>
    text("O arquivo fica fora da pasta da sessão.", "The file lies outside the session’s folder."),
  "not-file": () => text("O caminho não é o de um arquivo.", "The path is not that of a file."),
  "not-found": () =>
    text("O arquivo não existe mais ou mudou de nome.", "The file is gone or has another name."),
  "too-large": () =>
    text("O arquivo é grande demais para a prévia.", "The file is too large for the preview."),
  "file-changed": () => text("O arquivo mudou enquanto era lido.", "The file changed while it was read."),
  "resource-limit": () =>
    text("O documento é complexo demais para a prévia.", "The document is too complex for the preview."),
  "read-failed": () => text("O arquivo não pôde ser lido.", "The file could not be read."),
  password: () => text("O documento pede uma senha.", "The document asks for a password."),
  silent: () => text("O documento demorou demais para abrir.", "The document took too long to open."),
};

export const texts = {
  title: () => text("Prévia", "Preview"),
  refused: () => text("Este arquivo não pôde ser aberto", "This file could not be opened"),
  reason: (refusal: Refusal) => reasons[refusal](),
  tryAgain: () => text("Tentar de novo", "Try again"),
  frame: (name: string) => text(`Prévia de ${name}`, `Preview of ${name}`),
};
