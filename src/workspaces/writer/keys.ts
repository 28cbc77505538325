// What one send carries.
import { textEntries } from '../../base/json.ts';
import { readStored } from '../../base/storage.ts';
import { workspacesText } from '../list.ts';
import type { LayoutKeys, WorkspaceTombstones } from '../records.ts';
import { gatherTombstones } from '../tombstones.ts';
import type { Send, SendMode, Writer } from './context.ts';

type LooseKeys = { [Key in keyof LayoutKeys]?: string | null };

export const textKeys = (keys: LooseKeys): Partial<LayoutKeys> => Object.fromEntries(textEntries(keys));

/**
 * An empty map gives undefined and not "{}", so that no empty tombstone text gets into a layout.
 */
export function tombstonesText(tombstones: WorkspaceTombstones): string | undefined {
  return Object.keys(tombstones).length > 0 ? JSON.stringify(tombstones) : undefined;
}

/**
 * The layout to send, and whether it came from elsewhere than the live list. An empty live list means "not loaded yet":
 * it never travels while another source has a list.
 */
function layoutToSend({ live, start, storage }: Writer, desdeCache: boolean): [LooseKeys, cacheSourced: boolean] {
  const chosen = start._kbUiElegida;
  const cached = (key: keyof LayoutKeys) => readStored(storage, key);
  if (desdeCache) {
    // A chosen layout without a list does not count here: the list and the active id then both
    // come from the cache, never one from each.
    if (chosen?.workspaces !== undefined) return [chosen, true];
    return [{ workspaces: cached('workspaces'), activeWorkspace: cached('activeWorkspace') }, true];
  }
  const activeWorkspace = live.activeWsId ?? chosen?.activeWorkspace ?? cached('activeWorkspace');
  // Null stands for "the live list is used". While that is empty, a chosen "[]" is still taken, as
  // `??` passes over null and undefined only. With no source at all, the text is that of the empty
  // live list and `cacheSourced` is false.
  const other = live.WORKSPACES.length > 0 ? null : (chosen?.workspaces ?? cached('workspaces'));
  return [{ workspaces: other ?? workspacesText(live.WORKSPACES), activeWorkspace }, other !== null];
}

export function composeSend(writer: Writer, mode: SendMode): Send {
  const { start, storage } = writer;
  const [{ workspaces, activeWorkspace }, cacheSourced] = layoutToSend(writer, mode.desdeCache);
  const wsBorrados = tombstonesText(gatherTombstones(writer, start, start._kbUiElegida?.wsBorrados));
  // An empty id counts as none with `||`, and so ends as null.
  const docId = start._kbUiDocElegido || readStored(storage, 'zuvUiDoc') || null;
  return {
    ...mode,
    keys: textKeys({ workspaces, activeWorkspace, wsBorrados }),
    cacheSourced,
    docId,
    withoutMirror: !docId && readStored(storage, 'zuvUiRev') === null,
  };
}
