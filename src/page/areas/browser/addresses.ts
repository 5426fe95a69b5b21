/**
 * An address as a person reads it: with its letters, and without the parts that are obvious. Of a site name that doesn't
 * fit into its place, only the end is shown, which says whose it is: the beginning may be the name of a bank.
 */
export function shownAddress(url: string, fits = isShort): string {
  const short = url.replace(/^https?:\/\//, "").replace(/^([^/]+)\/$/, "$1");
  const shown = withLetters(url.startsWith(fullAddress(short)) ? short : url);
  const [, scheme = "", site = ""] = /^(https?:\/\/)?([^/?#]*)/.exec(shown) ?? [];
  let end = site;
  const isShown = () => fits(end === site ? scheme + site : end);
  while (!isShown() && FIRST_NAME.test(end)) end = end.replace(FIRST_NAME, "");
  return end === site ? shown : `…${end}${shown.slice(scheme.length + site.length)}`;
}

/** The narrowest panel has room for so many signs. */
const isShort = (site: string) => site.length <= 21;

/**
 * A site is never cut within a name, which could make another of it, nor down to an ending like "com.br". An address of
 * numbers has no names.
 */
const FIRST_NAME = /^(?![\d.:]+$)[^.]+\.(?=[^:]{7})(?=[^.]+\.)/;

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
