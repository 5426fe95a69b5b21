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

export interface XmlNode {
  name: string;
  /** The text right before its end. */
  text: string;
  children: XmlNode[];
  attribute(name: string): string | undefined;
}

/** All of a small part, for what can't be read in one pass. */
export function xmlTree(xml: string): XmlNode {
  const root: XmlNode = { name: "", text: "", children: [], attribute: () => undefined };
  const open = [root];
  readXml(xml, {
    open: (name, attribute) => {
      const node = { name, text: "", children: [], attribute };
      open.at(-1)?.children.push(node);
      open.push(node);
    },
    close: (_, text) => {
      const node = open.length > 1 ? open.pop() : undefined;
      if (node) node.text = text;
    },
  });
  return root;
}

/** The first element under this path of names. */
export const nodeAt = (node: XmlNode | undefined, path: string): XmlNode | undefined =>
  path.split("/").reduce((found, name) => found?.children.find((child) => child.name === name), node);

/** All elements with one of the names, however deep, in their order. */
export function nodesIn(node: XmlNode | undefined, ...names: string[]): XmlNode[] {
  const found: XmlNode[] = [];
  const waiting = node ? [node] : [];
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    if (names.includes(next.name)) found.push(next);
    for (let at = next.children.length - 1; at >= 0; at--) waiting.push(next.children[at] as XmlNode);
  }
  return found;
}
