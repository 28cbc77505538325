// Session trouble is remembered per agent: another agent's renewal may be its cause, and the others still need the account.
import type { Clock } from '../../../base/clock.ts';
import { HOUR, MINUTE } from '../../../base/durations.ts';
import { createAgingMap } from '../../aging-map.ts';
import type { Provider } from '../../records.ts';
import type { AccountId } from '../quota/index.ts';
import { conversationKey } from './agent-key.ts';
import { type CredentialCopy, huellaCred } from './credential-views.ts';

export interface AgentMemory {
  /** Has this agent leave the account alone for ten minutes. */
  apartaPorSesion(provider: Provider, account: AccountId, agentKey: string): void;
  apartadasPorSesion(provider: Provider, agentKey: string): Set<string>;

  /** Counts a clear refusal by the provider, and answers the count; undefined without a credential. */
  apuntaCredRechazada(provider: Provider, credential: CredentialCopy | null, chat: string): number | undefined;
  /** Whether it was refused twice in this conversation, last within two hours. Once may be the provider's hiccup. */
  credRechazada(provider: Provider, credential: CredentialCopy | null, chat: string): boolean;

  /** Notes the account that a relay recommends for the agent's continuation. */
  sugiereCuenta(provider: Provider, agentKey: string, account: AccountId): void;
  /** Answers a suggestion once, within ten minutes; otherwise 0. */
  tomaCuentaSugerida(provider: Provider, agentKey: string): number;
}

const SET_ASIDE_MS = 10 * MINUTE;
const SUGGESTED_MS = 10 * MINUTE;
const REJECTED_MS = 2 * HOUR;

const ownerOf = (provider: Provider, key: string) => `${provider}:${conversationKey(key)}`;

export function createAgentMemory(clock: Clock): AgentMemory {
  const _apartadasPorSesion = createAgingMap<{ owner: string; account: string }>(clock, () => SET_ASIDE_MS);
  const _credRechazadas = createAgingMap<number>(clock, () => REJECTED_MS);
  const _cuentaSugerida = createAgingMap<number>(clock, () => SUGGESTED_MS);

  return {
    apartaPorSesion(provider, account, agentKey) {
      const owner = ownerOf(provider, agentKey);
      if (Number(account)) _apartadasPorSesion.set(`${owner}:${account}`, { owner, account: String(account) });
    },

    apartadasPorSesion(provider, agentKey) {
      const own = _apartadasPorSesion.values().filter(({ owner }) => owner === ownerOf(provider, agentKey));
      return new Set(own.map(({ account }) => account));
    },

    apuntaCredRechazada(provider, credential, chat) {
      if (!credential) return undefined;
      const key = `${ownerOf(provider, chat)}:${huellaCred(credential)}`;
      const count = (_credRechazadas.get(key) ?? 0) + 1;
      _credRechazadas.set(key, count);
      return count;
    },

    credRechazada(provider, credential, chat) {
      return (_credRechazadas.get(`${ownerOf(provider, chat)}:${huellaCred(credential)}`) ?? 0) >= 2;
    },

    sugiereCuenta(provider, agentKey, account) {
      if (Number(account)) _cuentaSugerida.set(ownerOf(provider, agentKey), Number(account));
    },

    tomaCuentaSugerida(provider, agentKey) {
      const owner = ownerOf(provider, agentKey);
      const account = _cuentaSugerida.get(owner) ?? 0;
      _cuentaSugerida.delete(owner);
      return account;
    },
  };
}
