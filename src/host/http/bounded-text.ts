import { IncomingBytes } from "../streams/incoming-bytes.ts";

/** The limit for an answer with records. */
export const MAX_RECORD_BYTES = 4_194_304;

const answerTooLarge = () => new Error("The answer is too large.");

/**
 * Reads a whole body from outside as text. Fails with `tooLarge` when it exceeds the limit in uncompressed bytes, or
 * contains too many values to be parsed.
 */
export async function readBoundedText(
  body: AsyncIterable<Uint8Array>,
  limit = MAX_RECORD_BYTES,
  tooLarge: () => Error = answerTooLarge,
): Promise<string> {
  const text = new IncomingBytes(limit);
  for await (const { buffer, byteOffset, length } of body) {
    if (!text.add(Buffer.from(buffer, byteOffset, length))) throw tooLarge();
  }
  return text.take().toString();
}
