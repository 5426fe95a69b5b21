import { PreviewFailure } from "./documents.ts";

const ENTITIES: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };

/** The text with its entities decoded. Only the built-in ones are, since others could expand without end. */
export function decodeXml(text: string): string {
  if (!text.includes("&")) return text;
  return text.replace(
    /&(?:(amp|lt|gt|quot|apos)|#(\d+)|#x([0-9a-f]+));/gi,
    (_, name, decimal, hexadecimal) => {
      if (name) return ENTITIES[name.toLowerCase()] ?? "";
      const code = decimal ? Number(decimal) : Number.parseInt(hexadecimal, 16);
      if (code === 0 || code > 0x10ffff || (code >= 0xd800 && code <= 0xdfff)) {
        throw new PreviewFailure("invalid-format");
      }
      return String.fromCodePoint(code);
    },
  );
}
