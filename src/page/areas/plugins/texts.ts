/*
 * Supplies the wording of the plugin pages in Portuguese and English. Entries are functions, so a
 * wording is put together when a view asks for it and not when the module loads. A plain entry
 * hands its two versions to text, Portuguese first; an entry that depends on a number hands a
 * singular and a plural pair to count. Names, versions and addresses are inserted exactly as the
 * caller passes them, so they must be ready to show. Labels of unsupported parts go through a
 * separate table with a fallback.
 */
import { count, text } from "../../language.ts";

export const texts = {
  title: () => text("Plugins", "Plugins"),
  intro: () =>
    text(
      "Trazem conectores, habilidades e subagentes em um pacote só.",
      "They bring connectors, skills and subagents in a single package.",
    ),
  none: () => text("Nenhum plugin instalado.", "No plugins installed."),
  install: () => text("Instalar plugin", "Install a plugin"),
  installNow: () => text("Instalar", "Install"),
  installing: () => text("Instalando", "Installing"),
  installAgain: () => text("Instalar de novo", "Install again"),
  installIntro: () =>
    text(
      "Instalar não roda nada neste computador: comandos e hooks pedem sua permissão antes.",
      "Installing runs nothing on this computer: commands and hooks ask for your permission first.",
    ),
  // The number chooses between the pairs and is also written into the plural one: 3 gives "Search
  // 3 plugins", while 1 uses the fixed "Search 1 plugin". The same order, singular pair before
  // plural pair, holds for the other counted entries.
  search: (plugins: number) =>
    count(
      plugins,
      ["Buscar em 1 plugin", "Search 1 plugin"],
      [`Buscar em ${plugins} plugins`, `Search ${plugins} plugins`],
    ),
  searchName: () => text("Buscar plugins", "Search plugins"),
  nothingFound: () => text("Nenhum plugin com essas palavras.", "No plugins match these words."),
  // The quoted “Plugins” repeats the wording of title, so renaming the page means changing both.
  nothingOffered: () =>
    text(
      "Os plugins vêm de marketplaces. Adicione um em “Plugins” para escolher.",
      "Plugins come from marketplaces. Add one under “Plugins” to choose from it.",
    ),

  open: (name: string) => text(`Abrir ${name}`, `Open ${name}`),
  off: () => text("Desligado", "Off"),
  fill: () => text("Preencher", "Fill in"),
  // Takes one finished string, so the caller joins several names before passing them.
  missing: (names: string) => text(`Falta preencher: ${names}`, `Missing: ${names}`),
  review: () => text("Conferir", "Review"),
  // Belongs to the case that upgradeOf in state.ts records: a connector that was enabled before
  // the upgrade and is not enabled after it.
  connectorChanged: () =>
    text(
      "Um conector mudou e está desligado até você conferir.",
      "A connector changed and is off until you review it.",
    ),
  connectors: (number: number) =>
    count(number, ["1 conector", "1 connector"], [`${number} conectores`, `${number} connectors`]),
  skills: (number: number) =>
    count(number, ["1 habilidade", "1 skill"], [`${number} habilidades`, `${number} skills`]),
  commands: (number: number) =>
    count(number, ["1 comando", "1 command"], [`${number} comandos`, `${number} commands`]),

  fromClaudeCode: () => text("Instalados no Claude Code", "Installed in Claude Code"),
  filesStay: () => text("os arquivos ficam onde estão", "the files stay where they are"),
  // Offered wording for a plugin that isElsewhere in state.ts matches; once it is adopted, that
  // test no longer holds and the plugin counts as one used here.
  useHere: () => text("Usar aqui", "Use here"),

  marketplaces: () => text("Marketplaces", "Marketplaces"),
  updateAll: () => text("Atualizar todos", "Update all"),
  add: () => text("Adicionar", "Add"),
  address: () => text("Endereço do marketplace", "Address of the marketplace"),
  addressHelp: () =>
    text(
      "Um repositório: equipe/plugins no GitHub, um endereço https ou uma pasta deste computador.",
      "A repository: team/plugins on GitHub, an https address or a folder on this computer.",
    ),
  official: () =>
    text(
      "O marketplace oficial deste formato. Ainda não foi adicionado.",
      "The official marketplace for this format. Not added yet.",
    ),
  plugins: (number: number) =>
    count(number, ["1 plugin", "1 plugin"], [`${number} plugins`, `${number} plugins`]),
  // Expects a time that is already in words and in the current language, since it is placed inside
  // the sentence unchanged.
  readAt: (when: string) => text(`atualizado ${when}`, `updated ${when}`),
  // The three dots set this label apart from removeNow, the plain "Remove" that goes with the
  // question in removeTitle.
  remove: () => text("Remover…", "Remove…"),
  removeTitle: (name: string) => text(`Remover ${name}?`, `Remove ${name}?`),
  removeDetail: () =>
    text("Os plugins que vieram dele continuam instalados.", "Plugins from it stay installed."),
  removeNow: () => text("Remover", "Remove"),
  cancel: () => text("Cancelar", "Cancel"),
  tryAgain: () => text("Tentar novamente", "Try again"),

  // Upgrade.version in state.ts is "" when the earlier version was not known; the word "before"
  // would then stand alone.
  before: (version: string) => text(`antes ${version}`, `before ${version}`),
  configuration: () => text("Configuração", "Configuration"),
  required: () => text("Obrigatório.", "Required."),
  secret: () => text("Fica salvo à parte, só neste computador.", "Saved separately, only on this computer."),
  kept: () => text("Salvo", "Saved"),
  // Tells the person that a stored value stays as it is while the field is left untouched.
  keptHelp: () => text("Só muda se você digitar outro.", "Changes only if you type another one."),
  removeValue: (title: string) => text(`Remover o valor de ${title}`, `Remove the value of ${title}`),
  save: () => text("Salvar", "Save"),

  connectorsTitle: () => text("Conectores", "Connectors"),
  // Goes with a connector that is a command here; remote is the wording for one on the network.
  programOff: () =>
    text(
      "Desligado. É um comando neste computador e só roda depois que você o ligar.",
      "Switched off. It is a command on this computer and runs only after you switch it on.",
    ),
  // Ends with a colon because the command has to follow it. commandText in state.ts gives the full
  // form, with variables and folder, so that "exactly" holds.
  programOn: () =>
    text("Ligado. Roda exatamente este comando:", "Switched on. It runs exactly this command:"),
  // The name is the one that both connectors share. Connectors are told apart by name alone, as in
  // the map that state.ts builds, where a later entry replaces an earlier one of the same name.
  hiddenConnector: (name: string) =>
    text(
      `Não roda: há outro conector com o nome ${name}.`,
      `Doesn't run: another connector is named ${name}.`,
    ),
  programChanged: () =>
    text(
      "O comando ou os arquivos dele mudaram nesta versão. Está desligado até você conferir.",
      "The command or its files changed in this version. It is off until you review it.",
    ),
  // The counterpart of programChanged for a connector on the network. There is no earlier command
  // to compare in that case, so the sentence names the address that the key would go to.
  addressChanged: (address: string) =>
    text(
      `Esta versão enviaria sua chave para ${address}. Está desligado até você conferir.`,
      `This version would send your key to ${address}. It is off until you review it.`,
    ),
  remote: () => text("Um serviço na rede", "A service on the network"),
  needsLogin: () => text("Falta conectar sua conta", "Your account is not connected yet"),
  connect: () => text("Conectar", "Connect"),
  tools: (number: number) =>
    count(number, ["1 ferramenta", "1 tool"], [`${number} ferramentas`, `${number} tools`]),

  brings: () => text("Também traz", "Also brings"),
  skillsTitle: () => text("Habilidades", "Skills"),
  commandsTitle: () => text("Comandos", "Commands"),
  subagentsTitle: () => text("Subagentes", "Subagents"),
  hooksTitle: () => text("Hooks", "Hooks"),
  // Worded with "if there are any" so that it is also true for a plugin without hooks.
  hooks: () =>
    text(
      "Se houver, cada um pede sua permissão na sessão antes de rodar, e de novo quando os arquivos do plugin mudam.",
      "If there are any, each asks for your permission in the session before it runs, and again when the plugin's files change.",
    ),
  unsupportedTitle: () => text("Não funciona aqui", "Does not work here"),
  // A label without an entry is shown as it came: "lsp" becomes "Language servers", while an
  // unlisted "widgets" stays "widgets". The table is declared further down, which works because it
  // is read only when this function is called, after the module has loaded.
  unsupported: (label: string) => UNSUPPORTED[label]?.() ?? label,

  newVersion: () => text("Procurar versão nova", "Look for a new version"),
  // The version opens the sentence, so an empty one would leave it without a subject.
  upToDate: (version: string) =>
    text(`${version} é a versão mais nova.`, `${version} is the newest version.`),
  uninstall: () => text("Desinstalar…", "Uninstall…"),
  uninstallTitle: (name: string) => text(`Desinstalar ${name}?`, `Uninstall ${name}?`),
  uninstallDetail: () =>
    text(
      "Os valores que você preencheu e as contas conectadas são apagados.",
      "The values you filled in and the connected accounts are deleted.",
    ),
  // Replaces uninstallDetail for an adopted plugin, whose files belong to the other program and
  // are not deleted.
  uninstallAdopted: () =>
    text(
      "Ele deixa de ser usado aqui. Os arquivos dele, que são do Claude Code, ficam onde estão.",
      "It is no longer used here. Its files, which belong to Claude Code, stay where they are.",
    ),
  uninstallNow: () => text("Desinstalar", "Uninstall"),
  noOutput: () => text("(sem saída)", "(no output)"),
};

/**
 * The keys must equal the labels that unsupported receives, letter for letter. A missing entry is
 * no error, but the person then reads the raw label in both languages.
 */
const UNSUPPORTED: Record<string, () => string> = {
  lsp: () => text("Servidores de linguagem", "Language servers"),
  "output-styles": () => text("Estilos de resposta", "Output styles"),
  apps: () => text("Apps", "Apps"),
  interface: () => text("Interface própria", "Its own interface"),
  themes: () => text("Temas", "Themes"),
  monitors: () => text("Monitores", "Monitors"),
  bin: () => text("Programas para o terminal", "Programs for the terminal"),
  // Says "some" because hooks as such are supported and have their own section under hooksTitle;
  // this entry is for those that are not.
  hooks: () => text("Parte dos hooks", "Some of its hooks"),
};
