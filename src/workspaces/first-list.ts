import type { Clock } from '../base/clock.ts';
import { parseJson } from '../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../base/storage.ts';
import type { PickedFolder } from './channels.ts';
import { activeAmong, chatsOf, defaultWorkspace, listed, parseWorkspaces, placesOf } from './list.ts';
import type { Workspace } from './records.ts';
import type { StartState } from './start-state.ts';

const RECOVERY_RAN = 'wsLayoutRecovered2';

interface FirstList {
  WORKSPACES: Workspace[];
  activeWsId: string | null;
  /** Whether the chats of the single layout that preceded workspaces were taken over: then the list must be saved. */
  recovered: boolean;
}

/**
 * Reads the list that the page begins with. It is never empty. `makeFolder` gives a workspace that is new its folder. One
 * that may yet give way to what the disk holds gets none, nor does one that takes over chats, which have worked elsewhere.
 */
export function readFirstList(
  { storage, clock }: { storage: KeyValueStorage; clock: Clock },
  { _kbUiElegida: chosen, _kbUiRelleno, _kbUiLecturaFallida }: StartState,
  makeFolder: () => PickedFolder | null = () => null,
): FirstList {
  const legacy = placesOf(parseJson(readStored(storage, 'workspace')));
  const stored = parseWorkspaces(chosen?.workspaces ?? readStored(storage, 'workspaces'));
  const isNew = stored.length === 0 && chatsOf(legacy).length === 0 && !_kbUiLecturaFallida;
  const WORKSPACES = stored.length > 0 ? stored : [defaultWorkspace(clock, legacy, isNew ? makeFolder() : null)];
  const wanted = chosen?.activeWorkspace ?? readStored(storage, 'activeWorkspace') ?? _kbUiRelleno.activeWorkspace;
  const activeWsId = activeAmong(WORKSPACES, wanted);
  const active = listed(WORKSPACES, activeWsId);
  if (!active || readStored(storage, RECOVERY_RAN) !== null) return { WORKSPACES, activeWsId, recovered: false };

  const recovered = chatsOf(legacy).length > 0 && chatsOf(active.panels).length === 0;
  if (recovered) active.panels = legacy;
  writeStored(storage, RECOVERY_RAN, '1');
  return { WORKSPACES, activeWsId, recovered };
}
