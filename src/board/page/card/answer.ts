import { plainReply } from '../../../chat/drawn-text.ts';
import { isReviewed, pintaRespuestaTarjeta } from '../../../chat/page/index.ts';
import { create, setText, t } from '../../../ui/page/index.ts';
import type { CardAnswer } from '../../records.ts';

/** The cards whose answer is unfolded. */
export const kbRespAbiertas = new Set<string>();

/** What each fold-out holds. Its text is drawn when it is first unfolded: a board has thousands of answers. */
const answers = new WeakMap<Element, CardAnswer>();

const partOf = (element: Element, name: string) => element.querySelector<HTMLElement>(`.kb-resp-${name}`);

function whyUnmarked({ rk, rkPend }: CardAnswer): string {
  if (rk) return '';
  return t(rkPend ? 'kbRespLineaNoNacio' : 'kbRespSinLinea');
}

/** Ties body and check box to the answer's line in the chat, or leaves a plain text. */
function tieToLine(line: Element, body: HTMLElement, { rk, aparcada }: CardAnswer): void {
  const shown = partOf(line, 'check');
  body.classList.toggle('hecha', Boolean(rk));
  if (!rk) {
    shown?.remove();
    body.classList.remove('revisada');
    delete body.dataset.rk;
    return;
  }
  const check = shown ?? create('button', { type: 'button', className: 'kb-resp-check', tabIndex: body.tabIndex });
  if (!shown) line.prepend(check);
  for (const part of [body, check]) {
    part.dataset.rk = rk;
    if (aparcada) part.dataset.kbAparcada = '1';
    else delete part.dataset.kbAparcada;
    pintaRespuestaTarjeta(part, isReviewed(rk));
  }
}

/** Draws an answer. It is an agent's output, so it only ever enters as text. One that stays may be being read. */
function paintLine(element: HTMLElement, answer: CardAnswer): void {
  const { text, cortada } = answer;
  let line = partOf(element, 'line');
  if (!line) {
    line = create('div', { className: 'kb-resp-line' }, create('div', { className: 'kb-resp-body', tabIndex: -1 }));
    element.append(line);
  }
  const body = partOf(line, 'body');
  if (!body) return;
  const words = plainReply(text);
  const shown = cortada ? `${words}\n\n${t('kbRespCut')}` : words;
  setText(body, shown);
  tieToLine(line, body, answer);
}

export function foldAnswer(element: HTMLElement, cardId: string): void {
  const open = kbRespAbiertas.has(cardId);
  const toggle = partOf(element, 'toggle');
  // Or the focus would go to the start of the page.
  if (!open && element.contains(document.activeElement)) toggle?.focus({ preventScroll: true });
  const answer = answers.get(element);
  if (open && answer) paintLine(element, answer);
  const line = partOf(element, 'line');
  if (line) line.hidden = !open;
  element.classList.toggle('open', open);
  if (!toggle) return;
  toggle.textContent = t(open ? 'kbRespHide' : 'kbRespShow');
  toggle.ariaExpanded = String(open);
}

export function answerElement(): HTMLElement {
  const toggle = create('button', { type: 'button', className: 'kb-resp-toggle', tabIndex: -1 });
  return create('div', { className: 'kb-card-resp' }, create('div', { className: 'kb-resp-head' }, toggle));
}

export function paintAnswer(element: HTMLElement, cardId: string, answer: CardAnswer): void {
  answers.set(element, answer);
  const toggle = partOf(element, 'toggle');
  if (toggle) toggle.title = whyUnmarked(answer);
  foldAnswer(element, cardId);
}
