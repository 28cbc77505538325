// Which credentials are shared, and with whom, as the main process last told it.
import { attemptAsync } from '../../../base/answer.ts';
import { beginningOf } from '../../../base/prose.ts';
import { showToast, zuvWebConfirm } from '../../../ui/page/index.ts';
import type { VaultShareEntry } from '../../channels.ts';
import { outside } from '../outside.ts';

const UNREADABLE = 'El estado de las credenciales compartidas no se pudo leer; se mantiene intacto.';
const NOT_ENDED = 'No se pudo dejar de compartir';
const ENDED = 'Ya no se comparte';

const NAME_MAX = 80;

/** A name inside a sentence. */
export const shortName = (name: string) => (name.length > NAME_MAX ? `${beginningOf(name, NAME_MAX)}…` : name);

const endQuestion = (label: string) =>
  `¿Dejar de compartir ${shortName(label) || 'estas credenciales'}? Si eres quien las comparte, la otra persona perderá el acceso ` +
  'y su copia se borrará.';

/** Null when it could not be read. */
let VAULT_SHARES: readonly VaultShareEntry[] | null = [];

export const vaultShareOfProject = (project: string): VaultShareEntry | undefined =>
  VAULT_SHARES?.find((share) => share.project === project && !share.entry);

export const vaultShareOfEntry = (project: string, name: string): VaultShareEntry | undefined =>
  VAULT_SHARES?.find((share) => share.project === project && share.entry === name);

export async function refreshVaultShares(): Promise<boolean> {
  const answer = await attemptAsync(() => outside.api.vaultShares());
  VAULT_SHARES = Array.isArray(answer) ? answer : null;
  if (!VAULT_SHARES) showToast(UNREADABLE);
  return VAULT_SHARES !== null;
}

/** Answers whether the share has ended. */
export async function vaultUnshare(shareId: string, label: string): Promise<boolean> {
  if (!(await zuvWebConfirm(endQuestion(label)))) return false;
  const answer = await attemptAsync(() => outside.api.vaultUnshare(shareId));
  showToast(answer?.ok ? ENDED : NOT_ENDED);
  return Boolean(answer?.ok);
}
