import type { GrokAccount } from '../../../../accounts/main/ports.ts';
import type { MainContext } from '../../../../bridge/main/context.ts';
import type { GrokHousePorts } from './index.ts';
import type { GrokInstances } from './instances.ts';

export type GrokSources = Pick<GrokInstances, 'grokProvider' | 'activeGrokProvider'> &
  Pick<GrokAccount, 'subscriptionModels'>;

export function registerGrokChannels({ registry }: MainContext, _ports: GrokHousePorts, _grok: GrokSources): void {
  registry.handle('grok:models', () => []);
}
