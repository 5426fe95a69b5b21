import { truncate } from "../../../src/shared/text/output-caps.ts";
import type { Conversation } from "../conversation/conversation.ts";
import type { ResultPart, ToolResult } from "../conversation/records.ts";
import { fullAt, picturesFor, pictureWeight } from "../models/limits.ts";
import type { Model } from "../start/config-files.ts";

const BYTES_PER_TOKEN = 4;
const PICTURE_BYTES = 6000;
/** Even if there is no more room, this much of a result is kept, since most results are short. */
const MIN_CHARACTERS = 1000;

const TOO_MUCH = "The results of one answer were too long together: ask for fewer or shorter ones at a time.";

/**
 * Shortens a result if those of the same answer are too long together. They share half of the model's room, since the
 * model must be able to read them before the conversation is shortened.
 */
export function fitting(result: ToolResult, { entries }: Conversation, model: Model): ToolResult {
  const answer = entries.findLastIndex(({ message }) => message.role === "assistant");
  const others = entries.slice(answer + 1).flatMap(({ message }) => {
    return message.role === "toolResult" ? message.content : [];
  });
  let room = (BYTES_PER_TOKEN * fullAt(model)) / 2 - sum(others.map(sizeOf));
  let pictures = sum(others.map(pictureWeight));
  let isWhole = true;
  const content = result.content.map((part): ResultPart => {
    const size = sizeOf(part);
    const max = Math.max(room, MIN_CHARACTERS);
    const isFirstPicture = pictures === 0;
    pictures += pictureWeight(part);
    room -= size;
    const fits = part.type === "image" ? isFirstPicture || pictures <= picturesFor(model) / 2 : size <= max;
    if (fits) return part;
    isWhole = false;
    const kept =
      part.type === "text" ? truncate(part.text, Math.floor((part.text.length * max) / size)) : "[A picture]";
    return { type: "text", text: `${kept}\n\n[${TOO_MUCH}]` };
  });
  if (isWhole) return result;
  // The model hasn't read the whole file, so it must not replace it.
  return { ...result, content, ...(result.details && { details: { ...result.details, digest: undefined } }) };
}

const sizeOf = (part: ResultPart) => (part.type === "text" ? Buffer.byteLength(part.text) : PICTURE_BYTES);
export const sum = (numbers: number[]) => numbers.reduce((total, one) => total + one, 0);
