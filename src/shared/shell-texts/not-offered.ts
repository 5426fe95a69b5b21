import { t } from "../language/ui-language.ts";

/** What a person reads who asks for something that this version does not have. */
export const notOfferedText = () =>
  t(
    "Este recurso ainda não está disponível nesta versão.",
    "This feature is not available in this version yet.",
  );
