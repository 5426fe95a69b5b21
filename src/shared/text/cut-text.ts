/** The first `maximum` code units; one less if a character would be cut in half. */
export function cutText(text: string, maximum: number): string {
  if (text.length <= maximum) return text;
  const last = text.charCodeAt(maximum - 1);
  return text.slice(0, last >= 0xd800 && last <= 0xdbff ? maximum - 1 : maximum);
}

/** The text on one line, with "…" as its last character when it had to be cut. */
export function oneLine(text: string, limit = 160): string {
  const line = text.replace(/\s+/g, " ").trim();
  return line.length <= limit ? line : `${cutText(line, limit - 1)}…`;
}

/** As many whole characters as fit into `maximum` bytes. */
export function cutUtf8(text: string, maximum: number): string {
  const bytes = new TextEncoder().encode(text);
  if (bytes.length <= maximum) return text;
  return new TextDecoder("utf-8", { ignoreBOM: true }).decode(bytes.subarray(0, maximum), { stream: true });
}
