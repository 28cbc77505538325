// The hidden message that tells, before a reply's directives run, what they may do, and afterwards what they did.
// It is stored and sent to the agent, so it holds names and hashes alone: payloads carry credentials.
import type { ChatMessage } from '../../conversations/records.ts';
import type { DeliveryScope } from '../../conversations/reply-fields.ts';
import type { Outcomes } from '../directives/outcomes.ts';
import { isUnconfirmed, listed } from '../line-text.ts';
import type { HashedDirective } from './replays.ts';

const FAILED = /^\s*⚠/;

const mayLaunch = (names: readonly string[]) =>
  `[APP EXECUTION CHECKPOINT: this request may launch these app directives: ${names.join(', ')}. This is not a ` +
  'completion claim. If interrupted, inspect their results before retrying; matching uncertain attempts cannot be ' +
  'replayed automatically.]';

interface Intent {
  reqId: string;
  ts: number;
  scopes: DeliveryScope[];
  /** At least one, each with a hash of its own. */
  directives: readonly HashedDirective[];
  /** What the agent's program did. */
  toolActions: readonly string[];
}

export function checkpointNote({ reqId, ts, scopes, directives, toolActions }: Intent): ChatMessage {
  const names = [...new Set(directives.map(({ kind }) => kind))];
  const pending = names.map((name) => `App directive ${name}: outcome requires verification before replay`);
  return {
    role: 'assistant',
    content: mayLaunch(names),
    ts,
    _qid: `intent:${reqId}:${crypto.randomUUID()}`,
    _hidden: true,
    _unsafe: true,
    safeToReplay: false,
    toolActions: [...toolActions, ...pending],
    _directiveIntent: {
      requestId: reqId,
      scopes,
      names,
      signatures: directives.map(({ hash, kind }) => ({ hash, kind })),
    },
  };
}

interface Ran {
  outcomes?: Outcomes;
  /** All that the directives have told. */
  done: readonly string[];
  toolActions: readonly string[];
}

/** Writes the outcomes into the note. True when a delivery into the manager's chat could not be confirmed. */
export function settleNote(note: ChatMessage, { outcomes, done, toolActions }: Ran): boolean {
  const unconfirmed = done.filter(isUnconfirmed);
  const failed = done.filter((action) => FAILED.test(action) && !isUnconfirmed(action));
  const confirmed = done.filter((action) => !FAILED.test(action));
  const deliveryUnconfirmed = unconfirmed.length > 0;
  for (const signature of note._directiveIntent?.signatures ?? []) {
    const outcome = outcomes?.get(signature.hash);
    if (outcome !== undefined) signature.outcome = outcome;
  }
  Object.assign(note._directiveIntent ?? {}, { settled: true, deliveryUnconfirmed });
  Object.assign(note, {
    content:
      `[APP EXECUTION OUTCOMES: confirmed changes: ${listed(confirmed)}. Attempted but failed: ${listed(failed)}. ` +
      `Delivery outcome unconfirmed: ${listed(unconfirmed)}. Claim no failed or unconfirmed operation ` +
      'completed. What failed may be tried again, unless it may be done all the same. Repeat nothing else.]',
    toolActions: [...toolActions],
    appActions: [...done],
  });
  return deliveryUnconfirmed;
}
