import type { ChatMessage } from '../../conversations/records.ts';
import type { DirectiveIntent } from '../../conversations/reply-fields.ts';
import type { ChainDirective } from '../chain.ts';
import { overlaps, type Scopes } from '../scopes.ts';

export interface HashedDirective extends ChainDirective {
  hash: string;
}

export interface Replays {
  /** The hashes of the directives that an earlier reply for the same work has launched: they must not run again. */
  replayed: Set<string>;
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
}

/** The scopes of tasks that have a name. One without is never known to be the same. */
const named = (scopes: Scopes) => scopes.filter(({ owner }) => owner);

export function findReplays(
  directives: readonly HashedDirective[],
  { reqId, scopes, chain }: Work,
  history: readonly ChatMessage[],
): Replays {
  const replayed = new Set(directives.map(({ hash }) => hash).filter((hash) => chain.has(hash)));
  const unresolved = new Set<string>();
  const own = named(scopes);

  function compare({ names, signatures, settled, deliveryUnconfirmed }: DirectiveIntent): void {
    if (deliveryUnconfirmed || (!settled && names.includes('inject'))) unresolved.add('inject');
    for (const { hash, kind } of directives) {
      const isLaunched = signatures ? signatures.some((known) => known.hash === hash) : names.includes(kind);
      if (!isLaunched) continue;
      replayed.add(hash);
      if (!settled) unresolved.add(kind);
    }
  }

  for (const { _directiveIntent: earlier } of history) {
    if (!earlier) continue;
    // A turn may have no task of its own: a "continue" when nothing is left.
    if (earlier.requestId === reqId || overlaps(own, named(earlier.scopes))) compare(earlier);
  }
  return { replayed, unresolved };
}
