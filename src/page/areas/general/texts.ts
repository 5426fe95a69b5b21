import { text } from "../../ui/text.ts";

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
      "Vale para o aplicativo, os menus e as mensagens do agente ao sistema.",
      "Holds for the application, its menus and the agent’s notices.",
    ),
  writing: () => text("Escrever para o agente", "Writing to the agent"),
  sendWith: () => text("Enviar com", "Send with"),
  sendWithHelp: () =>
    text("A outra combinação insere uma linha nova.", "The other combination inserts a new line."),
  followUp: () => text("Mensagem escrita durante uma execução", "Message written during a run"),
  followUps: {
    queue: () => text("Esperar", "Wait"),
    interrupt: () => text("Entregar já", "Deliver now"),
  },
  followUpHelp: () =>
    text(
      "“Esperar” guarda o texto até o agente terminar; “Entregar já” interrompe o que ele faz.",
      "“Wait” keeps the text until the agent is done; “Deliver now” interrupts what it does.",
    ),
  sessions: () => text("Sessões", "Sessions"),
  model: () => text("Modelo das novas sessões", "Model of new sessions"),
  modelHelp: () =>
    text(
      "Cada sessão pode usar outro, escolhido ao escrever.",
      "Each session can use another one, chosen while writing.",
    ),
  usualModel: () => text("Modelo padrão", "Default model"),
  stepsOpen: () => text("Mostrar as etapas do agente abertas", "Show the agent’s steps open"),
  stepsOpenHelp: () =>
    text(
      "Comandos e alterações aparecem por inteiro, não em uma linha.",
      "Commands and changes appear whole, not on one line.",
    ),
};
