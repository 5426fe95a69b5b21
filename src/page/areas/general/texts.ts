/*
 * Holds the words of the general settings page, Portuguese first and English second. The nested
 * groups use the setting's own values as keys, such as "dark" or "queue". The language names
 * themselves are not here, since the page writes each in its own language.
 */
import { text } from "../../language.ts";

export const texts = {
  title: () => text("Geral", "General"),
  appearance: () => text("Aparência", "Appearance"),
  theme: () => text("Tema", "Theme"),
  themes: {
    system: () => text("Sistema", "System"),
    light: () => text("Claro", "Light"),
    dark: () => text("Escuro", "Dark"),
  },
  language: () => text("Idioma", "Language"),
  languageHelp: () =>
    text(
      "Vale para o aplicativo, os menus e as notificações.",
      "Applies to the app, its menus and notifications.",
    ),
  writing: () => text("Escrever para o agente", "Writing to the agent"),
  sendWith: () => text("Enviar com", "Send with"),
  // Speaks of "the other combination", which works only while there are exactly two to choose
  // from.
  sendWithHelp: () =>
    text("A outra combinação insere uma linha nova.", "The other combination inserts a new line."),
  followUp: () => text("Mensagem escrita durante uma execução", "Message written during a run"),
  followUps: {
    // followUpHelp quotes this label and the next one word for word in both languages, so rename
    // them together.
    queue: () => text("Esperar", "Wait"),
    interrupt: () => text("Entregar já", "Deliver now"),
  },
  followUpHelp: () =>
    text(
      "“Esperar” guarda o texto até o agente terminar; “Entregar já” entrega a mensagem sem esperar o fim da execução.",
      "“Wait” keeps the text until the agent is done; “Deliver now” delivers the message without waiting for the run to end.",
    ),
  microphone: () => text("Microfone", "Microphone"),
  sessions: () => text("Sessões", "Sessions"),
  model: () => text("Modelo das novas sessões", "Model of new sessions"),
  // Quotes the name “Default model”, which is not defined in this object; the two have to stay the
  // same in both languages.
  modelHelp: () =>
    text(
      "Vale também onde está escolhido “Modelo padrão”. Cada sessão pode usar outro, escolhido ao escrever.",
      "Also used wherever “Default model” is chosen. Each session can use another one, chosen while writing.",
    ),
  panes: () => text("Painéis lado a lado", "Panes side by side"),
  stepsOpen: () => text("Mostrar as etapas expandidas", "Expand the agent's steps"),
  // Describes the setting when it is on; off, each step takes one line.
  stepsOpenHelp: () =>
    text(
      "Comandos e alterações aparecem por inteiro, não em uma linha.",
      "Commands and changes appear in full, not on one line.",
    ),
};
