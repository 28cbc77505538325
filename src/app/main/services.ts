/*
 * Gathers what the rest of the application needs from the operating system into one Services
 * object: clock, files, processes, network, folders, addresses and settings. systemServices builds
 * it once from the environment and the application's folder, and the small helpers above it decide
 * what an unset or malformed variable becomes. Whether the application counts as packaged follows
 * from its path alone: on macOS "X.app/Contents/Resources/app" does, because the three parts
 * before the last form a bundle's resource folder.
 */
import { spawn, spawnSync } from 'node:child_process';
import * as fs from 'node:fs';
import { availableParallelism, homedir, setPriority, tmpdir, totalmem, userInfo } from 'node:os';
import { isAbsolute, join, sep } from 'node:path';
import { version } from '../../../package.json';
import { attempt } from '../../base/answer.ts';
import { systemClock } from '../../base/clock.ts';
import { httpsClient, openHttps, plainTo } from '../../base/main/https.ts';
import type { Services, UpdateSource } from '../../base/main/services.ts';

/**
 * Used for both sockets of the owner's Mac when their variables are unset or empty.
 */
const CONNECTOR = '/run/zuv-conector/relay.sock';

/**
 * Outside macOS this follows the XDG convention, under which a relative XDG_CONFIG_HOME is
 * ignored.
 */
function appDataFolder(home: string): string {
  if (process.platform === 'darwin') return join(home, 'Library', 'Application Support');
  const chosen = process.env.XDG_CONFIG_HOME;
  return chosen && isAbsolute(chosen) ? chosen : join(home, '.config');
}

/** The address in the variable, if it is one of HTTPS. */
function secureAddress(variable: string): URL | undefined {
  // new URL throws on an empty or malformed text, so an unset variable and a broken one both end
  // as undefined and the caller's default applies.
  const address = attempt(() => new URL(process.env[variable] ?? ''));
  return address?.protocol === 'https:' ? address : undefined;
}

/**
 * Splits at spaces and commas, so "a, b" gives two entries. A value without any entry gives
 * undefined rather than an empty list, which lets the defaults behind ?? take over.
 */
const addressesIn = (variable: string): string[] | undefined => process.env[variable]?.match(/[^\s,]+/g) ?? undefined;

/**
 * Unset and blank are the same to callers: both give an empty string.
 */
const fromEnvironment = (variable: string) => process.env[variable]?.trim() ?? '';

/** Where updates come from. A bundle's start script names it, so that the bundle's seal covers it. */
const updateSource = (): UpdateSource => ({
  host: fromEnvironment('ZUV_UPDATE_HOST'),
  key: fromEnvironment('ZUV_UPDATE_KEY'),
  bundleId: fromEnvironment('ZUV_BUNDLE_ID'),
  signingLeaf: fromEnvironment('ZUV_SIGNING_LEAF').toLowerCase(),
  downloadPage: fromEnvironment('ZUV_DOWNLOAD_PAGE'),
  agentLabel: fromEnvironment('ZUV_UPDATER_LABEL'),
});

/** Whether the application was built into the resources of a macOS bundle, in a folder of its own. */
const isInBundle = (application: string) =>
  process.platform === 'darwin' && application.split(sep).slice(-4, -1).join('/').endsWith('.app/Contents/Resources');

/** The real world, for an application built into the folder `application`. */
export function systemServices(application: string): Services {
  // Most values below are read once, here, and later changes to their variables go unnoticed.
  // `env` is the exception, being the live process.env. A web port that is unset, zero or not a
  // number becomes 8787, and the installer digests are put in lower case, with empty pieces
  // dropped.
  const home = homedir();
  // Read before the object is built, because the update connection needs the host and the result
  // also carries the whole source.
  const updates = updateSource();
  return {
    clock: systemClock,
    fs,
    spawn,
    spawnSync,
    https: httpsClient,
    openHttps,
    openUpdates: plainTo(updates.host),
    env: process.env,
    platform: process.platform,
    machine: {
      cores: availableParallelism(),
      totalMemory: totalmem(),
      memoryCounters: { proc: '/proc', sys: '/sys/fs/cgroup' },
      ownersMac: {
        managedTools: '/etc/claude-code/managed-mcp.json',
        orders: '/var/lib/zuv-engine',
        cancelSocket: process.env.CONECTOR_SOCK || CONNECTOR,
        fileSocket: process.env.QOR_CONECTOR_SOCK || CONNECTOR,
      },
      // process.kill throws if the process is gone or may not be signalled, and that error reaches
      // the caller.
      kill: (pid, signal) => process.kill(pid, signal),
      setPriority,
    },
    folders: {
      home,
      accountHome: attempt(() => userInfo().homedir),
      appData: appDataFolder(home),
      documents: join(home, 'Documents'),
      temp: tmpdir(),
      application,
    },
    endpoints: {
      xaiConsole: 'https://console.x.ai/',
      xaiWeb: 'https://x.ai',
      xaiAccounts: 'https://accounts.x.ai',
      xaiAuth: 'https://auth.x.ai',
      xaiApi: 'https://api.x.ai',
      xaiMirror: 'https://storage.googleapis.com',
      nodeReleases: 'https://nodejs.org',
      museInstaller: process.env.ZUV_MUSE_INSTALLER ?? '',
      museInstallerDigests: (process.env.ZUV_MUSE_INSTALLER_DIGESTS ?? '')
        .toLowerCase()
        .split(/[\s,]+/)
        .filter(Boolean),
      anthropicApi: 'https://api.anthropic.com',
      anthropicConsole: 'https://console.anthropic.com',
      // The default is a name that nobody can own, so that no key goes to a stranger.
      accountsService: secureAddress('ZUV_ACCOUNTS_ORIGIN')?.origin ?? 'https://redezod.invalid',
      website: process.env.ZUV_WEBSITE ?? '',
      shareService: secureAddress('ZUV_SHARE_ORIGIN')?.origin ?? '',
      telegramBot: secureAddress('ZUV_TELEGRAM_BOT')?.href ?? '',
    },
    shareSignIn: {
      email: fromEnvironment('ZUV_SHARE_EMAIL'),
      uid: fromEnvironment('ZUV_SHARE_UID'),
      key: fromEnvironment('ZUV_SHARE_KEY'),
    },
    webServer: {
      origin: fromEnvironment('ZUV_WEB_ORIGIN'),
      port: Number(process.env.ZUV_WEB_PORT) || 8787,
      ownerUid: fromEnvironment('ZUV_WEB_OWNER_UID'),
      ownerFile: fromEnvironment('ZUV_WEB_OWNER_FILE'),
      authorizationRoutes: {
        claude: addressesIn('ZUV_WEB_CLAUDE_PAGES') ?? [
          'https://claude.ai/oauth/authorize',
          'https://claude.com/cai/oauth/authorize',
          'https://platform.claude.com/oauth/authorize',
        ],
        codex: addressesIn('ZUV_WEB_CHATGPT_PAGES') ?? ['https://auth.openai.com/codex/device'],
      },
    },
    updates,
    packaged: isInBundle(application),
    executable: process.execPath,
    version,
  };
}
