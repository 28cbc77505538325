// What of the owner's words may go along, where the others have them already. They lose at once what he takes out.
import type { Api } from '../../bridge/api.ts';
import type { Along, ChatShareRecord } from '../records.ts';
import type { ShareBook } from '../share-book.ts';
import { alongIn, bothAllow, onlyAlong, readOwnerContext } from './owner-context.ts';

type Service = Pick<Api, 'shareGet' | 'sharePut'>;

/** How often somebody else may write between the reading and the writing. */
const TRIES = 3;

async function tryToTakeOut(api: Service, shareId: string, along: Along): Promise<string | undefined> {
  const chat = await api.shareGet(shareId);
  if (!chat.ok) return chat.error;
  const held = 'unchanged' in chat ? null : readOwnerContext(chat.ctx);
  const { prompt, rules } = alongIn(held);
  if ('unchanged' in chat || !held || ((along.prompt || !prompt) && (along.rules || !rules))) return undefined;
  const answer = await api.sharePut(shareId, chat.title, chat.messages, chat.rev, onlyAlong(held, along));
  return answer.ok ? undefined : answer.error;
}

/**
 * Takes the owner's words out of a share, for everybody, but for those that may still go along. Answers the refusal when
 * they are still there.
 */
export async function takeOut(api: Service, shareId: string, along: Along): Promise<string | undefined> {
  if (along.prompt && along.rules) return undefined;
  let error: string | undefined = 'stale';
  for (let tries = TRIES; tries > 0 && error === 'stale'; tries--) error = await tryToTakeOut(api, shareId, along);
  return error;
}

/**
 * Notes what the owner has chosen for a chat that he shares. The passes bring the others what goes along from now on, and
 * go on trying to take out the rest when that was refused.
 */
export async function chooseAlong(
  { api, book }: { api: Service; book: ShareBook },
  record: ChatShareRecord,
  along: Along,
): Promise<string | undefined> {
  Object.assign(record, { goesAlong: along, ctxHash: undefined });
  const isSaved = book.save();
  const error = await takeOut(api, record.shareId, along);
  // The user may have chosen anew by now, and a pass have found nothing to bring back yet.
  record.ctxHash = undefined;
  if (error) return error;
  if (record.held) record.held = bothAllow(record.held, along);
  return book.save() && isSaved ? undefined : 'unsaved';
}
