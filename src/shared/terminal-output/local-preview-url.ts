import { plainTerminalText } from "./terminal-text.ts";

const MAX_PREVIEW_URL_CHARS = 2048;

const URL_CANDIDATE = /\bhttps?:\/\/[^\s<>"'`\u0000-\u001f\u007f-\u009f]+/gi;
const SENTENCE_MARKS = ".,;";
const OPENER_OF: Record<string, string> = { ")": "(", "]": "[", "}": "{" };

/** The last address of this machine that a program has printed, or null. */
export function localPreviewUrlFromChunks(chunks: Iterable<string>): string | null {
  let announced: string | null = null;
  for (const { address } of addressesIn(plainTerminalText(chunks))) {
    announced = safeLocalPreviewUrl(address) ?? announced;
  }
  return announced;
}

/** The web addresses in a text, without the surrounding punctuation. */
export function addressesIn(text: string): { address: string; index: number }[] {
  return [...text.matchAll(URL_CANDIDATE)].flatMap(({ 0: candidate, index }) => {
    if (candidate.length > MAX_PREVIEW_URL_CHARS) return [];
    const proseFollows = /^[ \t]+[\p{L}\p{N}]/u.test(text.slice(index + candidate.length));
    return [{ address: trimCandidate(candidate, proseFollows), index }];
  });
}

/** The normalised address if it is a web address of this machine, else null. */
export function safeLocalPreviewUrl(candidate: string): string | null {
  if (candidate === "" || candidate.length > MAX_PREVIEW_URL_CHARS) return null;
  const url = parseUrl(candidate);
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) return null;
  const host = url.hostname.toLowerCase().replace(/\.$/, "");
  // These mean that the server listens on all addresses; a browser needs a specific one.
  if (host === "0.0.0.0" || host === "[::]") {
    url.hostname = "localhost";
    return url.href;
  }
  const isLocal = host === "localhost" || host === "[::1]" || /^127(?:\.\d{1,3}){3}$/.test(host);
  return isLocal ? url.href : null;
}

/** The candidate without punctuation and brackets that belong to the surrounding sentence. */
export function trimCandidate(value: string, proseFollows: boolean): string {
  const surplus = surplusClosers(value);
  const closesMore = (character: string | undefined) => (surplus.get(character ?? "") ?? 0) > 0;

  let end = value.length;
  while (end > 0 && SENTENCE_MARKS.includes(value.charAt(end - 1))) end--;
  if (end < value.length && !closesMore(value[end - 1])) end = value.length - (proseFollows ? 1 : 0);

  for (let last = value.charAt(end - 1); closesMore(last); last = value.charAt(end - 1)) {
    surplus.set(last, (surplus.get(last) ?? 0) - 1);
    end--;
  }
  return value.slice(0, end);
}

/** For each closing bracket, how many more there are than opening ones. */
function surplusClosers(value: string): Map<string, number> {
  const count = (bracket: string) => value.split(bracket).length - 1;
  return new Map(
    Object.entries(OPENER_OF).map(([closer, opener]) => [closer, count(closer) - count(opener)]),
  );
}

function parseUrl(text: string): URL | null {
  try {
    return new URL(text);
  } catch {
    return null;
  }
}
