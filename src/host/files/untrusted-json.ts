import { FORBIDDEN_JSON_KEYS } from "../state/json-file.ts";
import { isCrowded } from "../streams/incoming-bytes.ts";

/**
 * Parses JSON from outside. Throws when it is malformed, contains a forbidden key at any depth, or has too many
 * values.
 */
export function parseUntrustedJson(text: string): unknown {
  if (isCrowded(text)) throw new RangeError("Too many JSON values");
  const root: unknown = JSON.parse(text);
  const unvisited = [root];
  while (unvisited.length > 0) {
    const value = unvisited.pop();
    if (typeof value !== "object" || value === null) continue;
    if (!Array.isArray(value) && Object.keys(value).some((key) => FORBIDDEN_JSON_KEYS.includes(key))) {
      throw new SyntaxError("Forbidden JSON key");
    }
    for (const part of Object.values(value)) unvisited.push(part);
  }
  return root;
}
