// The entries on screen, by project. What comes from the vault goes in as text.
import { APP_NAME } from '../../../base/product.ts';
import { $, create, fromTemplate } from '../../../ui/page/index.ts';
import type { VaultShareEntry, VaultShareScope, VaultSurfaceEntry } from '../../channels.ts';
import { byProject } from '../../search.ts';
import { troubleOf, vaultShareHolding, vaultShareOfEntry, vaultShareOfProject } from './shares.ts';

const HIDDEN_VALUE = '••••••';
const NO_VALUE = '(empty)';
const HOW_TO_SEE = `Value is hidden for your security — ask ${APP_NAME} to use or reveal a specific one.`;
const INCOMPLETE = 'incompleta';
const WHY_INCOMPLETE =
  'Credencial incompleta: tiene usuario/clave pero ninguna dirección (URL, host, IP…). Quien la reciba no podrá ' +
  `conectarse — pídele a ${APP_NAME} que la complete.`;
const SHARED_PROJECT = 'compartido';
const SHARED_ENTRY = 'compartida';
const ONLY_MARKED = `: solo lo que lleva «${SHARED_ENTRY}»`;

/** A project or an entry, for its menu. */
export interface Place {
  scope: VaultShareScope;
  share: VaultShareEntry | undefined;
}

/** The headers and rows on screen. */
let places = new Map<HTMLElement, Place>();

/** What the list was painted from. */
let painted = '';

const nameOf = ({ scope }: Place) => JSON.stringify(scope);

/** The header or row that holds the element. */
export function placeAt(target: EventTarget | null): [HTMLElement, Place] | undefined {
  return [...places].find(([element]) => target instanceof Node && element.contains(target));
}

export const rows = (): HTMLElement[] => [...places.keys()];

/** Has Tab stop once in the list: at the row that last had the focus, or at the first. Arrows go on. */
export function moveTabStop(target: EventTarget | null): void {
  const [stop = rows()[0]] = placeAt(target) ?? [];
  for (const row of rows()) row.tabIndex = row === stop ? 0 : -1;
}

const partOf = (element: HTMLElement, selector: string) => element.querySelector(selector) as HTMLElement;

const sharedWith = (shared: string, { owner, withEmail }: VaultShareEntry) =>
  `${shared} ${owner ? 'con' : 'por'} ${withEmail}`;

/** The line below the header or row of a share whose changes do not arrive. */
function troubleLine(share: VaultShareEntry | undefined): HTMLElement[] {
  const trouble = share && troubleOf(share);
  return trouble ? [create('p', { className: 'vault-notice' }, trouble)] : [];
}

function entryElements(entry: VaultSurfaceEntry): HTMLElement[] {
  const { project, name, updatedAt, hasData, incomplete } = entry;
  const element = fromTemplate('vaultEntry');
  const row = partOf(element, 'summary');
  const label = partOf(row, '.vault-name');
  const share = vaultShareOfEntry(project, name);
  const holder = vaultShareHolding(project, name);
  Object.assign(label, { textContent: name, title: name });
  if (holder) {
    label.after(create('span', { className: 'h-share', title: sharedWith('Compartida', holder) }, SHARED_ENTRY));
  }
  if (incomplete) label.after(create('span', { className: 'vault-incomplete', title: WHY_INCOMPLETE }, INCOMPLETE));
  partOf(row, 'time').textContent = updatedAt ? new Date(updatedAt).toLocaleDateString('es-ES') : '';
  partOf(element, '.vault-value').append(create('b', {}, hasData ? HIDDEN_VALUE : NO_VALUE), HOW_TO_SEE);
  places.set(row, { scope: { kind: 'entry', project, name }, share });
  return [element, ...troubleLine(share)];
}

interface Group {
  project: string;
  entries: VaultSurfaceEntry[];
  share: VaultShareEntry | undefined;
}

/** Groups the entries by project. Shares without an entry come last. */
function groupsOf(entries: readonly VaultSurfaceEntry[], empty: readonly VaultShareEntry[]): Group[] {
  return [
    ...byProject(entries).map(([project, group]) => ({ project, entries: group, share: vaultShareOfProject(project) })),
    ...empty.map((share) => ({ project: share.owner ? share.label : share.project, entries: [], share })),
  ];
}

function projectElement({ project, entries, share }: Group): HTMLElement {
  const element = fromTemplate('vaultProject');
  const head = partOf(element, 'header');
  const label = partOf(head, '.vault-name');
  Object.assign(label, { textContent: project, title: project });
  if (share) {
    const title = sharedWith('Compartido', share) + (share.entries ? ONLY_MARKED : '');
    label.after(create('button', { type: 'button', className: 'h-share', title, tabIndex: -1 }, SHARED_PROJECT));
  }
  partOf(head, '.vault-count').textContent = String(entries.length);
  places.set(head, { scope: { kind: 'project', project }, share });
  element.append(...troubleLine(share), ...entries.flatMap(entryElements));
  return element;
}

const detailsOf = (row: HTMLElement) => row.closest('details');

/** Paints the entries, if anything has changed. What the user has opened or focused stays so. */
export function paintEntries(entries: readonly VaultSurfaceEntry[], empty: readonly VaultShareEntry[]): void {
  const groups = groupsOf(entries, empty);
  const entryShares = entries.map(({ project, name }) => vaultShareHolding(project, name));
  const next = JSON.stringify([groups, entryShares]);
  if (next === painted) return;
  const before = [...places];
  const open = new Set(before.flatMap(([row, place]) => (detailsOf(row)?.open ? nameOf(place) : [])));
  const focused = placeAt(document.activeElement)?.[1];
  places = new Map();
  $('zuvVaultList').replaceChildren(...groups.map(projectElement));
  painted = next;
  moveTabStop(null);
  for (const [element, place] of places) {
    const details = detailsOf(element);
    if (details) details.open = open.has(nameOf(place));
    if (focused && nameOf(place) === nameOf(focused)) element.focus({ preventScroll: true });
  }
}

/** Paints some lines in place of the entries. */
export function paintNotice(...lines: string[]): void {
  places = new Map();
  painted = '';
  $('zuvVaultList').replaceChildren(...lines.map((line) => create('p', { className: 'vault-notice' }, line)));
}
