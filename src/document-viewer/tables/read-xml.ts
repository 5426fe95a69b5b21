import { decodeXml } from "../../shared/documents/xml-text.ts";

const TOKEN =
  /<!--[\s\S]*?-->|<\?[\s\S]*?\?>|<!\[CDATA\[([\s\S]*?)\]\]>|<(\/?)(?:[\w.-]+:)?([\w.-]+)((?:[^"'>]|"[^"]*"|'[^']*')*)>/g;

interface XmlReader {
  /** `valueOf` reads an attribute, whatever its prefix. */
  open?(name: string, attribute: (name: string) => string | undefined): void;
  /** `text` is what stood right before the end. */
  close?(name: string, text: string): void;
}

/** Tells each element of a text, without the prefixes that programs choose as they like. */
export function readXml(xml: string, { open, close }: XmlReader): void {
  let text = "";
  let behind = 0;
  for (const match of xml.matchAll(TOKEN)) {
    const [token, literal, slash, name, attributes = ""] = match;
    text += decodeXml(xml.slice(behind, match.index)) + (literal ?? "");
    behind = match.index + token.length;
    if (name === undefined) continue;
    if (slash === "") {
      open?.(name, (wanted) => {
        const found = new RegExp(`(?:^|[\\s:])${wanted}\\s*=\\s*("[^"]*"|'[^']*')`).exec(attributes);
        return found?.[1] && decodeXml(found[1].slice(1, -1));
      });
      text = "";
      if (attributes.endsWith("/")) close?.(name, "");
    } else {
      close?.(name, text);
      text = "";
    }
  }
}
