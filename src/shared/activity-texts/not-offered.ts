import { t } from "../language/ui-language.ts";

/** The message for a feature that this version does not have. */
export const notOfferedText = () =>
  t(
    "Este recurso ainda não está disponível nesta versão.",
    "This feature is not available in this version yet.",
  );
