/*
 * Holds the wording of the memory page, with Portuguese first and English second in each pair. The
 * entries are functions, so the wording is picked when a component calls them and not once when
 * the module loads. Those that take arguments put them into both languages, so a change to one
 * string of a pair usually needs the same change in the other. The keys under `without` name the
 * reasons for having no memory to show; "sign-in" is also the reason that the recording of an
 * unconfirmed account gives.
 */
import { count, text } from "../../language.ts";

export const texts = {
  title: () => text("Memória do projeto", "Project memory"),
  intro: () =>
    text(
      "Preferências que o agente recebe ao começar uma sessão neste projeto. Ela contém só o que você escreve aqui.",
      "Preferences the agent gets when a session starts in this project. It contains only what you write here.",
    ),
  unconfirmed: () =>
    text(
      "A memória aparece assim que o servidor confirmar sua conta.",
      "Memory appears as soon as the server confirms your account.",
    ),
  without: {
    "sign-in": () =>
      text(
        "A memória pertence à sua conta. Entre para usá-la.",
        "Memory belongs to your account. Sign in to use it.",
      ),
    project: () =>
      text(
        "Abra uma pasta para escrever preferências para ela.",
        "Open a folder to write preferences for it.",
      ),
    unsupported: () => text("A memória não está disponível aqui.", "Memory is not available here."),
  },

  useHere: (project: string) => text(`Usar em ${project}`, `Use in ${project}`),
  uses: {
    inherit: () => text("Como nos outros", "Same as the others"),
    yes: () => text("Sim", "Yes"),
    no: () => text("Não", "No"),
  },
  useElsewhere: () => text("Usar nos outros projetos", "Use in the other projects"),
  accountDefault: () => text("O padrão da sua conta.", "Your account's default."),

  preferences: () => text("Preferências", "Preferences"),
  // With 2 entries and a limit of 50 this reads "2 of 50".
  ofMost: (entries: number, most: number) => text(`${entries} de ${most}`, `${entries} of ${most}`),
  edit: () => text("Editar", "Edit"),
  remove: () => text("Excluir", "Delete"),
  placeholder: () =>
    text(
      "Por exemplo: rode só os testes da pasta que mudou.",
      "For example: run only the tests of the changed folder.",
    ),
  newPreference: () => text("Nova preferência", "New preference"),
  save: () => text("Salvar", "Save"),
  cancel: () => text("Cancelar", "Cancel"),
  // The first pair is the wording for a single session and has its number written in; the second
  // inserts `runs`. Both say that the change stops running sessions, so the text belongs before
  // the action, not after it.
  endsRuns: (runs: number) =>
    count(
      runs,
      [
        "1 sessão deste projeto está em execução; mudar agora a interrompe.",
        "1 session in this project is running; changing this now stops it.",
      ],
      [
        `${runs} sessões deste projeto estão em execução; mudar agora as interrompe.`,
        `${runs} sessions in this project are running; changing this now stops them.`,
      ],
    ),
  clear: () => text("Excluir todas…", "Delete all…"),
  clearTitle: () => text("Excluir todas as preferências?", "Delete all preferences?"),
  clearDetail: (project: string) =>
    text(`O agente deixa de recebê-las em ${project}.`, `The agent will no longer get them in ${project}.`),
};
