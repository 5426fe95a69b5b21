import { text } from "../../ui/text.ts";

export const texts = {
  title: () => text("Habilidades", "Skills"),
  intro: () =>
    text(
      "Instruções prontas que você chama com / ao escrever para o agente.",
      "Ready-made instructions that you call with / when you write to the agent.",
    ),
  own: () => text("Suas", "Yours"),
  offHelp: () => text("Desligar leva a pasta para a lixeira", "Switching off moves the folder to the trash"),
  notIncluded: () => text("não vem com esta versão", "not part of this version"),
  ofProject: (project: string) => text(`Do projeto ${project}`, `Of the project ${project}`),
  elsewhere: () => text("De plugins e de outras pastas", "From plugins and other folders"),
  builtIn: () => text("Do aplicativo", "Of the application"),
  openFolder: () => text("Abrir pasta", "Open folder"),
  delete: () => text("Excluir…", "Delete…"),
  deleteTitle: (name: string) => text(`Excluir /${name}?`, `Delete /${name}?`),
  deleteDetail: () =>
    text("A pasta da habilidade vai para a lixeira.", "The skill's folder goes to the trash."),
  deleteNow: () => text("Excluir", "Delete"),
  create: () => text("Criar habilidades na web", "Create skills on the web"),
  noCatalogue: () =>
    text(
      "As habilidades da sua conta não puderam ser lidas.",
      "The skills of your account could not be read.",
    ),
  tryAgain: () => text("Tentar de novo", "Try again"),
};
