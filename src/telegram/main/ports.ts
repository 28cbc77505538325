import type { ShareService } from '../../vault/main/ports.ts';
import type { ShareKeys } from '../../vault/main/shares/keys.ts';

export interface TelegramPorts {
  share: ShareService;
  /** What tells the relay that this installation answers for the user. */
  keys: Pick<ShareKeys, 'vaultKeyPublish' | 'deviceProof'>;
}
