// Which credentials are shared, and with whom, as the main process last told it.
import { attemptAsync } from '../../../base/answer.ts';
import { shortName } from '../../../ui/names.ts';
import { showSentence, zuvWebConfirm } from '../../../ui/page/index.ts';
import type { VaultShareEntry, VaultSurfaceEntry } from '../../channels.ts';
import { endFailure, LEAVING } from '../../share-failures.ts';
import { outside } from '../outside.ts';

const UNREADABLE = 'El estado de las credenciales compartidas no se pudo leer; se mantiene intacto.';
const ENDED = 'Ya no se comparte';

const endQuestion = (label: string) =>
  `¿Dejar de compartir ${shortName(label) || 'estas credenciales'}? Si eres quien las comparte, la otra persona perderá el acceso ` +
  'y su copia se borrará.';

/** The shares; null when they could not be read. */
let VAULT_SHARES: readonly VaultShareEntry[] | null = [];

export const vaultShareOfProject = (project: string): VaultShareEntry | undefined =>
  VAULT_SHARES?.find((share) => share.project === project && !share.entry);

export const vaultShareOfEntry = (project: string, name: string): VaultShareEntry | undefined =>
  VAULT_SHARES?.find((share) => share.project === project && share.entry === name);

/** The share that others see the entry in: its own, or one of its project that does not hold all entries there. */
export const vaultShareHolding = (project: string, name: string): VaultShareEntry | undefined =>
  vaultShareOfEntry(project, name) ??
  VAULT_SHARES?.find((share) => share.project === project && share.entries?.includes(name));

/**
 * The shares of which nothing is left here. Except in "general", what is stored in their place goes to the other person
 * at once.
 */
export const emptyShares = (entries: readonly VaultSurfaceEntry[]): readonly VaultShareEntry[] =>
  (VAULT_SHARES ?? []).filter(
    (share) =>
      !entries.some(({ project, name }) => project === share.project && (!share.entry || name === share.entry)),
  );

/** Why changes no longer reach the other party; empty while they do. */
export function troubleOf({ restsFor, leaving, tooLarge, withEmail }: VaultShareEntry): string {
  if (restsFor) return `Se comparte con tu cuenta ${restsFor}. Descansa hasta que vuelvas a ella.`;
  if (leaving) return LEAVING;
  if (!tooLarge) return '';
  return `Pesa demasiado para compartirlo: lo que cambia aquí no le llega a ${withEmail}. Comparte credenciales sueltas.`;
}

export async function readVaultShares(): Promise<boolean> {
  const answer = await attemptAsync(() => outside.api.vaultShares());
  VAULT_SHARES = Array.isArray(answer) ? answer : null;
  return VAULT_SHARES !== null;
}

export async function refreshVaultShares(): Promise<boolean> {
  const isRead = await readVaultShares();
  if (!isRead) showSentence(UNREADABLE);
  return isRead;
}

/** Ends a share, if the user agrees. False when he keeps it. */
export async function vaultUnshare({ shareId, owner, restsFor }: VaultShareEntry, label: string): Promise<boolean> {
  if (!(await zuvWebConfirm(endQuestion(label)))) return false;
  const answer = await attemptAsync(() => outside.api.vaultUnshare(shareId));
  showSentence(answer?.ok ? ENDED : endFailure(answer?.error, owner, restsFor));
  return true;
}
