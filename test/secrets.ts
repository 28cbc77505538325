const PIECE = 12;
const piecesOf = (text: string) => Array.from({ length: text.length - PIECE }, (_, at) => text.slice(at, at + PIECE));

/**
 * Tells whether a text lets any of the secret be read. A few letters of it count, in the clear or in any of the three ways in
 * which base64 may write them.
 */
export function finderOf(secret: string): (text: string) => boolean {
  const pieces = [0, 1, 2]
    .map((shift) =>
      Buffer.from('-'.repeat(shift) + secret.repeat(2))
        .toString('base64')
        .slice(4, -4),
    )
    .concat(secret)
    .flatMap(piecesOf);
  return (text) => {
    // JSON may stand within JSON, and lines within either.
    const plain = text
      .replace(/\\+n|\s/g, '')
      .replace(/\\+u003d/g, '=')
      .replaceAll('\\', '');
    return pieces.some((piece) => plain.includes(piece));
  };
}
