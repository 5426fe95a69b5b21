/*
 * Cuts texts into pieces, counts picture parts, estimates tokens, and reads a tool's definition
 * and arguments; the two readers throw a bad request that names the place rather than return
 * something incomplete.
 */
import { asArray, asRecord, asString, type JsonRecord } from "../../../src/shared/text/json-values.ts";
import { badRequest } from "../refusal.ts";

const PIECE = 20;

/** Splits a text into pieces of about 20 characters, without dividing a character. */
export function inPieces(text: string): string[] {
  // The u flag makes the dot match whole code points, and the s flag lets it match line breaks. An
  // empty text has no match, so the result is an empty list.
  return text.match(new RegExp(`.{1,${PIECE}}`, "gsu")) ?? [];
}

/** The number of pictures in a message. */
export const imagesIn = (content: unknown, type: string) =>
  (asArray(content) ?? []).filter((part) => asRecord(part)?.type === type).length;

export function tokensOf(text: string): number {
  // Four UTF-16 units count as one token, rounded up: 9 units give 3.
  return Math.ceil(text.length / 4);
}

export function readTool(tool: JsonRecord | null, place: string): { name: string; parameters: JsonRecord } {
  const name = asString(tool?.name);
  if (!name) throw badRequest(`${place} has no name`);
  const parameters = asRecord(tool?.parameters);
  if (!parameters) throw badRequest(`the parameters of ${place} are no object`);
  return { name, parameters };
}

export function parseArguments(json: unknown, place: string): JsonRecord {
  try {
    const value = asRecord(JSON.parse(String(json)));
    if (value) return value;
  } catch {
    // Refused below.
  }
  throw badRequest(`the arguments of ${place} are no JSON object`);
}
