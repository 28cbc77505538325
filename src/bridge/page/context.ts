import type { Clock } from '../../base/clock.ts';
import type { KeyValueStorage } from '../../base/storage.ts';
import type { Api } from '../api.ts';

/** What every page feature's `start` gets. */
export interface PageContext {
  api: Api;
  storage: KeyValueStorage;
  clock: Clock;
}

declare global {
  interface Window {
    readonly api: Api;
  }
}
