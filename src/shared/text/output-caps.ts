import { t } from "../language/ui-language.ts";

export const MAX_TOOL_OUTPUT = 16_000;
export const MAX_DETAIL_CONTENT = 48_000;

/**
 * Shortens a tool's output for display, with a note about how much is missing. Keeps both ends, since a failing
 * command gives its reason at the end.
 */
export function truncate(text: string, max = MAX_TOOL_OUTPUT): string {
  if (text.length <= max) return text;
  const omitted = text.length - max;
  const note = t(
    `[... saída truncada: ${omitted} caracteres omitidos ...]`,
    `[... output truncated: ${omitted} characters omitted ...]`,
  );
  return `${text.slice(0, Math.ceil(max / 2))}\n\n${note}\n\n${text.slice(-Math.floor(max / 2))}`;
}

/**
 * The same for the two sides of a change, which may be longer. Both need the same `omitted`, or their notes would
 * differ and look like a change.
 */
export function capDetail(text: string, omitted = text.length - MAX_DETAIL_CONTENT): string {
  if (text.length <= MAX_DETAIL_CONTENT) return text;
  return `${text.slice(0, MAX_DETAIL_CONTENT)}\n${t(
    `[... conteúdo truncado: ${omitted} caracteres omitidos ...]`,
    `[... content truncated: ${omitted} characters omitted ...]`,
  )}`;
}
