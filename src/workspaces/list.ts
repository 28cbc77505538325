// The list of workspaces as a text, and back.
import type { Clock } from '../base/clock.ts';
import { timedId } from '../base/ids.ts';
import { type Fields, parseJson, recordsOf } from '../base/json.ts';
import type { PickedFolder } from './channels.ts';
import type { Workspace } from './records.ts';

export type Places = Workspace['panels'];

export function newWsId(clock: Clock): string {
  return timedId(clock, 'w', 4);
}

/** The workspace that is made where there is none. Without a folder, its agents work in the user's home. */
export function defaultWorkspace(clock: Clock, panels: Places = [], folder?: PickedFolder | null): Workspace {
  const own = { id: newWsId(clock), name: folder?.name ?? 'Workspace 1', panels, prompt: '' };
  return folder ? { ...own, folder: folder.path } : own;
}

export function placesOf(value: unknown): Places {
  return Array.isArray(value) ? value.map((id) => (typeof id === 'string' && id ? id : null)) : [];
}

/** The chats in these places, each once. */
export const chatsOf = (places: Places): string[] => [...new Set(places.flatMap((id) => id || []))];

/** Mends a stored record. A sound one keeps its JSON text, so that reading a layout never counts as a change. */
function repaired({ _hydrated, ...stored }: Fields, position: number): Workspace {
  if (typeof stored.folder !== 'string') delete stored.folder;
  const name = typeof stored.name === 'string' ? stored.name : `Workspace ${position + 1}`;
  return { ...stored, id: String(stored.id), name, panels: placesOf(stored.panels) };
}

/** Reads the list from its text, without the entries that have no id: the store would refuse the whole list for one. */
export function parseWorkspaces(text: string | null | undefined): Workspace[] {
  return recordsOf(parseJson(text))
    .filter(({ id }) => typeof id === 'string' && id)
    .map(repaired);
}

export function workspacesText(list: Workspace[]): string {
  return JSON.stringify(list.map(({ _hydrated, ...stored }) => stored));
}

export const listed = (list: Workspace[], id: string | null | undefined) => list.find((entry) => entry.id === id);

/** The first of the wanted ids that names a workspace, else the first workspace. */
export function activeAmong(list: Workspace[], ...wanted: (string | null | undefined)[]): string | null {
  return wanted.find((id) => listed(list, id)) ?? list[0]?.id ?? null;
}
