// What the main process calls of features that are not built yet, and their channels' answers for "nothing there".
// A feature that lands deletes its lines.
import { join } from 'node:path';
import { claudeAuthInfo, claudeLogout, endAuthCommands } from '../accounts/main/claude-status.ts';
import type { AuthInfo } from '../accounts/records.ts';
import { readFileBufBounded } from '../base/main/read.ts';
import { APP_NAME } from '../base/product.ts';
import { MiB } from '../base/sizes.ts';
import type { MainContext } from '../bridge/main/context.ts';
import type { AccountPorts } from './main/accounts-menu.ts';
import type { TrayPorts } from './main/tray.ts';

const nothing = () => {};
const nothingToWaitFor = async () => {};
const noChannels = (_context: MainContext) => {};

function missing(feature: string, advice = ''): never {
  throw new Error(`This version of ${APP_NAME} has no ${feature}.${advice}`);
}

const SIGNED_OUT = { loggedIn: false, email: '' };

/** An answer this young serves the boot's two questions, so that a hanging program holds the page only once. */
const STILL_FRESH = 1_000;

const signIn: { authInfo: AuthInfo; answeredAt?: number; asking?: Promise<AuthInfo> } = {
  authInfo: { claude: SIGNED_OUT, codex: SIGNED_OUT },
};

/** Only Claude's own sign-in counts. Questions that overlap share one run of the program. */
function askSignIn(context: MainContext): Promise<AuthInfo> {
  signIn.asking ??= claudeAuthInfo(context.services).then((claude) => {
    signIn.asking = undefined;
    signIn.answeredAt = context.services.clock.monotonic();
    signIn.authInfo = { claude, codex: SIGNED_OUT };
    context.buildAppMenu();
    return signIn.authInfo;
  });
  return signIn.asking;
}

async function recentSignIn(context: MainContext): Promise<AuthInfo> {
  const age = context.services.clock.monotonic() - (signIn.answeredAt ?? -Infinity);
  return age < STILL_FRESH ? signIn.authInfo : askSignIn(context);
}

export const later = {
  register: {
    accounts(context: MainContext) {
      const { registry } = context;
      const signedIn = async () => (await askSignIn(context)).claude.loggedIn;
      registry.handle('auth:has', async () => (await recentSignIn(context)).claude.loggedIn);
      registry.handle('auth:info', () => recentSignIn(context));
      registry.handle('auth:oauth', async () =>
        (await signedIn()) ? { ok: true } : { ok: false, error: 'Sign-in was not completed.' },
      );
      registry.handle('auth:codex-login', () => ({ ok: false, error: '' }));
      registry.handle('auth:login', () => ({ ok: false, error: 'bad_credentials' }));
      registry.handle('auth:logout', () => true);
    },
    telegram: noChannels,
    loops({ registry }: MainContext) {
      registry.handle('loops:load', () => []);
    },
    skills: noChannels,
    chat: noChannels,
    prompts: noChannels,
    agents({ registry }: MainContext) {
      registry.on('latencia:marca', nothing);
      registry.handle('latencia:ultimas', () => ({ turnos: [], overhead: null, ttft: null }));
    },
    sharing: noChannels,
    relay: noChannels,
    updates: noChannels,
    turns: noChannels,
  },

  // prompts and skills
  seedBundledSkills: nothing,
  ensureGlobalSkills: nothing,
  importaSkillsAGlobal: nothing,
  projectFiles: { ensurePromptFile: nothing, ensureWorkspaceSkills: nothing },

  // accounts
  accounts: (context: MainContext): AccountPorts => ({
    authInfo: () => signIn.authInfo,
    refreshAuthInfo: () => askSignIn(context).then(nothing),
    sessionType: () => undefined,
    clearLogin: nothing,
    claudeLogout: () => claudeLogout(context.services),
    grokUsage: () => ({ available: false }),
    grokLogout: async () => missing('Grok'),
    grokUpdate: async () => missing('Grok'),
    refreshUsage: nothingToWaitFor,
  }),
  trayIcon({ services: { fs, folders } }: MainContext): Omit<TrayPorts, 'showUi'> {
    const image = (template: boolean) => {
      const file = join(folders.application, template ? 'zuv-tray-template.png' : 'zuv-tray-green.png');
      return { png: readFileBufBounded(fs, file, MiB) ?? new Uint8Array(), template };
    };
    return { idleImage: () => image(false), showBusy: (tray, busy) => tray.setImage(image(busy)) };
  },
  updateTrayUsage: nothing,
  startTrayUsagePoller: nothing,
  startCloudKeyMirror: nothing,
  writeCodexConfigModel: nothing,
  watchEffortFile: nothing,

  // agents
  killAllRuns: endAuthCommands,
  refuseNewChildren: nothing,
  refrescaSwap: nothing,
  refrescaPresion: nothing,
  autoUpdateCodex: nothing,
  chooseAndUpdateClaude: nothing,
  podaSesionesCodex: nothing,
  loadCodexThreads: nothing,
  codexThreads: { take: nothing, put: nothing },
  agentsBusy: () => false,
  ensureRuntime: async (_onStage: (text: string) => void) => {},
  closeBackgroundWork: noChannels,

  // turns
  turnFolders: { folders: () => new Map<string, string>(), isLive: () => false, abort: nothing },

  // sharing
  hasVaultShares: () => false,

  // relay
  relayPage: ({ modes }: MainContext) =>
    modes.ZUV_LOCAL ? missing('local platform', ' On macOS, start it with ZUV_LOCAL=0.') : missing('engine mode'),
  startEngineRelay: nothing,
  startLocalPlatform: nothingToWaitFor,
  showUi: nothing,

  // web
  openWorkerStores: () => missing('web mode'),
  startWebGateway: nothingToWaitFor,

  // updates
  migrateLegacyBundleName: () => false,
  setupAutoUpdate: nothing,
};
