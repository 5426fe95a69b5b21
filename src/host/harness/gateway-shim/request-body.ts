import { randomUUID } from "node:crypto";
import { asArray, asRecord, parseJson } from "../../../shared/text/json-values.ts";

/**
 * Changes a model request into a form that the gateway accepts: without earlier reasoning and `include`, with tool
 * outputs as texts, and with `strict` on every function. Answers the same bytes when nothing needs a change.
 */
export function rewriteBody(raw: Buffer): Buffer {
  const { json, restored } = withoutPictures(raw);
  const body = asRecord(parseJson(json));
  if (!body) return raw;
  let changed = false;

  const input = asArray(body.input);
  if (input) {
    const kept = input.filter((item) => asRecord(item)?.type !== "reasoning");
    changed ||= kept.length < input.length;
    for (const item of kept.map(asRecord)) {
      const parts = item?.type === "function_call_output" ? asArray(item.output) : null;
      const text = parts && flattenToolOutput(parts);
      if (!item || text === null) continue;
      item.output = text;
      changed = true;
    }
    body.input = kept;
  }
  if ("include" in body) {
    delete body.include;
    changed = true;
  }
  for (const tool of asArray(body.tools)?.map(asRecord) ?? []) {
    if (tool?.type !== "function" || "strict" in tool) continue;
    tool.strict = false;
    changed = true;
  }
  return changed ? restored(JSON.stringify(body)) : raw;
}

/** The texts of a tool's output, or null when it has other parts. */
function flattenToolOutput(parts: unknown[]): string | null {
  const texts = parts.map((part) => (typeof part === "string" ? part : asRecord(part)?.text));
  return texts.every((text) => typeof text === "string") ? texts.join("\n") : null;
}

const PICTURE = '"data:';
const LONG_BYTES = 10_000;
const [QUOTE, BACKSLASH] = [0x22, 0x5c];

/**
 * The JSON with a short mark for each picture, and a function that puts them back. Each step of an agent sends all
 * pictures of its conversation again, and to decode and encode many megabytes would hold up everybody.
 */
function withoutPictures(raw: Buffer): { json: string; restored: (json: string) => Buffer } {
  const mark = randomUUID();
  const pictures: Buffer[] = [];
  let json = "";
  let taken = 0;
  for (let at = raw.indexOf(PICTURE); at >= 0; at = raw.indexOf(PICTURE, at)) {
    const start = at + 1;
    at = raw.indexOf(QUOTE, start);
    if (at < 0) break;
    // Within a text every quote is escaped, so a picture is what stands between two that aren't.
    const isWhole = raw[start - 2] !== BACKSLASH && raw[at - 1] !== BACKSLASH;
    if (!isWhole || at - start < LONG_BYTES) continue;
    json += `${raw.toString("utf8", taken, start)}${mark}:${pictures.length};`;
    pictures.push(raw.subarray(start, at));
    taken = at;
  }
  json += raw.toString("utf8", taken);
  const restored = (changed: string) => {
    if (pictures.length === 0) return Buffer.from(changed);
    // Every second piece is a picture's number.
    const pieces = changed.split(new RegExp(`${mark}:(\\d+);`));
    return Buffer.concat(
      pieces.map((piece, place) => (place % 2 ? pictures[Number(piece)] : undefined) ?? Buffer.from(piece)),
    );
  };
  return { json, restored };
}
