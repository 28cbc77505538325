import { autoVerdeDe, cambiaLineaHecha, isNewestLine, isReviewed } from '../../../chat/page/index.ts';
import { foldAnswer, kbRespAbiertas } from './answer.ts';
import { newGesture, onClick, onDoubleClick, onPress } from './answer-gesture.ts';
import { press } from './press.ts';
import { forgetFocus } from './reading.ts';

const kbGestoResp = newGesture();

const bodyAt = ({ target }: Event) => (target as Element).closest<HTMLElement>('.kb-resp-body');

function selectionIn(body: Element): boolean {
  const selection = getSelection();
  if (!selection || selection.isCollapsed || !selection.toString()) return false;
  return selection.containsNode(body, true) || body.contains(selection.anchorNode);
}

function isOnBar(body: Element, { clientX }: MouseEvent): boolean {
  return body.scrollHeight > body.clientHeight && clientX - body.getBoundingClientRect().left >= body.clientWidth;
}

const toggleLine = (rk: string) => cambiaLineaHecha(rk, !isReviewed(rk), isNewestLine(rk));

export function pressAnswer(event: MouseEvent, cardId: string): void {
  press._pulsadaAqui = null;
  forgetFocus();
  const body = bodyAt(event);
  const rk = body?.dataset.rk;
  if (body && rk) onPress(kbGestoResp, { id: cardId, rk }, { selection: selectionIn(body), bar: isOnBar(body, event) });
}

export function clickAnswer(event: MouseEvent, answer: HTMLElement, cardId: string): void {
  const target = event.target as HTMLElement;
  if (target.closest('.kb-resp-toggle')) {
    event.preventDefault();
    if (!kbRespAbiertas.delete(cardId)) kbRespAbiertas.add(cardId);
    foldAnswer(answer, cardId);
    return;
  }
  const check = target.closest<HTMLElement>('.kb-resp-check');
  if (check?.dataset.rk) {
    event.preventDefault();
    toggleLine(check.dataset.rk);
    return;
  }
  const body = bodyAt(event);
  const rk = body?.dataset.rk;
  if (!body || !rk) return;
  const at = { selection: selectionIn(body), bar: isOnBar(body, event), count: event.detail };
  if (!onClick(kbGestoResp, { id: cardId, rk }, at)) return;
  Object.assign(kbGestoResp, { puso: toggleLine(rk), hizoAlgo: true, gen: autoVerdeDe(rk) });
}

export function doubleClickAnswer(event: MouseEvent, cardId: string): void {
  const rk = bodyAt(event)?.dataset.rk;
  if (!rk) return;
  const now = { reviewed: isReviewed(rk), gen: autoVerdeDe(rk) };
  if (onDoubleClick(kbGestoResp, { id: cardId, rk }, now)) toggleLine(rk);
}

/** Enter and the space bar act on the answer alone, and a key that is held down acts once. */
export function keyInAnswer(event: KeyboardEvent): void {
  if (event.key !== 'Enter' && event.key !== ' ') return;
  event.stopPropagation();
  if (event.key === ' ') return;
  const body = bodyAt(event);
  const rk = body?.dataset.rk;
  if (event.repeat) event.preventDefault();
  else if (rk) {
    event.preventDefault();
    toggleLine(rk);
  }
}
