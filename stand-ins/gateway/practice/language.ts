export type Language = "pt" | "en";

/** The language of a text, recognized by its most common short words. */
export function languageOf(text: string): Language {
  const english =
    /\b(?:the|an?|is|are|my|your|to|of|and|with|for|it|this|you|what|how|why|please|hello|hi|help|add|fix|make|run|show|list|open|write|tests?)\b/gi;
  const portuguese =
    /\b(?:os?|as|uma?|é|são|meu|minha|de|d[ao]s?|e|com|para|que|como|por|isso|isto|você|olá|oi|faça|rode)\b/gi;
  const count = (words: RegExp) => text.match(words)?.length ?? 0;
  return count(english) > count(portuguese) ? "en" : "pt";
}
