import { randomHex } from '../src/base/ids.ts';
import { sha256Hex } from '../src/base/main/hash.ts';
import type { ChatMessage } from '../src/conversations/records.ts';
import type { TurnAnswer, TurnRequest } from '../src/turns/records.ts';

/** The page's side of the two channels of a turn. */
export interface TurnChannels {
  send(request: TurnRequest): Promise<TurnAnswer>;
  replyStored(receipt: { convId: string; sha: string; reqId: string }): Promise<unknown>;
}

/** A chat as the page keeps it. `store` is what the page makes of a reply before it keeps it. */
export function openChat(channels: TurnChannels, fields: TurnRequest, store = (reply: string) => reply) {
  const convId = randomHex(6);
  const messages: ChatMessage[] = [];

  async function say(content: string, more: TurnRequest = {}): Promise<TurnAnswer> {
    const reqId = more.reqId ?? randomHex(6);
    messages.push({ role: 'user', content });
    const answer = await channels.send({ messages: [...messages], reqId, convId, ...fields, ...more });
    if (!answer.ok || answer.aborted) return answer;
    const reply = store(answer.text);
    messages.push({ role: 'assistant', content: reply });
    await channels.replyStored({ convId, sha: sha256Hex(reply), reqId });
    return answer;
  }

  return { convId, messages, say };
}
