// Layouts are united by workspace id. A workspace with a tombstone in any copy never comes back.
import { docsDistintos } from '../base/identity.ts';
import { type Fields, parseJson, recordOf, recordsOf } from '../base/json.ts';
import type { LayoutDocument } from '../workspaces/records.ts';
import { idsEspacios } from './layout.ts';
import type { BaseIds } from './merge.ts';
import type { Recovery } from './recovery.ts';

type Layout = LayoutDocument;
type Entry = Fields & { id: string };

function workspacesOf({ keys }: Layout): Entry[] {
  return recordsOf(parseJson(keys.workspaces)) as Entry[];
}

function latestTombstones(layouts: Layout[]): Map<string, number> {
  const latest = new Map<string, number>();
  for (const [id, at] of layouts.flatMap(({ keys }) => Object.entries(recordOf(parseJson(keys.wsBorrados))))) {
    if (typeof at === 'number' && Number.isFinite(at) && at > (latest.get(id) ?? -Infinity)) latest.set(id, at);
  }
  return latest;
}

/**
 * Unites two versions of a workspace. The winner keeps its values. It gains the fields that it lacks, and its lists the
 * elements that they lack.
 */
function uniteFields(winner: Entry, loser: Entry): Entry {
  const fields = new Map(Object.entries(winner));
  for (const [name, theirs] of Object.entries(loser)) {
    const ours = fields.get(name);
    if (!fields.has(name)) fields.set(name, theirs);
    else if (Array.isArray(ours) && Array.isArray(theirs)) {
      const texts = new Set(ours.map((element) => JSON.stringify(element)));
      fields.set(name, [...ours, ...theirs.filter((element) => !texts.has(JSON.stringify(element)))]);
    }
  }
  return Object.fromEntries(fields) as Entry;
}

/**
 * The live layout with the copies' workspaces appended, except those of `excluir`; undefined when nothing would change.
 * `profundo` also unites the workspaces that both hold, for two copies of one generation.
 */
export function fusionaDisposicion(
  vivo: Layout,
  copies: Layout[],
  excluir?: BaseIds,
  profundo = false,
): Layout | undefined {
  const tombstones = latestTombstones([vivo, ...copies]);
  const excluded = new Set([...(excluir ?? []), ...tombstones.keys()]);
  const before = workspacesOf(vivo);
  const list = before.filter(({ id }) => !tombstones.has(id));
  const keys = { ...vivo.keys };

  for (const copy of copies) {
    for (const workspace of workspacesOf(copy)) {
      const at = list.findIndex(({ id }) => id === workspace.id);
      const known = list[at];
      if (known && profundo) list[at] = uniteFields(known, workspace);
      if (!known && !excluded.has(workspace.id)) list.push(workspace);
    }
    const active = copy.keys.activeWorkspace;
    if (!keys.activeWorkspace && active && list.some(({ id }) => id === active)) keys.activeWorkspace = active;
  }

  keys.workspaces = JSON.stringify(list);
  if (tombstones.size > 0) keys.wsBorrados = JSON.stringify(Object.fromEntries(tombstones));
  const unchanged = JSON.stringify(keys) === JSON.stringify({ ...vivo.keys, workspaces: JSON.stringify(before) });
  return unchanged ? undefined : layoutOf(keys, vivo.docId);
}

function layoutOf(keys: Layout['keys'], docId: string | undefined): Layout {
  return docId === undefined ? { keys } : { keys, docId };
}

/** The newest copy whole, under the live identity. Workspaces that only the others hold stay, unless it removed them. */
function adoptaDisposicion(vivo: Layout | null, newest: Layout, others: Layout[], base: BaseIds): Layout {
  const { keys } = fusionaDisposicion(newest, vivo ? [vivo, ...others] : others, base) ?? newest;
  return layoutOf(keys, vivo?.docId || newest.docId);
}

function withNewerCopies({ live, base }: Recovery<Layout>, newer: Layout[]): Layout | undefined {
  const [newest, ...others] = newer;
  if (!newest) return undefined;
  const wentAhead = live.gen === base.gen && !newer.some((copy) => docsDistintos(copy, live.value));
  if (live.value && !wentAhead) return fusionaDisposicion(live.value, newer, base.ids);
  // Unless the live file names the set-aside, descent is only assumed: the copy may never have held what it lacks.
  const spared = live.apartada === undefined ? idsEspacios(live.value) : [];
  return adoptaDisposicion(
    live.value,
    newest,
    others,
    base.ids?.filter((id) => !spared.includes(id)),
  );
}

/**
 * The layout to publish; undefined when the copies add nothing to the live one. A copy older than the base is an
 * ancestor: what only it holds was deleted later. The generation of another document proves no ancestry.
 */
export function recoverLayout(recovery: Recovery<Layout>): Layout | undefined {
  const { live, copies, base } = recovery;
  const newer = copies.filter(({ gen, value }) => gen > base.gen || !live.value || docsDistintos(value, live.value));
  const result = withNewerCopies(
    recovery,
    newer.map(({ value }) => value),
  );
  const current = result ?? live.value;

  const known = new Set([...(base.ids ?? []), ...idsEspacios(current)]);
  const siblings = copies
    .filter((copy) => copy.gen === base.gen && !newer.includes(copy))
    .map(({ value }) => value)
    .filter((copy) => idsEspacios(copy).some((id) => !known.has(id)));
  if (!current || siblings.length === 0) return result;
  return fusionaDisposicion(current, siblings, base.ids) ?? result;
}
