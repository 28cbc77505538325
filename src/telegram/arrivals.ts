// What the phones write, on its way into the manager's chat. The relay forgets a message only once that chat has it.
import { attempt, attemptAsync } from '../base/answer.ts';
import type { Cancel } from '../base/clock.ts';
import { timedId } from '../base/ids.ts';
import type { ChatHost } from '../conversations/live/host.ts';
import { growingWait } from '../turns/runner/failures/wake.ts';
import type { TelegramIncoming } from './channels.ts';
import type { PhonePorts } from './ports.ts';
import { waits } from './waits.ts';

const WORKING = 'Procesando…';
const RECEIVED = 'Recibido — estoy terminando otra tarea y te respondo en cuanto acabe.';
const NOT_STORED = 'Mensaje de Telegram recibido, pero no se pudo guardar en el historial';

const ID_RANDOM_LENGTH = 6;

/**
 * Whether the chat has the message already. It may have been stored before the page, or the application, had confirmed
 * it.
 */
const holds = (host: ChatHost, updateId: number) =>
  [...host.history(), ...host.panel.queue.map(({ msg }) => msg)].some(
    (message) => Number(message._tgUpdateId) === updateId,
  );

export function createArrivals({ api, clock, manager, queue, toast }: PhonePorts) {
  /** Messages that the chat has not taken yet, in the order in which they came. */
  let _tgWait: TelegramIncoming[] = [];
  let _tgCurrentGen = 0;
  let isDraining = false;
  let refusals = 0;
  let next: Cancel | undefined;

  function tell({ chatId }: TelegramIncoming, text: string): void {
    const outId = timedId(clock, 'ack', ID_RANDOM_LENGTH);
    // One that is lost is not sent again: the answer follows.
    void attemptAsync(() => api.tgSend(chatId, text, 0, outId));
  }

  /** Gives a message to the chat. False when that could not take it. */
  async function store(message: TelegramIncoming): Promise<boolean> {
    const { chatId, text, updateId, gen } = message;
    const host = manager();
    if (!host) return false;
    if (!text.trim() || holds(host, updateId)) return true;
    const phone = { _tg: chatId, _tgUpdateId: updateId, _tgGen: gen, _tgTold: 0 };
    const result = await attemptAsync(() => queue().sendMessage(host, { text, phone }));
    if (!holds(host, updateId)) return false;
    tell(message, result?.sent && result.queued ? RECEIVED : WORKING);
    return true;
  }

  function tryAgain(): void {
    refusals++;
    if (refusals === 1) toast(NOT_STORED, waits.notice);
    next?.();
    next = clock.after(growingWait(waits.storeAgain, 2, waits.storeAgainAtMost, refusals), drain);
  }

  async function drain(): Promise<void> {
    if (isDraining) return;
    isDraining = true;
    for (let [message] = _tgWait; message && (await store(message)); [message] = _tgWait) {
      refusals = 0;
      const stored = message;
      // One that was not noted comes again, and is known then.
      attempt(() => api.tgAck(stored.updateId, stored.gen));
      _tgWait = _tgWait.filter((other) => other !== stored);
    }
    isDraining = false;
    if (_tgWait.length > 0) tryAgain();
  }

  /** Forgets what an earlier generation left. It comes again with the new one. */
  function follow(gen: number): void {
    if (gen === _tgCurrentGen) return;
    _tgCurrentGen = gen;
    _tgWait = [];
  }

  return {
    take(message: TelegramIncoming): void {
      if (message.gen < _tgCurrentGen) return;
      follow(message.gen);
      _tgWait.push(message);
      void drain();
    },
    follow,
  };
}
