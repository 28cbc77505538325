// What the main process calls of features that are not built yet, and their channels' answers for "nothing there".
// A feature that lands deletes its lines.
import { APP_NAME } from '../base/product.ts';
import type { MainContext } from '../bridge/main/context.ts';

const nothing = () => {};
const nothingToWaitFor = async () => {};
const unchanged = (text: string) => text;
const noChannels = (_context: MainContext) => {};

function missing(feature: string, advice = ''): never {
  throw new Error(`This version of ${APP_NAME} has no ${feature}.${advice}`);
}

export const later = {
  register: {
    relay: noChannels,
  },

  // relay
  relayPage: ({ modes }: MainContext) =>
    modes.ZUV_LOCAL ? missing('local platform', ' On macOS, start it with ZUV_LOCAL=0.') : missing('engine mode'),
  startEngineRelay: nothing,
  startLocalPlatform: nothingToWaitFor,
  showUi: nothing,
  macServer: () => null,
  mac: {
    macRecuerda: nothing,
    macApunta: nothing,
    isOwnersStop: () => false,
    macDuenos: () => [],
    macCancela: nothing,
  },
  citations: { conFlujos: unchanged, conNotas: unchanged, sinNotas: unchanged },

  // updates
  migrateLegacyBundleName: () => false,
  setupAutoUpdate: nothing,
};
