/** What stands in a field, and where its caret is. */
export interface FieldText {
  value: string;
  selectionStart: number;
  selectionEnd: number;
}

/** The caret stands behind what was typed, and the old text on both sides of that. */
function typedSince(sent: string, value: string, caret: number): { from: number; to: number } | undefined {
  const after = value.slice(caret);
  const from = sent.length - after.length;
  const isAround = from >= 0 && sent.endsWith(after) && value.startsWith(sent.slice(0, Math.min(from, caret)));
  return isAround ? { from: Math.min(from, caret), to: caret } : undefined;
}

/**
 * The server has taken the text that was sent, and `left` stands there now. What the user has typed since comes behind
 * it. Where he has put something in the place of the old text, all is his.
 */
export function withoutSent({ value, selectionStart, selectionEnd }: FieldText, sent: string, left: string): FieldText {
  const typed = typedSince(sent, value, selectionEnd) ?? typedSince(sent, value, value.length);
  const { from, to } = typed ?? { from: 0, to: value.length };
  const move = (at: number) => left.length + Math.min(Math.max(at, from), to) - from;
  return {
    value: left + value.slice(from, to),
    selectionStart: move(selectionStart),
    selectionEnd: move(selectionEnd),
  };
}
