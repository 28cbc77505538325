import { attemptAsync } from '../../../base/answer.ts';
import {
  $,
  closeModal,
  create,
  onBackdropClick,
  openModal,
  showToast,
  t,
  walkWithArrows,
} from '../../../ui/page/index.ts';
import { workspaceState } from '../../../workspaces/page/index.ts';
import { counted, type Offer, SOURCES, type Source, type SourceName } from '../../transfer/sources.ts';
import { waits } from '../../waits.ts';
import { outside } from '../panels/outside.ts';
import { chatState } from '../panels/state.ts';
import { runImport } from './import-run.ts';
import { refusedAsRunning } from './one-at-a-time.ts';

interface Row {
  source: Source;
  id: string;
  box: HTMLInputElement;
}

const SCANNING = 'Buscando chats…';
const SCAN_FAILED = 'No se pudieron buscar los chats. Vuelve a intentarlo.';
const NOT_INSIDE_YET = 'Inicia sesión antes de importar chats.';
const STORE_UNREAD = '⚠ No puedo importar: el archivo de chats no se ha cargado bien. Detalle en main-errors.log';

const dialog = {
  rows: [] as Row[],
  selectAll: null as HTMLInputElement | null,
  /** Counts the openings and closings: the scan of an earlier opening draws nothing. */
  opening: 0,
};

const prefixField = () => $<HTMLInputElement>('importPrefix');

const ticked = () => dialog.rows.filter(({ box }) => box.checked);

/**
 * Refuses to import too early. The list of workspaces is loaded when the user comes in. Saved before that, it would
 * lack the stored ones.
 */
function refusedAsUnready(): boolean {
  const { _convsLoaded, _convStorePartial } = chatState;
  const storeTrouble = _convsLoaded && !_convStorePartial ? undefined : STORE_UNREAD;
  const reason = workspaceState.WORKSPACES.length === 0 ? NOT_INSIDE_YET : storeTrouble;
  if (reason) showToast(reason, waits.refusalNotice);
  return reason !== undefined;
}

function followTicks(): void {
  const { length } = ticked();
  $<HTMLButtonElement>('importRun').disabled = length === 0;
  if (!dialog.selectAll) return;
  dialog.selectAll.checked = length === dialog.rows.length;
  dialog.selectAll.indeterminate = length > 0 && length < dialog.rows.length;
}

function fillList(...content: Node[]): void {
  $('importList').replaceChildren(...content);
  followTicks();
}

function emptyList(...content: Node[]): void {
  Object.assign(dialog, { rows: [], selectAll: null });
  fillList(...content);
}

const notice = (...content: (Node | string)[]) =>
  create('div', { className: 'import-notice', role: 'status' }, ...content);

function rowOf(source: Source, { id, name, count }: Offer): HTMLElement {
  const box = create('input', { type: 'checkbox' });
  dialog.rows.push({ source, id, box });
  return create(
    'label',
    { className: 'import-row' },
    box,
    create('span', { className: 'import-name', title: name }, name),
    create('span', { className: 'import-count' }, counted(count, source.unit)),
  );
}

function groupOf(source: Source, offers: Offer[]): HTMLElement {
  const group = create('div', { role: 'group', ariaLabel: source.heading });
  group.append(create('h3', { className: 'import-heading' }, source.heading));
  for (const offer of offers) group.append(rowOf(source, offer));
  return group;
}

/** Draws what can be imported. A source whose scan failed has no offers. */
function drawOffers(scans: { source: Source; offers?: Offer[] }[]): void {
  const groups = scans.flatMap(({ source, offers }) => (offers?.length ? groupOf(source, offers) : []));
  const failure = scans.some(({ offers }) => !offers) ? [notice(SCAN_FAILED)] : [];
  if (groups.length === 0) {
    fillList(failure[0] ?? notice(t('importNone')));
    return;
  }
  const all = create('input', { type: 'checkbox' });
  all.addEventListener('change', () => {
    for (const { box } of dialog.rows) box.checked = all.checked;
  });
  dialog.selectAll = all;
  fillList(create('label', { className: 'import-row import-all' }, all, t('selectAll')), ...groups, ...failure);
  if (document.activeElement === $('importCard')) all.focus();
}

/** Opens the import dialog, before the scan, which can take seconds. Without a name it offers every source. */
export async function openImport(name?: SourceName): Promise<void> {
  if (refusedAsRunning() || refusedAsUnready()) return;
  const opening = ++dialog.opening;
  emptyList(notice(create('div', { className: 'spinner' }), SCANNING));
  prefixField().value = '';
  openModal($('importModal'), { focus: $('importCard'), onEscape: closeImport });
  const sources = SOURCES.filter((source) => !name || source.name === name);
  const scans = await Promise.all(
    sources.map(async (source) => ({ source, offers: await attemptAsync(() => source.scan(outside.api)) })),
  );
  if (opening === dialog.opening) drawOffers(scans);
}

function closeImport(): void {
  dialog.opening++;
  closeModal($('importModal'));
  emptyList();
}

function importTicked(): void {
  const rows = ticked();
  if (rows.length === 0 || refusedAsRunning()) return;
  const choices = [...Map.groupBy(rows, ({ source }) => source)].map(([source, own]) => ({
    source,
    ids: own.map(({ id }) => id),
  }));
  closeImport();
  void runImport(choices, prefixField().value.trim());
}

function onKey(event: KeyboardEvent): void {
  if (event.isComposing || outside.updates.holdsInput() || !(event.target instanceof HTMLInputElement)) return;
  if (event.key === 'Enter') {
    event.preventDefault();
    importTicked();
  } else {
    walkWithArrows(event, $('importCard').querySelectorAll('input'));
  }
}

export function startImportDialog(): void {
  $('importList').addEventListener('change', followTicks);
  $('importCard').addEventListener('keydown', onKey);
  $('importRun').addEventListener('click', importTicked);
  for (const id of ['importClose', 'importCancel']) $(id).addEventListener('click', closeImport);
  onBackdropClick($('importModal'), closeImport);
}
