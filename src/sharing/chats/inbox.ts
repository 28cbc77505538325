// Chats that somebody shares with this user become chats of his own, each once.
import { timedId } from '../../base/ids.ts';
import { createRounds, heard } from '../answers.ts';
import { readChat, readInbox } from '../received.ts';
import type { ChatShareRecord } from '../records.ts';
import { takenIn } from './merge.ts';
import { noticeOfOthers } from './notices.ts';
import type { PassPorts } from './ports.ts';
import { hasRoom, unansweredWith } from './room.ts';

const NO_TITLE = 'Chat compartido';
const NO_ROOM = '⚠ Te han compartido un chat, pero no queda sitio para apuntarlo. Borra chats que no necesites.';
const TOO_MANY =
  '⚠ Te han compartido más chats de los que caben sin contestar. Borra los que no quieras, o escribe en ellos, y llegarán los demás.';

export function createInbox({ api, book, chats, clock, repaint, tell }: PassPorts) {
  const eachInTurn = createRounds();
  /** Why the last chat found no room. */
  let told = '';

  // A text is told again only after another one or after a chat has arrived, which empties `told`.
  // So a share that finds no room at check after check gives one notice.
  function tellOfRoom(text: string): void {
    if (text !== told) tell(text);
    told = text;
  }

  // The order lets a broken arrival be taken up again: the record is stored with `arriving`, then
  // the chat, then the mark goes, and the service is told last. If that last call fails, the next
  // check finds the chat here and only acknowledges it.
  async function receive(shareId: string, convId: string, account: string): Promise<void> {
    if (!hasRoom({ book, chats })) return tellOfRoom(TOO_MANY);
    const answer = await heard(api.shareGet(shareId));
    if (!answer.ok) return;
    const { title, messages, members = [], rev, ctx } = readChat(answer);
    const now = clock.now();
    const chat = { id: convId, title: title || NO_TITLE, titleCustom: true, updatedAt: now, folder: null };
    // `seenTitle` keeps the title as it came, even when empty, while `ownTitle` keeps the one used
    // here. So the exchange does not take NO_TITLE for a renaming by the user and send it.
    const record: ChatShareRecord = {
      shareId,
      members,
      rev: rev || 1,
      owner: false,
      account,
      at: now,
      seenTitle: title,
      ownTitle: chat.title,
      ownerCtx: ctx,
      unanswered: unansweredWith(messages),
      arriving: true,
    };
    // The record first: without one, a chat that was stored would be taken in a second time.
    if (!book.set(convId, record)) return tellOfRoom(NO_ROOM);
    // With 0 in place of the present, a message that came without a time does not pass for one
    // said just now.
    const history = [...messages.map((message) => takenIn(message, 0)), ...noticeOfOthers(record, clock)];
    // On failure the record stays with its `arriving` mark, and the share unacknowledged, so a
    // later check can try again under the same id.
    if (!(await chats.add({ ...chat, sharedClone: true }, history))) return;
    told = '';
    delete record.arriving;
    book.save();
    repaint();
    tell(`Te han compartido un agente: ${chat.title}`);
    await heard(api.shareAck(shareId));
  }

  return async function checkInbox(account: string): Promise<void> {
    const inbox = await heard(api.shareInbox());
    if (!inbox.ok) return;
    await eachInTurn(readInbox(inbox), String, async (shareId) => {
      const [convId, record] = book.all().find(([, shared]) => shared.shareId === shareId) ?? [];
      const isHere = convId !== undefined && chats.titleOf(convId) !== undefined;
      // The user has deleted his copy.
      if (convId && !isHere && !record?.arriving) book.end(convId);
      // A share that is already here or has been ended is acknowledged without being fetched. An
      // interrupted arrival goes on under the id in its record; only an unknown share gets a new
      // one.
      if (isHere || book.isEnded(shareId)) await heard(api.shareAck(shareId));
      else await receive(shareId, convId ?? timedId(clock, 'c', 6), account);
    });
  };
}
