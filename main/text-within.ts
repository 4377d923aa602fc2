/**
 * Reads a text that a server sends, and no more than the limit, whatever length the server has announced. `tooLong` is
 * the message for a longer one, whose rest is then not sent any more.
 */
export async function textWithin(
  maxBytes: number,
  body: AsyncIterable<Uint8Array> | null,
  tooLong: string,
): Promise<string> {
  const pieces: Uint8Array[] = [];
  let length = 0;
  for await (const piece of body ?? []) {
    length += piece.length;
    if (length > maxBytes) throw new Error(tooLong);
    pieces.push(piece);
  }
  return new TextDecoder().decode(Buffer.concat(pieces));
}
