// What a request asks for, in plain Portuguese or English.

export type Language = "pt" | "en";

export type Wish = { language: Language } & (
  | { kind: "tour" | "question" | "list" }
  | { kind: "plan"; subject: string }
  | { kind: "replace"; from: string; to: string; file: string }
  | { kind: "create"; file: string; content: string }
  | { kind: "run"; command: string }
  | { kind: "search"; pattern: string }
  | { kind: "read"; file: string }
);

/** An apostrophe inside a word opens no quote. */
const QUOTED = "`[^`\\n]+`|\"[^\"\\n]+\"|“[^”\\n]+”|(?<!\\w)'[^'\\n]+'";
/** A quoted text, or as few words as the rest of the pattern allows. */
const SHORT = `(${QUOTED}|.+?)`;
/** A quoted text, or one word. */
const FILE = `(?:o arquivo |a pasta |the file |the folder |file |arquivo )?(${QUOTED}|[^\\s"'\`,;]+)`;
const REST = `(${QUOTED}|[^\\n]+)`;

type Reader = (parts: string[]) => Wish;

/** In the order in which they win when two begin at the same place. The patterns meet text without accents. */
const PATTERNS: [RegExp, Reader][] = [
  pattern("demonstre|mostre o que voce faz", () => ({ language: "pt", kind: "tour" })),
  pattern("demo|show me what you can do", () => ({ language: "en", kind: "tour" })),
  pattern(`planeje ${REST}`, ([subject = ""]) => ({ language: "pt", kind: "plan", subject })),
  pattern(`plan ${REST}`, ([subject = ""]) => ({ language: "en", kind: "plan", subject })),
  pattern("pergunte", () => ({ language: "pt", kind: "question" })),
  pattern("ask me", () => ({ language: "en", kind: "question" })),
  pattern(`(?:troque|substitua) ${SHORT} por ${SHORT} em ${FILE}`, ([from = "", to = "", file = ""]) => {
    return { language: "pt", kind: "replace", from, to, file };
  }),
  pattern(
    `(?:replace|change) ${SHORT} (?:with|to) ${SHORT} in ${FILE}`,
    ([from = "", to = "", file = ""]) => {
      return { language: "en", kind: "replace", from, to, file };
    },
  ),
  pattern(`crie ${FILE} com ${REST}`, ([file = "", content = ""]) => {
    return { language: "pt", kind: "create", file, content };
  }),
  pattern(`create ${FILE} with ${REST}`, ([file = "", content = ""]) => {
    return { language: "en", kind: "create", file, content };
  }),
  pattern(`(?:rode|execute) ${REST}`, ([command = ""]) => ({ language: "pt", kind: "run", command })),
  pattern(`run ${REST}`, ([command = ""]) => ({ language: "en", kind: "run", command })),
  pattern(`procure(?: por)? ${REST}`, ([text = ""]) => ({ language: "pt", kind: "search", pattern: text })),
  pattern(`search for ${REST}`, ([text = ""]) => ({ language: "en", kind: "search", pattern: text })),
  pattern(`(?:leia|abra) ${FILE}`, ([file = ""]) => ({ language: "pt", kind: "read", file })),
  pattern(`(?:read|open) ${FILE}`, ([file = ""]) => ({ language: "en", kind: "read", file })),
  pattern("liste os arquivos", () => ({ language: "pt", kind: "list" })),
  pattern("list the files", () => ({ language: "en", kind: "list" })),
];

const VERBS =
  "demonstre|planeje|pergunte|troque|substitua|crie|rode|execute|procure|leia|abra|liste|plan|ask|replace|change|create|run|search|read|open|list";
/** Where one wish ends and the next begins: "…, then run", "… e rode". */
const JOINT = new RegExp(
  `(?:\\n+|[.;,]\\s+|\\s+(?=(?:and|then|e|depois)\\s))(?:(?:and|then|e|depois|por fim|finally),?\\s+)*(?=(?:${VERBS})\\b)`,
  "y",
);

/** The wishes of a request in the order in which they stand; none when it is put in other words. */
export function readWishes(request: string): Wish[] {
  return clauses(request.normalize("NFC")).flatMap((clause) => {
    const plain = withoutAccents(clause);
    const found = PATTERNS.flatMap(([expression, read]) => {
      const match = expression.exec(plain);
      return match ? [{ at: match.index, read, places: match.indices?.slice(1) ?? [] }] : [];
    });
    const first = found.sort((a, b) => a.at - b.at)[0];
    if (!first) return [];
    return [first.read(first.places.map((place) => bare(place ? clause.slice(...place) : "")))];
  });
}

/** The language of a request that holds no wish. */
export function languageOf(request: string): Language {
  return /\b(?:the|what|how|please)\b/i.test(request) ? "en" : "pt";
}

function pattern(source: string, read: Reader): [RegExp, Reader] {
  return [new RegExp(`(?<![\\w-])(?:${source})(?![\\w])`, "di"), read];
}

/** Cuts at the joints that stand outside quotes; a command without quotes reaches to the end of its line. */
function clauses(text: string): string[] {
  const plain = withoutAccents(text);
  const parts: string[] = [];
  let start = 0;
  const quoted = new RegExp(QUOTED, "y");
  for (let at = 0; at < plain.length; at++) {
    quoted.lastIndex = at;
    const quote = quoted.exec(plain);
    if (quote) {
      at += quote[0].length - 1;
      continue;
    }
    JOINT.lastIndex = at;
    const joint = JOINT.exec(plain);
    if (!joint) continue;
    const openCommand = /(?<!\w)(?:run|rode|execute) [^`"'“]*$/i.test(plain.slice(start, at));
    if (openCommand && !joint[0].includes("\n")) continue;
    parts.push(text.slice(start, at));
    start = at + joint[0].length;
    at = start - 1;
  }
  return [...parts, text.slice(start)];
}

/** Lower case without accents, letter for letter, so that places in it are places in the original. */
function withoutAccents(text: string): string {
  return [...text]
    .map((letter) => {
      const plain = letter.normalize("NFD").replace(/\p{M}/gu, "").toLowerCase();
      return plain.length === letter.length ? plain : letter;
    })
    .join("");
}

/** Without quotes, or without the punctuation that ends a sentence. */
function bare(text: string): string {
  const trimmed = text.trim();
  if (new RegExp(`^(?:${QUOTED})$`).test(trimmed)) return trimmed.slice(1, -1);
  return trimmed.replace(/[.!?;,]+$/, "");
}
