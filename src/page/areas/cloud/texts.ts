/*
 * Holds the wording of the cloud pages in Portuguese and English. The entries are functions, some
 * of them grouped by a key, so the language is chosen when a text is shown and not when the module
 * loads. Values such as names, numbers and ready-worded times come in as arguments and are placed
 * in both versions. Some texts are fragments that callers join, so their punctuation and capitals
 * matter.
 */
import type { CloudNetworkAccess } from "../../../shared/cloud/cloud-environments.ts";
import { count, numberText, text } from "../../language.ts";

/**
 * In each call of `text` the Portuguese version comes first and the English one second; swapping
 * them would compile without complaint.
 */
export const texts = {
  cloud: () => text("Nuvem", "Cloud"),
  placeDetail: () => text("com cópias dos seus repositórios", "with copies of your repositories"),

  environment: () => text("Ambiente", "Environment"),
  noEnvironment: () => text("Nenhum", "None"),
  repository: () => text("Repositório", "Repository"),
  // Stands in for "owner/name" when the connected account does not list the repository.
  unknownRepository: (id: number) => text(`Repositório ${id}`, `Repository ${id}`),
  branchOf: (name: string) => text(`Branch de ${name}`, `Branch of ${name}`),
  // Names a button that shows only a cross. In the choice of repositories it removes the entry at
  // once; on the computer's panel it opens a question first.
  takeAway: (name: string) => text(`Remover ${name}`, `Remove ${name}`),
  // The panel counts only what is in the manifest, so clones just asked for are not part of the
  // first number.
  ofMost: (number: number, most: number) => text(`${number} de ${most}`, `${number} of ${most}`),
  allTaken: () => text("Todos já estão na lista.", "All of them are already listed."),

  connectGitHub: () => text("Conectar o GitHub", "Connect GitHub"),
  // Meant for a connection known to be missing; while that is still unknown, no text is shown.
  noConnection: () =>
    text(
      "Conecte sua conta do GitHub para escolher repositórios.",
      "Connect your GitHub account to choose repositories.",
    ),
  connecting: () =>
    text(
      "Continue no navegador; esta página avisa quando terminar.",
      "Continue in the browser; this page shows when you are done.",
    ),
  connectionFailed: () => text("Não foi possível abrir a página do GitHub.", "Couldn't open GitHub's page."),
  stopWaiting: () => text("Parar de esperar", "Stop waiting"),

  // The steps of a start come in two tenses: `isDone` false gives "Creates", true gives "Created".
  // `clones` and `prepares` follow the same pattern.
  creates: (isDone: boolean) =>
    isDone
      ? text("Criou o computador na nuvem", "Created the computer in the cloud")
      : text("Cria o computador na nuvem", "Creates the computer in the cloud"),
  clones: (name: string, isDone: boolean) =>
    isDone ? text(`Clonou ${name}`, `Cloned ${name}`) : text(`Clona ${name}`, `Clones ${name}`),
  prepares: (name: string, isDone: boolean) =>
    isDone
      ? text(`Preparou o ambiente ${name}`, `Set up the environment ${name}`)
      : text(`Prepara o ambiente ${name}`, `Sets up the environment ${name}`),
  agentBegins: () => text("O agente começa", "The agent starts"),
  // No full stop is added, so the reason has to bring its own.
  notCloned: (name: string, reason: string) =>
    text(`${name} não foi clonado: ${reason}`, `${name} was not cloned: ${reason}`),
  canGoOn: () =>
    text(
      "O computador está pronto. Resolva isso em Repositórios, ou envie de novo para continuar assim.",
      "The computer is ready. Fix this in Repositories, or send again to continue as it is.",
    ),
  // Builds one sentence from two optional parts. Code 2 with the detail "no space" gives "The
  // environment's setup failed (code 2): no space"; with both null it is "The environment's setup
  // failed."
  setupFailed: (exitCode: number | null, detail: string | null) => {
    // Tested against null rather than for truth, so that code 0 is still shown. The leading space
    // belongs to the part, which keeps the sentence free of a gap when there is no code.
    const code = exitCode === null ? "" : text(` (código ${exitCode})`, ` (code ${exitCode})`);
    // The full stop is set only when no detail follows; a detail ends the sentence in its own way.
    const reason = detail ? `: ${detail}` : ".";
    return text(
      `A preparação do ambiente falhou${code}${reason}`,
      `The environment's setup failed${code}${reason}`,
    );
  },
  setupRuns: () =>
    text("A preparação do ambiente ainda está em andamento.", "The environment's setup is still running."),

  repositories: () => text("Repositórios", "Repositories"),
  // Shown only once the manifest has been read and nothing is being cloned.
  noRepositories: () =>
    text("Nenhum repositório neste computador ainda.", "No repository on this computer yet."),
  cloning: () => text("Clonando…", "Cloning…"),
  pullRequest: (number: number, base: string) =>
    text(`Pull request nº ${number} para ${base}`, `Pull request #${number} to ${base}`),
  createPullRequest: () => text("Criar pull request", "Create pull request"),
  // Replaces `createPullRequest` on the same button as soon as a pull request is known.
  pushAgain: () => text("Fazer push de novo", "Push again"),
  pushing: () => text("Fazendo push…", "Pushing…"),
  open: () => text("Abrir", "Open"),
  dismissTitle: (name: string) => text(`Remover ${name} do computador?`, `Remove ${name} from the computer?`),
  dismissDetail: () =>
    text(
      "As alterações do agente que ainda não tiveram push serão perdidas.",
      "Changes the agent has made but not pushed will be lost.",
    ),
  remove: () => text("Remover", "Remove"),
  // Shared by a failed clone and a failed setup, so it must not name either of them.
  tryAgain: () => text("Tentar novamente", "Try again"),
  // Shown for a pending setup while no turn is running; `setupHasFailed` takes its place after a
  // failure.
  setupWaits: () => text("O ambiente ainda não foi preparado.", "The environment has not been set up yet."),
  setupHasFailed: () => text("A preparação do ambiente falhou.", "The environment's setup failed."),
  setUp: () => text("Preparar", "Set up"),
  settingUp: () => text("Preparando…", "Setting up…"),

  // `when` follows the verb directly, so it must be worded to fit there in both languages, as the
  // result of `dayTimeText` is used.
  suspendedAt: (when: string) => text(`O computador é suspenso ${when}`, `The computer is suspended ${when}`),
  running: () => text("O computador está ligado", "The computer is running"),
  // "Until then" refers to the time in `suspendedAt`, so this line makes sense only below that
  // title.
  ifUnused: () => text("Se ninguém o usar até lá.", "If nobody uses it until then."),
  // Can follow `ifUnused` on the same line, which is why both are full sentences with a full stop.
  endsAt: (when: string) => text(`Encerra ${when}.`, `Ends ${when}.`),
  // The first pair is for one minute and has the number written out; the second is for other
  // amounts. With 5 it says "ends in 5 minutes".
  endsIn: (minutes: number) =>
    count(
      minutes,
      [
        "O computador desta sessão encerra em 1 minuto. Faça push do que quer manter.",
        "This session's computer ends in 1 minute. Push what you want to keep.",
      ],
      [
        `O computador desta sessão encerra em ${minutes} minutos. Faça push do que quer manter.`,
        `This session's computer ends in ${minutes} minutes. Push what you want to keep.`,
      ],
    ),
  deletion: (title: string) =>
    text(
      `A conversa “${title}” sai da lista e o computador dela é suspenso. O que não teve push fica fora de alcance.`,
      `The conversation “${title}” leaves the list and its computer is suspended. What was not pushed is out of reach afterwards.`,
    ),
  suspend: () => text("Suspender agora", "Suspend now"),
  suspendTitle: () => text("Suspender o computador?", "Suspend the computer?"),
  // Used only when a turn is running, since it says that the agent is at work.
  suspendDetail: () =>
    text(
      "O agente está trabalhando nele e é interrompido.",
      "The agent is working on it and will be stopped.",
    ),
  suspendYes: () => text("Suspender", "Suspend"),
  resume: () => text("Ligar de novo", "Turn on again"),
  keptUntil: (when: string) =>
    text(`Os arquivos são mantidos até ${when}.`, `The files are kept until ${when}.`),
  stopped: {
    // The keys are the stop reasons of the lifecycle, and the panel calls the entry it finds by
    // that reason. A reason without an entry here would make that call throw. `user_suspend` also
    // serves when no reason is given.
    user_suspend: () => text("O computador está suspenso", "The computer is suspended"),
    idle_expired: () => text("Suspenso porque ninguém o usava", "Suspended because nobody used it"),
    absolute_expired: () => text("Encerrado: o tempo da sessão acabou", "Ended: the session's time ran out"),
    runner_drain: () =>
      text("Suspenso pelo serviço, para manutenção", "Suspended by the service, for maintenance"),
    runner_recovery: () =>
      text("Suspenso pelo serviço, depois de uma falha", "Suspended by the service, after a failure"),
  },
  // Covers both final states, terminated and failed, without telling them apart.
  ended: () => text("Este computador não existe mais", "This computer no longer exists"),

  lead: () =>
    text(
      "Um ambiente junta repositórios, variáveis e um script que prepara o computador antes de o agente começar.",
      "An environment combines repositories, variables and a script that prepares the computer before the agent starts.",
    ),
  offer: () => text("Oferecer a nuvem em novas sessões", "Offer the cloud for new sessions"),
  offerHelp: () =>
    text(
      "O agente trabalha em um computador do serviço, não neste.",
      "The agent works on a computer run by the service, not on this one.",
    ),
  environments: () => text("Ambientes", "Environments"),
  newEnvironment: () => text("Novo ambiente", "New environment"),
  noEnvironments: () => text("Nenhum ambiente ainda.", "No environment yet."),
  openNamed: (name: string) => text(`Abrir ${name}`, `Open ${name}`),
  network: {
    // `satisfies` makes a missing or misspelt kind of access a compile error, so a new kind needs
    // its text here.
    none: () => text("Nenhum acesso à rede", "No network access"),
    package_managers: () => text("Somente gerenciadores de pacotes", "Package managers only"),
    full: () => text("Acesso total à rede", "Full network access"),
  } satisfies Record<CloudNetworkAccess, () => string>,
  connectedAs: (login: string) => text(`Conta conectada: ${login}`, `Connected account: ${login}`),
  connectionInvalid: () =>
    text("O GitHub não aceita mais esta conexão.", "GitHub no longer accepts this connection."),
  // The wording for a number of repositories, not related to the function `granted` that checks
  // answers. Larger numbers go through `numberText` to be formatted.
  granted: (repositories: number) =>
    count(
      repositories,
      ["1 repositório", "1 repository"],
      [`${numberText(repositories)} repositórios`, `${numberText(repositories)} repositories`],
    ),
  // Starts in lower case, and its Portuguese form agrees with "repositórios", so it reads as a
  // continuation of a text such as `granted`.
  readAt: (when: string) => text(`atualizados ${when}`, `refreshed ${when}`),
  readAgain: () => text("Atualizar", "Refresh"),
  chooseRepositories: () => text("Escolher repositórios", "Choose repositories"),
  notConnected: () => text("Nenhuma conta conectada", "No account connected"),

  general: () => text("Geral", "General"),
  name: () => text("Nome", "Name"),
  networkAccess: () => text("Acesso à rede", "Network access"),
  preparation: () => text("Preparação", "Setup"),
  script: () => text("Script", "Script"),
  // The 11 minutes are plain wording in both versions; nothing here ties them to the actual limit,
  // so a change of the limit has to be repeated by hand.
  scriptHelp: () =>
    text(
      "Roda uma vez em cada computador novo, antes de o agente começar. Até 11 minutos.",
      "Runs once on each new computer, before the agent starts. Up to 11 minutes.",
    ),
  variable: () => text("Variável", "Variable"),
  value: () => text("Valor", "Value"),
  // The dots tell that a question follows. `deleteNow` has none, as it names the deletion itself.
  delete: () => text("Excluir…", "Delete…"),
  deleteTitle: (name: string) => text(`Excluir o ambiente ${name}?`, `Delete the environment ${name}?`),
  deleteDetail: () => text("As sessões criadas com ele continuam.", "Sessions created with it continue."),
  deleteNow: () => text("Excluir", "Delete"),
  cancel: () => text("Cancelar", "Cancel"),
  save: () => text("Salvar", "Save"),
};
