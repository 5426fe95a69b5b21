import { TERMINAL_LIMIT } from "../../../shared/protocol/page-bridge-api.ts";
import { shellCopy, text } from "../../ui/text.ts";

export const texts = {
  title: shellCopy.terminal,
  list: () => text("Terminais", "Terminals"),
  add: () => text("Novo terminal", "New terminal"),
  input: () => text("Entrada do terminal", "Terminal input"),
  close: (name: string) => text(`Fechar ${name}`, `Close ${name}`),
  none: (folder: string) => text(`Nenhum terminal em ${folder}`, `No terminal in ${folder}`),
  open: () => text("Abrir terminal", "Open a terminal"),
  another: () => text("Abrir outro", "Open another"),
  ended: () => text("O terminal terminou.", "The terminal has ended."),
  endedWith: (code: number) =>
    text(`O terminal terminou com o código ${code}.`, `The terminal ended with code ${code}.`),
  lost: (host: string) =>
    text(
      `A conexão com ${host} caiu e o terminal terminou.`,
      `The connection to ${host} was lost and the terminal ended.`,
    ),
  refused: () => text("O terminal não abriu.", "The terminal didn't open."),
  full: () =>
    text(
      `Já há ${TERMINAL_LIMIT} terminais abertos. Feche um deles antes de abrir outro.`,
      `There are ${TERMINAL_LIMIT} terminals already. Close one of them before you open another.`,
    ),
  again: () => text("Tentar de novo", "Try again"),
  needsSession: () => text("O terminal abre ao lado de uma sessão.", "The terminal opens beside a session."),
};
