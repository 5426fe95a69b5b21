import { boundedUtf8Size } from "../../../shared/text/utf8-size.ts";
import { blockScalar, inlineScalar } from "./yaml-scalars.ts";

const MAX_FRONT_MATTER_BYTES = 32 * 1024;
const OPENING = /^---[ \t]*\r?\n/;
const CLOSING = /^---[ \t]*(?:\r?\n|$)/m;

/** The metadata lines at the beginning of a Markdown text. */
export interface FrontMatter {
  /** Whether the text begins with such lines. */
  present: boolean;
  /** False when any line is invalid: then none of them counts. */
  valid: boolean;
  body: string;
  name?: string;
  description?: string;
}

export function readFrontMatter(text: string): FrontMatter {
  const opening = OPENING.exec(text)?.[0];
  if (opening === undefined) return { present: false, valid: true, body: text };
  const inside = text.slice(opening.length);
  const closing = CLOSING.exec(inside);
  if (!closing) return { present: true, valid: false, body: inside };
  const block = inside.slice(0, closing.index);
  const body = inside.slice(closing.index + closing[0].length);
  const values = boundedUtf8Size(block, MAX_FRONT_MATTER_BYTES) === null ? null : readKeys(block);
  return { present: true, valid: values !== null, body, ...values };
}

/** The values of the two known keys; null when one is repeated or invalid. */
function readKeys(block: string): Pick<FrontMatter, "name" | "description"> | null {
  const values: Pick<FrontMatter, "name" | "description"> = {};
  const lines = block.replace(/\r\n?/g, "\n").split("\n");
  for (let at = 0; at < lines.length; at++) {
    const [, key, text = ""] = /^(name|description):[ \t]*(.*)$/s.exec(lines[at] ?? "") ?? [];
    if (key !== "name" && key !== "description") continue;
    if (values[key] !== undefined) return null;
    let value: string | null;
    if (/^[|>]/.test(text.trim())) {
      const block = blockScalar(lines, at + 1, text.trim());
      value = block.value;
      at = block.end - 1;
    } else value = inlineScalar(text);
    if (value === null) return null;
    values[key] = value;
  }
  return values;
}
