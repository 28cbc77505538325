// What a loop has found last, in its agents' own words, as a chat draws them.
import { beginningOf } from '../../../base/prose.ts';
import { renderMarkdown } from '../../../chat/markdown/index.ts';
import { arrange, create, setShown } from '../../../ui/page/index.ts';
import type { Loop, LoopFinding } from '../../records.ts';
import { outside } from '../outside.ts';
import { dateOf, plainBeginning } from './facts.ts';
import { part } from './parts.ts';

/** How much of a text is read for its one line, and how long that is. The style sheet cuts it to the card's width. */
const FIRST_READ = 1000;
const LINE_MAX = 200;

/** Draws a text. A relative path in it counts from where the loop's agents work. */
function drawn(text: string, { folder }: Loop): HTMLElement {
  const body = create('div', { className: 'md', innerHTML: renderMarkdown(text) });
  for (const link of body.querySelectorAll<HTMLElement>('[data-path]')) {
    const { path = '' } = link.dataset;
    if (!/^[/~]/.test(path)) link.dataset.path = `${folder ?? '~'}/${path}`;
  }
  return body;
}

function newFold({ at, text }: LoopFinding, loop: Loop): HTMLDetailsElement {
  const line = beginningOf(plainBeginning(text.slice(0, FIRST_READ)), LINE_MAX);
  const fold = create(
    'details',
    { className: 'loop-finding' },
    create(
      'summary',
      {},
      create('span', { className: 'loop-run' }, dateOf(at)),
      create('span', { className: 'loop-gist' }, line),
    ),
  );
  fold.dataset.at = String(at);
  fold.addEventListener('toggle', () => fold.append(drawn(text, loop)), { once: true });
  return fold;
}

/** Paints the last findings. One that is open stays until it is folded, also when newer ones take its place. */
export function paintFindings(place: HTMLElement, loop: Loop): void {
  const { findings = [] } = outside.loops.memories.of(loop.id);
  const list = part(place, 'div');
  const known = new Map([...list.querySelectorAll('details')].map((fold) => [fold.dataset.at, fold]));
  const folds = findings.map((finding) => known.get(String(finding.at)) ?? newFold(finding, loop));
  for (const fold of known.values()) {
    if (folds.includes(fold)) continue;
    if (fold.open) folds.push(fold);
    else fold.remove();
  }
  arrange(list, folds);
  setShown(place, folds.length > 0);
}
