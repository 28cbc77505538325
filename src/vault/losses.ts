// What is told of values that were taken from the vault, and lie among the kept ones now.
import { linesFor, shortName } from '../ui/names.ts';
import type { VaultChange, VaultSurfaceEntry } from './channels.ts';
import { KEPT_PROJECT } from './kept.ts';

/** What an agent, and the user below its reply, read behind a change that it made. */
export function consequencesOf({ keptAs, sharedWith = [] }: VaultChange): string {
  const shared = sharedWith.length > 0 ? `, which is shared with ${sharedWith.join(', ')}` : '';
  return keptAs ? `${shared}; the old value stays for 30 days in “${KEPT_PROJECT}” as “${keptAs}”` : shared;
}

const MOST_NAMES = 4;

/** What the user reads of values that he lost through others. */
export function lossNotice(losses: readonly VaultSurfaceEntry[]): string {
  const people = [...new Set(losses.map(({ lostWith }) => lostWith).filter(Boolean))];
  const names = linesFor(
    losses.map(({ name }) => shortName(name)),
    MOST_NAMES,
  );
  return (
    `Han cambiado o se han borrado credenciales que compartes${people.length > 0 ? ` con ${people.join(', ')}` : ''}. ` +
    `Lo que tenías sigue 30 días en la bóveda, en «${KEPT_PROJECT}»: ${names.join(', ')}.`
  );
}
