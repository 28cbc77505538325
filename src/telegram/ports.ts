import type { Clock } from '../base/clock.ts';
import type { Api } from '../bridge/api.ts';
import type { ChatHost } from '../conversations/live/host.ts';
import type { Parts } from '../turns/runner/parts.ts';

type Called =
  | 'shareService'
  | 'tgSend'
  | 'tgResolve'
  | 'tgReady'
  | 'tgAck'
  | 'tgOutLoad'
  | 'tgOutSave'
  | 'tgOutQuarantine'
  | 'tgOutUnquarantine'
  | 'onTgIncoming'
  | 'onTgInvalidated'
  | 'onTgChanged';

/** What the phones need of the page. It sees no window. */
export interface PhonePorts {
  api: Pick<Api, Called>;
  clock: Clock;
  /** The manager's chat, once there is one. */
  manager(): ChatHost | undefined;
  queue(): Pick<Parts['queue'], 'sendMessage'>;
  toast(text: string, ms?: number): void;
  /** Shows how many sends there are of which nobody knows whether they arrived. */
  showUncertain(): void;
}
