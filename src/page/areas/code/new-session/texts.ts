/*
 * Wording for choosing where a new session works and on which branch. The entries are functions,
 * called while rendering; those with a branch name put it into the sentence unchanged, and several
 * are alternatives for the same spot, of which the component picks one.
 */
import { text } from "../../../language.ts";

export const texts = {
  where: () => text("Onde o agente vai trabalhar?", "Where will the agent work?"),
  noProject: () => text("Sem projeto", "No project"),
  noProjectDetail: () => text("uma pasta só para esta sessão", "a folder just for this session"),
  // Follows the branch name in the row of a folder, as in "main · clean".
  clean: () => text("limpo", "clean"),
  changed: () => text("com alterações", "with changes"),
  chooseFolder: () => text("Escolher pasta…", "Choose folder…"),
  afterConnecting: () => text("Começa depois de conectar", "Starts after connecting"),
  signIn: () =>
    text(
      "Entre com sua conta para o agente responder.",
      "Sign in with your account so that the agent can answer.",
    ),

  // Label of the branch menu for a separate copy, where the branch is the base of a new one;
  // branchIs is its counterpart for work in the folder itself.
  startFrom: (branch: string) => text(`Partir de ${branch}`, `Start from ${branch}`),
  branchIs: (branch: string) => text(`Na branch ${branch}`, `On branch ${branch}`),
  branch: () => text("Branch", "Branch"),
  branchesLater: () => text("As branches aparecem com a conexão.", "Branches appear once connected."),
  worktree: () =>
    text("Em uma cópia de trabalho separada (worktree)", "In a separate working copy (worktree)"),
  worktreeHelp: () =>
    text(
      "O agente trabalha em outra pasta, em uma branch nova. A sua fica como está.",
      "The agent works in another folder, on a new branch. Yours stays as it is.",
    ),
  newBranch: () => text("Nova branch", "New branch"),
  // Shown as soon as the typed name, without outer spaces, equals an existing branch.
  branchTaken: () =>
    text("Já existe; a nova branch terá outro nome.", "It exists already; the new branch gets another name."),
  // This, noGit and ownFolder explain an empty list of branches: a known repository, a folder not
  // known as one, and no folder at all.
  noCommits: () => text("Este projeto ainda não tem commits.", "This project has no commits yet."),
  noGit: () =>
    text("Sem Git, as alterações não poderão ser desfeitas.", "Without Git, changes can't be undone."),
  ownFolder: () => text("A sessão ganha uma pasta própria.", "The session gets a folder of its own."),
};
