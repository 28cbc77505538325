// A card on the board. Its element lives as long as the card is shown, and a repaint changes only what has changed: the
// focus, an answer that is being read and the beat of the signs stay as they are.
import { arrange, create, t } from '../../../ui/page/index.ts';
import type { CardAnswer, KanbanCard } from '../../records.ts';
import { outside } from '../outside.ts';
import { answerElement, paintAnswer } from './answer.ts';
import { paintChips, pillFace } from './chips.ts';
import { type Face, faceOf, type RunFace, runFaceOf } from './face.ts';
import { openPass, type Pass } from './pass.ts';
import { pulsePhase, type RunMark } from './run.ts';

const PULSE = 1100;

/** What a card consists of, in the order in which they stand. */
interface Parts {
  title: HTMLElement;
  snippet?: HTMLElement;
  row: HTMLElement;
  run?: HTMLElement;
  play?: HTMLElement;
  answer?: HTMLElement;
}

interface Drawn {
  face: Face;
  parts: Parts;
}

const drawn = new WeakMap<Element, Drawn>();

const NOTHING: Face = { priority: '', title: '', snippet: '', chips: [], mark: null, play: false, answer: null };

function place(element: HTMLElement, { title, snippet, row, run, play, answer }: Parts): void {
  arrange(
    element,
    [title, snippet, row, run, play, answer].filter((part) => part !== undefined),
  );
  element.ariaDescribedByElements = [row];
  if (play) play.tabIndex = element.tabIndex;
}

/** Makes the part or takes it away. True when that changed the card's parts. */
function keepPart(
  parts: Parts,
  name: 'answer' | 'play' | 'run' | 'snippet',
  make: (() => HTMLElement) | null,
): boolean {
  const part = parts[name];
  if (Boolean(part) === Boolean(make)) return false;
  part?.remove();
  parts[name] = make?.();
  return true;
}

function paintMark({ run }: Parts, mark: RunMark | null, before: RunMark | null): void {
  if (!run || !mark) return;
  if (run.title !== mark.title) run.title = mark.title;
  if (mark.look === before?.look) return;
  run.className = `kb-card-run ${mark.look}`;
  run.textContent = mark.look === 'done' ? '✓' : '';
  const blinks = mark.look === 'dot' || mark.look === 'pending';
  run.style.animationDelay = blinks ? pulsePhase(PULSE, outside.clock.now()) : '';
}

function playButton(): HTMLElement {
  const title = t('kbCtxDoTask');
  return create('button', { type: 'button', className: 'kb-card-play', title, ariaLabel: title }, '▶');
}

/** Draws the sign and ▶. Mostly nothing has changed, and this runs for every card at every step of every agent. */
function paintRun(parts: Parts, { mark, play }: RunFace, before: RunFace): boolean {
  if (play === before.play && mark?.look === before.mark?.look && mark?.title === before.mark?.title) return false;
  const hadFocus = parts.play?.matches(':focus');
  const changes = [
    keepPart(parts, 'run', mark && (() => create('span'))),
    keepPart(parts, 'play', play ? playButton : null),
  ];
  if (hadFocus && !parts.play) parts.title.parentElement?.focus({ preventScroll: true });
  paintMark(parts, mark, before.mark);
  return changes.includes(true);
}

const sameAnswer = (one: CardAnswer | null, other: CardAnswer | null) =>
  one?.text === other?.text &&
  one?.rk === other?.rk &&
  one?.rkPend === other?.rkPend &&
  one?.cortada === other?.cortada &&
  one?.aparcada === other?.aparcada;

function paintResp(parts: Parts, cardId: string, answer: CardAnswer | null, before: CardAnswer | null): boolean {
  if (sameAnswer(answer, before)) return false;
  const isNew = keepPart(parts, 'answer', answer && answerElement);
  if (answer && parts.answer) paintAnswer(parts.answer, cardId, answer);
  return isNew;
}

function paintText(parts: Parts, element: HTMLElement, { title, snippet, priority }: Face, before: Face): boolean {
  if (title !== before.title) parts.title.textContent = title;
  if (priority !== before.priority) {
    if (before.priority) element.classList.remove(before.priority);
    element.classList.add(priority);
  }
  if (snippet === before.snippet) return false;
  const isNew = keepPart(parts, 'snippet', snippet ? () => create('div', { className: 'kb-card-snip' }) : null);
  if (parts.snippet) parts.snippet.textContent = snippet;
  return isNew;
}

/** Names the card by title and state: the sign in the corner says nothing to a screen reader. */
function paintName(element: HTMLElement, title: string, mark: RunMark | null, before: Face): void {
  if (title === before.title && mark?.title === before.mark?.title) return;
  element.ariaLabel = mark ? `${title}. ${mark.title}` : title;
}

const newParts = (): Parts => ({
  title: create('div', { className: 'kb-card-title' }),
  row: create('div', { className: 'kb-card-meta' }),
});

export function paintCard(element: HTMLElement, card: KanbanCard, pass: Pass): void {
  const { parts, face: before } = drawn.get(element) ?? { parts: newParts(), face: NOTHING };
  const face = faceOf(card, pass);
  paintName(element, face.title, face.mark, before);
  paintChips(parts.row, face.chips, before.chips);
  const changes = [
    // A title that was being typed has taken its place.
    parts.title.parentElement !== element,
    paintText(parts, element, face, before),
    paintRun(parts, face, before),
    paintResp(parts, card.id, face.answer, before.answer),
  ];
  if (changes.includes(true)) place(element, parts);
  // The card's own answer is changed in place, once its line in the chat is there.
  drawn.set(element, { parts, face: { ...face, answer: face.answer && { ...face.answer } } });
}

/** The element of a card, of which nothing is drawn yet. */
export function emptyCardEl({ id }: KanbanCard): HTMLElement {
  const element = create('div', { className: 'kb-card', role: 'treeitem', tabIndex: -1 });
  element.setAttribute('data-id', id);
  return element;
}

export function kbCardEl(card: KanbanCard, pass = openPass()): HTMLElement {
  const element = emptyCardEl(card);
  paintCard(element, card, pass);
  return element;
}

/** Brings the sign and ▶ of a card that is drawn up to date, and its agent's pill. */
export function kbRefreshRunIndicator(element: HTMLElement, card: KanbanCard | undefined, pass = openPass()): void {
  const shown = card && drawn.get(element);
  if (!shown) return;
  const { parts, face } = shown;
  const run = runFaceOf(card, pass);
  if (paintRun(parts, run, face) && parts.title.parentElement === element) place(element, parts);
  paintName(element, face.title, run.mark, face);
  Object.assign(face, run);

  const at = face.chips.findIndex(({ convId }) => convId !== undefined);
  const pill = face.chips[at];
  if (!pill) return;
  const now = pillFace(pill.convId ?? '', pass);
  if (pill.className === now.className) return;
  Object.assign(pill, now);
  Object.assign(parts.row.children[at] as HTMLElement, now);
}
