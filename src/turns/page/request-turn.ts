import { isUnknownHistory, sentLists } from '../../conversations/record/sent-lists.ts';
import type { TurnAnswer, TurnRequest } from '../records.ts';
import { outside } from './outside.ts';

/** `messages` is the chat's live history, of which only what the store lacks is sent. Rejects when the call itself fails. */
export async function requestTurn(request: TurnRequest): Promise<TurnAnswer> {
  const { api } = outside;
  const { messages = [], ...rest } = request;
  const changes = sentLists.changesOf(request.convId ?? '', messages);
  const answer = changes && (await api.requestTurn({ ...rest, changes }));
  return answer && !isUnknownHistory(answer) ? answer : api.requestTurn(request);
}
