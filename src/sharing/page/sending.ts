// A chat goes to one more person, alone or with its workspace.
import { type Answer, attemptAsync, messageOf } from '../../base/answer.ts';
import { textOf } from '../../base/json.ts';
import { titleOf } from '../../conversations/actions/listing.ts';
import { convOf } from '../../conversations/page/index.ts';
import type { ConversationIndexEntry } from '../../conversations/records.ts';
import { isSameAddress } from '../addresses.ts';
import type { ShareServiceState } from '../channels.ts';
import { takeOut } from '../chats/choice.ts';
import { bothAllow, contextOf, NOTHING_ALONG } from '../chats/owner-context.ts';
import { readName, readTitle } from '../received.ts';
import type { Along, ChatShareRecord } from '../records.ts';
import { hidePaths, ownWordsOf, shareableOf } from './chats.ts';
import { shareElsewhere } from './marks.ts';
import { outside } from './outside.ts';
import { forgetAttempt, isUncertain, noteAttempt, takeBack } from './unconfirmed.ts';

export interface Sending {
  chat: ConversationIndexEntry;
  /** The folder whose prompt goes along. */
  srcFolder: string | null;
  /** What the user lets go along. Absent where he was not asked, as the chat is shared already. */
  along?: Along;
  /** Stands before the title on the other side. */
  workspace?: string;
  email: string;
  service: ShareServiceState;
}

/** `to`: the other person's address as the service knows it. */
export type Sent = Answer<{ to: string }>;

const refused = (error: string) => ({ ok: false as const, error });

const NO_TITLE = 'Chat';

/**
 * Adds the person to the share that the chat has, and whose words go along with it. Nothing when it has none, or the
 * service no longer knows it.
 */
async function join({ chat, srcFolder, along, email, service }: Sending): Promise<Sent | undefined> {
  const { api, book } = outside;
  const known = book.of(chat.id);
  const shared = known ?? shareElsewhere(chat.id);
  if (!shared) return undefined;
  const { shareId, account, owner } = shared;
  // To another account the service denies a share that goes on.
  if (account && !isSameAddress(account, service.email)) return refused('other_account');
  if (along && known?.goesAlong) known.goesAlong = bothAllow(known.goesAlong, along);
  // What the user has taken out may still be there, if the service was silent then.
  const mayStay = known?.goesAlong ?? along;
  const failure = mayStay && (await takeOut(api, shareId, mayStay));
  if (failure) return failure === 'not_found' ? undefined : refused(failure);
  const answer = await api.shareAdd(shareId, email);
  if (!answer.ok) return answer.error === 'not_found' ? undefined : answer;
  const to = readName(answer.to) || email;
  if (known) {
    // While it is not known who else shares it, all of them would be told as newcomers.
    if (known.members.length > 0) known.members = [...new Set([...known.members, to])];
    book.save();
  } else {
    book.set(chat.id, { ...shared, account: service.email, srcFolder: owner ? srcFolder : undefined });
  }
  return { ok: true, to };
}

async function create({ chat, srcFolder, along, workspace, email, service }: Sending): Promise<Sent> {
  const { api, book } = outside;
  const isHere = () => convOf(chat.id) !== undefined;
  const messages = await shareableOf(chat.id);
  if (!messages) return refused(isHere() ? 'unreadable' : 'deleted');
  const ownTitle = titleOf(chat);
  const name = ownTitle || NO_TITLE;
  const title = await hidePaths(workspace ? `${workspace} · ${name}` : name);
  const goesAlong = along ?? book.of(chat.id)?.goesAlong ?? NOTHING_ALONG;
  const ctx = contextOf(await ownWordsOf(srcFolder, goesAlong));
  const account = service.email;
  const opId = noteAttempt({ convId: chat.id, email, account });
  if (!opId) return refused('no_room');
  const answer = await api.shareCreate(email, title, messages, ctx, opId);
  if (!answer.ok && !isUncertain(answer.error)) forgetAttempt(opId);
  if (!answer.ok) return answer;
  const shareId = textOf(answer.shareId);
  if (!shareId) return refused('error');
  const to = readName(answer.to) || email;
  const record: ChatShareRecord = {
    shareId,
    members: [to],
    rev: 1,
    owner: true,
    account,
    seenTitle: readTitle(title),
    ownTitle,
    srcFolder,
    goesAlong,
  };
  if (isHere() && book.set(chat.id, record)) {
    forgetAttempt(opId);
    return { ok: true, to };
  }
  // After the next start, nobody could end it any more.
  book.end(chat.id);
  void attemptAsync(() => takeBack(opId, email));
  return refused(isHere() ? 'no_room' : 'deleted');
}

/** The chats on their way: two at the same time would make two shares of one. */
const underWay = new Map<string, Promise<unknown>>();

export async function sendChat(sending: Sending): Promise<Sent> {
  const { id } = sending.chat;
  const earlier = underWay.get(id);
  const send = async () => {
    await earlier;
    return (await join(sending)) ?? create(sending);
  };
  const sent = send().catch((failure: unknown) => refused(messageOf(failure)));
  underWay.set(id, sent);
  const answer = await sent;
  if (underWay.get(id) === sent) underWay.delete(id);
  return answer;
}
