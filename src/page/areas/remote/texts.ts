/*
 * Holds the words for connecting to remote hosts and managing them, in Portuguese and English,
 * with advice for failures. The functions in texts hand text the Portuguese first and the English
 * second, directly or by way of ADVICE, so the choice between them falls when a function is called
 * and not when the module loads. Hosts, folders and titles come in as arguments and are put into
 * both versions unchanged. A failure reason arrives as an English string; texts.advice looks it up
 * by a fragment and answers with words in both languages to choose from.
 */
import { CONNECTING_STEPS } from "../../../shared/remote/connecting-steps.ts";
import { redrawn, text } from "../../language.ts";

export const steps = redrawn(CONNECTING_STEPS);

/**
 * Pairs of a fragment and its advice. texts.advice takes the first pair whose fragment occurs
 * anywhere in the reason, with upper and lower case as written. Order therefore decides when two
 * would match: a reason with both "Docker daemon" and "timed out" gets the Docker advice. Put a
 * broad new fragment below the narrower ones. The fragments must stay in English and match the
 * reported wording, because a reason without a match gets undefined, and the caller then has no
 * advice to show.
 */
const ADVICE: readonly [string, () => string][] = [
  [
    "Invalid SSH host",
    () =>
      text(
        "Confira o host: usuario@host, com :porta se não for a padrão.",
        "Check the host: user@host, with :port if it isn't the default.",
      ),
  ],
  [
    "Invalid Docker container",
    () => text("Confira o contêiner e o contexto do Docker.", "Check the container and the Docker context."),
  ],
  [
    "container is not running",
    () =>
      text(
        "O contêiner está parado. Inicie-o e tente novamente.",
        "The container is stopped. Start it and try again.",
      ),
  ],
  [
    "No such container",
    () =>
      text(
        "O contêiner não existe. Se ele foi recriado, conecte-se a ele de novo pelo nome.",
        "The container doesn't exist. If it was made anew, connect to it again by its name.",
      ),
  ],
  [
    "Docker daemon",
    () =>
      text(
        "O Docker não está rodando neste computador. Inicie-o e tente novamente.",
        "Docker isn't running on this computer. Start it and try again.",
      ),
  ],
  [
    "spawn docker ENOENT",
    () =>
      text(
        "Falta o cliente do Docker neste computador. Instale-o e tente novamente.",
        "This computer has no Docker client. Install it and try again.",
      ),
  ],
  [
    "Choose an absolute remote folder",
    () =>
      text(
        "Escreva o caminho inteiro da pasta, ou um que comece com ~/.",
        "Type the folder's full path, or one that begins with ~/.",
      ),
  ],
  [
    "spawn ssh ENOENT",
    () =>
      text(
        "Falta o cliente ssh neste computador. Instale o OpenSSH e tente novamente.",
        "This computer has no ssh client. Install OpenSSH and try again.",
      ),
  ],
  [
    "identity changed",
    () =>
      text(
        "Este host, ou a pasta nele, não é mais o mesmo: pode ter sido reinstalado ou recriado. Se você confia nele, use “Esquecer…” em Ajustes, Hosts remotos, e conecte-se de novo.",
        "This host, or its folder, is no longer the same: it may have been reinstalled or created anew. If you trust it, choose “Forget…” in Settings, Remote hosts, and connect again.",
      ),
  ],
  [
    "timed out",
    () =>
      text(
        "O host demorou demais para responder. Confira se ele está ligado e na rede.",
        "The host took too long to answer. Check that it is on and connected to the network.",
      ),
  ],
];

/**
 * Call an entry at the place where its words are shown. A result kept in a constant at module
 * level would hold on to the language of that moment.
 */
export const texts = {
  title: () => text("Hosts remotos", "Remote hosts"),
  intro: () =>
    text(
      "Pastas em outros computadores, em contêineres e no WSL. O agente roda lá; a conversa aparece aqui.",
      "Folders on other computers, in containers and in WSL. The agent runs there; the conversation appears here.",
    ),
  none: () => text("Nenhuma pasta remota ainda.", "No remote folders yet."),
  way: () => text("Conectar a um host…", "Connect to a host…"),
  connectTo: () => text("Conectar a um host", "Connect to a host"),
  connecting: (host: string) => text(`Conectando a ${host}`, `Connecting to ${host}`),
  failed: (host: string) => text(`Não foi possível conectar a ${host}`, `Could not connect to ${host}`),
  // Differs from failed in what went wrong: here the transfer of tools did not succeed, which says
  // nothing about the connection.
  notTaken: (host: string) =>
    text(`Não foi possível transferir para ${host}`, `Could not transfer to ${host}`),
  otherFolder: () => text("Usar outra pasta", "Use another folder"),

  kind: () => text("Tipo", "Kind"),
  container: () => text("Contêiner", "Container"),
  host: () => text("Host", "Host"),
  // The advice for "Invalid SSH host" describes the same format, user@host with an optional :port.
  // Change both together.
  hostHelp: () =>
    text("usuario@host, com :porta se não for a padrão", "user@host, with :port if it isn't the default"),
  distribution: () => text("Distribuição", "Distribution"),
  context: () => text("Contexto do Docker", "Docker context"),
  // Tells the person that an empty field is valid and means the Docker context in use, so an empty
  // value must not be treated as a mistake.
  contextHelp: () => text("Em branco: o que está em uso", "Blank: the one in use"),
  folder: () => text("Pasta", "Folder"),
  otherKey: () => text("Usar outra chave…", "Use another key…"),
  keyFile: () => text("Arquivo da chave", "Key file"),
  // This is a promise about the key file. The words have to change if its content is ever sent to
  // a host.
  keyHelp: () =>
    text(
      "O cliente ssh deste computador a lê; ela não sai daqui.",
      "This computer's ssh client reads it; it never leaves here.",
    ),

  take: () => text("Transferir deste computador", "Transfer from this computer"),
  takeHelp: () =>
    text("O agente de lá só tem o que você transferir.", "The agent there has only what you transfer."),
  // The four kinds are singular and in lower case because ToolChoice shows them in faint type
  // after a tool's own name, as in "Calendar connector".
  connector: () => text("conector", "connector"),
  plugin: () => text("plugin", "plugin"),
  skill: () => text("habilidade", "skill"),
  provider: () => text("provedor", "provider"),
  withSecrets: () => text("Com as senhas e chaves deles", "With their passwords and keys"),
  // ToolChoice shows this while the box for the secrets is not checked, and withoutAccounts once
  // it is. The two share one place, so each must make sense alone.
  withoutSecrets: () =>
    text(
      "Sem elas, o que precisa de senha não funciona lá.",
      "Without them, anything that needs a password won't work there.",
    ),
  withoutAccounts: () =>
    text("A conta de um conector não vai junto.", "A connector's account is not transferred."),
  // ToolChoice keeps this sentence on the page even when an account or key is selected, and only
  // marks it as idle. It is worded as a condition, "Without the account or the key", so that it
  // stays true in both cases.
  noAccess: () =>
    text(
      "Sem a conta nem a chave, o agente de lá só responde com um provedor próprio.",
      "Without the account or the key, the agent there can answer only with a provider of its own.",
    ),

  connect: () => text("Conectar", "Connect"),
  cancel: () => text("Cancelar", "Cancel"),
  firstTime: () =>
    text(
      "Na primeira vez o host baixa o que falta; pode levar alguns minutos.",
      "The first time, the host downloads what is missing; this can take a few minutes.",
    ),
  taking: () => text("Transferindo as ferramentas…", "Transferring the tools…"),
  tryAgain: () => text("Tentar novamente", "Try again"),
  change: () => text("Mudar os dados", "Change the details"),
  // Covers a host with no known key yet. changedHost is for the graver case of a key that differs
  // from the known one, so the two must not be swapped: this one tells the person to accept the
  // key.
  unknownHost: (host: string) =>
    text(
      `Este computador ainda não conhece ${host}. Conecte uma vez pelo terminal, aceite a chave e tente novamente.`,
      `This computer does not know ${host} yet. Connect once in a terminal, accept the key and try again.`,
    ),
  changedHost: (host: string) =>
    text(
      `${host} mostrou outra chave que a conhecida por este computador. Se o host não foi reinstalado, alguém pode estar no lugar dele. Confirme a nova chave com quem cuida do host antes de remover a antiga.`,
      `${host} showed another key than the one this computer knows. If the host was not reinstalled, somebody may be in its place. Confirm the new key with whoever runs the host before you remove the old one.`,
    ),
  openTerminal: () => text("Copiar e abrir o terminal", "Copy and open the terminal"),
  // Takes no host, unlike the two messages about host keys above. It is about the person's own
  // keys, and names a remedy for each of two causes: a locked key and a host that wants a
  // password.
  refusedKey: () =>
    text(
      "O host não aceitou nenhuma das chaves que o ssh ofereceu. Uma chave com senha precisa estar no agente do ssh: abra-a antes com ssh-add. Hosts que pedem senha de login precisam de uma chave: ssh-copy-id a leva para lá.",
      "The host accepted none of the keys that ssh offered. A key with a passphrase has to be in the ssh agent: unlock it first with ssh-add. Hosts that ask for a login password need a key: ssh-copy-id takes it there.",
    ),

  /** Advice for a failure that the host reports only in English. */
  advice: (reason: string) => ADVICE.find(([told]) => reason.includes(told))?.[1](),
  missingFolder: (folder: string) =>
    text(`A pasta ${folder} não existe nesse host.`, `The folder ${folder} does not exist on that host.`),

  // With isRunning the message adds that work goes on: lost("srv", true) gives "No connection to
  // srv. The agent is still working there.", and lost("srv", false) only the first sentence.
  lost: (host: string, isRunning: boolean) =>
    isRunning
      ? text(
          `Sem conexão com ${host}. O agente continua trabalhando lá.`,
          `No connection to ${host}. The agent is still working there.`,
        )
      : text(`Sem conexão com ${host}.`, `No connection to ${host}.`),
  connected: () => text("Conectado", "Connected"),
  // Despite its name this gives the words for the state, not a boolean.
  isConnecting: () => text("Conectando…", "Connecting…"),
  disconnected: () => text("Desconectado", "Disconnected"),
  disconnect: () => text("Desconectar", "Disconnect"),
  reconnect: () => text("Reconectar", "Reconnect"),
  takeAlongTo: (host: string) => text(`Transferir ferramentas para ${host}`, `Transfer tools to ${host}`),
  takeNow: () => text("Transferir", "Transfer"),
  takeAlong: () => text("Transferir ferramentas…", "Transfer tools…"),
  // The advice for "identity changed" quotes this label and the title "Remote hosts", in both
  // languages. Rename them there too, or the advice points to something that isn't on the page.
  forget: () => text("Esquecer…", "Forget…"),
  forgetTitle: (name: string) => text(`Esquecer ${name}?`, `Forget ${name}?`),
  forgetDetail: (folder: string) =>
    text(
      `As sessões desta pasta deixam de abrir aqui. Nada é apagado no host: as conversas e o que você transferiu, também senhas e chaves, ficam em ${folder}.`,
      `Sessions in this folder will no longer open here. Nothing is deleted on the host: the conversations and what you transferred, passwords and keys too, stay in ${folder}.`,
    ),
  // Fits only while there is a connection, as the agent can't be stopped without one. forgetLeaves
  // is the counterpart for a lost connection.
  forgetStops: () =>
    text("O agente que trabalha lá é interrompido.", "The agent that is working there is stopped."),
  forgetLeaves: () =>
    text(
      "Um agente ainda trabalha lá. Sem conexão ele não é interrompido, e depois nada daqui poderá pará-lo: reconecte antes.",
      "An agent is still working there. Without a connection it is not stopped, and nothing here can stop it afterwards: reconnect first.",
    ),
  forgetNow: () => text("Esquecer", "Forget"),
  // Says that the conversation itself remains, so it fits only where the entry is removed here and
  // nothing is deleted on the host.
  onlyUnlisted: (title: string) =>
    text(
      `A conversa “${title}” sai desta lista. No host, que você esqueceu aqui, ela continua.`,
      `The conversation “${title}” leaves this list. It stays on the host, which you have forgotten here.`,
    ),
};
