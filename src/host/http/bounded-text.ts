const answerTooLarge = () => new Error("The answer is too large.");

/** The whole body as text; fails with `tooLarge` once there is more than the limit in bytes. */
export async function readBoundedText(
  body: AsyncIterable<Uint8Array>,
  limit: number,
  tooLarge: () => Error = answerTooLarge,
): Promise<string> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of body) {
    size += piece.length;
    if (size > limit) throw tooLarge();
    pieces.push(piece);
  }
  return Buffer.concat(pieces).toString("utf8");
}
