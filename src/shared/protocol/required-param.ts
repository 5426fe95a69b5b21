import { t } from "../language/ui-language.ts";
import { str } from "../text/json-values.ts";

/** The trimmed text of a parameter; throws when it is empty or missing. */
export function required(value: unknown, name: string): string {
  const text = str(value).trim();
  if (text) return text;
  throw missingParam(name);
}

export const missingParam = (name: string) =>
  new Error(t(`Parâmetro obrigatório ausente: ${name}.`, `Missing required parameter: ${name}.`));
