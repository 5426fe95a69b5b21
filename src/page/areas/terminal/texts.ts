/*
 * Holds the wording of the terminal panel in Portuguese and English, mostly as functions, so the
 * language is chosen when a text is drawn and not when the module loads.
 */
import { TERMINAL_LIMIT } from "../../../shared/protocol/page-bridge-api.ts";
import { shellCopy, text } from "../../language.ts";

export const texts = {
  title: shellCopy.terminal,
  list: () => text("Terminais", "Terminals"),
  add: () => text("Novo terminal", "New terminal"),
  // Read by screen readers as the name of the hidden textarea that collects early typing.
  input: () => text("Entrada do terminal", "Terminal input"),
  close: (name: string) => text(`Fechar ${name}`, `Close ${name}`),
  none: (folder: string) => text(`Nenhum terminal em ${folder}`, `No terminal in ${folder}`),
  open: () => text("Abrir terminal", "Open a terminal"),
  another: () => text("Abrir outro", "Open another"),
  ended: () => text("O terminal foi encerrado.", "The terminal has ended."),
  // Used for codes other than 0, which gets the plain sentence above.
  endedWith: (code: number) =>
    text(`O terminal foi encerrado com o código ${code}.`, `The terminal ended with code ${code}.`),
  lost: (host: string) =>
    text(
      `A conexão com ${host} caiu e o terminal foi encerrado.`,
      `The connection to ${host} was lost and the terminal ended.`,
    ),
  refused: () => text("O terminal não abriu.", "The terminal didn't open."),
  // Shown as the tooltip of the disabled add button; the number follows the shared limit.
  full: () =>
    text(
      `Já há ${TERMINAL_LIMIT} terminais abertos. Feche um deles para abrir outro.`,
      `${TERMINAL_LIMIT} terminals are already open. Close one of them to open another.`,
    ),
  again: () => text("Tentar novamente", "Try again"),
  needsSession: () => text("Abra uma sessão para usar o terminal.", "Open a session to use the terminal."),
  notInCloud: () => text("Sessões na nuvem não têm terminal.", "Sessions in the cloud have no terminal."),
};
