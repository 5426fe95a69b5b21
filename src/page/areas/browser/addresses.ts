/** An address without the parts that are obvious. */
export function shownAddress(url: string): string {
  const short = url.replace(/^https?:\/\//, "").replace(/^([^/]+)\/$/, "$1");
  return url.startsWith(fullAddress(short)) ? short : url;
}

/** Completes an address as the person typed it. Servers on this machine get http, since few of them support https. */
export function fullAddress(written: string): string {
  const address = written.trim();
  const hasScheme = /^[a-z][a-z\d+.-]*:(?!\d)/i.test(address);
  if (address === "" || hasScheme) return address;
  const isLocal = /^(?:localhost|127\.|0\.0\.0\.0|\[::1?\])/i.test(address);
  return `${isLocal ? "http" : "https"}://${address}`;
}
