// The manager's chat has other names than an agent's, which goes by its conversation id.
import type { ChatKeys } from '../../conversations/live/host.ts';

export const MANAGER_KEYS: ChatKeys = {
  turn: '__zuv_manager__',
  doneLine: 'zuv',
  repairs: 'zuv',
  queue: '__zuv__',
};
