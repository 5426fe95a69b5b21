/*
 * Headings of the settings groups in both languages; `satisfies` makes a group without a heading a
 * type error.
 */
import { text } from "../../language.ts";
import type { SettingsArea } from "../../store/area.ts";

export const texts = {
  groups: {
    app: () => text("Aplicativo", "Application"),
    account: () => text("Conta", "Account"),
    agent: () => text("Agente", "Agent"),
    connections: () => text("Conexões", "Connections"),
  } satisfies Record<SettingsArea["group"], () => string>,
};
