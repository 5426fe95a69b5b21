/*
 * Gives the preview its wording in both languages, including one explanation for each reason why a
 * document was not shown. The reasons come from the host's error codes and from two cases that the
 * preview adds itself; preview.tsx passes the code, and reason turns it into a sentence.
 */
import type { PreviewErrorCode } from "../../../shared/documents/documents.ts";
import { text } from "../../language.ts";

/**
 * The host answers with a PreviewErrorCode. The other two arise in the page: "password" when the
 * viewer reports one, "silent" when it has not answered within the time that preview.tsx allows.
 */
export type Refusal = PreviewErrorCode | "password" | "silent";

/**
 * The Record type demands an entry for every Refusal, so a new error code does not compile until
 * it has a wording here.
 */
const reasons: Record<Refusal, () => string> = {
  "invalid-request": () => text("O caminho não é o de um documento.", "The path is not that of a document."),
  "invalid-format": () =>
    text(
      "O conteúdo não corresponde à extensão. O arquivo pode estar incompleto, protegido por senha ou ter outro formato.",
      "The content doesn't match the file's extension. The file may be incomplete, protected by a password or in another format.",
    ),
  "unsupported-format": () =>
    text(
      "Ele tem um formato antigo, ou contém macros, outros documentos ou imagens que a prévia não mostra. Abra-o no programa dele.",
      "It is in an old format, or contains macros, other documents or images that the preview doesn't show. Open it in its own program.",
    ),
  busy: () => text("Outros documentos estão sendo abertos.", "Other documents are being opened."),
  "unknown-session": () => text("A sessão não existe mais.", "The session no longer exists."),
  "unavailable-session": () =>
    text("A pasta desta sessão não está neste computador.", "This session's folder is not on this computer."),
  "outside-workspace": () =>
    text("O arquivo fica fora da pasta da sessão.", "The file is outside the session's folder."),
  "not-file": () => text("O caminho não é o de um arquivo.", "The path is not that of a file."),
  "not-found": () =>
    text("O arquivo não existe mais ou mudou de nome.", "The file no longer exists or was renamed."),
  "too-large": () =>
    text("O arquivo é grande demais para a prévia.", "The file is too large for the preview."),
  "file-changed": () =>
    text("O arquivo mudou enquanto era lido.", "The file changed while it was being read."),
  "resource-limit": () =>
    text("O documento é complexo demais para a prévia.", "The document is too complex for the preview."),
  "read-failed": () => text("O arquivo não pôde ser lido.", "The file could not be read."),
  // Used when the viewer itself names a password as the cause; "invalid-format" mentions one
  // merely as a possibility.
  password: () => text("O documento pede uma senha.", "The document asks for a password."),
  silent: () => text("O documento demorou demais para abrir.", "The document took too long to open."),
};

export const texts = {
  title: () => text("Prévia", "Preview"),
  refused: () => text("Este arquivo não pôde ser aberto", "This file could not be opened"),
  // Looks the function up and calls it at once, so the sentence is made when it is shown.
  reason: (refusal: Refusal) => reasons[refusal](),
  tryAgain: () => text("Tentar novamente", "Try again"),
  frame: (name: string) => text(`Prévia de ${name}`, `Preview of ${name}`),
};
