// A layout of another origin is on disk: another copy of the page wrote it, or it is another data root's.
import { attempt } from '../../base/answer.ts';
import { textOf } from '../../base/json.ts';
import { activeAmong, listed, parseWorkspaces, workspacesText } from '../list.ts';
import type { Workspace } from '../records.ts';
import type { LayoutPhoto } from '../start-state.ts';
import { gatherTombstones } from '../tombstones.ts';
import type { Disk, Send, Writer } from './context.ts';
import { textKeys, tombstonesText } from './keys.ts';
import { buildOn, cacheLayout } from './mirror.ts';

const DISK_WON =
  'Esta carpeta tiene su propia disposición de espacios: es la que se muestra (la anterior queda guardada 48 h en la carpeta .zuv)';
const UNITED = 'Esta carpeta tenía su propia disposición de espacios: se han unido a los tuyos';

/**
 * Whether it is a default workspace that nobody has used, also one that was opened, and so lists its empty panels. One
 * with a folder was made by the user, whatever he has called that.
 */
export function isUntouchedDefault({ name, folder, panels, prompt }: Workspace): boolean {
  return !folder && !panels.some(Boolean) && !textOf(prompt).trim() && /^Workspace \d+$/.test(name);
}

function unite({ start }: Writer, theirs: Workspace[], ours: Workspace[], diskRules: boolean): Workspace[] {
  const added = ours.filter(({ id }) => !listed(theirs, id));
  if (!diskRules) return [...theirs.map((workspace) => listed(ours, workspace.id) ?? workspace), ...added];
  const isNewWork = (workspace: Workspace) =>
    !start._wsDelArranque.has(workspace.id) && !(theirs.length > 0 && isUntouchedDefault(workspace));
  return [...theirs, ...added.filter(isNewWork)];
}

function losesSomething(side: Workspace[], union: Workspace[]): boolean {
  const kept = new Set(union.map((workspace) => workspacesText([workspace])));
  return side.some((workspace) => !kept.has(workspacesText([workspace])));
}

/** Whether a workspace of theirs is lost under ours, whose record wins, and is not just the one that we had saved. */
function overrulesTheirs(theirs: Workspace[], union: Workspace[], confirmed: string | null): boolean {
  const saved = parseWorkspaces(attempt(() => JSON.parse(confirmed ?? '').workspaces));
  const stillListed = theirs.filter(({ id }) => listed(union, id));
  return losesSomething(stillListed, [...union, ...saved]);
}

export function keepPhoto({ api }: Writer, photo: LayoutPhoto): void {
  attempt(() => api.kbRecuerdoSave?.({ json: JSON.stringify(photo) }));
}

/**
 * Unites the live layout with that on disk. Under `diskRules` the disk's wins, and gains only what was made since the
 * page loaded. `confirmed` is the text of the keys that this page last saw saved.
 */
export function mergeWithDisk(
  writer: Writer,
  send: Send,
  disk: Disk,
  diskRules: boolean,
  confirmed: string | null,
): void {
  const { live, start } = writer;
  const activeBefore = live.activeWsId;
  const theirs = parseWorkspaces(start._zuvRebase?.(disk.keys.workspaces) ?? disk.keys.workspaces);
  const sent = send.desdeCache || live.WORKSPACES.length === 0 ? parseWorkspaces(send.keys.workspaces) : [];
  const ours = sent.length > 0 ? sent : live.WORKSPACES;
  const tombstones = gatherTombstones(writer, start, disk.keys.wsBorrados);
  const union = unite(writer, theirs, ours, diskRules).filter(
    ({ id }) => !start._wsBorradosSesion.has(id) && !Object.hasOwn(tombstones, id),
  );
  const ourActive = activeBefore ?? send.keys.activeWorkspace;
  if (diskRules && losesSomething(ours, union)) {
    const keys = { workspaces: workspacesText(ours), activeWorkspace: ourActive ?? '' };
    keepPhoto(writer, { _zuvUi: true, docId: send.docId, keys });
  } else if (!diskRules && overrulesTheirs(theirs, union, confirmed)) {
    const keys = { workspaces: workspacesText(theirs), activeWorkspace: disk.keys.activeWorkspace ?? '' };
    keepPhoto(writer, { _zuvUi: true, docId: send.docId, keys });
  }

  const theirActive = disk.keys.activeWorkspace;
  const active = activeAmong(union, ...(diskRules ? [theirActive, ourActive] : [ourActive, theirActive]));
  if (!send.desdeCache) Object.assign(live, { WORKSPACES: union, activeWsId: active });

  const keys = textKeys({
    wsBorrados: tombstonesText(tombstones),
    workspaces: workspacesText(union),
    activeWorkspace: active,
  });
  buildOn(writer, disk);
  start._kbUiElegida = { ...start._kbUiElegida, ...keys };
  start._kbUiElegidaEnDisco = false;
  // Without the hash: these are not the disk's bytes until their own send is confirmed.
  cacheLayout(writer, keys, { gen: disk.gen, docId: start._kbUiDocElegido });
  writer.listReplaced(activeBefore);
  // An older copy mostly has nothing that is not here.
  if (diskRules) writer.showToast(DISK_WON);
  else if (losesSomething(union, ours)) writer.showToast(UNITED);
}

/** Takes back the good layout, with which the store has answered a half-built one that it refused. */
export function takeBack(writer: Writer, { gen, docId, keys }: Disk): void {
  const { live, start, state } = writer;
  const activeBefore = live.activeWsId;
  state._kbUiRev = gen;
  cacheLayout(writer, keys, { gen, docId });
  if (start._kbUiElegida) Object.assign(start._kbUiElegida, textKeys(keys));
  const list = parseWorkspaces(keys.workspaces);
  if (list.length === 0) return;
  Object.assign(live, { WORKSPACES: list, activeWsId: activeAmong(list, activeBefore, keys.activeWorkspace) });
  writer.listReplaced(activeBefore);
}
