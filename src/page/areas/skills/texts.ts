/*
 * Holds the wording of the skills page, with the Portuguese text first and the English second in
 * each call of `text`. Every entry is a function, so the wording is chosen when the page draws and
 * not when the module loads.
 */
import { text } from "../../language.ts";

export const texts = {
  title: () => text("Habilidades", "Skills"),
  intro: () =>
    text(
      "Instruções prontas que você chama com / ao escrever para o agente.",
      "Ready-made instructions you call with / when writing to the agent.",
    ),
  own: () => text("Suas", "Yours"),
  // Stands beside the heading of the account's skills, because the toggles there send the same
  // request as the deletion that `deleteDetail` explains.
  offHelp: () => text("Desligar leva a pasta para a lixeira", "Switching off moves the folder to the trash"),
  notIncluded: () => text("não vem com esta versão", "not part of this version"),
  ofProject: (project: string) => text(`Do projeto ${project}`, `From the project ${project}`),
  elsewhere: () => text("De plugins e de outras pastas", "From plugins and other folders"),
  builtIn: () => text("Do aplicativo", "From the app"),
  openFolder: () => text("Abrir pasta", "Open folder"),
  // The ellipsis tells that a question follows. `deleteNow`, the button that answers it, has none.
  delete: () => text("Excluir…", "Delete…"),
  deleteTitle: (name: string) => text(`Excluir /${name}?`, `Delete /${name}?`),
  deleteDetail: () =>
    text("A pasta da habilidade vai para a lixeira.", "The skill's folder goes to the trash."),
  deleteNow: () => text("Excluir", "Delete"),
  create: () => text("Criar habilidades na web", "Create skills on the web"),
  needsAccount: () =>
    text(
      "As habilidades da sua conta aparecem aqui quando você entra.",
      "Your account's skills appear here once you sign in.",
    ),
  noCatalogue: () =>
    text("As habilidades da sua conta não puderam ser lidas.", "Your account's skills could not be read."),
  tryAgain: () => text("Tentar novamente", "Try again"),
};
