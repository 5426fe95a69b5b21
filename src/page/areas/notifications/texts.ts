/*
 * Pairs the Portuguese and English wordings of the notifications page, resolved at each call.
 */
import { text } from "../../language.ts";

export const texts = {
  title: () => text("Notificações", "Notifications"),
  intro: () =>
    text(
      "O sistema avisa você enquanto outra janela está em uso.",
      "The system notifies you while you are using another window.",
    ),
  turns: () => text("Quando uma execução termina", "When a run ends"),
  turnChoices: {
    // The keys of these choices match the values that the page saves as `turnNotifications`, but
    // the page lists them itself, so a new choice must be added there too.
    always: () => text("Sempre", "Always"),
    unfocused: () => text("Em outra janela", "In another window"),
    never: () => text("Nunca", "Never"),
  },
  permissions: () => text("Quando o agente precisa de aprovação", "When the agent needs approval"),
  questions: () => text("Quando o agente faz uma pergunta", "When the agent asks a question"),
};
