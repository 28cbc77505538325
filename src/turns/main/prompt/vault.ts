// The vault's values go only into a prompt that may need them; every other prompt gets the names. What the other side of a
// shared chat says needs none: the reply would take them there.
import type { ChatMessage } from '../../../conversations/records.ts';
import type { CredentialVault } from '../../../vault/main/index.ts';
import { dataRoot } from '../../../workspaces/main/index.ts';
import { contentOf } from '../../transcript.ts';
import type { Turn, TurnPrompt } from '../turn.ts';
import { memoryNote, vaultNamesNote, vaultValuesNote } from './notes.ts';

export type VaultListings = Pick<CredentialVault, 'vaultSnapshot' | 'vaultIndex'>;

const VAULT_TRIGGER =
  /\b(?:api|key|token|secret|password|passwd|login|creden[tc]ial|ssh|deploy|despliegue|server|servidor|vps|vault|oauth|bearer|access[_-]?key)\b|\.env\b|\bcontraseñ\w/i;

export function vaultBlock(
  vault: VaultListings,
  { mode, readOnly }: Turn,
  recent: readonly ChatMessage[],
): Pick<TurnPrompt, 'noteB' | 'vaultInjected'> {
  const isManager = mode === 'manager';
  const vaultInjected =
    readOnly !== true &&
    (isManager || recent.some((message) => !message._shared && VAULT_TRIGGER.test(contentOf(message))));
  const block = vaultInjected ? vaultValuesNote(vault.vaultSnapshot()) : vaultNamesNote(vault.vaultIndex());
  const root = isManager && dataRoot.zuvRootPath;
  return { vaultInjected, noteB: root ? block + memoryNote(root) : block };
}
