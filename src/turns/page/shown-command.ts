// A command as the user gets to read it: what a screen would hide is spelled out.

export interface Piece {
  text: string;
  /** Our words about the command, in place of characters of it. */
  isNote?: true;
}

const BLANK_LINES = /(?<=\n)(?:[ \t]*\n){3,}/;
const LONG_GAP = /[ \t]{41,}/;
/** Controls, changes of direction, characters without ink, and accents piled high enough to cover other lines. */
const UNSEEN = /(?![ \t\n])[\p{C}\p{Z}\p{Default_Ignorable_Code_Point}\u2800]|(?<=\p{M}{2})\p{M}/u;
const HIDING = new RegExp(`(${BLANK_LINES.source})|(${LONG_GAP.source})|${UNSEEN.source}`, 'gu');

const note = (words: string): Piece => ({ text: `‹${words}›`, isNote: true });

function spelledOut([found, blankLines, gap]: RegExpExecArray): Piece[] {
  if (blankLines) return [note(`${blankLines.split('\n').length - 1} líneas en blanco`), { text: '\n' }];
  if (gap) return [note(`${gap.length} espacios`)];
  return [note(`U+${found.codePointAt(0)?.toString(16).toUpperCase().padStart(4, '0')}`)];
}

export function shownCommand(command: string): Piece[] {
  const pieces: Piece[] = [];
  let from = 0;
  for (const match of command.matchAll(HIDING)) {
    pieces.push({ text: command.slice(from, match.index) }, ...spelledOut(match));
    from = match.index + match[0].length;
  }
  pieces.push({ text: command.slice(from) });
  return pieces;
}
