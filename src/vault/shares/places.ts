// Where a share's entries lie in this installation's vault: in the owner's own project, or in one that mirrors it.
import type { VaultShareScope } from '../channels.ts';
import { KEPT_PROJECT } from '../kept.ts';
import type { VaultSharePayload, VaultShareRecord } from './records.ts';

/** The label, with a number if that is taken. */
export function firstFree(label: string, isTaken: (label: string) => boolean): string {
  for (let at = 2, name = label; ; name = `${label} ${at++}`) if (!isTaken(name)) return name;
}

/** An address as people are told apart by it. */
export const accountId = (email = ''): string => email.trim().toLowerCase();

/** How the name of every mirror begins. */
export const VSHARE_PREFIX = '↔ ';
export const NO_LABEL = 'compartido';

const mirrorEnd = (shareId = '') => ` #${shareId.slice(0, 6)}`;

/** The share's mirror. The id in its name tells it from every project of the user's own. */
export const vaultLocalProject = ({ label, shareId }: VaultShareRecord): string =>
  `${VSHARE_PREFIX}${label || NO_LABEL}${mirrorEnd(shareId)}`;

/** Whether a project is the share's mirror. Installations may know the share by different labels. */
export const isMirror = ({ shareId }: VaultShareRecord, project: string) =>
  project.startsWith(VSHARE_PREFIX) && project.endsWith(mirrorEnd(shareId));

/**
 * The owner's own project, where he keeps the share's entries: nothing outside the scope is read or written. One with the
 * name of the project of kept values may have been shared before there were any: it goes on in a mirror.
 */
export const pinnedProject = ({ owner, scope }: VaultShareRecord): string | undefined =>
  owner && scope?.project !== KEPT_PROJECT ? scope?.project : undefined;

/** The project in which the share's entries lie here. */
export const projectHere = (record: VaultShareRecord): string => pinnedProject(record) ?? vaultLocalProject(record);

/** The scope to publish: the one that the owner gave, or the own mirror, which no installation takes for one. */
export const toldScope = (record: VaultShareRecord): VaultShareScope =>
  record.scope ?? { kind: 'project', project: vaultLocalProject(record) };

/**
 * The record with the scope that a revision names. For an owner it decides which of his projects others read, so he
 * takes none but his own installations' word. A recipient has everything in the mirror, whatever the scope.
 */
export function withScope(
  record: VaultShareRecord,
  { scope }: VaultSharePayload,
  signedByUser: boolean,
): VaultShareRecord {
  const isTrusted = record.owner ? !record.scope && signedByUser : true;
  return isTrusted && !isMirror(record, scope.project) ? { ...record, scope } : record;
}

/** The scope to which the entries belong at their owner. Their ids come from it, in every installation. */
export function workingScope(record: VaultShareRecord, { scope, items }: VaultSharePayload): VaultShareScope {
  if (record.scope) return record.scope;
  if (!isMirror(record, scope.project)) return scope;
  const first = items.find(({ project }) => !isMirror(record, project));
  return { kind: 'project', project: first?.project ?? scope.project };
}
