// The sign-in file of the Grok CLI. Its entries are named after where their key comes from.
import type { GrokStatus } from '../../../../../accounts/records.ts';
import { attempt } from '../../../../../base/answer.ts';
import { isRecord, parseJson, recordOf, textOf } from '../../../../../base/json.ts';
import { statusOf } from '../../../../../base/main/status.ts';
import { PRIVATE } from '../../../../../base/main/write.ts';
import { makePrivateWay } from '../binary/private-files.ts';
import type { GrokHome, GrokPorts, PrivateFiles } from '../parts.ts';

export type AuthState = Omit<GrokStatus, 'installed'>;

export interface AuthStore {
  /** The sign-in in the file. One that cannot be read, or that others can read, holds none. */
  read(): AuthState;
  /** Replaces the file, whatever it holds. */
  write(store: unknown): void;
  /**
   * Makes the file private after the CLI has written it: the CLI leaves an old file's mode, and a copy of the home
   * folder may have lost that.
   */
  makePrivate(): void;
  remove(): void;
}

const API_KEY = 'xai::api_key';
const MODES: unknown[] = ['oidc', 'api_key'];
const SIGNED_OUT: AuthState = { loggedIn: false, email: '', userId: '', authMode: '' };

/** Whether the entry comes from a sign-in in the browser: the address of xAI's service, alone or with an id. */
const isBrowserEntry = (name: string, xaiAuth: string) =>
  name.startsWith(xaiAuth) && /^(::[a-z\d-]+)?$/i.test(name.slice(xaiAuth.length));

/** The sign-in in the CLI's file. The first entry that counts decides. */
export function parseAuthStore(store: unknown, xaiAuth: string): AuthState {
  const entries = Object.entries(recordOf(store));
  const named = entries.filter(([name]) => name === API_KEY || isBrowserEntry(name, xaiAuth));
  const entry = named
    .map(([, value]) => recordOf(value))
    .find(({ auth_mode, key }) => MODES.includes(auth_mode) && textOf(key).trim() !== '');
  if (!entry) return SIGNED_OUT;
  const authMode = entry.auth_mode as AuthState['authMode'];
  return { loggedIn: true, email: textOf(entry.email), userId: textOf(entry.user_id), authMode };
}

export function storeOfApiKey(key: string, now: number): unknown {
  return {
    [API_KEY]: {
      key,
      auth_mode: 'api_key',
      create_time: new Date(now).toISOString(),
      user_id: '',
      email: null,
      team_blocked_reasons: [],
      coding_data_retention_opt_out: true,
    },
  };
}

export function createAuthStore(
  { fs, endpoints }: GrokPorts['services'],
  home: GrokHome,
  files: PrivateFiles,
): AuthStore {
  const { authFile, grokHome } = home;

  return {
    read() {
      const text = attempt(() => (files._safeExistingDir(grokHome) ? files.readPrivateFile(authFile).toString() : ''));
      return parseAuthStore(parseJson(text), endpoints.xaiAuth);
    },
    write(store) {
      makePrivateWay(fs, files, grokHome);
      files._writePrivateFile(authFile, JSON.stringify(store, null, 2));
    },
    makePrivate() {
      if (statusOf(fs, authFile)?.isFile()) fs.chmodSync(authFile, PRIVATE);
    },
    remove: () => fs.rmSync(authFile, { force: true }),
  };
}

/** The sign-in file of a leased account, which comes as text or as a JSON value. Throws for anything else. */
export function leasedStore(contents: unknown): unknown {
  const store = typeof contents === 'string' ? parseJson(contents) : contents;
  if (!isRecord(store)) throw new Error('grok_subscription_credential_incomplete');
  return store;
}
