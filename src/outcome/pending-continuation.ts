// What a cut reply has already done, kept so that its continuation does not do it again after a restart.
import type { ChatHost } from '../conversations/live/host.ts';
import { chainKey } from './chain.ts';

const ACTS_MAX = 24;
const ACT_LENGTH_MAX = 200;
const DIRS_MAX = 60;

/** The latest actions, each once. One that comes back moves to the end. */
function mergedActs(before: readonly string[], actions: readonly string[]): string[] {
  const fresh = new Set(actions.map((action) => action.slice(0, ACT_LENGTH_MAX)));
  return [...before.filter((action) => !fresh.has(action)), ...fresh].slice(-ACTS_MAX);
}

/**
 * Adds to what the chat's earlier cuts have left. Without `keys` those of the directives stay as they are. Only hashes
 * are kept, whatever comes in: the identity of a directive may hold a credential.
 */
export function addToContinuation(host: ChatHost, actions: readonly string[], keys?: readonly string[] | null): void {
  const { acts = [], dirs = [] } = host.pendingContinuation() ?? {};
  host.setPendingContinuation({
    acts: mergedActs(acts, actions),
    dirs: (keys?.length ? keys : dirs).slice(-DIRS_MAX).map(chainKey),
  });
}
