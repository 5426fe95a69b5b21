import { count, text } from "../../ui/text.ts";

export const texts = {
  title: () => text("Memória do projeto", "Project memory"),
  intro: () =>
    text(
      "Preferências que o agente recebe ao começar uma sessão neste projeto. Só entra o que você escreve aqui.",
      "Preferences that the agent gets when a session begins in this project. Only what you write here is in it.",
    ),
  without: {
    "sign-in": () =>
      text(
        "A memória pertence à sua conta. Entre para usá-la.",
        "The memory belongs to your account. Sign in to use it.",
      ),
    project: () => text("Abra uma pasta para lhe dar preferências.", "Open a folder to give it preferences."),
    unsupported: () => text("Aqui não há memória.", "There is no memory here."),
  },

  useHere: (project: string) => text(`Usar em ${project}`, `Use in ${project}`),
  uses: {
    inherit: () => text("Como nos outros", "As in the others"),
    yes: () => text("Sim", "Yes"),
    no: () => text("Não", "No"),
  },
  useElsewhere: () => text("Usar nos outros projetos", "Use in the other projects"),
  accountDefault: () => text("O padrão da sua conta.", "The default of your account."),

  preferences: () => text("Preferências", "Preferences"),
  ofMost: (entries: number, most: number) => text(`${entries} de ${most}`, `${entries} of ${most}`),
  edit: () => text("Editar", "Edit"),
  remove: () => text("Excluir", "Delete"),
  placeholder: () =>
    text(
      "Por exemplo: rode só os testes da pasta que mudou.",
      "For example: run only the tests of the changed folder.",
    ),
  newPreference: () => text("Preferência nova", "New preference"),
  save: () => text("Salvar", "Save"),
  cancel: () => text("Cancelar", "Cancel"),
  endsRuns: (runs: number) =>
    count(
      runs,
      [
        "1 sessão deste projeto está em execução; mudar agora a interrompe.",
        "1 session of this project is running; a change now stops it.",
      ],
      [
        `${runs} sessões deste projeto estão em execução; mudar agora as interrompe.`,
        `${runs} sessions of this project are running; a change now stops them.`,
      ],
    ),
  clear: () => text("Excluir todas…", "Delete all…"),
  clearTitle: () => text("Excluir todas as preferências?", "Delete all preferences?"),
  clearDetail: (project: string) =>
    text(`O agente deixa de recebê-las em ${project}.`, `The agent no longer gets them in ${project}.`),
};
