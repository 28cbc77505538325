// A chat goes to one more person, alone or with its workspace.
import { type Answer, attemptAsync, messageOf } from '../../base/answer.ts';
import { textOf } from '../../base/json.ts';
import { titleOf } from '../../conversations/actions/listing.ts';
import { convOf } from '../../conversations/page/index.ts';
import type { ConversationIndexEntry } from '../../conversations/records.ts';
import { isSameAddress } from '../addresses.ts';
import type { ShareServiceState } from '../channels.ts';
import { hashOf } from '../chats/owner-context.ts';
import { readName, readTitle } from '../received.ts';
import type { ChatShareRecord } from '../records.ts';
import { contextOf, hidePaths, shareableOf } from './chats.ts';
import { outside } from './outside.ts';
import { forgetAttempt, isUncertain, noteAttempt, takeBack } from './unconfirmed.ts';
import { shareFromWorkspace } from './workspace-shares.ts';

export interface Sending {
  chat: ConversationIndexEntry;
  /** The folder whose prompt goes along. */
  srcFolder: string | null;
  /** Stands before the title on the other side. */
  workspace?: string;
  email: string;
  service: ShareServiceState;
}

/** `to`: the other person's address as the service knows it. */
export type Sent = Answer<{ to: string }>;

const refused = (error: string) => ({ ok: false as const, error });

const NO_TITLE = 'Chat';

/** Adds the person to the share that the chat has. Nothing when it has none, or the service no longer knows it. */
async function join({ chat, srcFolder, email, service }: Sending): Promise<Sent | undefined> {
  const { api, book } = outside;
  const known = book.of(chat.id);
  // To another account the service denies a share that goes on.
  if (known?.account && !isSameAddress(known.account, service.email)) return refused('other_account');
  const shareId = known?.shareId ?? shareFromWorkspace(chat.id);
  if (!shareId) return undefined;
  const answer = await api.shareAdd(shareId, email);
  if (!answer.ok) return answer.error === 'not_found' ? undefined : answer;
  const to = readName(answer.to) || email;
  if (known) {
    known.members = [...new Set([...known.members, to])];
    book.save();
  } else {
    book.set(chat.id, { shareId, members: [to], rev: 1, owner: true, account: service.email, srcFolder });
  }
  return { ok: true, to };
}

async function create({ chat, srcFolder, workspace, email, service }: Sending): Promise<Sent> {
  const { api, book } = outside;
  const isHere = () => convOf(chat.id) !== undefined;
  const messages = await shareableOf(chat.id);
  if (!messages) return refused(isHere() ? 'unreadable' : 'deleted');
  const ownTitle = titleOf(chat);
  const name = ownTitle || NO_TITLE;
  const title = await hidePaths(workspace ? `${workspace} · ${name}` : name);
  const ctx = await contextOf(srcFolder);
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
    ...(ctx && { ctxHash: hashOf(ctx) }),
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
