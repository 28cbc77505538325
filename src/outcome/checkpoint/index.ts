// What a reply may launch is on disk before any of it runs, so that nothing is launched twice, whatever happens between.
import { _stableJson } from '../../agents/directives.ts';
import { attemptAsync } from '../../base/answer.ts';
import type { Clock } from '../../base/clock.ts';
import { sha256OfText } from '../../base/sha256.ts';
import type { KeyValueStorage } from '../../base/storage.ts';
import type { LiveChat } from '../../conversations/live/chat.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { DeliveryScope } from '../../conversations/reply-fields.ts';
import { chainDirectives, chainKey } from '../chain.ts';
import { limpiaColaAbierta } from '../marks.ts';
import type { OutcomeParts } from '../ports.ts';
import { deliveryScopes, type Scopes } from '../scopes.ts';
import { stopWithRecord, terminalTurnMessage } from '../terminal.ts';
import type { ChatTurn, TurnEffects } from '../turn.ts';
import { visible } from '../visible.ts';
import { findReplays, type HashedDirective } from './replays.ts';

// The hidden message that tells, before a reply's directives run, what they may do, and afterwards what they did.
// It is stored and sent to the agent, so it holds names and hashes alone: payloads carry credentials.

const UNCONFIRMED = /^\s*⚠ ZUV delivery unconfirmed:/;
const FAILED = /^\s*⚠/;

const mayLaunch = (names: readonly string[]) =>
  `[APP EXECUTION CHECKPOINT: this request may launch these app directives: ${names.join(', ')}. This is not a ` +
  'completion claim. If interrupted, inspect their results before retrying; matching uncertain attempts cannot be ' +
  'replayed automatically.]';

const listed = (actions: readonly string[]) => actions.join('; ') || 'none';

interface Intent {
  reqId: string;
  ts: number;
  scopes: DeliveryScope[];
  /** At least one, each with a hash of its own. */
  directives: readonly HashedDirective[];
  /** What the agent's program did. */
  toolActions: readonly string[];
}

function checkpointNote({ reqId, ts, scopes, directives, toolActions }: Intent): ChatMessage {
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

/** Writes the outcomes into the note. True when a delivery into the manager's chat could not be confirmed. */
function settleNote(note: ChatMessage, done: readonly string[], toolActions: readonly string[]): boolean {
  const unconfirmed = done.filter((action) => UNCONFIRMED.test(action));
  const failed = done.filter((action) => FAILED.test(action) && !UNCONFIRMED.test(action));
  const confirmed = done.filter((action) => !FAILED.test(action));
  const deliveryUnconfirmed = unconfirmed.length > 0;
  Object.assign(note._directiveIntent ?? {}, { settled: true, deliveryUnconfirmed });
  Object.assign(note, {
    content:
      `[APP EXECUTION OUTCOMES: confirmed changes: ${listed(confirmed)}. Attempted but failed: ${listed(failed)}. ` +
      `Delivery outcome unconfirmed: ${listed(unconfirmed)}. Do not replay these attempts or claim failed or ` +
      'unconfirmed operations completed.]',
    toolActions: [...toolActions],
    appActions: [...done],
  });
  return deliveryUnconfirmed;
}

const NOT_STORED =
  'No se pudo guardar el registro de ejecución. Las directivas de la aplicación siguen pendientes; el turno está detenido.';

export interface CheckpointPorts {
  clock: Clock;
  storage: KeyValueStorage;
}

export interface Checkpoints {
  /** Before the directives of `reply` run. False: the turn ends now. */
  preserveDirectiveIntent(turn: ChatTurn, reply: string, answer: TurnEffects): Promise<boolean>;
  /** After they have run: `done` is what they did. False: the turn ends now. */
  settleDirectiveIntent(
    turn: ChatTurn,
    done: readonly string[],
    answer: TurnEffects & { text: string },
  ): Promise<boolean>;
}

/** A chain counts for the work that it was begun with. */
function takeChain(panel: LiveChat, scopes: Scopes): Set<string> {
  const { _directiveScopeKey: before, _contDirs } = panel;
  const key = _stableJson(scopes);
  panel._directiveScopeKey = key;
  return new Set(before === undefined || before === key ? _contDirs?.map(chainKey) : []);
}

/** A reply that is applied once more, because its page ended, keeps what it did the first time. */
function doneBefore(history: readonly ChatMessage[], reqId: string): readonly string[] {
  const isOutcome = ({ _directiveIntent: intent }: ChatMessage) => intent?.settled && intent.requestId === reqId;
  return history.findLast(isOutcome)?.appActions ?? [];
}

export function createCheckpoints(ports: CheckpointPorts, parts: OutcomeParts): Checkpoints {
  const { clock } = ports;

  /** `more`: what the message tells beside the reply. */
  function stop({ host }: ChatTurn, reply: string, answer: TurnEffects, more: Partial<ChatMessage>): void {
    const content = [limpiaColaAbierta(visible(reply)), NOT_STORED].filter(Boolean).join('\n\n');
    const ending = { ...answer, error: 'execution checkpoint failed', safeToReplay: false };
    const message = terminalTurnMessage(host.history(), ending, content, clock.now());
    stopWithRecord(ports, parts, host, { ...message, ...more });
  }

  /** True when the turn may go on. */
  async function store(turn: ChatTurn, note: ChatMessage, refused: () => void): Promise<boolean> {
    const trySave = () => attemptAsync(() => turn.host.saveProven({ tasks: true, messages: [note] }));
    // A program that holds or replaces the file does so for a moment.
    const isStored = (await trySave()) || (turn.owns() && (await trySave()));
    if (!turn.owns()) return false;
    if (!isStored) refused();
    return Boolean(isStored);
  }

  return {
    async preserveDirectiveIntent(turn, reply, answer) {
      if (!turn.owns()) return false;
      const { host, reqId, actions } = turn;
      const { panel } = host;
      const history = host.history();
      const scopes = deliveryScopes(panel._turnTaskUsers, panel._turnTaskCards);
      const directives = chainDirectives(reply).map((one) => ({ ...one, hash: sha256OfText(one.identity) }));
      const work = { reqId, scopes, chain: takeChain(panel, scopes) };
      const { replayed, unresolved } = findReplays(directives, work, history);
      const fresh = new Map(directives.filter(({ hash }) => !replayed.has(hash)).map((one) => [one.hash, one]));
      Object.assign(panel, {
        _directiveHashes: new Map(directives.map(({ identity, hash }) => [identity, hash])),
        _directiveReplay: replayed,
        _directiveUnresolved: [...unresolved],
        _directiveNote: null,
      });
      actions.push(...doneBefore(history, reqId));
      if (fresh.size === 0) return true;

      const toolActions = answer.actions ?? [];
      const note = checkpointNote({ reqId, ts: clock.now(), scopes, directives: [...fresh.values()], toolActions });
      panel._directiveNote = note;
      history.push(note);
      return store(turn, note, () => {
        // Nothing has run, so the agent may ask for it again.
        history.splice(history.indexOf(note), 1);
        stop(turn, reply, answer, { _qid: `${note._qid}:failed` });
      });
    },

    async settleDirectiveIntent(turn, done, answer) {
      if (!turn.owns()) return false;
      const { panel } = turn.host;
      const { _directiveNote: note } = panel;
      if (!note) return true;
      if (settleNote(note, done, answer.actions ?? [])) panel._directiveUnresolved?.push('inject');
      return store(turn, note, () =>
        stop(turn, answer.text, answer, { _qid: `${note._qid}:failed`, appActions: [...done] }),
      );
    },
  };
}
