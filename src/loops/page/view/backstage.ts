// What a pass of the loop sends, word by word. It is composed when somebody looks.
import { attemptAsync } from '../../../base/answer.ts';
import { setText } from '../../../ui/page/index.ts';
import type { Loop } from '../../records.ts';
import { outside } from '../outside.ts';
import { part } from './parts.ts';

const LOADING = '(cargando el prompt literal…)';
const FAILED = '(no se pudo componer: ';

/** What the loop's settings were, in short, when the text of a fold-out was composed. */
const composedFor = new WeakMap<HTMLElement, string>();

async function compose(fold: HTMLElement, loop: Loop): Promise<void> {
  const summary = outside.loops.passes.loopBackstage(loop);
  if (composedFor.get(fold) === summary) return;
  composedFor.set(fold, summary);
  const text = await attemptAsync(() => outside.loops.passes.loopBackstageFull(loop));
  if (composedFor.get(fold) !== summary) return;
  if (text) setText(part(fold, 'pre'), text);
  // The next opening tries again.
  if (!text || text.startsWith(FAILED)) composedFor.delete(fold);
}

/** Has a fold-out follow a change of the loop. An open text stays until the new one is there. */
export function refreshBackstage(fold: HTMLElement, loop: Loop): void {
  const summary = outside.loops.passes.loopBackstage(loop);
  if (composedFor.get(fold) === summary) return;
  if ((fold as HTMLDetailsElement).open) void compose(fold, loop);
  else {
    composedFor.delete(fold);
    setText(part(fold, 'pre'), `${summary}\n\n${LOADING}`);
  }
}

export function followBackstage(fold: HTMLElement, loop: Loop): void {
  fold.addEventListener('toggle', () => (fold as HTMLDetailsElement).open && void compose(fold, loop));
}
