// The fields of a panel that outcome, cards and manager own.

import type { Cancel } from '../../base/clock.ts';
import type { ChatMessage } from '../records.ts';
import type { Fresh } from './fresh.ts';

/** A card as it was when the turn began. A reply completes it only while all of this still holds. */
export interface FrozenCard {
  /** The live card, compared by identity: a board that was loaded anew has other ones. */
  readonly card: object;
  /** The JSON text of its [title, content]. */
  readonly scope: string;
  readonly executionId: string | null;
  readonly agentConvId: string | null;
  readonly requestId: string | null;
}

/** What a reply has to deliver, and what its directives did. Owner: outcome, unless a field names another. */
export interface OutcomeState {
  /**
   * The turn's tasks, and their cards by id (null for one that is gone). Every start makes both anew,
   * and a turn owns the panel only while they are the very ones that it made.
   */
  _turnTaskUsers?: ChatMessage[];
  _turnTaskCards?: ReadonlyMap<string, FrozenCard | null>;

  /**
   * The identity of each directive of the reply being applied, with its hash, and the hashes that must not run again.
   */
  _directiveHashes?: Map<string, string>;
  _directiveReplay?: Set<string>;
  /** What user and agent are told of those that the reply gives again. */
  _directiveRepeats?: string[];
  /** The names of directives whose earlier attempt has an unknown outcome. */
  _directiveUnresolved?: string[];
  /** The hidden message in the history that tells what they may do; null for a reply that launches nothing new. */
  _directiveNote?: ChatMessage | null;
  /** The canonical JSON of the scopes for which `_contDirs` holds. */
  _directiveScopeKey?: string;
  /** The keys of the directives run so far, this reply's included. */
  _turnDirs?: string[];
  /** turns, manager: those that the open chain of continuations has run. A new task of the user closes it. */
  _contDirs?: string[] | null;

  /** turns: the reply that its agent was sent back to, and why, until another takes its place. The user has not seen it. */
  _sentBack?: { reply: ChatMessage; issue: string } | null;
  /** Names the repair counter while there is no `convId`. */
  _repairKey?: string;
  /** The next push of a long task. */
  _planTimer?: Cancel | null;
  /** The cut task that holds other cards' nudges back (`k`), and when it was first seen (`t`). */
  _cortadaVista?: { k: string; t: number } | null;

  /** The last of the done lines that are being saved; the queue waits for it. turns sets it, too. */
  _lineaEnVuelo?: Promise<unknown> | null;
  /**
   * The key of the chat whose queue waits until its review line is written again. turns, manager and cards set it, too.
   */
  _lineaEspera?: string | null;
}

/**
 * These fields with nothing in them. Whoever reads a chat again finds the lines that it still owes on its cards, so the
 * holds of its queue can go.
 */
export const noOutcome = (): Fresh<OutcomeState> => ({
  _turnTaskUsers: undefined,
  _turnTaskCards: undefined,
  _directiveHashes: undefined,
  _directiveReplay: undefined,
  _directiveRepeats: undefined,
  _directiveUnresolved: undefined,
  _directiveNote: null,
  _directiveScopeKey: undefined,
  _turnDirs: undefined,
  _contDirs: null,
  _sentBack: null,
  _repairKey: undefined,
  _planTimer: null,
  _cortadaVista: null,
  _lineaEnVuelo: null,
  _lineaEspera: null,
});

/** What ties a panel to the cards at work. Owner: cards. */
export interface CardRunState {
  /** How many review lines of each chat are being saved, by its key, whatever chat the panel shows meanwhile. */
  _guardandoLineas?: Map<string, number>;
  /** The request that a card's stop cut: nothing runs it again, but the queue goes on. turns clears it. */
  _corteDeTarjetaReq?: string | null;
  /** Why it was cut. */
  _cardStopReason?: string;
  /** The id of the card that the next message will carry. */
  _pendingKbCard?: string | null;
  /** The token of the card start that has claimed this blank panel. */
  _kbAutoCreate?: object | null;
}

/**
 * These fields with nothing in them. The card of the next message stays: a composer that keeps its words keeps the card
 * that goes with them.
 */
export const noCardRun = (): Fresh<CardRunState, '_guardandoLineas' | '_pendingKbCard'> => ({
  _corteDeTarjetaReq: null,
  _cardStopReason: undefined,
  _kbAutoCreate: null,
});
