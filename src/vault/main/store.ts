// The vault's file. One that is lost or cannot be read is never taken for an empty vault, and never written over.
import { messageOf } from '../../base/answer.ts';
import { type Marker, markerSeen } from '../../base/main/encrypted/marker.ts';
import { readFileBufStrict } from '../../base/main/read.ts';
import type { FileSystem } from '../../base/main/services.ts';
import { existingRealPath } from '../../base/main/status.ts';
import { PRIVATE, writeFileWhole } from '../../base/main/write.ts';
import { parseInOrder, stringifyInOrder, vaultOf } from '../document.ts';
import type { Vault } from '../records.ts';
import { type VaultMarkerKind, vaultMarkerFile } from './files.ts';
import { STORE_CAP } from './key-ring.ts';
import type { Secrets } from './secrets.ts';
import type { ShareFiles } from './shares/state.ts';

const NO_ROOT = 'The vault is not available before the data root is chosen.';
const LOST = 'Falta la boveda local establecida; no se trata como vacia. Restaura vault.enc antes de sincronizar.';
const INVALID = 'La boveda descifrada no tiene un formato valido; queda intacta.';
const MARKER_DAMAGED = 'El marcador de seguridad de la boveda esta dañado; restaura los archivos antes de continuar.';
const undecipherable = (why: string) => `La boveda no se pudo descifrar; queda intacta y en solo lectura: ${why}`;
const notSavedUnread = (why: string) =>
  `Vault not saved: the existing vault could not be read (${why}). Refusing to overwrite it.`;
const notSavedUnverified = (why: string) =>
  `Vault not saved: existing encrypted data failed authentication (${why}). Refusing to overwrite it.`;

/** The vault on the disk. Everything here may throw. A change is a load and a save with no wait between them. */
export interface VaultStore {
  loadVault(): Vault;
  saveVault(vault: Vault): void;
  vaultMarkerSeen(kind: VaultMarkerKind): boolean;
  vaultMarkerSet(kind: VaultMarkerKind): true;
}

/** Does a step, whose failure gets a sentence of its own, with the reason in it. */
export function explained<T>(explain: (why: string) => string, step: () => T): T {
  try {
    return step();
  } catch (failure) {
    throw new Error(explain(messageOf(failure)), { cause: failure });
  }
}

function validated(parsed: unknown): Vault {
  const vault = vaultOf(parsed);
  if (!vault) throw new Error(INVALID);
  return vault;
}

export function createVaultStore(
  fs: FileSystem,
  secrets: Secrets,
  shares: Pick<ShareFiles, 'vaultShares'>,
): VaultStore {
  const markerOf = (kind: VaultMarkerKind): Marker => ({
    file: vaultMarkerFile(secrets.files().vaultFolder, kind),
    text: `zuv-vault-${kind}-1`,
    damaged: MARKER_DAMAGED,
  });
  const vaultMarkerSeen = (kind: VaultMarkerKind) => markerSeen(fs, markerOf(kind));
  const isThere = (file: string) => readFileBufStrict(fs, file, STORE_CAP) !== null;
  const contentOf = (file: string) => parseInOrder(secrets.readEncStore(file));

  function vaultMarkerSet(kind: VaultMarkerKind): true {
    secrets.requireRoot();
    if (vaultMarkerSeen(kind)) return true;
    const { file, text } = markerOf(kind);
    writeFileWhole(fs, file, text, PRIVATE);
    return true;
  }

  function vaultFile(): string {
    const file = secrets.files().vaultFile;
    if (!file) throw new Error(NO_ROOT);
    // First of all: a network drive that no longer answers would hold up the whole application.
    secrets.requireRoot();
    return file;
  }

  function refuseIfLost(): void {
    // The marker goes with its folder. A save would also make a new root at the old path, and hide the renamed one.
    if (!existingRealPath(fs, secrets.files().vaultFolder)) throw new Error(LOST);
    if (vaultMarkerSeen('data') || shares.vaultShares().size > 0) throw new Error(LOST);
  }

  function loadVault(): Vault {
    const file = vaultFile();
    if (!isThere(file)) {
      refuseIfLost();
      return new Map();
    }
    const vault = validated(explained(undecipherable, () => contentOf(file)));
    vaultMarkerSet('data');
    return vault;
  }

  function saveVault(vault: Vault): void {
    const file = vaultFile();
    if (explained(notSavedUnread, () => isThere(file))) {
      validated(explained(notSavedUnverified, () => contentOf(file)));
      // Before the write too, so that a save which fails on the marker has changed nothing.
      vaultMarkerSet('data');
    } else {
      refuseIfLost();
    }
    secrets.writeEncStore(file, stringifyInOrder(vault));
    vaultMarkerSet('data');
  }

  return { loadVault, saveVault, vaultMarkerSeen, vaultMarkerSet };
}
