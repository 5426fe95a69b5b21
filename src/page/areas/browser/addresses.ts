/** The number of signs for which the narrowest panel has room. */
const LEAST_ROOM = 21;

/**
 * An address as a person reads it: with its letters, and without the parts that are obvious. Of a site name that has more
 * signs than there is room for, only the end is shown, which says whose it is: the beginning may be the name of a bank.
 */
export function shownAddress(url: string, room = LEAST_ROOM): string {
  const short = url.replace(/^https?:\/\//, "").replace(/^([^/]+)\/$/, "$1");
  const shown = withLetters(url.startsWith(fullAddress(short)) ? short : url);
  return shown.replace(firstNames(Math.max(room, LEAST_ROOM)), "…");
}

/**
 * The names before the last dots that there is no room for. A site is never cut within a name, which could make another
 * of it, nor down to an ending like "com.br".
 */
const firstNames = (room: number) =>
  new RegExp(`^(?:https?://)?(?:(?=[^/?#]{${room + 1}})[^./?#]+\\.(?=[^:/?#]{7})(?=[^./?#]+\\.))+`);

/** "/análise" for "/an%C3%A1lise". Signs that are no letters or digits stay encoded, since they could mislead. */
function withLetters(address: string): string {
  return address.replace(/(?:%[89a-f][\da-f])+/gi, (encoded) => {
    try {
      const decoded = decodeURIComponent(encoded);
      return /^[\p{L}\p{M}\p{N}]+$/u.test(decoded) ? decoded : encoded;
    } catch {
      return encoded;
    }
  });
}

/** Completes an address as the person typed it. Servers on this machine get http, since few of them support https. */
export function fullAddress(written: string): string {
  const address = written.trim();
  const hasScheme = /^[a-z][a-z\d+.-]*:(?!\d)/i.test(address);
  if (address === "" || hasScheme) return address;
  // The path of a file, as a file manager copies it.
  if (address.startsWith("/")) return `file://${address}`;
  const isLocal = /^(?:localhost|127\.|0\.0\.0\.0|\[::1?\])/i.test(address);
  return `${isLocal ? "http" : "https"}://${address}`;
}
