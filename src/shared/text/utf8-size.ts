/**
 * The UTF-8 size of a text, or null as soon as it exceeds `maximum`. Counts without encoding, so a huge text
 * costs no more than its bound.
 */
export function boundedUtf8Size(text: string, maximum: number): number | null {
  let size = 0;
  for (let index = 0; index < text.length; index++) {
    const unit = text.charCodeAt(index);
    if (unit <= 0x7f) size += 1;
    else if (unit <= 0x7ff) size += 2;
    else if (isHighSurrogate(unit) && isLowSurrogate(text.charCodeAt(index + 1))) {
      size += 4;
      index++;
    } else size += 3;
    if (size > maximum) return null;
  }
  return size;
}

const isHighSurrogate = (unit: number) => unit >= 0xd800 && unit <= 0xdbff;
const isLowSurrogate = (unit: number) => unit >= 0xdc00 && unit <= 0xdfff;
