import { t } from "../language/ui-language.ts";

/** The steps of connecting to a host, in the words in which they are reported. */
export const CONNECTING_STEPS = {
  reach: () => t("Conectando ao destino…", "Connecting to target…"),
  check: () => t("Verificando o runtime remoto…", "Checking remote runtime…"),
  start: () => t("Iniciando o runtime remoto…", "Starting remote runtime…"),
};
