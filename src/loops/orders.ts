import type { ChatHost } from '../conversations/live/host.ts';
import type { Directive } from '../outcome/reply-outcome.ts';
import type { LoopList } from './parts.ts';

export interface OrdersWorld {
  readonly list: LoopList;
  /** The scope of the chat's loops: the folder of a workspace, or null for the global ones. */
  scopeOf(host: ChatHost): string | null;
}

/** What a reply may order of loops. */
export const createLoopOrders = (_world: OrdersWorld): Directive[] => [];
