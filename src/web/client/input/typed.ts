/** A field's text and where its caret is. */
export interface FieldText {
  value: string;
  selectionStart: number;
  selectionEnd: number;
}

/**
 * Which part of a field's text was typed since it was sent. That part ends at `caret`, and the old text stands on both
 * sides of it.
 */
function typedSince(sent: string, value: string, caret: number): { from: number; to: number } | undefined {
  const after = value.slice(caret);
  const from = sent.length - after.length;
  const isAround = from >= 0 && sent.endsWith(after) && value.startsWith(sent.slice(0, Math.min(from, caret)));
  return isAround ? { from: Math.min(from, caret), to: caret } : undefined;
}

/**
 * The field's text without what the server has taken of it. `left` stands there now, and what the user has typed since
 * comes behind it. Where he has put something in the place of the old text, all is his.
 */
export function withoutSent({ value, selectionStart, selectionEnd }: FieldText, sent: string, left: string): FieldText {
  // Whoever has typed behind it may have moved his caret back since.
  const typed = typedSince(sent, value, value.length) ?? typedSince(sent, value, selectionEnd);
  if (!typed) return { value, selectionStart, selectionEnd };
  const { from, to } = typed;
  const move = (at: number) => left.length + Math.min(Math.max(at, from), to) - from;
  return {
    value: left + value.slice(from, to),
    selectionStart: move(selectionStart),
    selectionEnd: move(selectionEnd),
  };
}
