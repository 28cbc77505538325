// The contents of a status line.
import { appModel, modelDisplayName } from '../../../accounts/page/index.ts';
import { allPanels, followEnd } from '../../../conversations/page/panels/index.ts';
import { sinMarcas } from '../../../outcome/marks.ts';
import { create, setShown } from '../../../ui/page/index.ts';
import { modelsLine, STATUS_WORDS } from '../../progress/words.ts';

export function statusMarkup(modelsStr: string): DocumentFragment {
  const markup = new DocumentFragment();
  markup.append(
    create(
      'span',
      { className: 'zuv-thinking' },
      create('span', { className: 'status-pct', title: 'Progreso aproximado hacia la finalización' }, '0%'),
      ' ',
      create('span', { className: 'tword' }, STATUS_WORDS[0]),
      create('span', { className: 'dots', ariaHidden: 'true' }),
    ),
    create('div', { className: 'status-meta status-summary hidden' }),
    create('div', { className: 'status-meta status-model' }, modelsLine(modelsStr)),
    create('div', { className: 'status-meta status-plan hidden' }),
  );
  return markup;
}

/** Writes a part of the line; an empty text hides it. Most events repeat what is shown, and then nothing is written. */
export function writePart(part: Element | null, text: string): boolean {
  if (!part || part.textContent === text) return false;
  part.textContent = text;
  setShown(part, text !== '');
  return true;
}

function followStatus(el: Element): void {
  const panel = allPanels().find(({ messages }) => messages.contains(el));
  if (panel) followEnd(panel, { statusChanged: true });
}

export function modelsStrOf(models?: string[] | null): string {
  return models?.length ? models.join(', ') : modelDisplayName(appModel());
}

export function setStatusModels(el: Element, models?: string[] | null): void {
  if (writePart(el.querySelector('.status-model'), modelsLine(modelsStrOf(models)))) followStatus(el);
}

export function setStatusSummary(el: Element, text: string): void {
  if (writePart(el.querySelector('.status-summary'), sinMarcas(text))) followStatus(el);
}
