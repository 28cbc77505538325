import type { GrokAccount } from '../../../../accounts/main/ports.ts';
import type { MainContext } from '../../../../bridge/main/context.ts';
import type { GrokHousePorts } from './index.ts';

/** What the accounts service's Grok subscription lists. */
export function createSubscriptionModels(
  _context: MainContext,
  _ports: GrokHousePorts,
): GrokAccount['subscriptionModels'] {
  return async () => [];
}
