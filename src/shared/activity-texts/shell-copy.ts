/*
 * Holds the interface's wording as one object of small functions, each giving the Portuguese or
 * the English text. They are functions, not strings, so that the language is looked up at every
 * call: a caller that keeps a result must ask again after the language changes. Counted texts go
 * through `countText`, and those that name the product take it from the brand record. Values
 * passed in are inserted as they are, so words among them must already be in the current language.
 */
import { productName } from "../brand/brand-record.ts";
import { t } from "../language/ui-language.ts";
import { countText } from "./count-text.ts";

/** Texts shared by menus, tray and page, so that each action has the same name everywhere. */
export const ShellCopy = {
  // The first call may have to load the brand record, which throws when no record can be found;
  // later calls use the cached one. The same holds for the texts below that contain
  // `productName()`.
  appName: () => productName(),
  sessions: () => t("Sessões", "Sessions"),
  panes: () => t("Painéis", "Panes"),
  searchActions: () => t("Buscar ações…", "Search actions…"),
  // Needs no `countText`, since neither "em execução" nor "running" changes with the number.
  runningCount: (count: number) => t(`${count} em execução`, `${count} running`),

  railLabel: () => t("Navegação principal", "Main navigation"),
  modeSwitch: () => t("Trocar de área", "Switch area"),
  back: () => t("Voltar", "Back"),
  backTo: (area: string) => t(`Voltar para ${area}`, `Back to ${area}`),
  modeChatTitle: () => t("Chat", "Chat"),
  modeChatDetail: () => t("Pergunte, aprenda, crie", "Ask, learn, create"),
  // The texts for an empty tray, for hidden sessions and for a new session name this area inside
  // their sentences. A new title here has to be repeated there, as they don't call this function.
  modeAgentTitle: () => t("Código", "Code"),
  modeAgentDetail: () => t("Planeje, codifique, entregue", "Plan, code, ship"),

  terminal: () => t("Terminal", "Terminal"),
  terminalHelp: () => t("Abre um terminal na pasta da sessão", "Opens a terminal in the session's folder"),
  // Both languages hold the same words, since these are technical terms and names of shells.
  paletteKeywordsTerminal: () =>
    t("terminal shell console prompt bash zsh", "terminal shell console prompt bash zsh"),

  menuNavigate: () => t("Navegar", "Navigate"),
  menuHelp: () => t("Ajuda", "Help"),
  shortcutsItem: () => t("Atalhos de teclado", "Keyboard shortcuts"),
  shortcutsTitle: () => t("Atalhos de teclado", "Keyboard shortcuts"),
  shortcutsClose: () => t("Fechar os atalhos", "Close the shortcuts"),
  historyBack: () => t("Voltar", "Back"),
  historyForward: () => t("Avançar", "Forward"),
  historyBackHint: () => t("Volta ao lugar anterior", "Goes back to the previous place"),
  historyForwardHint: () => t("Avança ao lugar seguinte", "Goes forward to the next place"),
  applicationMenu: () => t("Menu do aplicativo", "Application menu"),
  menuNextPane: () => t("Próximo painel", "Next pane"),
  menuPreviousPane: () => t("Painel anterior", "Previous pane"),
  menuClosePane: () => t("Fechar painel", "Close pane"),

  menuFile: () => t("Arquivo", "File"),
  menuNewChat: () => t("Nova conversa", "New chat"),
  // `menuBarNewSession` and `paletteNewAgentSession` repeat this wording separately, so the three
  // have to be changed together to keep one name for the action. The same goes for `menuNewChat`
  // and `paletteNewConversation`.
  menuNewSession: () => t("Nova sessão", "New session"),
  menuOpenFolder: () => t("Abrir pasta", "Open folder"),
  menuCloseWindow: () => t("Fechar", "Close"),
  menuSignOut: () => t("Sair da conta", "Log out"),

  menuEdit: () => t("Editar", "Edit"),
  resizeSidebar: () => t("Largura da barra lateral", "Sidebar width"),
  menuToggleSidebar: () => t("Alternar a barra lateral", "Toggle Sidebar"),
  showSidebar: () => t("Mostrar a barra lateral", "Show the sidebar"),
  menuView: () => t("Visualizar", "View"),
  menuWindow: () => t("Janela", "Window"),

  menuUndo: () => t("Desfazer", "Undo"),
  menuRedo: () => t("Refazer", "Redo"),
  menuCut: () => t("Recortar", "Cut"),
  menuCopy: () => t("Copiar", "Copy"),
  menuPaste: () => t("Colar", "Paste"),
  menuPasteAndMatchStyle: () => t("Colar e Adequar Estilo", "Paste and Match Style"),
  menuDeleteText: () => t("Apagar", "Delete"),
  menuSelectAll: () => t("Selecionar Tudo", "Select All"),
  menuAddToDictionary: () => t("Adicionar ao Dicionário", "Add to Dictionary"),
  menuNoSpellingSuggestions: () => t("Nenhuma sugestão de ortografia", "No Spelling Suggestions"),
  menuSpeech: () => t("Fala", "Speech"),
  menuStartSpeaking: () => t("Iniciar Locução", "Start Speaking"),
  menuStopSpeaking: () => t("Parar Locução", "Stop Speaking"),
  menuPreviousChat: () => t("Conversa anterior", "Previous Chat"),
  menuNextChat: () => t("Próxima conversa", "Next Chat"),
  menuFind: () => t("Buscar", "Find"),
  menuToggleBrowser: () => t("Navegador", "Browser"),
  menuZoomIn: () => t("Aumentar o zoom", "Zoom in"),
  menuZoomOut: () => t("Diminuir o zoom", "Zoom out"),
  menuActualSize: () => t("Tamanho real", "Actual size"),
  menuFullScreen: () => t("Alternar Tela Cheia", "Toggle Full Screen"),

  menuBarEmptyTitle: () => t("Nenhuma sessão ainda", "No sessions yet"),
  menuBarEmptyDetail: () =>
    t(
      "Comece uma sessão em Código para acompanhá-la por aqui.",
      "Start a session in Code to follow it from here.",
    ),
  // The singular pair has its 1 written out, while the plural inserts the number: 4 gives "4 more
  // in Code." Zero gives "0 more in Code.", so leaving the line out is up to the caller.
  menuBarOverflow: (hidden: number) =>
    countText(
      hidden,
      ["Mais 1 em Código.", "1 more in Code."],
      [`Mais ${hidden} em Código.`, `${hidden} more in Code.`],
    ),
  menuBarNewSession: () => t("Nova sessão", "New session"),
  menuBarNewSessionDetail: () => t("Começar em Código", "Start in Code"),
  menuBarNewSessionHelp: () =>
    t(
      `Traz o ${productName()} para a frente e limpa o painel em foco`,
      `Brings ${productName()} to the front and clears the focused pane`,
    ),
  menuBarOpenApp: () => t(`Abrir o ${productName()}`, `Open ${productName()}`),
  menuBarOpenAppHelp: () =>
    t(`Traz o ${productName()} para a frente`, `Brings ${productName()} to the front`),
  menuBarUnseen: () => t("Ainda não revisada", "Not reviewed yet"),
  menuBarShowPanel: () => t("Sessões do agente", "Agent sessions"),
  menuBarSessionHelp: (cwd: string) => {
    // An empty `cwd` makes `folder` empty too, which drops the dash along with the path. "/work"
    // gives " — /work", the same ending in both languages.
    const folder = cwd && ` — ${cwd}`;
    return t(
      `Abre esta sessão no ${productName()}${folder}`,
      `Opens this session in ${productName()}${folder}`,
    );
  },

  // The product name and the dash stand outside the translated part, so they are the same in both
  // languages. One unseen session ends in "1 session to review", three in "3 sessions to review".
  menuBarLabelUnseen: (count: number) =>
    `${productName()} — ${countText(
      count,
      ["1 sessão para revisar", "1 session to review"],
      [`${count} sessões para revisar`, `${count} sessions to review`],
    )}`,
  // Takes no count: `menuBarLabel` chooses it whenever at least one session waits and none is
  // unseen.
  menuBarLabelWaiting: () =>
    `${productName()} — ${t("o agente está aguardando você", "the agent is waiting for you")}`,
  // `menuBarLabel` shows the bare product name when nothing runs, so a zero doesn't reach this
  // text from there.
  menuBarLabelRunning: (count: number) =>
    `${productName()} — ${countText(
      count,
      ["1 sessão em execução", "1 session running"],
      [`${count} sessões em execução`, `${count} sessions running`],
    )}`,

  sessionRunning: () => t("Em execução", "Running"),
  // Only joins its parts and translates nothing; `status` must come from a function such as
  // `sessionRunning`.
  sessionLine: (folder: string, status: string) => `${folder} · ${status}`,
  noProject: () => t("Sem projeto", "No project"),
  sessionStatus: (label: string, detail: string) => `${label} · ${detail}`,

  palettePanelAccessibilityLabel: () => t("Buscar e agir", "Search and act"),
  paletteAccessibilityLabel: () => t("Buscar ações e sessões", "Search actions and sessions"),
  paletteClearSearch: () => t("Limpar a busca", "Clear the search"),
  // Zero reads "0 results" here; the wording for an empty list is separate, in `paletteNoResults`.
  paletteResults: (count: number) =>
    countText(count, ["1 resultado", "1 result"], [`${count} resultados`, `${count} results`]),
  paletteNoResults: () => t("Nada encontrado", "Nothing found"),
  // The first two words are also among the keywords for layouts, closing a pane and the theme
  // below. If they were removed there, this advice could lead to nothing.
  paletteNoResultsHint: () =>
    t("Tente outra palavra — “painel”, “tema”, “consumo”.", "Try another word — “pane”, “theme”, “usage”."),
  paletteHintNavigateKey: "↑↓",
  // The keys beside these hints are plain strings, not functions, because they look the same in
  // both languages. They are read without a call.
  paletteHintNavigate: () => t("escolher", "choose"),
  paletteHintRunKey: "↵",
  paletteHintRun: () => t("abrir", "open"),
  paletteHintCloseKey: "esc",
  paletteHintClose: () => t("fechar", "close"),

  paletteGroupNavigation: () => t("Navegar", "Navigate"),
  paletteGroupCreate: () => t("Criar", "Create"),
  paletteGroupAppearance: () => t("Aparência", "Appearance"),
  paletteGoTo: (tab: string) => t(`Ir para ${tab}`, `Go to ${tab}`),
  // Puts nothing between the two, so the modifier must bring its own separator: "Ctrl+" and 3 give
  // "Ctrl+3", "Ctrl" and 3 give "Ctrl3".
  paletteShortcutTab: (number: number, modifier: string) => `${modifier}${number}`,
  paletteKeywordsChat: () => t("conversas chat mensagens", "chats messages conversations"),
  // The Portuguese keywords are written without accents, "codigo" and "sessoes", unlike the
  // visible titles. New ones should follow the same form.
  paletteKeywordsAgent: () => t("codigo agente sessoes paineis", "code agent sessions panes"),
  paletteKeywordsSettings: () => t("ajustes preferencias configuracoes", "settings preferences options"),
  paletteKeywordsSchedules: () => t("tarefas agendadas agenda rotina", "scheduled tasks schedule routine"),
  paletteNewConversation: () => t("Nova conversa", "New chat"),
  paletteNewConversationDetail: () =>
    t("Uma conversa sem pasta de projeto", "A chat without a project folder"),
  paletteKeywordsNewConversation: () => t("nova conversa chat criar", "new chat conversation create"),
  paletteNewAgentSession: () => t("Nova sessão", "New session"),
  paletteNewAgentSessionDetail: () => t("O agente trabalha em uma pasta", "The agent works in a folder"),
  paletteKeywordsNewAgentSession: () => t("nova sessao agente codigo criar", "new session agent code create"),
  // Folder name and full path both go in, so that either can serve as a search word. "web" and
  // "/work/web" give "session web /work/web". Neither is lower-cased or stripped of accents here.
  paletteKeywordsSession: (folder: string, cwd: string) =>
    t(`sessao ${folder} ${cwd}`, `session ${folder} ${cwd}`),
  paletteLayoutDetail: () => t("Sessões na mesma janela", "Sessions in one window"),
  // The number of panes is itself a keyword: the entry for 4 ends in "layout 4", which tells it
  // apart from the other layouts.
  paletteKeywordsLayout: (count: number) =>
    t(`painel paineis dividir layout ${count}`, `pane panes split layout ${count}`),
  paletteClosePane: () => t("Fechar o painel", "Close the pane"),
  paletteClosePaneDetail: () => t("A sessão continua na lista", "The session stays in the list"),
  paletteKeywordsClosePane: () => t("fechar painel remover", "close pane remove"),
  paletteChooseFolder: () => t("Escolher pasta…", "Choose folder…"),
  paletteChooseFolderDetail: () => t("Para uma nova sessão", "For a new session"),
  paletteKeywordsChooseFolder: () =>
    t("pasta projeto abrir diretorio repositorio", "folder project open directory repository"),
  paletteCycleTheme: () => t("Trocar o tema", "Change the theme"),
  // Expects names that fit inside a sentence, as the lower-case theme names below do: "light" and
  // "dark" give "Now: light · next: dark".
  paletteCycleThemeDetail: (current: string, next: string) =>
    t(`Agora: ${current} · a seguir: ${next}`, `Now: ${current} · next: ${next}`),
  // The English list has both spellings, "colour" and "color".
  paletteKeywordsTheme: () =>
    t("tema claro escuro aparencia cor", "theme light dark appearance colour color"),

  // The theme names are in lower case, unlike the labels above, so they read correctly after a
  // colon but not as titles.
  themeSystem: () => t("sistema", "system"),
  themeLight: () => t("claro", "light"),
  themeDark: () => t("escuro", "dark"),
} as const;
