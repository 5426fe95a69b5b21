import { boundedUtf8Size } from "../../../../shared/text/utf8-size.ts";
import { PART_CONTENT_BYTES } from "../../limits.ts";
import { partTruncationMarker } from "../../messages.ts";

export type Stream = "text" | "reasoning";

/** Small pieces of text are joined up to this size, so that a part of many deltas consists of few chunks. */
const RETAINED_CHUNK_BYTES = 16 * 1024;
const RETAINED_FRAGMENT_LIMIT = 64;

/** Identifies a block of a message within this host. */
interface PartBlock {
  generation: number;
  assistantSeq: number;
  index: number;
}

/** One block of one assistant message while it streams, with its text up to a limit. */
export class StreamPart {
  readonly id: string;
  readonly startedAt = Date.now();
  readonly #block: PartBlock;
  #chunks: string[] = [];
  /** The pieces of the last chunk, not yet joined. */
  #tail: string[] = [];
  #tailBytes = 0;
  #bytes = 0;
  #clipped = false;

  constructor(block: PartBlock) {
    this.#block = block;
    this.id = `omp:live:${block.generation}:${block.assistantSeq}:${block.index}`;
  }

  is(generation: number, assistantSeq: number, index: number): boolean {
    const block = this.#block;
    return block.index === index && block.assistantSeq === assistantSeq && block.generation === generation;
  }

  append(text: string): void {
    if (text === "" || this.#clipped) return;
    const room = PART_CONTENT_BYTES - this.#bytes;
    const size = boundedUtf8Size(text, room);
    if (size !== null) {
      this.#keep(text, size);
      return;
    }
    this.#clipped = true;
    const prefix = prefixWithin(text, room);
    this.#keep(prefix, boundedUtf8Size(prefix, room) ?? 0);
  }

  replace(text: string): void {
    this.#chunks = [];
    this.#tail = [];
    this.#tailBytes = 0;
    this.#bytes = 0;
    this.#clipped = false;
    this.append(text);
  }

  text(): string {
    return this.#chunks.join("") + this.#tail.join("") + (this.#clipped ? partTruncationMarker() : "");
  }

  #keep(text: string, size: number): void {
    if (this.#tailBytes + size > RETAINED_CHUNK_BYTES && this.#tail.length > 0) {
      this.#chunks.push(this.#tail.join(""));
      this.#tail = [];
      this.#tailBytes = 0;
    } else if (this.#tail.length >= RETAINED_FRAGMENT_LIMIT) this.#tail = [this.#tail.join("")];
    this.#tail.push(text);
    this.#tailBytes += size;
    this.#bytes += size;
  }
}

/** The longest start of the text, in whole characters, that takes at most `bytes` in UTF-8. */
function prefixWithin(text: string, bytes: number): string {
  let end = 0;
  let room = bytes;
  for (const character of text) {
    const size = boundedUtf8Size(character, room);
    if (size === null) break;
    room -= size;
    end += character.length;
  }
  return text.slice(0, end);
}
