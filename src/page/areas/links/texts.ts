/*
 * Holds the words of the link settings, Portuguese first and English second. The keys under places
 * are the values of the setting itself.
 */
import { text } from "../../language.ts";

export const texts = {
  title: () => text("Navegador e links", "Browser and links"),
  web: () => text("Páginas da web", "Web pages"),
  dev: () => text("Servidores deste computador", "Servers on this computer"),
  devHelp: () => text("Por exemplo, http://localhost:5173.", "For example, http://localhost:5173."),
  places: {
    system: () => text("Navegador do sistema", "System browser"),
    "built-in": () => text("Painel lateral", "Side panel"),
  },
};
