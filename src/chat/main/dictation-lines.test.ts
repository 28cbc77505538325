import { expect, test } from 'vitest';
import type { DictationEvent } from '../channels.ts';
import { LINE_MAX, readDictationLines } from './dictation-lines.ts';

function eventsOf(pieces: Iterable<string>): DictationEvent[] {
  const events: DictationEvent[] = [];
  const read = readDictationLines((event) => events.push(event));
  for (const piece of pieces) read(piece);
  return events;
}

test('only whole lines of the four kinds count, however the output is cut', () => {
  const output = 'READY  \r\n\nP\nP \nREADY now\nloading\n  P ho la\nF hola\nERR sin micro\nF unfinished';
  for (const pieces of [[output], output]) {
    expect(eventsOf(pieces)).toEqual([
      { type: 'ready' },
      { type: 'partial', text: 'ho la' },
      { type: 'final', text: 'hola' },
      { type: 'error', error: 'sin micro' },
    ]);
  }
});

test('an endless line is skipped up to its end', () => {
  expect(eventsOf(['F ', 'x'.repeat(LINE_MAX), 'F its tail\nF next\n'])).toEqual([{ type: 'final', text: 'next' }]);
});
