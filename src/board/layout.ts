// What the store knows of the workspace layout. Each of its keys holds a text; two of those texts are JSON.
import { docIdOf } from '../base/identity.ts';
import { isRecord, parseJson, parseJsonList } from '../base/json.ts';
import type { LayoutDocument } from '../workspaces/records.ts';
import { textIds } from './document.ts';
import { UI_KEYS } from './limits.ts';

export function validaUi(value: unknown): value is LayoutDocument {
  if (!isRecord(value) || !isRecord(value.keys)) return false;
  if (value.docId !== undefined && typeof value.docId !== 'string') return false;
  const isKey = ([key, text]: [string, unknown]) => UI_KEYS.some((known) => known === key) && typeof text === 'string';
  if (!Object.entries(value.keys).every(isKey) || typeof value.keys.workspaces !== 'string') return false;
  return (
    parseJsonList(value.keys.workspaces)?.every((entry) => isRecord(entry) && typeof entry.id === 'string') ?? false
  );
}

export function idsEspacios(layout: LayoutDocument | null): string[] {
  return textIds(parseJson(layout?.keys.workspaces));
}

/** The undo photo that a copy needs before it goes; none when the layout that stays shows the same. */
export function layoutPhoto(copy: LayoutDocument, stays: LayoutDocument): string | undefined {
  const shown = ({ keys }: LayoutDocument) => JSON.stringify([parseJson(keys.workspaces), keys.activeWorkspace ?? '']);
  if (shown(copy) === shown(stays)) return undefined;
  const { workspaces, activeWorkspace = '' } = copy.keys;
  return JSON.stringify({ _zuvUi: true, docId: docIdOf(copy) ?? null, keys: { workspaces, activeWorkspace } });
}
