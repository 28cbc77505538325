import { normalizeProvider } from '../../providers.ts';
import type { Provider } from '../../records.ts';

/** One holder at a time for each provider, first come first served. Hold it around one lease or one removal only. */
export interface ProviderLocks {
  /** Takes the lock and answers its release, which may be called any number of times. It has no time limit. */
  acquireSubscriptionProviderLock(provider: Provider): Promise<() => void>;
  /** Does `work` under the lock, in the caller's scope, and answers as it does. Not re-entrant. */
  withProviderLock<T>(provider: Provider, work: () => T | Promise<T>): Promise<T>;
}

export function createProviderLocks(): ProviderLocks {
  const _subscriptionProviderLocks = new Map<Provider, Promise<void>>();

  async function acquireSubscriptionProviderLock(name: Provider): Promise<() => void> {
    const provider = normalizeProvider(name);
    const earlier = _subscriptionProviderLocks.get(provider);
    let letNextIn: () => void;
    const released = new Promise<void>((resolve) => {
      letNextIn = resolve;
    });
    _subscriptionProviderLocks.set(provider, released);
    await earlier;
    return () => {
      if (_subscriptionProviderLocks.get(provider) === released) _subscriptionProviderLocks.delete(provider);
      letNextIn();
    };
  }

  return {
    acquireSubscriptionProviderLock,
    async withProviderLock(provider, work) {
      const release = await acquireSubscriptionProviderLock(provider);
      try {
        return await work();
      } finally {
        release();
      }
    },
  };
}
