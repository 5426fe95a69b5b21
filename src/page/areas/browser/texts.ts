import type {
  BrowserProblem,
  CookieImportFailure,
  ProfilesFailure,
} from "../../../shared/browser/browser-state.ts";
import { count, shellCopy, text } from "../../language.ts";

/** The agent's actions, as shown while they run. */
const DOINGS: Record<string, () => string> = {
  open_tab: () => text("abrindo", "opening"),
  navigate: () => text("abrindo", "opening"),
  reload: () => text("recarregando", "reloading"),
  read_page: () => text("lendo", "reading"),
  read_console: () => text("lendo o console", "reading the console"),
  screenshot: () => text("olhando", "looking"),
  click: () => text("clicando", "clicking"),
  fill: () => text("escrevendo", "writing"),
  select_option: () => text("escolhendo", "choosing"),
  set_checked: () => text("marcando", "ticking"),
  press_key: () => text("digitando", "typing"),
  scroll: () => text("rolando", "scrolling"),
  resize_viewport: () => text("ajustando o tamanho", "changing the size"),
};

const PROBLEMS: Record<BrowserProblem["code"], () => string> = {
  "invalid-url": () => text("Este endereço não abre aqui", "This address can't be opened here"),
  "load-failed": () => text("A página não abriu", "The page didn't open"),
  crashed: () => text("A página parou de funcionar", "The page stopped working"),
};

/**
 * Explanations for common errors, since the browser engine's own messages don't help a person who forgot to start a
 * server.
 */
const FAILED_LOADS: [RegExp, () => string][] = [
  [
    /^ERR_CONNECTION_(TIMED_OUT|REFUSED)$/,
    () =>
      text(
        "Nada responde neste endereço. O servidor está rodando?",
        "Nothing is answering at this address. Is the server running?",
      ),
  ],
  [
    /^ERR_(EMPTY_RESPONSE|CONNECTION_(RESET|CLOSED))$/,
    () =>
      text(
        "O servidor encerrou a conexão sem responder.",
        "The server closed the connection without an answer.",
      ),
  ],
  [
    /^ERR_HTTP_RESPONSE_CODE_FAILURE$/,
    () =>
      text(
        "O servidor respondeu com um erro e sem página.",
        "The server answered with an error and no page.",
      ),
  ],
  [
    /^ERR_NAME_NOT_RESOLVED$/,
    () =>
      text(
        "Este endereço não foi encontrado. Confira como está escrito e a sua conexão.",
        "This address wasn't found. Check how it is written and your connection.",
      ),
  ],
  [
    /^ERR_CERT_/,
    () =>
      text(
        "O certificado deste servidor não é de confiança. Abra o endereço no seu navegador para decidir.",
        "This server's certificate isn't trusted. Open the address in your browser to decide.",
      ),
  ],
  [
    /^ERR_ABORTED$/,
    () =>
      text(
        "Este endereço não traz uma página. Se for um arquivo, baixe-o pelo seu navegador.",
        "This address brings no page. If it is a file, download it with your browser.",
      ),
  ],
];

const PROFILES_FAILURES: Record<ProfilesFailure, () => string> = {
  "unsupported-platform": () =>
    text(
      "Ainda não é possível importar acessos neste sistema.",
      "Sign-ins can't be imported on this system yet.",
    ),
  "chrome-not-found": () =>
    text(
      "Não há perfis do Google Chrome neste computador.",
      "There are no Google Chrome profiles on this computer.",
    ),
  "profiles-unreadable": () =>
    text("Os perfis do Google Chrome não puderam ser lidos.", "The Google Chrome profiles couldn't be read."),
};

const IMPORT_FAILURES: Record<CookieImportFailure, () => string> = {
  "unsupported-platform": PROFILES_FAILURES["unsupported-platform"],
  "profile-missing": () => text("Este perfil não existe mais.", "This profile no longer exists."),
  "chrome-running": () =>
    text("O Chrome está aberto. Feche-o e tente novamente.", "Chrome is open. Close it and try again."),
  "database-unreadable": () =>
    text("Os cookies deste perfil não puderam ser lidos.", "This profile's cookies couldn't be read."),
  "keychain-unavailable": () =>
    text(
      "O sistema não liberou a chave dos cookies. Tente novamente e permita o acesso.",
      "The system didn't release the key to the cookies. Try again and allow access.",
    ),
  "import-failed": () => text("Não foi possível importar os acessos.", "The sign-ins couldn't be imported."),
  "import-in-progress": () =>
    text("Os acessos já estão sendo importados.", "The sign-ins are already being imported."),
};

export const texts = {
  title: () => shellCopy.menuToggleBrowser(),
  needsSession: () => text("Abra uma sessão para usar o navegador.", "Open a session to use the browser."),
  tabs: () => text("Páginas abertas", "Open pages"),
  full: () =>
    text(
      "Não é possível abrir mais nenhuma. Feche uma de que ninguém precisa mais.",
      "No more can be opened. Close one that nobody needs any more.",
    ),
  untitled: () => text("Nova página", "New page"),
  closeTab: () => text("Fechar a página", "Close the page"),
  close: (name: string) => text(`Fechar ${name}`, `Close ${name}`),
  back: () => text("Voltar", "Back"),
  forward: () => text("Avançar", "Forward"),
  reload: () => text("Recarregar", "Reload"),
  stop: () => text("Parar", "Stop"),
  address: () => text("Endereço", "Address"),
  writeAddress: () => text("Escreva um endereço", "Write an address"),
  openOutside: (name: string) =>
    name
      ? text(`Abrir no ${name}`, `Open in ${name}`)
      : text("Abrir em outro navegador", "Open in another browser"),
  more: () => text("Mais", "More"),
  opening: () => text("Abrindo…", "Opening…"),
  empty: () => text("Nenhuma página aberta", "No page is open"),
  emptyHint: (agentHasBrowser: boolean) =>
    agentHasBrowser
      ? text(
          "Escreva um endereço acima, ou peça ao agente que abra a página em que ele trabalha.",
          "Write an address above, or ask the agent to open the page it is working on.",
        )
      : text("Escreva um endereço acima.", "Write an address above."),
  agentUses: (action: string | null) => {
    const doing = action && DOINGS[action]?.();
    const uses = text("O agente usa esta página", "The agent uses this page");
    return doing ? `${uses} · ${doing}` : uses;
  },
  agentMay: () => text("O agente pode usar esta página.", "The agent may use this page."),
  inControl: () => text("Você está no controle.", "You are in control."),
  takeOver: () => text("Assumir", "Take over"),
  giveBack: () => text("Devolver ao agente", "Give back to the agent"),
  problem: ({ code }: BrowserProblem) => PROBLEMS[code](),
  problemDetail({ code, description = "" }: BrowserProblem) {
    if (code === "invalid-url") {
      return text(
        "Somente endereços https e servidores deste computador podem ser abertos.",
        "Only https addresses and servers on this computer can be opened.",
      );
    }
    return FAILED_LOADS.find(([reason]) => reason.test(description))?.[1]() ?? description;
  },
  otherMachine: (place: string) =>
    text(
      `Este endereço é deste computador, mas a sessão trabalha em outro: ${place}. Um servidor de lá só abre aqui se a porta dele for encaminhada.`,
      `This address is on this computer, but the session works on another one: ${place}. A server there only opens here if its port is forwarded.`,
    ),
  again: () => text("Tentar novamente", "Try again"),
  giveToAgent: () => text("Dar esta página ao agente", "Give this page to the agent"),
  bringSignIns: () => text("Importar acessos do Google Chrome…", "Import sign-ins from Google Chrome…"),
  clearData: () => text("Limpar dados e histórico…", "Clear data and history…"),
  clearQuestion: () => text("Limpar os dados do navegador?", "Clear the browser's data?"),
  clearDetail: () =>
    text(
      "Fecha todas as páginas, inclusive as dos agentes, e apaga acessos, cookies e histórico.",
      "Closes all pages, including the agents', and deletes sign-ins, cookies and history.",
    ),
  clear: () => text("Limpar", "Clear"),
  cancel: () => text("Cancelar", "Cancel"),
  history: () => text("Histórico", "History"),
  noHistory: () => text("As páginas que você abrir aparecem aqui.", "Pages you open appear here."),
  older: () => text("Mostrar mais antigas", "Show older ones"),
  removeVisit: () => text("Remover do histórico", "Remove from the history"),
  signIns: () => text("Importar acessos do Google Chrome", "Import sign-ins from Google Chrome"),
  signInsDetail: () =>
    text(
      "Copia os cookies de um perfil, para você não precisar entrar de novo em cada site. O agente também passa a usá-los nas páginas que abrir.",
      "Copies a profile's cookies, so you don't have to sign in to each site again. The agent uses them too, on the pages it opens.",
    ),
  noAccount: () => text("sem conta", "no account"),
  bring: () => text("Importar", "Import"),
  brought: (number: number) =>
    count(
      number,
      ["1 cookie importado.", "1 cookie imported."],
      [`${number} cookies importados.`, `${number} cookies imported.`],
    ),
  done: () => text("Concluir", "Done"),
  profilesFailure: (failure: ProfilesFailure) => PROFILES_FAILURES[failure](),
  importFailure: (failure: CookieImportFailure) => IMPORT_FAILURES[failure](),
};
