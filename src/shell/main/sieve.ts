const [QUOTE, BACKSLASH, UNICODE] = Buffer.from('"\\u');

/** Cuts the texts of a JSON message, which comes in pieces, to so many bytes each. */
export function createSieve(longest: number): (piece: Buffer) => Buffer {
  let inText = false;
  /** How much of the present text has come. */
  let length = 0;
  /** How much is still to come of `\n` or `\u00e9`, which no cut may part. */
  let ofEscape = 0;

  return (piece) => {
    const kept = Buffer.allocUnsafe(piece.length);
    let end = 0;
    for (const byte of piece) {
      if (ofEscape > 0) {
        ofEscape = ofEscape === 5 && byte !== UNICODE ? 0 : ofEscape - 1;
      } else if (byte === QUOTE) {
        inText = !inText;
        length = 0;
      } else {
        if (length >= longest) length = Number.POSITIVE_INFINITY;
        if (byte === BACKSLASH) ofEscape = 5;
      }
      if (length < Number.POSITIVE_INFINITY) kept[end++] = byte;
      if (inText) length++;
    }
    return kept.subarray(0, end);
  };
}
