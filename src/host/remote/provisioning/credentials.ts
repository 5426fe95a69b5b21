/*
 * Decides whether a connector's arguments contain a secret in plain text. Each argument is
 * examined together with the one after it, since an option and its value may be separate, and is
 * then judged as a header, cookie, user, named value or address. A reference to a variable is no
 * secret, but an address that can't be parsed counts as one.
 */
import { VARIABLE_NAME } from "../../connectors/servers/variables.ts";

// Finds secrets in definitions of connectors, so that they are only sent to a host with the person's permission.

const CREDENTIAL_ENDING =
  /(?:token|password|passwd|senha[\w-]{0,40}|secret|authorization|auth|credentials?|cookie|signature|session|bearer|(?:api|access)[-_]?key|session[-_]?id)$/i;
/**
 * These match only as whole names: as endings they would also catch words such as "monkey".
 */
const CREDENTIAL_NAMES = /^(?:key|sig|pwd|user|proxy-user)$/i;
const SCHEME_WORD = /^(?:bearer|basic|token)\s+/i;
/** A base address for parsing texts that begin with a reference. */
const NOWHERE = "https://placeholder.invalid/";

export const isPlaceholder = (value: string) => /^\$\{[^}]+\}$/.test(value);

/**
 * The text in the braces must also be a valid variable name; anything else there is treated as
 * literal.
 */
const isNamedPlaceholder = (value: string) => isPlaceholder(value) && VARIABLE_NAME.test(value.slice(2, -1));

const isCredentialName = (name: string) => CREDENTIAL_ENDING.test(name) || CREDENTIAL_NAMES.test(name);

/** Whether the text itself is a secret, and not the name of a variable that contains it. */
function isLiteralCredential(value: string): boolean {
  // `Bearer ${TOKEN}` is reduced to `${TOKEN}` and passes, while `Bearer abc` leaves `abc`, a
  // secret.
  const secret = value.trim().replace(SCHEME_WORD, "");
  return secret !== "" && !isNamedPlaceholder(secret);
}

function hasCookieCredentials(cookies: string): boolean {
  return cookies.split(";").some((cookie) => isLiteralCredential(cookie.replace(/^[^=]*=/, "")));
}

function hasHeaderCredentials(header: string): boolean {
  const [, name, value = ""] = /^([^:]+):\s*([\s\S]*)$/.exec(header) ?? [];
  // Without a colon there is no header name to go by, so the whole text is judged.
  if (name === undefined) return isLiteralCredential(header);
  return /^(?:set-)?cookie$/i.test(name.trim()) ? hasCookieCredentials(value) : isLiteralCredential(value);
}

function hasUrlCredentials(text: string): boolean {
  // An address may begin in the middle of an argument, or with a reference: `${BASE}/x?token=abc`
  // has no scheme, but parsed against `NOWHERE` it still reveals `token`.
  const starts = text.matchAll(/[A-Za-z][A-Za-z0-9+.-]*:\/\/|\$\{[^}]+\}(?=[/?#])/g);
  return [...starts].some(({ index }) => {
    try {
      const url = new URL(text.slice(index), NOWHERE);
      // The fragment is read like a query, so `#access_token=abc` is found too.
      const parameters = [...url.searchParams, ...new URLSearchParams(url.hash.slice(1))];
      return (
        [url.username, url.password].some((part) => isLiteralCredential(decodeURIComponent(part))) ||
        parameters.some(([name, value]) => isCredentialName(name) && isLiteralCredential(value))
      );
    } catch {
      // A text that can't be parsed may contain anything.
      return true;
    }
  });
}

export const haveCredentials = (args: readonly string[] = []) =>
  args.some((argument, index) => hasArgumentCredentials(argument, args[index + 1] ?? ""));

function hasArgumentCredentials(argument: string, next: string): boolean {
  const { key, value, isPair } = splitArgument(argument, next);
  if (key === "H" || /^(?:[a-z]+-)*headers?$/i.test(key)) return hasHeaderCredentials(value);
  if (key === "b" || /^(?:set-)?cookie$/i.test(key)) return hasCookieCredentials(value);
  // Both halves count: `ana:${PASS}` is reported because of the literal name.
  if (key === "u" || /^(?:proxy-)?user$/i.test(key)) return value.split(":").some(isLiteralCredential);
  // A bare word doesn't name the argument after it: `--token` followed by `abc` is reported,
  // `token` followed by `abc` is not.
  const isNamed = isPair || argument.startsWith("-");
  if (isNamed && isCredentialName(key) && isLiteralCredential(value)) return true;
  if (SCHEME_WORD.test(argument) && isLiteralCredential(argument)) return true;
  return hasUrlCredentials(argument);
}

function splitArgument(argument: string, next: string): { key: string; value: string; isPair: boolean } {
  // The value of these short options may be attached, as in `-Hname: x` or `-u=x`; otherwise it is
  // the next argument.
  const [, letter, attached = ""] = /^-([Hub])([\s\S]*)$/.exec(argument) ?? [];
  if (letter) return { key: letter, value: attached ? attached.replace(/^=/, "") : next, isPair: false };
  // Covers name and value in one argument: `--token=abc`, `token: abc` and `--token abc` all give
  // `token` and `abc`.
  const [, name, value = ""] = /^-{0,2}([A-Za-z_][\w-]*)(?:[=:]\s*|\s+)([\s\S]*)$/.exec(argument) ?? [];
  if (name) return { key: name, value, isPair: true };
  return { key: argument.replace(/^--?/, ""), value: next, isPair: false };
}
