// Recognizes requests in plain Portuguese or English.

import type { Browsing } from "./browsing.ts";
import type { Language } from "./language.ts";
import type { Planning } from "./planning.ts";

/**
 * `kind` selects the case in `stepsFor`, and the other fields hold what the person named, without
 * quotes. `language` decides in which language the steps report.
 */
export type Wish = { language: Language } & (
  | { kind: "tour" | "question" | "list" | "implement" | "explain" | "test" }
  | { kind: "plan"; subject: string }
  | { kind: "replace"; from: string; to: string; file: string }
  | { kind: "create"; file: string; content: string }
  | { kind: "run"; command: string }
  | { kind: "search"; pattern: string }
  | { kind: "read"; file: string }
  | { kind: "review"; subject: string; agents: number; background: boolean }
  | { kind: "mend"; file: string; from: string; to: string; check: string }
  | { kind: "resume" }
  | ({ kind: "browse" } & Browsing)
  | ({ kind: "plan-ahead" } & Planning)
  | { kind: "use"; tool: string; text: string }
);

/** An apostrophe inside a word doesn't begin a quote. */
const QUOTED = "`[^`\\n]+`|\"[^\"\\n]+\"|“[^”\\n]+”|(?<!\\w)'[^'\\n]+'";
/** A text in quotes that don't occur in it, so that a request can contain it whole. */
export function inQuotes(text: string): string {
  // Takes the first pair whose closing mark is absent from the text: one that contains a backtick
  // gets double quotes. If every closing mark occurs, double quotes are used anyway.
  const [open, close] = ["``", '""', "“”", "''"].find(([, end = ""]) => !text.includes(end)) ?? '""';
  return `${open}${text}${close}`;
}

/** A quoted text, or as few words as the rest of the pattern allows. */
const SHORT = `(${QUOTED}|.+?)`;
/** A quoted text, or one word that looks like a path. The workbench puts "@" before files from its list. */
const FILE = `(?:(?:o |a |the )?(?:arquivo |pasta |file |folder )?)(?:@?(?=["“'\`]|[^\\s,;]*(?:[/:]|\\.\\w))|@)(${QUOTED}|[^\\s"'\`,;]+)`;
/** A quoted text, or one that begins with the name of a known command and doesn't continue like a sentence. */
const COMMAND = `(${QUOTED}|(?:git|np[mx]|pnpm|yarn|node|deno|bun|python3?|pip|pytest|make|cargo|go|ls|cat|echo|pwd|date|grep|find|curl|\\.{0,2}/\\S+)(?!\\S)(?![^\\n]* (?:the|my|this|and|os|as|meu|minha|este|esta|e)(?!\\S))[^\\n]*?(?=,? (?:please|por favor)\\W*$|$))`;
/**
 * The quoted form is tried first, so words after the closing quote are left out. Otherwise it
 * takes everything up to the end of the line.
 */
const REST = `(${QUOTED}|[^\\n]+)`;

/**
 * Gets the captured groups in order, with "" for an optional group that didn't take part. SHORT,
 * FILE, COMMAND and REST each contain exactly one capturing group; another one inside them would
 * shift the parts of every pattern that uses them.
 */
type Reader = (parts: string[]) => Wish;

/**
 * If two patterns match at the same place, the first one in this list is used. They are compared with text without
 * accents.
 */
const PATTERNS: [RegExp, Reader][] = [
  pattern(
    "demonstre|o que (?:e que )?(?:(?:voce )?sabe|voce pode|voce consegue) fazer|o que (?:e que )?voce faz",
    () => ({
      language: "pt",
      kind: "tour",
    }),
  ),
  pattern("demo|what (?:can you|you can) do", () => ({ language: "en", kind: "tour" })),
  // The message that the workbench sends when the person accepts a plan.
  pattern("implemente o plano", () => ({ language: "pt", kind: "implement" })),
  pattern("implement the plan", () => ({ language: "en", kind: "implement" })),
  pattern(`planeje ${REST}`, ([subject = ""]) => ({ language: "pt", kind: "plan", subject })),
  pattern(`plan ${REST}`, ([subject = ""]) => ({ language: "en", kind: "plan", subject })),
  pattern("pergunte", () => ({ language: "pt", kind: "question" })),
  pattern("ask me", () => ({ language: "en", kind: "question" })),
  pattern(`(?:troque|substitua) ${SHORT} por ${SHORT} em ${FILE}`, ([from = "", to = "", file = ""]) => {
    // For "troque `a` por `b` em x.txt." the parts are "a", "b" and "x.txt": the quotes and the
    // final full stop are already gone.
    return { language: "pt", kind: "replace", from, to, file };
  }),
  pattern(
    `(?:replace|change) ${SHORT} (?:with|to) ${SHORT} in ${FILE}`,
    ([from = "", to = "", file = ""]) => {
      return { language: "en", kind: "replace", from, to, file };
    },
  ),
  pattern(`crie (?:(?:um|o) arquivo )?${FILE} com ${REST}`, ([file = "", content = ""]) => {
    return { language: "pt", kind: "create", file, content };
  }),
  pattern(`create (?:(?:a|the) file )?${FILE} with ${REST}`, ([file = "", content = ""]) => {
    return { language: "en", kind: "create", file, content };
  }),
  pattern("(?:rode|roda|rodar|execute|executar) (?:todos )?(?:os )?testes", () => ({
    language: "pt",
    kind: "test",
  })),
  pattern("run (?:all )?(?:the |my )?tests?", () => ({ language: "en", kind: "test" })),
  pattern(`(?:rode|rodar|execute|executar) (?:o comando )?${COMMAND}`, ([command = ""]) => ({
    language: "pt",
    kind: "run",
    command,
  })),
  pattern(`run (?:the command )?${COMMAND}`, ([command = ""]) => ({ language: "en", kind: "run", command })),
  pattern(
    "(?:explique|explicar|descreva|resuma|resumir|o que|para que)[^\\n]* (?:projeto|repositorio|codigo|programa|readme)",
    () => ({ language: "pt", kind: "explain" }),
  ),
  pattern(
    "(?:explain|describe|summari[sz]e|what|tell me about)[^\\n]* (?:project|repo(?:sitory)?|code(?:base)?|program|readme)",
    () => ({ language: "en", kind: "explain" }),
  ),
  pattern(`procure(?: por)? ${REST}`, ([text = ""]) => ({ language: "pt", kind: "search", pattern: text })),
  pattern(`search for ${REST}`, ([text = ""]) => ({ language: "en", kind: "search", pattern: text })),
  pattern(`(?:leia|ler|abra|abrir) ${FILE}`, ([file = ""]) => ({ language: "pt", kind: "read", file })),
  pattern(`(?:read|open) ${FILE}`, ([file = ""]) => ({ language: "en", kind: "read", file })),
  pattern(`peca uma revisao d[eoa] ${REST}`, ([subject = ""]) => reviewOf("pt", subject)),
  pattern(`review ${REST}`, ([subject = ""]) => reviewOf("en", subject)),
  pattern(
    `corrija ${FILE} trocando ${SHORT} por ${SHORT} e confira(?: com ${REST})?`,
    ([file = "", from = "", to = "", check = ""]) => ({
      language: "pt",
      kind: "mend",
      file,
      from,
      to,
      check,
    }),
  ),
  pattern(
    `fix ${FILE} by changing ${SHORT} to ${SHORT} and check(?: with ${REST})?`,
    ([file = "", from = "", to = "", check = ""]) => ({
      language: "en",
      kind: "mend",
      file,
      from,
      to,
      check,
    }),
  ),
  pattern(`visite ${FILE}`, ([url = ""]) => ({ language: "pt", kind: "browse", act: "visit", url })),
  pattern(`visit ${FILE}`, ([url = ""]) => ({ language: "en", kind: "browse", act: "visit", url })),
  pattern(`clique em ${REST}`, ([name = ""]) => ({ language: "pt", kind: "browse", act: "click", name })),
  pattern(`click ${REST}`, ([name = ""]) => ({ language: "en", kind: "browse", act: "click", name })),
  pattern(`preencha ${SHORT} com ${REST}`, ([name = "", text = ""]) => {
    return { language: "pt", kind: "browse", act: "fill", name, text };
  }),
  pattern(`fill ${SHORT} with ${REST}`, ([name = "", text = ""]) => {
    return { language: "en", kind: "browse", act: "fill", name, text };
  }),
  pattern("olhe a pagina", () => ({ language: "pt", kind: "browse", act: "look" })),
  pattern("look at the page", () => ({ language: "en", kind: "browse", act: "look" })),
  pattern(`agende ${SHORT} para daqui a (\\d+) minutos?`, ([prompt = "", minutes = ""]) => {
    // The pattern admits only digits here, so the conversion can't give NaN.
    return { language: "pt", kind: "plan-ahead", act: "schedule", prompt, minutes: Number(minutes) };
  }),
  pattern(`schedule ${SHORT} in (\\d+) minutes?`, ([prompt = "", minutes = ""]) => {
    return { language: "en", kind: "plan-ahead", act: "schedule", prompt, minutes: Number(minutes) };
  }),
  pattern(`desenhe ${REST}`, ([way = ""]) => ({ language: "pt", kind: "plan-ahead", act: "draw", way })),
  pattern(`draw ${REST}`, ([way = ""]) => ({ language: "en", kind: "plan-ahead", act: "draw", way })),
  pattern("retome o fluxo", () => ({ language: "pt", kind: "resume" })),
  pattern("resume the workflow", () => ({ language: "en", kind: "resume" })),
  pattern(`use a ferramenta (\\w+)(?: com ${REST})?`, ([tool = "", text = ""]) => {
    // The part after "com" is optional; without it, `text` is empty.
    return { language: "pt", kind: "use", tool, text };
  }),
  pattern(`use the tool (\\w+)(?: with ${REST})?`, ([tool = "", text = ""]) => {
    return { language: "en", kind: "use", tool, text };
  }),
  pattern(
    "(?:liste|listar|mostre|mostrar|quais(?: sao)?) (?:os )?arquivos|o que (?:tem|ha) n(?:a|esta|essa) pasta",
    () => ({
      language: "pt",
      kind: "list",
    }),
  ),
  pattern(
    "(?:list|show)(?: me)? (?:the |all )?files|what files|what(?:'s| is) in (?:the|this) folder",
    () => ({
      language: "en",
      kind: "list",
    }),
  ),
];

/**
 * A message is split only before one of these words, so "read a.txt and b.txt" stays whole. The
 * verb of a new pattern must be added here, without accents, to be found after another request.
 */
const VERBS =
  "explique|descreva|resuma|mostre|explain|describe|summarize|show|agende|desenhe|schedule|draw|visite|clique|preencha|olhe|visit|click|fill|look|peca|corrija|retome|review|fix|resume|demonstre|planeje|pergunte|troque|substitua|crie|rode|execute|procure|leia|abra|liste|plan|ask|replace|change|create|run|search|read|open|list|use a ferramenta|use the tool";
/** Separates two requests: "…, then run", "… e rode". */
const JOINT = new RegExp(
  `(?:\\n+|[.;,]\\s+|\\s+(?=(?:and|then|e|depois)\\s))(?:(?:and|then|e|depois|por fim|finally),?\\s+)*(?=(?:${VERBS})\\b)`,
  "y",
);

/** The requests in a message, in order; empty when none is recognized. */
export function readWishes(request: string): Wish[] {
  // Composes accented letters first. A separate accent mark would be kept by `withoutAccents`,
  // since removing it would change the length, and the patterns would then miss the word.
  return clauses(request.normalize("NFC")).flatMap((clause) => {
    const plain = withoutAccents(clause);
    // Tries every pattern and notes where it matches. `indices` holds the start and end of each
    // group; its first entry, the whole match, is skipped.
    const found = PATTERNS.flatMap(([expression, read]) => {
      const match = expression.exec(plain);
      return match ? [{ at: match.index, read, places: match.indices?.slice(1) ?? [] }] : [];
    });
    // The earliest match decides: in "review the plan for x", "review" at 0 beats "plan" at 11.
    // Sorting is stable, so matches at the same place keep the order of the list. A clause gives
    // at most one wish.
    const first = found.sort((a, b) => a.at - b.at)[0];
    // An unrecognized clause is dropped without affecting the others.
    if (!first) return [];
    // The positions come from the simplified text but cut the original clause, so names and
    // contents keep their capitals and accents.
    return [first.read(first.places.map((place) => bare(place ? clause.slice(...place) : "")))];
  });
}

/** Separates the subject of a review from "… in the background" or "… with two agents". */
function reviewOf(language: Language, rest: string): Wish {
  // The lookahead keeps the phrase itself as the second part. It must stand at the very end, which
  // works for "… in the background." too, because `bare` has already removed the full stop.
  const [subject = "", manner = ""] = rest.split(
    / +(?=(?:em segundo plano|com dois agentes|in the background|with two agents)$)/i,
  );
  const agents = /dois|two/i.test(manner) ? 2 : 1;
  // Either phrase starts the review in the background, also "with two agents".
  return { language, kind: "review", subject, agents, background: manner !== "" };
}

function pattern(source: string, read: Reader): [RegExp, Reader] {
  // The inner group makes the boundaries apply to all alternatives of the source. They keep
  // "review" from matching in "preview" and "demo" in "demonstration". The "d" flag provides the
  // positions that `readWishes` needs.
  return [new RegExp(`(?<![\\w-])(?:${source})(?![\\w])`, "di"), read];
}

/** Splits a text between its requests, but never inside quotes. */
function clauses(text: string): string[] {
  // Has the same length as `text`, so places found here can cut the original.
  const plain = withoutAccents(text);
  const parts: string[] = [];
  let start = 0;
  const quoted = new RegExp(QUOTED, "y");
  for (let at = 0; at < plain.length; at++) {
    // A sticky expression matches only at `lastIndex`, and a successful match moves it, so it is
    // set anew at each position. The same goes for JOINT, which is shared between calls.
    quoted.lastIndex = at;
    const quote = quoted.exec(plain);
    if (quote) {
      // Jumps to the closing quote, and the loop's increment then moves past it. Thus "then run"
      // inside quotes doesn't split the text.
      at += quote[0].length - 1;
      continue;
    }
    JOINT.lastIndex = at;
    const joint = JOINT.exec(plain);
    if (!joint) continue;
    // The joint itself belongs to neither part. In "read a.txt, then run `date`" it begins at 10
    // and is 7 long, so the parts are "read a.txt" and, from 17, "run `date`".
    parts.push(text.slice(start, at));
    start = at + joint[0].length;
    at = start - 1;
  }
  // The remainder is added even without a joint, so a single request comes back whole.
  return [...parts, text.slice(start)];
}

/** Lower case without accents. The length stays the same, so positions also apply to the original. */
function withoutAccents(text: string): string {
  // Spreading goes by code points, so that surrogate pairs aren't torn apart.
  return [...text]
    .map((letter) => {
      const plain = letter.normalize("NFD").replace(/\p{M}/gu, "").toLowerCase();
      // "ã" becomes "a", but a Korean syllable would fall into several letters and is therefore
      // kept. One changed length would shift all later positions.
      return plain.length === letter.length ? plain : letter;
    })
    .join("");
}

/** Removes quotes, or the punctuation at the end. */
function bare(text: string): string {
  const trimmed = text.trim();
  // Quoted text is taken literally, including punctuation at its end: `"Done."` keeps its full
  // stop, while an unquoted "notes.txt." loses it.
  if (new RegExp(`^(?:${QUOTED})$`).test(trimmed)) return trimmed.slice(1, -1);
  return trimmed.replace(/[.!?;,]+$/, "");
}
