import { pulsePhase } from '../../../board/page/index.ts';
import { makeDoneLine, paintLine } from '../../../chat/page/index.ts';
import { onMac } from '../../../shell/page/index.ts';
import { arrange, create, fromTemplate, setShown, setText } from '../../../ui/page/index.ts';
import type { AgentRow } from '../../overview/agent.ts';
import type { SpaceCard } from '../../overview/overview.ts';

export interface CardElement {
  element: HTMLElement;
  /** The agents' rows by chat, an empty agent's by its place. */
  rows: Map<string, HTMLElement>;
}

const PULSE = 1800;
const OPEN_FOLDER = 'Abrir la carpeta';
const OPEN_IN_FINDER = 'Open folder in Finder';

const part = (element: HTMLElement, name: string) => element.querySelector<HTMLElement>(`.zuv-${name}`) as HTMLElement;

function setTitled(element: HTMLElement, text: string, title: string): void {
  setText(element, text);
  if (element.title !== title) element.title = title;
}

export function newCard(id: string): CardElement {
  const element = fromTemplate('zuvCard');
  element.dataset.id = id;
  part(element, 'folder').title = onMac() ? OPEN_IN_FINDER : OPEN_FOLDER;
  return { element, rows: new Map() };
}

const signElement = (sign: string) =>
  create('span', { className: sign === '⏳' ? 'zuv-sign glyph glyph-hourglass' : 'zuv-sign' }, sign);

function paintDoneLine(place: HTMLElement, { task, line }: AgentRow, tabIndex: number): void {
  let shown = place.querySelector<HTMLElement>('.app-action');
  if (shown?.dataset.rk !== line.key || shown.textContent !== task.text) {
    shown = makeDoneLine(task.text, task.text, line.key);
    shown.tabIndex = tabIndex;
    place.replaceChildren(shown);
  }
  if (shown.classList.contains('reviewed') !== line.isGreen) paintLine(shown, line.isGreen);
}

function paintTask(place: HTMLElement, row: AgentRow, tabIndex: number): void {
  const { look, sign, text, full = text } = row.task;
  const className = `zuv-task ${look}`;
  const isOther = place.className !== className;
  if (isOther) place.className = className;
  if (place.title !== full) place.title = full;
  if (look === 'line') paintDoneLine(place, row, tabIndex);
  else if (isOther || place.textContent !== (sign ?? '') + text) {
    place.replaceChildren(...(sign ? [signElement(sign)] : []), create('span', { className: 'zuv-words' }, text));
  }
}

function newRow(convId: string | null): HTMLElement {
  const element = fromTemplate('zuvAgent');
  element.dataset.conv = convId ?? '';
  element.classList.toggle('vacant', !convId);
  return element;
}

function paintRow(element: HTMLElement, row: AgentRow, now: number): void {
  const isWorking = row.dot === 'busy';
  // One that goes on working keeps its beat.
  if (isWorking && !element.classList.contains('working')) {
    element.style.setProperty('--phase', pulsePhase(PULSE, now));
  }
  element.classList.toggle('working', isWorking);
  element.classList.toggle('errored', row.dot === 'err');
  const dot = `zuv-dot ${row.dot}`;
  if (part(element, 'dot').className !== dot) part(element, 'dot').className = dot;
  setTitled(part(element, 'name'), row.name, row.name);
  setTitled(part(element, 'models'), row.models, row.models);
  paintTask(part(element, 'task'), row, part(element, 'open').tabIndex);
}

function paintRows(card: CardElement, rows: AgentRow[], now: number): void {
  const next = new Map<string, HTMLElement>();
  rows.forEach((row, place) => {
    const key = row.convId && !next.has(row.convId) ? row.convId : `#${place}`;
    const element = card.rows.get(key) ?? newRow(row.convId);
    next.set(key, element);
    paintRow(element, row, now);
  });
  for (const [key, element] of card.rows) if (!next.has(key)) element.remove();
  card.rows = next;
  arrange(part(card.element, 'agents'), [...next.values()]);
}

export function paintCard(card: CardElement, { name, folder, rows }: SpaceCard, now: number): void {
  const { element } = card;
  setTitled(part(element, 'space'), name, folder ? `${name}\n${folder}` : name);
  setShown(part(element, 'folder'), Boolean(folder));
  setShown(part(element, 'empty'), rows.length === 0);
  paintRows(card, rows, now);
}
