import { text } from "../../ui/text.ts";

export const texts = {
  settings: () => text("Ajustes", "Settings"),
  account: () => text("Conta", "Account"),
  sidePanel: () => text("Painel lateral", "Side panel"),
  find: () => text("Buscar nesta sessão", "Find in this session"),
  archived: () => text("arquivada", "archived"),
};
