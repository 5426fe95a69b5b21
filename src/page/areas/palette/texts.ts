/*
 * Supplies the palette's wording in Portuguese and English. Each entry is a function, so text
 * chooses between the two when a label is drawn, not when the module loads.
 */
import { text } from "../../language.ts";

export const texts = {
  settings: () => text("Ajustes", "Settings"),
  account: () => text("Conta", "Account"),
  sidePanel: () => text("Painel lateral", "Side panel"),
  find: () => text("Buscar nesta sessão", "Find in this session"),
  themes: {
    system: () => text("Tema do sistema", "System theme"),
    light: () => text("Tema claro", "Light theme"),
    dark: () => text("Tema escuro", "Dark theme"),
  },
  searching: () => text("Buscando nas conversas…", "Searching the conversations…"),
  archived: () => text("arquivada", "archived"),
};
