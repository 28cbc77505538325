// Replies go to the phones one after another, piece by piece. A piece that is sent again has the id and number of the
// first time, so it arrives once.
import { textOf } from '../../base/json.ts';
import { createQueue } from '../../base/queue.ts';
import type { TelegramSendAnswer, TelegramSendRequest } from '../channels.ts';
import { tgChunks } from '../chunks.ts';
import { type Configuration, linkedChats } from '../configuration.ts';
import { waits } from '../waits.ts';
import type { Installation } from './installation.ts';
import type { Relay } from './relay.ts';
import type { Store } from './stores.ts';

type Refused = Extract<TelegramSendAnswer, { ok: false }>;

export function createReplies(configuration: Store<Configuration>, installation: Installation, relay: Relay) {
  const inTurn = createQueue();

  /**
   * Why a piece may not go now. Asked before each: the user may have switched the bridge off or unlinked the chat
   * meanwhile.
   */
  function refusalFor(chatId: string, apiKey: unknown): Pick<Refused, 'error' | 'permanent'> | undefined {
    const settings = configuration.read();
    if (!installation.isOnHere(settings)) return { error: 'off' };
    const isLinked = settings.apiKey === apiKey && linkedChats(settings).includes(chatId);
    return isLinked ? undefined : { error: 'not_allowed', permanent: true };
  }

  async function sendPiece(piece: { chatId: string; outId: string; index: number; text: string }) {
    const answer = await relay.ask('send', piece, waits.relaySend);
    if (answer.ok) return undefined;
    const permanent = answer.permanent === true || answer.error === 'not_allowed';
    if (permanent) return { permanent, error: answer.error || 'telegram_error' };
    return { ambiguous: answer.ambiguous === true, error: answer.error || 'relay_unavailable' };
  }

  async function send(request: TelegramSendRequest): Promise<TelegramSendAnswer> {
    const [chatId, outId] = [String(request.chatId), textOf(request.outId)];
    const chunks = tgChunks(request.text);
    const { apiKey } = configuration.read();
    const refuse = (error: string): TelegramSendAnswer => ({ ok: false, permanent: true, error, sent: 0, failed: 0 });
    if (!outId) return refuse('missing_out_id');
    let sent = request.fromChunk;
    if (!Number.isSafeInteger(sent) || sent < 0 || sent > chunks.length) return refuse('invalid_progress');
    for (const text of chunks.slice(sent)) {
      const refusal = refusalFor(chatId, apiKey);
      if (refusal) return { ok: false, ...refusal, sent, failed: 0 };
      const failure = await sendPiece({ chatId, outId, index: sent, text });
      if (failure) return { ok: false, ...failure, sent, failed: 1 };
      sent++;
    }
    return { ok: true, sent, failed: 0 };
  }

  return { tgSend: (request: TelegramSendRequest) => inTurn(() => send(request)) };
}
