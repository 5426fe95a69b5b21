import { text } from "../../ui/text.ts";

export const texts = {
  view: (tool: string) => text(`Interface de ${tool}`, `Interface of ${tool}`),
  notIsolated: () =>
    text(
      "Não é possível mostrar a interface deste conector com segurança aqui. O resultado em texto:",
      "This connector's interface can't be shown safely here. The result as text:",
    ),
};
