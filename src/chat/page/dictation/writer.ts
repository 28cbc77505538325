// Writes the results of one dictation into its field, around whatever the user does there meanwhile.
import { spacedAfter, wordsAfter } from '../../dictated-words.ts';
import { outside } from '../outside.ts';
import { anchorAtCaret } from './anchor.ts';
import { isPlainField } from './target.ts';

interface Result {
  type: 'partial' | 'final';
  text?: string;
}

export interface Writer {
  write(result: Result): void;
  /** What was heard stays. `finish` makes the last sentence final; otherwise the field is left as it is. */
  end(how: 'finish' | 'leave'): void;
}

export function createWriter(field: HTMLElement): Writer {
  const listening = new AbortController();
  let anchor = anchorAtCaret(field);
  let dictCommitted = '';
  let dictPartial = '';
  let applying = false;
  /** The unfinished sentence as it was last heard. */
  let sentence = '';
  /** How much of it the user has edited, sent or deleted. The results that follow repeat those words. */
  let takenOver = '';
  /** The results that wait while the user composes a character, such as an accent: a write would break it. */
  let held: Result[] | undefined;

  function moveAnchor(): void {
    anchor = anchorAtCaret(field);
    dictCommitted = '';
    dictPartial = '';
    takenOver = sentence || takenOver;
  }

  function redraw(): void {
    applying = true;
    anchor.write(dictCommitted + dictPartial);
    field.dispatchEvent(new Event('input', { bubbles: true }));
    applying = false;
    if (!isPlainField(field)) outside.board.kbSeguirCaret(field);
  }

  function write(result: Result): void {
    if (held) return void held.push(result);
    if (!anchor.holds()) moveAnchor();
    const before = dictCommitted + dictPartial;
    sentence = result.text ?? '';
    dictPartial = spacedAfter(dictCommitted.slice(-1) || anchor.before, wordsAfter(takenOver, sentence));
    if (result.type === 'final') {
      if (dictPartial) dictCommitted += `${dictPartial} `;
      dictPartial = '';
      sentence = '';
      takenOver = '';
    }
    if (dictCommitted + dictPartial !== before) redraw();
  }

  function writeHeld(): void {
    const results = held ?? [];
    held = undefined;
    for (const result of results) write(result);
  }

  function on(type: string, run: () => void): void {
    const listener = ({ target }: Event) => target instanceof Node && field.contains(target) && run();
    document.addEventListener(type, listener, { capture: true, signal: listening.signal });
  }

  on('input', () => applying || moveAnchor());
  on('compositionstart', () => (held ??= []));
  on('compositionend', writeHeld);

  return {
    write,
    end(how) {
      listening.abort();
      writeHeld();
      if (how === 'finish') write({ type: 'final', text: sentence });
      if (!isPlainField(field)) field.normalize();
    },
  };
}
