import type { Accounts } from '../../../accounts/main/index.ts';
import type { Agents } from '../../../agents/main/index.ts';
import type { ChatMessage, HistoryChanges } from '../../../conversations/records.ts';
import type { RelojDeTurnos } from '../../worked-time.ts';
import type { Setting } from '../setting.ts';
import type { Road } from '../turn.ts';

/**
 * The connector to the user's Mac. What a turn's agent ordered there ends with the turn. Only the connector knows what
 * an owner is.
 */
export interface MacConnector<Owner = unknown> {
  macRecuerda(reqId: string, convId: string): void;
  /** Whether the reason is one of the user's own stops. */
  isOwnersStop(reason: string): boolean;
  /** The owners of the live processes of the request and its sub-turns. */
  macDuenos(reqId: string): Owner[];
  macCancela(owners: Owner[], reqId: string): void | Promise<void>;
}

export interface EntryPorts {
  /** Runs the turn. Called inside its scope. */
  cuerpoDelTurno: Road;
  reloj: Pick<RelojDeTurnos, 'trabajo' | 'olvida'>;
  setting: Pick<Setting, 'project'>;
  /** Whether the folder lies in a workspace that a purge has closed. Throws when it cannot tell. */
  wsPurgadaContiene(cwd: string): boolean;
  /** The chat was deleted in this process. */
  isDead(convId: string): boolean;
  mac: MacConnector;
  /**
   * All messages of a stored chat, of which the page tells only what has changed. Nothing when it has to send them all.
   */
  messagesSince(convId: string, changes: HistoryChanges): ChatMessage[] | undefined;
  /** Drops the Grok provider that was kept for this folder of credentials, if there is one. */
  forgetGrokProvider(folder: string): void;

  signIn: Pick<Accounts['signIn'], 'isLoggedIn' | 'hasSession' | 'refreshAuthInfo'>;
  settings: Pick<Accounts['settings'], 'activeKey'>;
  leases: Pick<Accounts['leases'], 'inTurn'>;
  latency: Pick<Agents['latency'], 'marca'>;
  slots: Pick<Agents['slots'], 'releaseEarlyEntry'>;
  continuation: Pick<
    Agents['continuation'],
    'reanudaTrasReinicio' | 'resumeEntry' | 'forgetRequest' | 'forgetSession' | 'replyStored' | 'codexThreads'
  >;
}
