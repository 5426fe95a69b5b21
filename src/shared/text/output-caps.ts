import { t } from "../language/ui-language.ts";

export const MAX_TOOL_OUTPUT = 16_000;
export const MAX_DETAIL_CONTENT = 48_000;

/**
 * Tool output for display: a note takes the place of what goes past `max`, and counts it. Both ends stay, since a
 * command says at its end why it failed.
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
 * The same for the details of a change, which may be longer. Both sides of one get the same `omitted`, or their notes
 * would look like a change.
 */
export function capDetail(text: string, omitted = text.length - MAX_DETAIL_CONTENT): string {
  if (text.length <= MAX_DETAIL_CONTENT) return text;
  return `${text.slice(0, MAX_DETAIL_CONTENT)}\n${t(
    `[... conteúdo truncado: ${omitted} caracteres omitidos ...]`,
    `[... content truncated: ${omitted} characters omitted ...]`,
  )}`;
}
