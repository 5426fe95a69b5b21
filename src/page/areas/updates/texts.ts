/*
 * Holds the sentences of the updates page, each in Portuguese first and English second. The
 * entries are functions, so text() or count() runs when the page asks for a sentence, not once
 * when the module loads. Entries that take a version put it into the sentence as given, so an
 * empty version leaves a gap rather than failing. The reasons for a failed update sit in a table
 * of their own and are reached through failure().
 */
import type { UpdateState } from "../../../shared/protocol/updates.ts";
import { count, text } from "../../language.ts";

/**
 * The key type comes from the protocol, so a new kind of error there doesn't compile until it has
 * a sentence here.
 */
const FAILURES: Record<NonNullable<UpdateState["error"]>, () => string> = {
  download: () =>
    text(
      "O download ficou incompleto. Verifique a conexão e o espaço em disco.",
      "The download is incomplete. Check your connection and the free disk space.",
    ),
  install: () =>
    text(
      "Algo impediu a instalação. A versão atual continua funcionando.",
      "Something prevented the installation. The current version still works.",
    ),
  location: () =>
    text(
      "O aplicativo não pode ser atualizado na pasta em que está. Mova-o para uma pasta sua e abra-o de lá.",
      "The app can't be updated in the folder it is in. Move it to a folder of your own and open it from there.",
    ),
};

export const texts = {
  title: () => text("Atualizações", "Updates"),
  current: (version: string) => text(`Esta é a versão ${version}.`, `This is version ${version}.`),
  never: () =>
    text(
      "Esta cópia não procura versões novas sozinha.",
      "This copy doesn't look for new versions by itself.",
    ),
  none: () => text("Nenhuma versão nova", "No new version"),
  noneDetail: () => text("O aplicativo procura uma a cada hora.", "The app looks for one every hour."),
  available: (version: string) =>
    text(`A versão ${version} está disponível`, `Version ${version} is available`),
  restarts: () => text("O aplicativo fecha e abre de novo.", "The app closes and opens again."),
  // The first pair is the singular with a fixed "1", the second the plural with the number filled
  // in: 3 gives "3 running sessions would be interrupted." The page leaves this sentence out when
  // nothing runs, so zero isn't asked for there.
  interrupts: (sessions: number) =>
    count(
      sessions,
      ["1 sessão em execução seria interrompida.", "1 running session would be interrupted."],
      [
        `${sessions} sessões em execução seriam interrompidas.`,
        `${sessions} running sessions would be interrupted.`,
      ],
    ),
  install: () => text("Atualizar e reiniciar", "Update and restart"),
  downloading: (version: string) => text(`Baixando a versão ${version}`, `Downloading version ${version}`),
  goOn: () => text("Você pode continuar trabalhando.", "You can go on working."),
  progress: () => text("Download", "Download"),
  installing: (version: string) => text(`Instalando a versão ${version}`, `Installing version ${version}`),
  willRestart: () =>
    text(
      "O aplicativo vai fechar e abrir de novo sozinho. Um commit ou envio em andamento termina antes.",
      "The app will close and open again by itself. A commit or push in progress is finished first.",
    ),
  failed: (version: string) =>
    text(`A versão ${version} não foi instalada`, `Version ${version} was not installed`),
  // The type rules out a missing kind, so the caller has to settle on one before it asks.
  failure: (kind: NonNullable<UpdateState["error"]>) => FAILURES[kind](),
  again: () => text("Tentar novamente", "Try again"),
};
