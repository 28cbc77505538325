// A key to the accounts service that the user once wrote into a card of the board goes into the encrypted settings, and
// leaves the board.
import { attemptAsync } from '../../../base/answer.ts';
import type { Clock } from '../../../base/clock.ts';
import { textOf } from '../../../base/json.ts';
import type { BoardSession } from '../../../board/session/index.ts';
import type { Api } from '../../../bridge/api.ts';
import { redactSubscriptionKeys } from '../../catalog/account-texts.ts';
import { waits } from '../../waits.ts';

export interface KeyMovePorts {
  api: Pick<Api, 'subscriptionsSetKey'>;
  clock: Clock;
  board: Pick<BoardSession, 'live' | 'state' | 'kbWriteNow'>;
  /** The settings have a key now. */
  onMoved(): void;
}

const CARD_TITLE = 'instrucciones';
const KEY = /\bzuv_[\w-]{20,}\b/;

/** Makes the function that moves the key. It acts once; after a failure, its next call tries again. */
export function createKeyMove({ api, clock, board, onMoved }: KeyMovePorts): () => void {
  let _subscriptionMigrationTried = false;

  const findCard = () =>
    board.live.KB.boards
      .flatMap(({ cards }) => Object.values(cards))
      .find(({ title }) => textOf(title).trim().toLowerCase() === CARD_TITLE);

  const keyIn = (card = findCard()) => KEY.exec(card?.content ?? '')?.[0];

  /** Takes the key out of the card, and out of each undo step. What else was just changed keeps a step of its own. */
  function redact(): void {
    const { state } = board;
    if (state._kbWriteT) board.kbWriteNow();
    state.kbUndo = state.kbUndo.map(redactSubscriptionKeys);
    const card = findCard();
    if (!card || !keyIn(card)) return;
    card.content = redactSubscriptionKeys(card.content);
    card.updatedAt = clock.now();
  }

  /** Erases the key again and again: the disk may refuse the board, or answer with another one that still holds it. */
  function eraseFromBoard(): void {
    redact();
    const isWritten = board.kbWriteNow('purge', true).ok && !keyIn();
    if (isWritten) onMoved();
    else clock.after(waits.keyOnBoard, eraseFromBoard);
  }

  async function move(): Promise<void> {
    const key = keyIn();
    if (!key) return;
    const answer = await attemptAsync(() => api.subscriptionsSetKey(key));
    if (answer?.ok) eraseFromBoard();
    else _subscriptionMigrationTried = false;
  }

  return () => {
    if (_subscriptionMigrationTried) return;
    _subscriptionMigrationTried = true;
    void move();
  };
}
