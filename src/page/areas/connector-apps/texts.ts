import { text } from "../../ui/text.ts";

export const texts = {
  view: (tool: string) => text(`Vista de ${tool}`, `View of ${tool}`),
  notIsolated: () =>
    text(
      "A vista deste conector não pode ser isolada aqui. O resultado em texto:",
      "This connector's view can't be isolated here. The result as text:",
    ),
};
