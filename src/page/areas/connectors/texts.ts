/*
 * Holds the words of the connectors page, each as a function that hands text() or count() a
 * Portuguese wording followed by an English one. Entries with parameters put a name, number or
 * ready-made list into a whole sentence per language, because word order differs between the two.
 * Nothing is stored here. Some sentences describe how connectors are saved or replaced, so they
 * have to change along with that behaviour.
 */
import { count, text } from "../../language.ts";

/**
 * The entries are functions so that text() runs when a label is drawn, not once when the module
 * loads. Call them while drawing; a result kept in a constant would stay in the wording chosen
 * then.
 */
export const texts = {
  title: () => text("Conectores", "Connectors"),
  lead: () =>
    text(
      "Dão ao agente as ferramentas de outros serviços. Uma mudança vale a partir da próxima mensagem de cada sessão.",
      "They give the agent tools from other services. Changes apply from each session's next message.",
    ),
  none: () => text("Nenhum conector ainda.", "No connectors yet."),
  fromPlugins: () => text("De plugins", "From plugins"),
  seePlugin: () => text("Ver plugin", "View plugin"),
  cancel: () => text("Cancelar", "Cancel"),
  tryAgain: () => text("Tentar novamente", "Try again"),

  moreAbout: (name: string) => text(`Mais sobre ${name}`, `More about ${name}`),
  off: () => text("Desligado", "Off"),
  // The singular pair has its 1 written out, so it fits that number alone; 3 gives "3 ferramentas"
  // or "3 tools".
  tools: (number: number) =>
    count(number, ["1 ferramenta", "1 tool"], [`${number} ferramentas`, `${number} tools`]),
  isProgram: () => text("comando neste computador", "a command on this computer"),
  isSignedIn: () => text("conta conectada", "account connected"),
  needsAccount: () => text("Falta conectar sua conta", "Your account is not connected yet"),
  // Takes names already joined into one string; the separator is up to the caller.
  needsValues: (names: string) => text(`Falta o valor de ${names}`, `No value yet for ${names}`),
  /** The time is unknown after the page was reloaded. */
  waitsForBrowser: (time: string | undefined) =>
    text("Esperando você confirmar no navegador", "Waiting for you to confirm in the browser") +
    (time === undefined ? "" : ` · ${time}`),
  // Ends in a colon, so the address has to be shown right after it.
  browserClosed: () =>
    text(
      "O navegador não abriu. Abra este endereço nele:",
      "The browser did not open. Open this address in it:",
    ),

  connect: () => text("Conectar", "Connect"),
  reopen: () => text("Abrir de novo", "Open again"),
  fillIn: () => text("Preencher", "Fill in"),
  configure: () => text("Configurar", "Configure"),

  address: () => text("Endereço", "Address"),
  command: () => text("Comando", "Command"),
  account: () => text("Conta", "Account"),
  connected: () => text("Conectada", "Connected"),
  disconnect: () => text("Desconectar", "Disconnect"),
  secret: () => text("Segredo", "Secret"),
  secretInFile: () =>
    text("Está escrito no arquivo de configuração", "It is written in the configuration file"),
  keepApart: () => text("Salvar à parte", "Save separately"),
  toolList: () => text("Ferramentas", "Tools"),
  // The number stands last in Portuguese and first in English: 5 gives "Mais 5" and "5 more".
  moreTools: (number: number) => text(`Mais ${number}`, `${number} more`),
  test: () => text("Testar", "Test"),
  // Expects finished wording, such as the result of tools(), not a bare number.
  answered: (tools: string) => text(`Respondeu agora: ${tools}`, `Answered just now: ${tools}`),
  // As a reserved word this works as a property but not as a variable, so read it as texts.delete.
  // The ellipsis tells it apart from deleteNow, the plain word for the act itself.
  delete: () => text("Excluir…", "Delete…"),
  deleteTitle: (name: string) => text(`Excluir ${name}?`, `Delete ${name}?`),
  // Tells the person what is lost for good, so it has to match what deleting really removes.
  deleteDetail: () =>
    text(
      "O agente deixa de ter as ferramentas dele. A conta conectada e as chaves salvas são apagadas.",
      "The agent loses its tools. The connected account and the saved keys are deleted.",
    ),
  deleteNow: () => text("Excluir", "Delete"),

  add: () => text("Adicionar conector", "Add a connector"),
  addNow: () => text("Adicionar", "Add"),
  added: () => text("Adicionado", "Added"),
  byHand: () => text("Por endereço ou comando", "By address or command"),
  paste: () => text("Colar definição", "Paste a definition"),

  configureTitle: (name: string) => text(`Configurar ${name}`, `Configure ${name}`),
  save: () => text("Salvar", "Save"),
  missingValues: () => text("Valores que faltam", "Missing values"),
  where: () => text("Onde fica", "Where it is"),
  howItStarts: () => text("Como se inicia", "How it starts"),
  name: () => text("Nome", "Name"),
  nameHelp: () =>
    text(
      "O agente chama as ferramentas por este nome. Sem espaços nem acentos.",
      "The agent calls the tools by this name. No spaces or accents.",
    ),
  kind: () => text("O conector é", "The connector is"),
  anAddress: () => text("Um endereço", "An address"),
  aCommand: () => text("Um comando", "A command"),
  protocol: () => text("Protocolo", "Protocol"),
  protocolHelp: () =>
    text(
      "SSE é o antigo; escolha-o só se o serviço pedir.",
      "SSE is the old one; choose it only if the service asks for it.",
    ),
  // Modules run in strict mode, where no variable may be called arguments; read it through the
  // object instead of destructuring it.
  arguments: () => text("Argumentos", "Arguments"),
  argumentsHelp: () => text("Um por linha.", "One per line."),
  folder: () => text("Pasta", "Folder"),
  timeLimit: () => text("Tempo limite", "Time limit"),
  // The 120 is written into both wordings. If the limit changes, change both.
  timeLimitHelp: () =>
    text("Em segundos, para cada pedido; no máximo 120.", "In seconds, for each request; 120 at most."),
  headers: () => text("Cabeçalhos", "Headers"),
  header: () => text("Cabeçalho", "Header"),
  environment: () => text("Ambiente", "Environment"),
  variable: () => text("Variável", "Variable"),
  value: () => text("Valor", "Value"),
  takeAway: (name: string) => text(`Remover ${name}`, `Remove ${name}`),
  // recordOf in value-pairs.ts does what this says: it moves a typed secret into a variable and
  // leaves only a reference to it in the record.
  secretsHelp: (variable: string) =>
    text(
      `Os valores com cadeado são salvos à parte, como ${variable}, e não aparecem de novo.`,
      `Values with a lock are saved separately, as ${variable}, and are not shown again.`,
    ),
  signInHelp: () =>
    text(
      "Sem cabeçalho, o serviço pede sua conta no navegador.",
      "Without a header, the service asks for your account in the browser.",
    ),
  // Matches recordOf in value-pairs.ts, where an empty value with a stored one behind it writes
  // the stored one back. A masked value is the exception: it counts as kept only while its name is
  // the same.
  storedHelp: () =>
    text(
      "Um valor salvo só muda se você digitar outro.",
      "A saved value changes only if you type another one.",
    ),

  pasteLead: () =>
    text(
      "O trecho em JSON, o comando ou o endereço que a documentação do serviço mostra.",
      "The JSON snippet, the command or the address shown in the service's documentation.",
    ),
  definition: () => text("Definição", "Definition"),
  // For text that cannot be read at all; noneFound is for text that was read but holds no
  // connector.
  notJson: () =>
    text(
      "Isto não é JSON válido, nem um comando ou endereço.",
      "This is neither valid JSON nor a command or an address.",
    ),
  noneFound: () => text("Nenhum conector encontrado neste texto.", "No connectors found in this text."),
  // With 1 the fixed singular is used; with 4 it reads "4 connectors found".
  found: (number: number) =>
    count(
      number,
      ["1 conector encontrado", "1 connector found"],
      [`${number} conectores encontrados`, `${number} connectors found`],
    ),
  runs: (command: string) => text(`Roda ${command} neste computador.`, `Runs ${command} on this computer.`),
  isGiven: (variables: string) =>
    text(`Este endereço recebe o valor de ${variables}.`, `This address gets the value of ${variables}.`),
  keptAs: (variables: string) =>
    text(
      `O segredo será salvo à parte, como ${variables}.`,
      `The secret will be saved separately, as ${variables}.`,
    ),
  // Only states the clash of names, while takesPlace also offers to replace the existing
  // connector.
  isTaken: () => text("Já existe um conector com este nome.", "A connector with this name already exists."),
  // Promises that a second save wins over the change from the other window, so the form has to let
  // that one through.
  isChanged: () =>
    text(
      "O conector mudou em outra janela. Cancele para ver o que há de novo, ou salve outra vez para ficar com esta versão.",
      "The connector changed in another window. Cancel to see what is new, or save again to keep this version.",
    ),
  takesPlace: () =>
    text(
      "Já existe um conector com este nome. Se você marcar este, ele substitui o outro.",
      "A connector with this name already exists. If you check this one, it replaces the other.",
    ),
  addSome: (number: number) => text(`Adicionar ${number}`, `Add ${number}`),
};
