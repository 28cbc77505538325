// What each phone shows of the agent's words. The user answers there only what he has read there.
import type { ChatMessage } from '../conversations/records.ts';

/** Notes that a phone shows the words of these times. */
export function noteShown(history: readonly ChatMessage[], chat: string, times: readonly number[], from: number): void {
  for (const word of history) {
    if (word.role === 'assistant' && word.ts && times.includes(word.ts))
      word._tgSeen = { ...word._tgSeen, [chat]: [from] };
  }
}

/** Notes that nobody knows any more what a phone shows last, or each of them. What was written there before stays tied. */
export function forgetShown(history: readonly ChatMessage[], now: number, chat?: string): void {
  for (const { _tgSeen = {} } of history) {
    for (const [phone, shown] of Object.entries(_tgSeen)) if (phone === (chat ?? phone)) shown[1] ??= now;
  }
}

/** Takes what earlier versions had told the phones from the phones' messages, the only place where they noted it. */
export function noteOlder(history: readonly ChatMessage[]): void {
  if (history.some(({ _tgSeen }) => _tgSeen)) return;
  for (const { _tg, _tgTold } of history) if (_tg && _tgTold) noteShown(history, _tg, [_tgTold], _tgTold);
}
