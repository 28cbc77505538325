import type { PageContext } from '../../bridge/page/index.ts';
import { showToast } from '../../ui/page/index.ts';
import type { StoreTrouble } from '../channels.ts';
import { waits } from '../waits.ts';

const READ_ONLY =
  '⚠ No he podido cargar el archivo de chats — no se escribirá nada para no dañarlo. Detalle en main-errors.log';

const TROUBLES: Record<StoreTrouble, string> = {
  'disk-full': '⚠ El disco está lleno y no puedo guardar los chats — libera espacio antes de salir',
  'too-big': '⚠ El archivo de chats está lleno y no puedo guardar más — borra algún chat antiguo antes de salir',
  'write-failed': '⚠ No he podido guardar los chats — seguiré intentándolo. Detalle en main-errors.log',
  replaced: '⚠ Otro programa cambió el archivo de chats — he conservado las dos versiones. Detalle en main-errors.log',
};

/** Before the first `convLoad`, which is when the store has most to say. */
export function followStoreNotices({ api }: Pick<PageContext, 'api'>): void {
  api.onStoreReadOnly(({ why }) => {
    showToast(READ_ONLY, waits.storeNotice);
    console.warn('[ZUV] chat store read-only:', why);
  });
  api.onStoreTrouble(({ trouble }) => trouble && showToast(TROUBLES[trouble], waits.storeNotice));
}
