// The texts come from tools and web pages and may be made to slow this down, so every pattern here takes linear time:
// none scans the same characters twice.

const HEADER_LINE = /^([ \t]*(?:authorization|(?:set-)?cookie|\w*cookieheader)[ \t]*[:=][ \t]*).*/gim;
const PRIVATE_KEY_START = /-----BEGIN [^-\r\n]*PRIVATE KEY-----/;
const PRIVATE_KEY_END = /-----END [^-\r\n]*PRIVATE KEY-----/;
const HTTP_CREDENTIAL = /\b(?:bearer|basic)\s+[A-Za-z0-9._~+/=-]+/gi;
const PUBLISHED_TOKEN =
  /\b(?:sk-[\w-]{8,}|[spr]k_(?:live|test)_\w{8,}|glpat-[\w-]{8,}|npm_\w{20,}|gh[pousr]_\w{8,}|github_pat_\w+|xox[baprs]-[A-Za-z0-9-]+|AKIA[A-Z0-9]{16}|AIza[\w-]{30,})\b/g;
// Also matches a run that only begins like a token and has no dot, so that the search does not start again at each of
// its letters.
const JSON_WEB_TOKEN = /\beyJ[\w-]*(?:\.[\w-]+\.[\w-]+\b)?/g;
/**
 * The end of a secret's name, up to its value. Also in a tool's arguments, where quotes have backslashes before them.
 * In Portuguese the word comes first, as in "SENHA_BANCO".
 */
const SECRET_NAME =
  /(authorization|password|passwd|(?<!de|re)senha\w{0,40}|(?<=[_-])pass|secret|credential|cookie(?:header)?|(?:api|access|secret|private)[_-]?key(?:_base)?|token)\\*["']?\s*[:=]\s*/gi;
const VALUE = /\\*"[^"\r\n]*"|'[^'\r\n]*'|\[REDACTED TOKEN\]|[^\s,;&}]+/y;
/** A scheme and its value, wherever the header is named. */
const AUTHORIZATION = /(\bauthorization\\*["']?\s*[:=]\s*\\*["']?)[\w-]{1,32}[ \t]+[^\s"'\\]+/gi;
const SECRET_OPTION =
  /(\s--?[\w-]*(?:password|passwd|senha[\w-]{0,40}|secret|token|api-?key)[ \t]+\\*["']?)[^\s"'\\-][^\s"'\\]*/gi;
/** The options with which curl takes a name and password. */
const USER_OPTION = /(\s(?:-u|--user)[ =]?["']?[^\s:"']{1,128}:)[^\s"']+/g;
const URL_USER = /(\b[a-z][a-z0-9+.-]{1,20}:\/\/)([^/@\s]+)@/gi;

const MAX_KEY_PREFIX = 128;
const REDACTED = "[REDACTED]";

/** The text with everything that looks like a credential replaced. */
export function redactExecutionTraceContent(text: string): string {
  const visible = redactPrivateKeys(text.replace(HEADER_LINE, `$1${REDACTED}`))
    .replace(HTTP_CREDENTIAL, REDACTED)
    .replace(AUTHORIZATION, `$1${REDACTED}`)
    .replace(USER_OPTION, `$1${REDACTED}`)
    .replace(SECRET_OPTION, `$1${REDACTED}`)
    .replace(PUBLISHED_TOKEN, "[REDACTED TOKEN]")
    .replace(JSON_WEB_TOKEN, (run) => (run.includes(".") ? "[REDACTED JWT]" : run));
  return redactSecretValues(visible).replace(URL_USER, (match, scheme: string, user: string) =>
    user.slice(1, -1).includes(":") ? `${scheme}${REDACTED}@` : match,
  );
}

/** If the end of a key is missing, everything after its beginning is removed. */
function redactPrivateKeys(text: string): string {
  let visible = "";
  let rest = text;
  for (let start = PRIVATE_KEY_START.exec(rest); start; start = PRIVATE_KEY_START.exec(rest)) {
    visible += `${rest.slice(0, start.index)}[REDACTED PRIVATE KEY]`;
    rest = rest.slice(start.index + start[0].length);
    const end = PRIVATE_KEY_END.exec(rest);
    rest = end ? rest.slice(end.index + end[0].length) : "";
  }
  return visible + rest;
}

/**
 * Replaces the values of keys such as "DB_PASSWORD". The pattern begins at the end of the key's name and the rest is
 * checked afterwards: otherwise a long word would be searched from each of its letters.
 */
function redactSecretValues(text: string): string {
  let visible = "";
  let copied = 0;
  const names = new RegExp(SECRET_NAME);
  const value = new RegExp(VALUE);
  for (let match = names.exec(text); match; match = names.exec(text)) {
    const [whole, ending = ""] = match;
    const longest = ending.toLowerCase() === "authorization" ? 0 : MAX_KEY_PREFIX;
    value.lastIndex = names.lastIndex;
    if (wordCharactersBefore(text, match.index) > longest || !value.test(text)) {
      names.lastIndex = match.index + ending.length;
      continue;
    }
    visible += text.slice(copied, match.index + whole.length) + REDACTED;
    copied = value.lastIndex;
    names.lastIndex = copied;
  }
  return visible + text.slice(copied);
}

/** The number of word characters before `end`; stops counting just above the longest possible key. */
function wordCharactersBefore(text: string, end: number): number {
  let start = end;
  while (start > 0 && end - start <= MAX_KEY_PREFIX && /\w/.test(text.charAt(start - 1))) start--;
  return end - start;
}
