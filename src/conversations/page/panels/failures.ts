import { showToast } from '../../../ui/page/index.ts';
import { waits } from '../../waits.ts';

const FAILURES = {
  save: '⚠ No he podido guardar el chat — lo reintentaré con el próximo cambio',
  load: '⚠ No he podido abrir el chat — sigue en el historial',
};

export function tellFailure(what: keyof typeof FAILURES, failure: unknown): void {
  console.error(`[ZUV] chat ${what} failed:`, failure);
  showToast(FAILURES[what], waits.refusalNotice);
}

/** Takes a step whose failure must cost neither the chat nor the steps after it. */
export function guarded<T>(step: () => T): T | undefined {
  try {
    return step();
  } catch (failure) {
    console.error('[ZUV] chat step failed:', failure);
    return undefined;
  }
}
