import type { TurnAnswer, TurnRequest } from '../records.ts';
import { outside } from './outside.ts';

/** `messages` is the chat's live history. Rejects when the call itself fails. */
export function requestTurn(request: TurnRequest): Promise<TurnAnswer> {
  return outside.api.requestTurn(request);
}
