// Whether the accounts service is used, and with which key. The file is read anew at every use.
import { dirname, join } from 'node:path';
import { attempt } from '../../../base/answer.ts';
import { type Fields, isRecord, numberOf, parseJson } from '../../../base/json.ts';
import { flushFolder } from '../../../base/main/flush.ts';
import { statusOf } from '../../../base/main/status.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { Secrets } from '../../../vault/main/index.ts';
import type { SubscriptionsSafeState } from '../../records.ts';
import { validateApiKey } from './key.ts';

export interface SubscriptionsState {
  enabled: boolean;
  /** Empty for none. */
  key: string;
  /** When a key was last accepted, in milliseconds; 0 for never. */
  connectedAt: number;
}

/** The copy of the key in the macOS keychain, for turns that run in the cloud. Only the local platform has one. */
export interface KeyMirror {
  /** Makes the copy stop counting as current. Throws when it cannot. */
  invalida(): void;
  /** Brings the copy in line with the settings. */
  clave(state: SubscriptionsState): void;
}

export interface ServiceSettings {
  /** Reads the settings. Never throws: a file that cannot be read holds no key. */
  loadSubscriptionsState(): SubscriptionsState;
  /** The key while the service is on, else empty. */
  activeKey(): string;
  subscriptionsSafeState(): SubscriptionsSafeState;
  /** Replaces the file, whatever it holds, and answers what was written. Throws with the old settings in force. */
  saveSubscriptionsState(state: SubscriptionsState): SubscriptionsState;
  /** Switches the service, and keeps the key. Hence it throws, and writes nothing, when the file cannot be read. */
  setEnabled(enabled: boolean): void;
}

interface SettingsPorts {
  secrets: Pick<Secrets, 'readEncStore' | 'writeEncStore'>;
  mirror: KeyMirror;
}

function normalState({ enabled, key, connectedAt }: Fields | SubscriptionsState): SubscriptionsState {
  return { enabled: enabled !== false, key: key ? validateApiKey(key) : '', connectedAt: numberOf(connectedAt) };
}

export function createServiceSettings(
  { services, profile, modes }: MainContext,
  ports: SettingsPorts,
): ServiceSettings {
  const { fs } = services;
  const file = join(profile, 'subscriptions-api.enc');

  function read(): SubscriptionsState {
    const stored = statusOf(fs, file) ? parseJson(ports.secrets.readEncStore(file)) : {};
    if (!isRecord(stored)) throw new Error('The settings of the accounts service are damaged');
    return normalState(stored);
  }

  const loadSubscriptionsState = () => attempt(read) ?? normalState({});

  function saveSubscriptionsState(given: SubscriptionsState): SubscriptionsState {
    const state = normalState(given);
    const draft = `${file}.tmp`;
    ports.secrets.writeEncStore(draft, JSON.stringify(state));
    // Before the new key is in force: after a crash, the old one must not pass for current.
    if (modes.ZUV_LOCAL) ports.mirror.invalida();
    fs.renameSync(draft, file);
    flushFolder(services, dirname(file));
    if (modes.ZUV_LOCAL) attempt(() => ports.mirror.clave(state));
    return state;
  }

  return {
    loadSubscriptionsState,
    saveSubscriptionsState,
    activeKey() {
      const { enabled, key } = loadSubscriptionsState();
      return enabled ? key : '';
    },
    subscriptionsSafeState() {
      const { enabled, key, connectedAt } = loadSubscriptionsState();
      return { enabled, configured: key !== '', connectedAt };
    },
    setEnabled: (enabled) => void saveSubscriptionsState({ ...read(), enabled }),
  };
}
