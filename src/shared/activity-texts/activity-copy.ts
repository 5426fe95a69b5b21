/*
 * Holds the short texts for session states, notifications and current activities, in Portuguese
 * and English. Each entry is a function that hands both versions to `t`, the Portuguese one first.
 * Entries with a number go through `countText`, which gets a pair for one and a pair for many.
 * Token counts and durations come from the shared number texts, so callers find them in the same
 * place.
 */
import { t } from "../language/ui-language.ts";
import { countText } from "./count-text.ts";
import { durationText, tokenCountText } from "./number-texts.ts";

/** Texts for the state of sessions and for notifications. */
export const ActivityCopy = {
  // A function even without parameters: a plain string would be fixed when the module loads,
  // before the language is set from the settings, and wouldn't follow a later change.
  done: () => t("Concluída", "Completed"),
  statusIdle: () => t("Pronta", "Ready"),
  statusCancelled: () => t("Cancelada", "Cancelled"),
  runFailed: () => t("A execução falhou", "The run failed"),

  checksFailed: () => t("A CI falhou", "CI failed"),
  checksPassed: () => t("A CI passou", "CI passed"),
  reviewCommentsArrived: () => t("Novos comentários de revisão", "New review comments"),
  createPullRequestFailed: () => t("Não foi possível abrir a pull request", "Couldn't open the pull request"),
  // The number is written "nº 12" in Portuguese and "#12" in English, so both versions need the
  // whole sentence and can't share an ending.
  checksPassedBody: (repository: string, number: number) =>
    t(
      `Todas as verificações passaram em ${repository} nº ${number}`,
      `All checks passed on ${repository} #${number}`,
    ),
  // `number` names the pull request and `count` the comments. Both are plain numbers, so the
  // compiler won't notice if they are swapped. With "app", 12 and 3 the English text is "3 new
  // comments on app #12".
  reviewCommentsBody: (repository: string, number: number, count: number) =>
    countText(
      count,
      [`1 novo comentário em ${repository} nº ${number}`, `1 new comment on ${repository} #${number}`],
      [
        `${count} novos comentários em ${repository} nº ${number}`,
        `${count} new comments on ${repository} #${number}`,
      ],
    ),
  // Here the last argument counts the failed checks, not all checks. The singular pair has its 1
  // written out, so it fits a count of exactly one.
  checksFailedBody: (repository: string, number: number, failed: number) =>
    countText(
      failed,
      [`1 verificação falhou em ${repository} nº ${number}`, `1 check failed on ${repository} #${number}`],
      [
        `${failed} verificações falharam em ${repository} nº ${number}`,
        `${failed} checks failed on ${repository} #${number}`,
      ],
    ),

  notificationFinished: () => t("Sessão concluída", "Session completed"),
  notificationQuestion: () => t("O agente precisa de uma resposta", "The agent needs an answer"),
  notificationPermission: () => t("O agente precisa de aprovação", "The agent needs approval"),
  notificationUntitled: () => t("Sessão sem título", "Untitled session"),
  notificationOpenToAnswer: () => t("Abra a sessão para responder.", "Open the session to answer."),
  notificationOpenToApprove: () =>
    t("Abra a sessão para revisar a solicitação.", "Open the session to review the request."),

  activityStarting: () => t("Iniciando…", "Starting…"),
  activityElsewhere: () =>
    t(
      "Outra janela do aplicativo está trabalhando nesta sessão",
      "Another window of the app is working on this session",
    ),
  activityResuming: () => t("Retomando…", "Resuming…"),
  activityWritingAnswer: () => t("Escrevendo resposta…", "Writing a response…"),
  activityAwaitingAnswer: () => t("Aguardando sua resposta", "Waiting for your answer"),
  activityAwaitingApproval: () => t("Aguardando sua aprovação", "Waiting for your approval"),
  thinking: () => t("Pensando…", "Thinking…"),

  activitySearchingProject: () => t("Buscando no projeto…", "Searching the project…"),
  activitySearchingWeb: () => t("Pesquisando na web…", "Searching the web…"),
  activityDelegating: () => t("Delegando uma subtarefa…", "Delegating a subtask…"),
  activitySubagentWorking: () => t("Subagente trabalhando…", "Subagent working…"),
  activityOrganizingPlan: () => t("Organizando o plano…", "Organizing the plan…"),
  activityPreparingSkill: () => t("Preparando uma habilidade…", "Preparing a skill…"),
  // An empty command is treated like a missing one and gives the general text; otherwise "Running
  // …" would show with nothing to name. "npm test" gives "Running npm test…".
  runningCommand: (command?: string) =>
    command
      ? t(`Executando ${command}…`, `Running ${command}…`)
      : t("Executando um comando…", "Running a command…"),
  // As with commands, an empty or missing name falls back to the general text. The name is shown
  // as it comes, so the caller must shorten a long path.
  editingFile: (file?: string) =>
    file ? t(`Editando ${file}…`, `Editing ${file}…`) : t("Editando um arquivo…", "Editing a file…"),
  readingFile: (file?: string) =>
    file ? t(`Lendo ${file}…`, `Reading ${file}…`) : t("Lendo um arquivo…", "Reading a file…"),
  exploringFolder: (path?: string) =>
    path ? t(`Explorando ${path}…`, `Exploring ${path}…`) : t("Explorando a pasta…", "Exploring the folder…"),
  // The tool's name is required, as there is no general text to fall back on; an empty one would
  // leave a gap before the ellipsis.
  usingTool: (tool: string) => t(`Usando ${tool}…`, `Using ${tool}…`),

  // The noun and the participle both change with the count, in Portuguese at least, so the whole
  // phrase is given twice: 4 gives "4 arquivos alterados" or "4 changed files".
  changedFileCount: (count: number) =>
    countText(
      count,
      ["1 arquivo alterado", "1 changed file"],
      [`${count} arquivos alterados`, `${count} changed files`],
    ),
  fileCount: (count: number) =>
    countText(count, ["1 arquivo", "1 file"], [`${count} arquivos`, `${count} files`]),
  commandCount: (count: number) =>
    countText(count, ["1 comando", "1 command"], [`${count} comandos`, `${count} commands`]),
  tokenCount: tokenCountText,
  duration: durationText,
} as const;
