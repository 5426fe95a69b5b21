/*
 * Holds the sentences shown around a connector's interface, each handed to `text` in Portuguese
 * and in English. The entries are functions, so `text` runs when a sentence is asked for and not
 * when the module loads.
 */
import { text } from "../../language.ts";

export const texts = {
  view: (tool: string) => text(`Interface de ${tool}`, `Interface of ${tool}`),
  // Ends with a colon, like the three below: the result's text has to follow it.
  isGone: () =>
    text(
      "Esta interface não fica guardada. Para vê-la de novo, peça ao agente. O resultado em texto:",
      "This interface is not kept. Ask the agent to see it again. The result as text:",
    ),
  overloaded: () =>
    text(
      "Esta interface foi fechada porque sobrecarregava a janela. O resultado em texto:",
      "This interface was closed because it overloaded the window. The result as text:",
    ),
  tookKeyboard: () =>
    text(
      "Esta interface foi fechada porque tomava o teclado de quem escrevia fora dela. O resultado em texto:",
      "This interface was closed because it took the keyboard from somebody writing elsewhere. The result as text:",
    ),
  notIsolated: () =>
    text(
      "Não é possível mostrar a interface deste conector com segurança aqui. O resultado em texto:",
      "This connector's interface can't be shown safely here. The result as text:",
    ),
};
