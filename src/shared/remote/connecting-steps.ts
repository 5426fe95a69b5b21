import { t } from "../language/ui-language.ts";

/** What connecting to a host goes through, in the words in which it tells where it is. */
export const CONNECTING_STEPS = {
  reach: () => t("Conectando ao destino…", "Connecting to target…"),
  check: () => t("Verificando o runtime remoto…", "Checking remote runtime…"),
  start: () => t("Iniciando o runtime remoto…", "Starting remote runtime…"),
};
