// What a reply may launch is on disk before any of it runs, so that nothing is launched twice, whatever happens between.

import { _stableJson } from '../../agents/directives.ts';
import { attemptAsync } from '../../base/answer.ts';
import type { Clock } from '../../base/clock.ts';
import { sha256OfText } from '../../base/sha256.ts';
import type { KeyValueStorage } from '../../base/storage.ts';
import type { LiveChat } from '../../conversations/live/chat.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { chainDirectives, chainKey } from '../chain.ts';
import { limpiaColaAbierta } from '../marks.ts';
import type { OutcomeParts } from '../ports.ts';
import type { ReplyTurn } from '../reply-outcome.ts';
import { deliveryScopes, type Scopes } from '../scopes.ts';
import { stopWithRecord, terminalTurnMessage } from '../terminal.ts';
import type { ChatTurn, TurnEffects } from '../turn.ts';
import { visible } from '../visible.ts';
import { checkpointNote, settleNote } from './note.ts';
import { findReplays, toldOfReplay } from './replays.ts';
import { continuedFrom } from './same-work.ts';

const NOT_STORED = 'No se pudo guardar el registro de ejecución.';
const NOTHING_RAN = `${NOT_STORED} Las directivas de la aplicación siguen pendientes; el turno está detenido.`;
const ALL_RAN = `${NOT_STORED} Lo que la aplicación ya ha hecho consta aquí abajo: no lo pidas de nuevo. El turno está detenido.`;

export interface CheckpointPorts {
  clock: Clock;
  storage: KeyValueStorage;
}

export interface Checkpoints {
  /** Stores what the directives of `reply` may do, before any of them runs. False: the turn ends now. */
  preserveDirectiveIntent(turn: ChatTurn, reply: string, answer: TurnEffects): Promise<boolean>;
  /** Stores what they did, `done`, once they have run. False: the turn ends now. */
  settleDirectiveIntent(
    turn: ChatTurn & Pick<ReplyTurn, 'outcomes'>,
    done: readonly string[],
    answer: TurnEffects & { text: string },
  ): Promise<boolean>;
}

/** What the open chain of continuations has run. A chain counts only for the work that it was begun with. */
function takeChain(panel: LiveChat, scopes: Scopes): Set<string> {
  const { _directiveScopeKey: before, _contDirs } = panel;
  const key = _stableJson(scopes);
  panel._directiveScopeKey = key;
  return new Set(before === undefined || before === key ? _contDirs?.map(chainKey) : []);
}

/** What this reply did the first time, when it is applied once more because its page ended. */
function doneBefore(history: readonly ChatMessage[], reqId: string): readonly string[] {
  const isOutcome = ({ _directiveIntent: intent }: ChatMessage) => intent?.settled && intent.requestId === reqId;
  return history.findLast(isOutcome)?.appActions ?? [];
}

export function createCheckpoints(ports: CheckpointPorts, parts: OutcomeParts): Checkpoints {
  const { clock } = ports;

  /** Ends a turn whose record could not be stored, which `why` tells. `more`: what the message has beside that. */
  function stop(
    { host }: ChatTurn,
    [reply, why]: [string, string],
    answer: TurnEffects,
    more: Partial<ChatMessage>,
  ): void {
    const content = [limpiaColaAbierta(visible(reply)), why].filter(Boolean).join('\n\n');
    const ending = { ...answer, error: 'execution checkpoint failed', safeToReplay: false };
    const message = terminalTurnMessage(host.history(), ending, content, clock.now());
    stopWithRecord(ports, parts, host, { ...message, ...more });
  }

  /** Stores the record. True when the turn may go on. */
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
      const { _turnTaskUsers: tasks = [] } = panel;
      const work = {
        reqId,
        scopes,
        chain: takeChain(panel, scopes),
        since: continuedFrom(history, tasks),
      };
      const { replayed, unresolved } = findReplays(directives, work, history);
      const fresh = new Map(directives.filter(({ hash }) => !replayed.has(hash)).map((one) => [one.hash, one]));
      const repeats = directives.flatMap(({ hash, kind }) =>
        replayed.has(hash) ? toldOfReplay(kind, replayed.get(hash)) || [] : [],
      );
      Object.assign(panel, {
        _directiveHashes: new Map(directives.map(({ identity, hash }) => [identity, hash])),
        _directiveReplay: new Set(replayed.keys()),
        _directiveRepeats: [...new Set(repeats)],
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
        stop(turn, [reply, NOTHING_RAN], answer, { _qid: `${note._qid}:failed` });
      });
    },

    async settleDirectiveIntent(turn, done, answer) {
      if (!turn.owns()) return false;
      const { panel } = turn.host;
      const { _directiveNote: note } = panel;
      if (!note) return true;
      if (settleNote(note, { outcomes: turn.outcomes, done, toolActions: answer.actions ?? [] }))
        panel._directiveUnresolved?.push('inject');
      return store(turn, note, () =>
        stop(turn, [answer.text, ALL_RAN], answer, {
          _qid: `${note._qid}:failed`,
          appActions: [...done, ...(panel._directiveRepeats ?? [])],
        }),
      );
    },
  };
}
