export type Language = "pt" | "en";

/**
 * The language of a text, recognized by its most common short words and by its accents. "a", "as", "do" and
 * "no" don't count, since both languages have them, and neither does the accent of "café".
 */
export function languageOf(text: string): Language {
  const english =
    /\b(?:the|an|is|are|my|your|to|of|and|with|for|it|this|you|what|how|why|which|where|should|can|we|please|hello|hi|help|add|fix|make|build|change|create|rename|delete|remove|in|on|run|show|list|open|write|tests?)\b/gi;
  const portuguese =
    /[ãõáíóúâêôàç]|\b(?:os?|uma?|meu|minha|de|das?|dos|na|n[ao]s|e|com|para|que|como|por|isso|isto|oi|rode|quero|crie|mude)\b/gi;
  const count = (words: RegExp) => text.match(words)?.length ?? 0;
  return count(english) > count(portuguese) ? "en" : "pt";
}
