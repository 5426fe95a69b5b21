import { decodeXml } from "../../shared/documents/xml-text.ts";

const TOKEN =
  /<!--[\s\S]*?-->|<\?[\s\S]*?\?>|<!\[CDATA\[([\s\S]*?)\]\]>|<(\/?)(?:[\w.-]+:)?([\w.-]+)((?:[^"'>]|"[^"]*"|'[^']*')*)>/g;

interface XmlReader {
  /** `attribute` answers the value of an attribute, ignoring its prefix. */
  open?(name: string, attribute: (name: string) => string | undefined): void;
  /** `text` is the text right before the end. */
  close?(name: string, text: string): void;
}

/** Calls `open` and `close` for each element, without the prefixes, which differ between programs. */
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
