/*
 * Holds the wording of the changes area in two languages, Portuguese first and English second in
 * each pair. Entries are functions, so the language is picked when a text is asked for, not when
 * the module loads. Fixed labels take no arguments, while the others weave in paths, counts,
 * branch names or code. Where the wording depends on a number, `count` gets one pair for a single
 * item and another for several. The last entries build whole requests to the agent: a translated
 * opening, then the comments, check names or log they are about.
 */
import { count, numberText, text } from "../../language.ts";
import type { ChangedLine } from "../../text/change.ts";
import { quoted } from "./quoted.ts";

/**
 * A new entry needs both languages in this order; swapping them would show each reader the other's
 * language. Keep entries as functions too, because a plain string would be fixed at the moment of
 * import.
 */
export const texts = {
  title: () => text("Alterações", "Changes"),
  readAgain: () => text("Atualizar", "Refresh"),
  reading: () => text("Lendo…", "Reading…"),
  detached: () => text("sem branch", "no branch"),

  compare: () => text("Comparar", "Compare"),
  uncommitted: () => text("Ainda sem commit", "Not committed yet"),
  uncommittedDetail: () => text("O que entraria em um commit agora.", "What a commit would include now."),
  branch: () => text("A branch inteira", "The whole branch"),
  // The pair for one commit has its 1 written out, and the other formats the number with
  // `numberText`. With 3 commits and the base `main`, the English text is "3 commits ahead of
  // main".
  ahead: (commits: number, base: string) =>
    count(
      commits,
      [`1 commit à frente de ${base}`, `1 commit ahead of ${base}`],
      [
        `${numberText(commits)} commits à frente de ${base}`,
        `${numberText(commits)} commits ahead of ${base}`,
      ],
    ),
  session: () => text("Edições desta sessão", "Edits in this session"),
  sessionDetail: () => text("Os arquivos que o agente editou.", "The files the agent edited."),

  files: () => text("Arquivos alterados", "Changed files"),
  more: (files: number) =>
    count(
      files,
      ["Mostrar mais 1 arquivo", "Show 1 more file"],
      [`Mostrar mais ${numberText(files)} arquivos`, `Show ${numberText(files)} more files`],
    ),
  /** The label of a file's row where files are selected for a commit. */
  file: (path: string, isPicked: boolean) =>
    isPicked
      ? text(`${path}, incluído`, `${path}, included`)
      : text(`${path}, não incluído`, `${path}, not included`),
  include: (path: string) => text(`Incluir ${path}`, `Include ${path}`),
  includeAll: () => text("Incluir todos", "Include all"),
  isNew: () => text("novo", "new"),
  isDeleted: () => text("excluído", "deleted"),
  // Takes the earlier path, not the current one: a file renamed from `a.ts` to `b.ts` gets "was
  // a.ts".
  isRenamed: (from: string) => text(`antes ${from}`, `was ${from}`),
  isConflicted: () => text("em conflito", "in conflict"),
  noChanges: () =>
    text(
      "Nada para commitar: tudo o que mudou já está na branch.",
      "Nothing to commit: all changes are already on the branch.",
    ),
  noFiles: () => text("Nenhum arquivo mudou.", "No files have changed."),
  preview: () => text("Ver documento", "View document"),
  version: () => text("Versão", "Version"),
  onDisk: () => text("No disco", "On disk"),
  staged: () => text("Preparada", "Staged"),
  binary: () => text("Este arquivo não é de texto.", "This is not a text file."),
  // One message covers three causes, so a caller that only knows that no comparison exists can
  // show it without finding out which one applies.
  notCompared: () =>
    text(
      "Este arquivo não é de texto, é grande demais para comparar, ou a versão anterior não foi baixada.",
      "This file is not text, is too large to compare, or its earlier version was not downloaded.",
    ),
  emptyFile: () => text("Este arquivo está vazio.", "This file is empty."),
  sameText: () => text("Só o nome ou as permissões mudaram.", "Only its name or permissions changed."),
  noDifference: () => text("O texto é igual ao de antes.", "The text is the same as before."),
  cut: () =>
    text("A comparação é longa; o resto não é mostrado.", "The comparison is long; the rest is not shown."),
  notRebuilt: () =>
    text(
      "O arquivo mudou depois destas edições. Cada uma delas está na conversa.",
      "The file has changed since these edits. You can find each of them in the conversation.",
    ),

  lines: () => text("Linhas alteradas: Enter comenta a linha", "Changed lines: Enter comments on the line"),
  line: ({ kind, number, text: code }: ChangedLine) => {
    if (kind === "added") return text(`Linha ${number}, nova: ${code}`, `Line ${number}, new: ${code}`);
    if (kind === "removed") {
      return text(`Linha ${number}, removida: ${code}`, `Line ${number}, removed: ${code}`);
    }
    return text(`Linha ${number}: ${code}`, `Line ${number}: ${code}`);
  },
  commentOn: (line: number) => text(`Comentar a linha ${line}`, `Comment on line ${line}`),
  linesAbove: (lines: number) => text(`Sobre as ${lines} linhas acima`, `About the ${lines} lines above`),
  comment: () => text("Comentário", "Comment"),
  said: (words: string) => text(`Comentário: ${words}`, `Comment: ${words}`),
  commentHint: () =>
    text("O que o agente deve saber ou mudar aqui", "What the agent should know or change here"),
  keepComment: () => text("Comentar", "Comment"),
  editComment: () => text("Editar o comentário", "Edit the comment"),
  removeComment: () => text("Remover o comentário", "Remove the comment"),
  cancel: () => text("Cancelar", "Cancel"),
  // Ends with a colon in both languages, so the passage in question has to follow it.
  passageIsGone: () =>
    text("Este trecho mudou ou não está mais aqui:", "This part has changed or is no longer here:"),
  sendComments: () => text("Enviar ao agente", "Send to the agent"),
  removeComments: () => text("Remover todos", "Remove all"),
  removeCommentsAsk: () => text("Remover todos os comentários?", "Remove all comments?"),
  removeCommentsDetail: () => text("O agente ainda não os recebeu.", "The agent hasn't received them yet."),

  message: () => text("Mensagem do commit", "Commit message"),
  messageHint: () => text("O que este commit faz", "What this commit does"),
  writeMessage: () => text("Escrever a mensagem", "Write the message"),
  writing: () => text("Escrevendo…", "Writing…"),
  // Zero is handled before `count`, so with nothing selected the button reads just "Commit" and
  // not "Commit 0 files". One file gives "Commit 1 file", and 12 give "Commit 12 files".
  commit: (files: number) =>
    files === 0
      ? text("Commit", "Commit")
      : count(
          files,
          ["Commit de 1 arquivo", "Commit 1 file"],
          [`Commit de ${numberText(files)} arquivos`, `Commit ${numberText(files)} files`],
        ),
  // The limit is written out inside both strings, each with its own thousands separator. If the
  // limit changes, both have to be edited by hand.
  tooMany: () =>
    text(
      "Um commit pode ter até 1.000 arquivos. Desmarque os que não devem entrar.",
      "A commit can have up to 1,000 files. Uncheck the ones to leave out.",
    ),
  committing: () => text("Fazendo o commit…", "Committing…"),
  stop: () => text("Parar", "Stop"),
  stopping: () => text("Parando…", "Stopping…"),
  // Shows the hash exactly as it gets it, so shortening is up to the caller: `forgetCommitted`
  // passes the first seven characters.
  committed: (sha: string) => text(`Commit ${sha} criado.`, `Commit ${sha} created.`),
  // Shown by `tellUnmade` when a message was sent for a commit, no step is recorded, no commit is
  // running, and the last commit is still the one from the read before. The reason for the failure
  // is not known at that point, which is why the text suggests trying again.
  notCommitted: () =>
    text(
      "O último commit que você pediu não foi feito. Tente de novo para ver por quê.",
      "The last commit that you asked for wasn't made. Try again to see why.",
    ),
  push: () => text("Fazer push", "Push"),
  pushing: () => text("Fazendo push…", "Pushing…"),
  pushed: (branch: string) => text(`${branch} está publicada.`, `${branch} was pushed.`),

  pullRequest: (number: number, base: string) =>
    text(`Pull request nº ${number} para ${base}`, `Pull request #${number} to ${base}`),
  draft: () => text("rascunho", "draft"),
  merged: () => text("integrada", "merged"),
  closed: () => text("fechada", "closed"),
  open: () => text("Abrir", "Open"),
  noPullRequest: () => text("Ainda sem pull request", "No pull request yet"),
  create: () => text("Criar pull request", "Create pull request"),
  creating: () => text("Criando…", "Creating…"),
  createReady: () => text("Pronto para revisão", "Ready for review"),
  createDraft: () => text("Como rascunho", "As a draft"),
  createByHand: () => text("Completar no navegador", "Complete in the browser"),
  fromCommits: () =>
    text("Título e descrição vêm dos commits.", "Title and description come from the commits."),
  noClient: () =>
    text(
      "Para criar e acompanhar pull requests daqui, instale o programa gh e entre com “gh auth login”.",
      "To create and follow pull requests from here, install the gh program and sign in with “gh auth login”.",
    ),
  noSignIn: () =>
    text(
      "Para criar e acompanhar pull requests daqui, entre com “gh auth login” no terminal.",
      "To create and follow pull requests from here, sign in with “gh auth login” in the terminal.",
    ),
  getClient: () => text("Como instalar", "How to install"),

  // This and the other check counts put the number in as it is, without `numberText`: 3 gives "3
  // passed".
  passed: (checks: number) =>
    count(checks, ["1 passou", "1 passed"], [`${checks} passaram`, `${checks} passed`]),
  failed: (checks: number) =>
    count(checks, ["1 falhou", "1 failed"], [`${checks} falharam`, `${checks} failed`]),
  // Needs no `count`, because the words stay the same for one and for several in both languages:
  // "1 running", "4 running".
  pending: (checks: number) => text(`${checks} em andamento`, `${checks} running`),
  left: (checks: number) =>
    count(checks, ["1 não executada", "1 not run"], [`${checks} não executadas`, `${checks} not run`]),
  checks: () => text("Verificações", "Checks"),
  fixChecks: () => text("Pedir ao agente que corrija", "Ask the agent to fix them"),
  // Here `comments` is a number, unlike in `addressRequest`, where it is the text of the comments.
  comments: (comments: number) =>
    count(comments, ["1 comentário", "1 comment"], [`${comments} comentários`, `${comments} comments`]),
  noComments: () => text("Os comentários não puderam ser lidos.", "The comments could not be read."),
  addressComments: () => text("Pedir ao agente que resolva", "Ask the agent to address them"),

  /** The request to the agent, worded as the person would write it. */
  commentRequest: (comments: string) =>
    `${text("Resolva estes comentários sobre as alterações:", "Address these comments on the changes:")}\n\n${comments}`,
  isRemoved: () => text("removido pela alteração", "removed by the change"),
  isChanged: () => text("mudou desde então", "changed since"),
  // Builds the request in up to three parts: the sentence with the pull request's number, the
  // names of the failed checks, and the log. The names are joined one per line and passed through
  // `quoted`, which keeps them apart from the request's own words.
  fixRequest: (number: number, names: string[], log: string) => {
    const what = text(
      `Estas verificações da pull request nº ${number} falharam. Descubra o motivo e corrija:`,
      `These checks of pull request #${number} failed. Find out why and fix it:`,
    );
    const asked = `${what}\n${quoted(names.join("\n"))}`;
    // Longer than any in the log, so that nothing in the log reads as the person's own words.
    const fence = "`".repeat(Math.max(2, ...(log.match(/`+/g) ?? []).map(({ length }) => length)) + 1);
    // An empty log leaves out the fenced block altogether, so the request ends after the names.
    // Otherwise the fence is one backtick longer than the longest run in the log, and at least
    // three: a log without backticks gets 3, and one that contains a run of 4 gets 5. Both ends
    // must use the same `fence`, or the block would not close.
    return log ? `${asked}\n\n${fence}\n${log}\n${fence}` : asked;
  },
  // The comments are added unchanged after a blank line, with no quoting or fence here, so they
  // have to arrive in the form in which the agent should read them.
  addressRequest: (number: number, comments: string) =>
    `${text(
      `Resolva os comentários da revisão da pull request nº ${number}:`,
      `Address the review comments of pull request #${number}:`,
    )}\n\n${comments}`,
};
