import type { SettingsArea } from "../../store/area.ts";
import { text } from "../../ui/text.ts";

export const texts = {
  groups: {
    app: () => text("Aplicativo", "Application"),
    account: () => text("Conta", "Account"),
    agent: () => text("Agente", "Agent"),
    connections: () => text("Conexões", "Connections"),
  } satisfies Record<SettingsArea["group"], () => string>,
};
