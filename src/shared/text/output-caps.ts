import { t } from "../language/ui-language.ts";

export const MAX_TOOL_OUTPUT = 16_000;
export const MAX_DETAIL_CONTENT = 48_000;

/** Tool output for display: what goes past `max` is replaced by a note that counts it. */
export function truncate(text: string, max = MAX_TOOL_OUTPUT): string {
  if (text.length <= max) return text;
  const omitted = text.length - max;
  return `${text.slice(0, max)}\n\n${t(
    `[... saída truncada: ${omitted} caracteres omitidos ...]`,
    `[... output truncated: ${omitted} characters omitted ...]`,
  )}`;
}

/** The same for the details of a change, which may be longer. */
export function capDetail(text: string, max = MAX_DETAIL_CONTENT): string {
  if (text.length <= max) return text;
  const omitted = text.length - max;
  return `${text.slice(0, max)}\n${t(
    `[... conteúdo truncado: ${omitted} caracteres omitidos ...]`,
    `[... content truncated: ${omitted} characters omitted ...]`,
  )}`;
}
