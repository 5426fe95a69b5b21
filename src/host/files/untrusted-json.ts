import { FORBIDDEN_JSON_KEYS } from "../state/json-file.ts";

/** Parses a text that somebody else wrote. Throws for one that is no JSON or holds a forbidden key at any depth. */
export function parseUntrustedJson(text: string): unknown {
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
