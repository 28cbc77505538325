// All that the application does with Grok, put together once.
import type { Accounts } from '../../../../accounts/main/index.ts';
import type { CredentialInstaller, GrokAccount } from '../../../../accounts/main/ports.ts';
import type { ModelEntry } from '../../../../accounts/records.ts';
import type { MainContext } from '../../../../bridge/main/context.ts';
import { registerGrokChannels } from './channels.ts';
import { createGrokInstances, type GrokInstances } from './instances.ts';
import { createGrokModels } from './models.ts';
import type { GrokPorts } from './parts.ts';
import { createSubscriptionModels } from './subscription-models.ts';

export { createGrokDriver } from './driver.ts';
export type { GrokInstances } from './instances.ts';

/**
 * `services` is left out because `createGrok` fills it in from the context.
 */
export interface GrokHousePorts extends Omit<GrokPorts, 'services'> {
  /** Made after this house, which signs in to Grok. */
  accounts(): Accounts;
  /** Updates the CLI in the background when the list holds an id never seen before. */
  noteModels(models: ModelEntry[]): void;
}

export interface Grok extends GrokInstances {
  account: GrokAccount;
  installer: CredentialInstaller;
  register(): void;
}

export function createGrok(context: MainContext, ports: GrokHousePorts): Grok {
  // `services` comes after the spread, so the context's own always wins.
  const instances = createGrokInstances(context.profile, { ...ports, services: context.services });
  const { grokProvider, activeGrokProvider, subscriptionGrokProvider } = instances;
  const account: GrokAccount = {
    // Each call asks for its provider anew instead of keeping one. Sign-in state and usage are
    // those of the application's own provider, while `models` follows the leased account for as
    // long as one is active.
    authInfo: () => grokProvider().authInfo(),
    usage: () => grokProvider().usage(),
    models: () => activeGrokProvider().models(),
    subscriptionModels: createSubscriptionModels(context, ports),
  };
  // Made once here, so whoever is given `grokModels` shares one cached list and one running
  // request.
  const grokModels = createGrokModels(context.services.clock, account, ports);
  return {
    ...instances,
    account,
    installer: {
      // Leased credentials go to the subscription provider's folder and leave the application's
      // own sign-in file alone. Without a `cli_file`, `writeAuthFile` receives undefined and has
      // to deal with that itself.
      install: ({ cli_file }) => subscriptionGrokProvider().writeAuthFile(cli_file?.contents),
      clear: () => subscriptionGrokProvider().removeAuthFile(),
    },
    // Nothing is registered until the caller runs this.
    register: () => registerGrokChannels(context, ports, { grokProvider, grokModels }),
  };
}
