import type { UpdateState } from "../../../shared/protocol/updates.ts";
import { count, text } from "../../ui/text.ts";

const FAILURES: Record<NonNullable<UpdateState["error"]>, () => string> = {
  download: () =>
    text(
      "O download não chegou inteiro. Verifique a conexão.",
      "The download didn't arrive whole. Check the connection.",
    ),
  install: () =>
    text(
      "Algo impediu a instalação. A versão atual continua como estava.",
      "Something kept it from being installed. The current version stays as it was.",
    ),
  location: () =>
    text(
      "O aplicativo não pode ser trocado onde está. Mova-o para uma pasta sua e abra-o de lá.",
      "The application can't be replaced where it is. Move it to a folder of yours and open it there.",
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
  noneDetail: () =>
    text("O aplicativo procura sozinho a cada hora.", "The application looks for one every hour."),
  available: (version: string) =>
    text(`A versão ${version} está disponível`, `Version ${version} is available`),
  restarts: () => text("O aplicativo fecha e abre de novo.", "The application closes and opens again."),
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
      "O aplicativo vai fechar e abrir de novo sozinho.",
      "The application will close and open again by itself.",
    ),
  failed: (version: string) =>
    text(`A versão ${version} não foi instalada`, `Version ${version} was not installed`),
  failure: (kind: NonNullable<UpdateState["error"]>) => FAILURES[kind](),
  again: () => text("Tentar de novo", "Try again"),
};
