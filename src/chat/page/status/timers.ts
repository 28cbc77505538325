// What moves by itself in a status line.
import type { Cancel } from '../../../base/clock.ts';
import type { ChatPanel } from '../../../conversations/page/panels/index.ts';
import { STATUS_WORDS, STOPPING } from '../../progress/words.ts';
import { outside } from '../outside.ts';
import { writePart } from './markup.ts';
import { beginPct } from './percent.ts';

const WORD_MS = 2400;
const PERCENT_MS = 1000;

/** The timers, by the part that they write. */
const timers = new WeakMap<Element, Cancel>();

const wordOf = (el: Element) => el.querySelector('.tword');
const percentOf = (el: Element) => el.querySelector('.status-pct');

function stop(part: Element | null): void {
  if (!part) return;
  timers.get(part)?.();
  timers.delete(part);
}

/** Writes a part again and again, also out of view, so the line is alive when its chat comes back. */
function keepWriting(part: Element, owner: ChatPanel, everyMs: number, next: () => string): () => void {
  function tick(): void {
    if (owner.busy && !owner._disposed) writePart(part, next());
    else stop(part);
  }
  stop(part);
  timers.set(part, outside.clock.every(everyMs, tick));
  return tick;
}

export function startWordCycle(el: Element, owner: ChatPanel): void {
  const word = wordOf(el);
  let index = 0;
  if (word) keepWriting(word, owner, WORD_MS, () => STATUS_WORDS[++index % STATUS_WORDS.length] ?? '');
}

export function startPctRun(el: Element, key: string, owner: ChatPanel): void {
  const part = percentOf(el);
  if (!part) return;
  const percent = beginPct(key, owner);
  const tick = keepWriting(part, owner, PERCENT_MS, () => `${percent()}%`);
  tick();
}

export function isPctRunning(el: Element): boolean {
  const part = percentOf(el);
  return part !== null && timers.has(part);
}

export function stopStatusTimers(el: Element): void {
  stop(wordOf(el));
  stop(percentOf(el));
}

/** Shows that the turn is being stopped. The percentage goes on until it has really ended. */
export function showStopping(el: Element): void {
  // A turn that has not begun has no such word.
  const word = wordOf(el) ?? el.querySelector('.status-next');
  writePart(el.querySelector('.status-why'), '');
  stop(word);
  writePart(word, STOPPING);
}
