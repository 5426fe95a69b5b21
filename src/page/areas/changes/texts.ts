import { count, numberText, text } from "../../ui/text.ts";

export const texts = {
  title: () => text("Alterações", "Changes"),
  readAgain: () => text("Ler de novo", "Read again"),
  reading: () => text("Lendo…", "Reading…"),
  detached: () => text("sem branch", "no branch"),

  compare: () => text("Comparar", "Compare"),
  uncommitted: () => text("Ainda sem commit", "Not committed yet"),
  uncommittedDetail: () => text("O que um commit levaria agora.", "What a commit would take now."),
  branch: () => text("A branch inteira", "The whole branch"),
  ahead: (commits: number, base: string) =>
    count(
      commits,
      [`1 commit à frente de ${base}`, `1 commit ahead of ${base}`],
      [
        `${numberText(commits)} commits à frente de ${base}`,
        `${numberText(commits)} commits ahead of ${base}`,
      ],
    ),
  session: () => text("Edições desta sessão", "Edits of this session"),
  sessionDetail: () => text("Os arquivos que o agente editou.", "The files that the agent edited."),

  files: () => text("Arquivos alterados", "Changed files"),
  more: (files: number) =>
    count(
      files,
      ["Mostrar mais 1 arquivo", "Show 1 more file"],
      [`Mostrar mais ${numberText(files)} arquivos`, `Show ${numberText(files)} more files`],
    ),
  include: (path: string) => text(`Incluir ${path}`, `Include ${path}`),
  includeAll: () => text("Incluir todos", "Include all"),
  isNew: () => text("novo", "new"),
  isDeleted: () => text("excluído", "deleted"),
  isRenamed: (from: string) => text(`antes ${from}`, `was ${from}`),
  isConflicted: () => text("em conflito", "in conflict"),
  noChanges: () =>
    text(
      "Nada para commitar: tudo o que mudou já está na branch.",
      "Nothing to commit: all that changed is on the branch.",
    ),
  noFiles: () => text("Nenhum arquivo mudou.", "No file has changed."),
  preview: () => text("Ver documento", "View document"),
  version: () => text("Versão", "Version"),
  onDisk: () => text("No disco", "On disk"),
  staged: () => text("Preparada", "Staged"),
  binary: () => text("Este arquivo não é texto.", "This file is not text."),
  sameText: () => text("Só o nome ou as permissões mudaram.", "Only its name or permissions changed."),
  cut: () =>
    text("A comparação é longa; o resto não é mostrado.", "The comparison is long; the rest is not shown."),
  notRebuilt: () =>
    text(
      "O arquivo mudou depois destas edições. Elas estão na conversa, uma a uma.",
      "The file changed after these edits. They are in the conversation, one by one.",
    ),

  message: () => text("Mensagem do commit", "Commit message"),
  messageHint: () => text("O que este commit faz", "What this commit does"),
  writeMessage: () => text("Escrever a mensagem", "Write the message"),
  writing: () => text("Escrevendo…", "Writing…"),
  commit: (files: number) =>
    files === 0
      ? text("Commit", "Commit")
      : count(
          files,
          ["Commit de 1 arquivo", "Commit 1 file"],
          [`Commit de ${numberText(files)} arquivos`, `Commit ${numberText(files)} files`],
        ),
  tooMany: () =>
    text(
      "Um commit leva até 1.000 arquivos. Desmarque os que não devem entrar.",
      "A commit takes up to 1,000 files. Uncheck those that should stay out.",
    ),
  committing: () => text("Fazendo o commit…", "Committing…"),
  committed: (sha: string) => text(`Commit ${sha} criado.`, `Commit ${sha} created.`),
  push: () => text("Fazer push", "Push"),
  pushing: () => text("Fazendo push…", "Pushing…"),
  pushed: (branch: string) => text(`${branch} está publicada.`, `${branch} is published.`),

  pullRequest: (number: number, base: string) =>
    text(`Pull request nº ${number} para ${base}`, `Pull request #${number} to ${base}`),
  draft: () => text("rascunho", "draft"),
  merged: () => text("integrado", "merged"),
  closed: () => text("fechado", "closed"),
  open: () => text("Abrir", "Open"),
  noPullRequest: () => text("Ainda sem pull request", "No pull request yet"),
  create: () => text("Criar pull request", "Create pull request"),
  creating: () => text("Criando…", "Creating…"),
  createReady: () => text("Pronto para revisão", "Ready for review"),
  createDraft: () => text("Como rascunho", "As a draft"),
  createByHand: () => text("Preencher no navegador", "Fill in in the browser"),
  fromCommits: () =>
    text("Título e descrição vêm dos commits.", "Title and description come from the commits."),
  noClient: () =>
    text(
      "Para criar e acompanhar pull requests daqui, instale o programa gh e entre com “gh auth login”.",
      "To create and follow pull requests from here, install the program gh and sign in with “gh auth login”.",
    ),
  noSignIn: () =>
    text(
      "Para criar e acompanhar pull requests daqui, entre com “gh auth login” no terminal.",
      "To create and follow pull requests from here, sign in with “gh auth login” in the terminal.",
    ),
  getClient: () => text("Como instalar", "How to install"),

  passed: (checks: number) =>
    count(checks, ["1 passou", "1 passed"], [`${checks} passaram`, `${checks} passed`]),
  failed: (checks: number) =>
    count(checks, ["1 falhou", "1 failed"], [`${checks} falharam`, `${checks} failed`]),
  pending: (checks: number) => text(`${checks} em andamento`, `${checks} running`),
  left: (checks: number) =>
    count(checks, ["1 não executada", "1 not run"], [`${checks} não executadas`, `${checks} not run`]),
  checks: () => text("Verificações", "Checks"),
  fixChecks: () => text("Pedir ao agente que corrija", "Ask the agent to fix them"),
  comments: (comments: number) =>
    count(comments, ["1 comentário", "1 comment"], [`${comments} comentários`, `${comments} comments`]),
  noComments: () => text("Os comentários não puderam ser lidos.", "The comments could not be read."),
  addressComments: () => text("Pedir ao agente que resolva", "Ask the agent to address them"),

  /** What the agent is asked, as the person would write it. */
  fixRequest: (number: number, names: string[], log: string) => {
    const what = text(
      `As verificações do pull request nº ${number} falharam: ${names.join(", ")}. Descubra o motivo e corrija.`,
      `The checks of pull request #${number} failed: ${names.join(", ")}. Find out why and fix it.`,
    );
    return log ? `${what}\n\n\`\`\`\n${log}\n\`\`\`` : what;
  },
  addressRequest: (number: number, comments: string) =>
    `${text(
      `Resolva os comentários da revisão do pull request nº ${number}:`,
      `Address the review comments of pull request #${number}:`,
    )}\n\n${comments}`,
};
