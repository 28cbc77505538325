import type { Clock } from '../base/clock.ts';
import type { KeyValueStorage } from '../base/storage.ts';
import type { Api } from '../bridge/api.ts';

/** All that the page's first statements touch. */
export interface StartContext {
  api: Pick<
    Api,
    | 'zuvRootSync'
    | 'zuvRootRebased'
    | 'zuvRestoreStateSync'
    | 'zuvStateRestored'
    | 'zuvKeepRootState'
    | 'zuvKeptRootState'
    | 'uiLoadSync'
  >;
  storage: KeyValueStorage;
  clock: Clock;
  showToast(text: string, shownMs?: number): void;
}
