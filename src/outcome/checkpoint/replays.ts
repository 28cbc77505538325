import type { ChatMessage } from '../../conversations/records.ts';
import type { DirectiveIntent } from '../../conversations/reply-fields.ts';
import type { ChainDirective } from '../chain.ts';
import { refused } from '../directives/refusals.ts';
import { hasFailed } from '../line-text.ts';
import { overlaps, type Scopes } from '../scopes.ts';

const PERHAPS_DONE = 'perhaps done already, so not repeated';

/** Whether this tells of a directive that was not carried out, because it may have been before. */
export const isPerhapsDone = (told: string) => told.includes(PERHAPS_DONE);

export interface HashedDirective extends ChainDirective {
  hash: string;
}

export interface Replays {
  /**
   * The directives that must not run again, by their hashes: an earlier reply for the same work has carried them out, or
   * may have. What each told then; without a text, nobody knows what came of it.
   */
  replayed: Map<string, string | undefined>;
  /** The names of directives whose earlier outcome nobody knows, also when this reply does not repeat them. */
  unresolved: Set<string>;
}

export interface Work {
  /**
   * The request that the reply answers. One that is applied once more, because its page ended, has that of the first
   * time.
   */
  reqId: string;
  scopes: Scopes;
  /** The hashes of what the open chain of continuations has run. */
  chain: ReadonlySet<string>;
  /** The place in the history from which on everything belongs to this work, whatever its scopes. */
  since: number;
}

/** The scopes of tasks that have a name. One without is never known to be the same. */
const named = (scopes: Scopes) => scopes.filter(({ owner }) => owner);

/** Whether the directive is known to have had no effect. */
const isWithoutEffect = (outcome: string | undefined) => outcome !== undefined && hasFailed(outcome);

export function findReplays(
  directives: readonly HashedDirective[],
  { reqId, scopes, chain, since }: Work,
  history: readonly ChatMessage[],
): Replays {
  const replayed = new Map<string, string | undefined>();
  const unresolved = new Set<string>();
  /** What came of each directive the last time, whatever it was for. */
  const latest = new Map<string, string | undefined>();
  const own = named(scopes);

  function compare(earlier: DirectiveIntent, at: number): void {
    const { names, signatures, settled, deliveryUnconfirmed } = earlier;
    // A turn may have no task of its own.
    const isSameReply = earlier.requestId === reqId;
    const isSameWork = isSameReply || at > since || overlaps(own, named(earlier.scopes));
    if (isSameWork && (deliveryUnconfirmed || (!settled && names.includes('inject')))) unresolved.add('inject');
    for (const { hash, kind } of directives) {
      const launched = signatures?.find((known) => known.hash === hash);
      if (!launched && (signatures || !names.includes(kind))) continue;
      const outcome = settled ? launched?.outcome : undefined;
      latest.set(hash, outcome);
      if (!isSameWork || (isWithoutEffect(outcome) && !isSameReply)) continue;
      // A reply that is applied once more tells what it did the first time.
      replayed.set(hash, isSameReply && settled ? '' : outcome);
      if (!settled) unresolved.add(kind);
    }
  }

  for (const [at, { _directiveIntent: earlier }] of history.entries()) if (earlier) compare(earlier, at);
  for (const { hash } of directives) {
    const outcome = latest.get(hash);
    if (chain.has(hash) && !replayed.has(hash) && !isWithoutEffect(outcome)) replayed.set(hash, outcome);
  }
  return { replayed, unresolved };
}

/** What user and agent are told of a directive that is not carried out again. Nothing for one that has nothing to tell. */
export function toldOfReplay(kind: string, outcome: string | undefined): string | undefined {
  if (outcome === undefined) {
    const refusal = `${PERHAPS_DONE}. Look whether it is, and ask for it again if not`;
    return refused(kind, { refusal, told: 'puede que ya esté hecho. Míralo, y pídemelo otra vez si no lo está.' });
  }
  return outcome && `${outcome} (already done, not repeated)`;
}
