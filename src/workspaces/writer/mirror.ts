// What the page knows of the document on disk, in memory and in page storage.
import { textEntries } from '../../base/json.ts';
import { readStored, writeStored } from '../../base/storage.ts';
import { workspacesText } from '../list.ts';
import type { LayoutKeys } from '../records.ts';
import type { Writer } from './context.ts';

interface Version {
  gen: number;
  docId?: string | null;
  hash?: string;
}

export function knownGen({ state, storage }: Writer): number {
  if (state._kbUiRev === null) {
    const stored = Number(readStored(storage, 'zuvUiRev'));
    state._kbUiRev = Number.isSafeInteger(stored) ? stored : 0;
  }
  return state._kbUiRev;
}

export function knownHash({ state, storage }: Writer, gen: number): string | undefined {
  const prefix = `${gen}:`;
  const marks = [state._kbUiHashVisto, readStored(storage, 'zuvUiHash')];
  return marks.find((mark) => mark?.startsWith(prefix))?.slice(prefix.length);
}

/** Has the next send built on this version. */
export function buildOn({ state, start }: Writer, { gen, docId, hash }: Version): void {
  state._kbUiRev = gen;
  if (hash) state._kbUiHashVisto = `${gen}:${hash}`;
  if (docId) start._kbUiDocElegido = docId;
}

export function advanceMirror({ storage }: Writer, { gen, docId, hash }: Version): void {
  writeStored(storage, 'zuvUiRev', String(gen));
  if (docId) writeStored(storage, 'zuvUiDoc', docId);
  if (hash) writeStored(storage, 'zuvUiHash', `${gen}:${hash}`);
}

/**
 * Caches a layout with its version. An older layout under a newer generation would win at the next start, so a refused
 * key holds the version back.
 */
export function cacheLayout(writer: Writer, keys: Partial<LayoutKeys>, version: Version): void {
  const written = textEntries(keys).map(([key, text]) => writeStored(writer.storage, key, text));
  if (written.every(Boolean)) advanceMirror(writer, version);
}

export function isLive({ live }: Writer, { workspaces, activeWorkspace }: Partial<LayoutKeys>): boolean {
  const sameActive = !live.activeWsId || activeWorkspace === undefined || activeWorkspace === live.activeWsId;
  return sameActive && workspaces === workspacesText(live.WORKSPACES);
}

export function cacheIsLive(writer: Writer): boolean {
  const stored = (key: keyof LayoutKeys) => readStored(writer.storage, key) ?? '';
  return isLive(writer, { workspaces: stored('workspaces'), activeWorkspace: stored('activeWorkspace') });
}
