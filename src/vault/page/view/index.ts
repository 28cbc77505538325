// The vault in the manager's view: which credentials there are, never what they hold.
import { attemptAsync } from '../../../base/answer.ts';
import { APP_NAME } from '../../../base/product.ts';
import { $, kbCtxMenu, type MenuItem, setShown, showToast, walkWithArrows } from '../../../ui/page/index.ts';
import type { VaultSurfaceEntry } from '../../channels.ts';
import { KEPT_PROJECT } from '../../kept.ts';
import { entriesFor } from '../../search.ts';
import { signInFailure } from '../../share-failures.ts';
import { outside } from '../outside.ts';
import { moveTabStop, type Place, paintEntries, paintNotice, placeAt, rows } from './list.ts';
import { vaultShareModal } from './share-modal.ts';
import { emptyShares, readVaultShares, refreshVaultShares, vaultUnshare } from './shares.ts';

const UNREADABLE = 'La bóveda no se pudo leer o descifrar. Se mantiene intacta y no se ha tratado como vacía.';
const EMPTY = `Aún no hay credenciales guardadas. Pide a ${APP_NAME} que guarde una y aparecerá aquí.`;
const nothingFound = (query: string) => `Ninguna credencial coincide con «${query}».`;

const STOP_SHARING = 'Dejar de compartir';
const SHARE_PROJECT = 'Compartir estas credenciales…';
const SHARE_ENTRY = 'Compartir esta credencial…';

async function notSynced(problem: string): Promise<string> {
  if (problem === 'http_401') return signInFailure((await outside.api.shareService()).name);
  return `Las credenciales compartidas no se han puesto al día: ${problem}`;
}

/** How long a problem is shown: it may name a file to restore. */
const PROBLEM_MS = 10_000;
let toldProblem: string | undefined;

let _vaultAll: readonly VaultSurfaceEntry[] = [];

/** The numbers of the last look at the vault that began, and of the one in view: an older one may come later. */
let asked = 0;
let shown = 0;

const searchBox = () => $<HTMLInputElement>('zuvVaultSearch');

function renderVaultList(entries: readonly VaultSurfaceEntry[]): void {
  const query = searchBox().value;
  const found = entriesFor(query, entries);
  const empty = query.trim() ? [] : emptyShares(entries);
  if (found.length + empty.length > 0) paintEntries(found, empty);
  else paintNotice(entries.length > 0 ? nothingFound(query) : EMPTY);
}

async function stopSharing({ scope, share }: Place): Promise<void> {
  if (!share) return;
  const label = scope.kind === 'entry' ? scope.name : scope.project;
  if (await vaultUnshare(share, label)) await renderVault();
}

function menuFor(place: Place): MenuItem[] {
  if (place.share) return [{ label: STOP_SHARING, danger: true, fn: () => void stopSharing(place) }];
  if (place.scope.project === KEPT_PROJECT) return [];
  const label = place.scope.kind === 'entry' ? SHARE_ENTRY : SHARE_PROJECT;
  return [{ label, fn: () => vaultShareModal(place.scope, () => void renderVault()) }];
}

function offerMenu(event: Event, pointAt: (element: HTMLElement) => { x: number; y: number }): void {
  const found = placeAt(event.target);
  if (!found) return;
  event.preventDefault();
  event.stopPropagation();
  const [about, place] = found;
  const items = menuFor(place);
  if (items.length === 0) return;
  const { x, y } = pointAt(about);
  kbCtxMenu(x, y, items, { about });
}

function below(element: HTMLElement) {
  const { left, bottom } = element.getBoundingClientRect();
  return { x: left + 16, y: bottom };
}

/** Fetches what others have changed or shared meanwhile. */
async function syncShares(): Promise<void> {
  const answer = await attemptAsync(() => outside.api.vaultSyncNow());
  if (!answer || !(await refreshVaultShares())) return;
  await showEntries();
  const { problem } = answer;
  if (problem === toldProblem) return;
  toldProblem = problem;
  if (problem) showToast(await notSynced(problem), PROBLEM_MS);
}

async function showEntries(): Promise<void> {
  asked++;
  const look = asked;
  const answer = await attemptAsync(() => outside.api.vaultSurface());
  if (look < shown) return;
  shown = look;
  _vaultAll = Array.isArray(answer) ? answer : [];
  setShown($('zuvVaultHead'), _vaultAll.length > 0);
  if (Array.isArray(answer)) renderVaultList(answer);
  else paintNotice(UNREADABLE, ...(answer?.locked ? [answer.locked] : []));
}

export async function renderVault(): Promise<void> {
  void syncShares();
  await refreshVaultShares();
  await showEntries();
}

const isSeen = () => $('zuvVault').checkVisibility();

/** Draws the view again, if it is seen, after a change by an agent. */
export function repaintVault(): void {
  if (isSeen()) void renderVault();
}

export function startView(): void {
  const [view, list] = [$('zuvVault'), $('zuvVaultList')];
  searchBox().addEventListener('input', () => {
    renderVaultList(_vaultAll);
    list.scrollTop = 0;
  });
  list.addEventListener('contextmenu', (event) => offerMenu(event, () => event));
  list.addEventListener('focusin', ({ target }) => moveTabStop(target));
  list.addEventListener('click', ({ target }) => {
    const pill = target instanceof Element && target.closest('button');
    const place = pill && placeAt(pill)?.[1];
    if (place) void stopSharing(place);
  });
  view.addEventListener('keydown', (event) => {
    if (event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey)) offerMenu(event, below);
    else walkWithArrows(event, [searchBox(), ...rows()]);
  });
  // Some agents keep credentials with a tool of the main process, and no directive tells of it here. A sync writes files
  // too, so it must not follow from this.
  outside.api.onDashChanged(async () => {
    if (!isSeen()) return;
    await readVaultShares();
    await showEntries();
  });
  window.addEventListener('focus', repaintVault);
}
