// What the main process calls of features that are not built yet, and their channels' answers for "nothing there".
// A feature that lands deletes its lines.
import { join } from 'node:path';
import { houseName } from '../accounts/houses.ts';
import { cliPaths } from '../accounts/main/cli-paths.ts';
import type { StageListener } from '../accounts/main/ports.ts';
import { providerForModel } from '../accounts/providers.ts';
import type { CompatModel } from '../agents/main/claude/index.ts';
import { readFileBufBounded } from '../base/main/read.ts';
import { APP_NAME } from '../base/product.ts';
import { MiB } from '../base/sizes.ts';
import type { MainContext } from '../bridge/main/context.ts';
import type { TrayPorts } from './main/tray.ts';

const nothing = () => {};
const nothingToWaitFor = async () => {};
const unchanged = (text: string) => text;
const noChannels = (_context: MainContext) => {};

function missing(feature: string, advice = ''): never {
  throw new Error(`This version of ${APP_NAME} has no ${feature}.${advice}`);
}

const noModels = async () => [];
const noCompatibleHouse = () => missing('compatible houses');
const noInstaller = (house: string) => ({ install: () => missing(house), clear: nothing });
const noHouse = (house: string) => async () => missing(house);

/** Their models are told apart already, so that none of them runs on another house. */
function casaCompat(model: string): CompatModel | null {
  const provider = providerForModel(model);
  if (provider !== 'kimi' && provider !== 'glm' && provider !== 'qwen' && provider !== 'minimax') return null;
  return { provider, id: model.slice(provider.length + 1), name: houseName(provider), maker: '', effort: false };
}

export const later = {
  register: {
    telegram: noChannels,
    grok({ registry }: MainContext) {
      registry.handle('grok:models', () => []);
    },
    sharing({ registry }: MainContext) {
      const error = `esta versión de ${APP_NAME} no comparte credenciales`;
      registry.handle('vault:shares', () => []);
      registry.handle('vault:sync-now', () => ({ ok: true }));
      registry.handle('vault:share', () => ({ ok: false, error }));
      registry.handle('vault:unshare', () => ({ ok: false, error }));
    },
    relay: noChannels,
    updates({ registry }: MainContext) {
      const error = `esta versión de ${APP_NAME} no actualiza los programas de los agentes`;
      registry.handle('cli:update', () => ({ ok: false, error }));
    },
  },

  // accounts
  trayIcon({ services: { fs, folders } }: MainContext): Omit<TrayPorts, 'showUi'> {
    const image = (template: boolean) => {
      const file = join(folders.application, template ? 'zuv-tray-template.png' : 'zuv-tray-green.png');
      return { png: readFileBufBounded(fs, file, MiB) ?? new Uint8Array(), template };
    };
    return { idleImage: () => image(false), showBusy: (tray, busy) => tray.setImage(image(busy)) };
  },
  trayUsage: { updateTrayUsage: nothing, recordUsageSample: nothing, burning: () => false },
  startTrayUsagePoller: nothing,
  keyMirror: { invalida: nothing, clave: nothing },
  startCloudKeyMirror: nothing,

  // agents: installing and updating the CLIs
  cliUpkeep({ services: { fs } }: MainContext) {
    const requireInstalled = (file: string, name: string) =>
      fs.existsSync(file) || missing('installer', ` Install the ${name} CLI yourself, then start ${APP_NAME} again.`);
    return {
      esperaActualizacion: nothingToWaitFor,
      updatedAt: () => 0,
      vigilaIdsNuevos: nothing,
      ensureRuntime: async (_onStage?: StageListener) => void requireInstalled(cliPaths.CLAUDE_BIN, 'Claude Code'),
      ensureCodex: async () => void requireInstalled(cliPaths.CODEX_BIN, 'Codex'),
    };
  },
  autoUpdateCodex: nothing,
  autoUpdateClaude: nothing,
  codexLauncher: { lanzadorRoto: () => false, asegura: async () => ({ ok: false }) },

  // agents: the other houses
  grok: {
    authInfo: () => ({ installed: false, loggedIn: false, email: '', userId: '', authMode: '' as const }),
    usage: async () => ({ available: false as const }),
    models: noModels,
    subscriptionModels: noModels,
  },
  grokMenu: { grokLogout: async () => missing('Grok'), grokUpdate: async () => missing('Grok') },
  installers: { grok: noInstaller('Grok'), meta: noInstaller('Muse') },
  houses: {
    grok: { grokRun: noHouse('Grok'), grokSinSesion: () => false },
    muse: { metaRun: noHouse('Muse'), metaInstalled: () => true, ensureMeta: nothingToWaitFor },
    forgetGrokProvider: nothing,
  },
  museNombre: (model: string) => model,
  compat: {
    casaCompat,
    listoPuente: noCompatibleHouse,
    baseAnthropic: noCompatibleHouse,
    tokenCompat: noCompatibleHouse,
    entornoCompat: noCompatibleHouse,
    ajustesCompat: noCompatibleHouse,
    renovadorCompat: noCompatibleHouse,
    conCandado: noCompatibleHouse,
  },
  compatEnvironment: { entornoFinalCompat: noCompatibleHouse },
  closeBackgroundWork: noChannels,

  // sharing
  hasVaultShares: () => false,

  // relay
  relayPage: ({ modes }: MainContext) =>
    modes.ZUV_LOCAL ? missing('local platform', ' On macOS, start it with ZUV_LOCAL=0.') : missing('engine mode'),
  startEngineRelay: nothing,
  startLocalPlatform: nothingToWaitFor,
  showUi: nothing,
  macServer: () => null,
  mac: { macRecuerda: nothing, isOwnersStop: () => false, macDuenos: () => [], macCancela: nothing },
  citations: { conFlujos: unchanged, conNotas: unchanged, sinNotas: unchanged },

  // web
  openWorkerStores: () => missing('web mode'),
  startWebGateway: nothingToWaitFor,

  // updates
  migrateLegacyBundleName: () => false,
  setupAutoUpdate: nothing,
};
