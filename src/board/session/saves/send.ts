// The one road from the live board to the disk. A save lands only on the generation that it was built on.
import { attempt, messageOf } from '../../../base/answer.ts';
import type { BoardConflict, BoardSaveRequest } from '../../channels.ts';
import type { SendResult, WriteIntent } from '../answer.ts';
import type { SendOptions, SessionCore } from '../ports.ts';
import { keepRefused, knownHash } from './cache.ts';
import type { StoreAnswer } from './decide.ts';
import { createFollowing } from './follow.ts';
import { isOrdinary, kbIntentoReintento, overtaking } from './intents.ts';
import type { createTimer } from './timer.ts';
import { msSince, sizeGap, waits } from './waits.ts';
import { kbAvisaDisco } from './warnings.ts';

/** One save on its way, and what its answer is judged by. */
export interface Send {
  text: string;
  intent: WriteIntent | null;
  sync: boolean;
  /** The one immediate retry after a conflict. */
  retry: boolean;
  baseGen: number;
  isLook?: true;
}

export function createSending(core: SessionCore, timer: ReturnType<typeof createTimer>) {
  const { api, clock, live, state } = core;
  const follow = createFollowing(core);
  /** An ordinary save waits for the send in flight to land. */
  let _kbEsperaVuelo = false;
  /** When a store that cannot be written was last read again. */
  let _kbLatchAt = 0;

  function requestOf({ text, intent, baseGen }: Send, minGen: number): BoardSaveRequest {
    state._kbGenMax = Math.max(state._kbGenMax, baseGen, minGen);
    return {
      baseGen,
      value: text,
      intent: isOrdinary(intent) ? '' : (intent as BoardSaveRequest['intent']),
      baseHash: knownHash(core, baseGen),
      ...(state._kbGenMax > baseGen && { minGen: state._kbGenMax }),
    };
  }

  function settle(answer: StoreAnswer | null | undefined, send: Send): SendResult {
    try {
      return follow(answer, send);
    } catch (failure) {
      return follow({ ok: false, error: messageOf(failure) }, send);
    }
  }

  async function travel(request: BoardSaveRequest, send: Send): Promise<SendResult> {
    state._kbEnVueloN++;
    state._kbUltEnvioAt = clock.now();
    let answer: StoreAnswer | undefined;
    try {
      answer = await api.kbSave?.(request);
    } catch (failure) {
      answer = { ok: false, error: messageOf(failure) };
    }
    state._kbEnVueloN--;
    if (_kbEsperaVuelo && state._kbEnVueloN === 0) {
      _kbEsperaVuelo = false;
      timer.hurry();
    }
    return attempt(() => settle(answer, send)) ?? { ok: false, error: 'exception' };
  }

  /**
   * The answer when nothing can be sent now. A store that could not be written is read again first, but not for every
   * ordinary save.
   */
  function heldBack(intent: WriteIntent | null): SendResult | undefined {
    if (!state._kbDisco?.readOnly) return undefined;
    if (isOrdinary(intent) && msSince(clock, _kbLatchAt) < waits.readOnly) {
      timer.kbProgramaTick(waits.readOnly);
      return { ok: false, readOnly: true };
    }
    _kbLatchAt = clock.now();
    const answer = attempt(() => api.kbLoadSync?.());
    if (answer?.ok) {
      // Should it hold another writer's board, the save meets it as a conflict.
      state._kbDisco = { ok: true, gen: answer.gen };
      return undefined;
    }
    if (answer?.pending) {
      state._kbDisco = { ok: false, pending: true };
      timer.kbProgramaTick(waits.retry, kbIntentoReintento(intent));
      return { ok: false, pending: true };
    }
    kbAvisaDisco(core, state._kbDisco.why ?? '');
    timer.kbProgramaTick(waits.readOnly, kbIntentoReintento(intent));
    return { ok: false, readOnly: true };
  }

  /** Whether a folder without a board would only be told of the empty one that the page began with. */
  const isNothingNew = (text: string) =>
    state._kbDisco?.ok === true && !state._kbDisco.gen && !live.KB.rev && text === state._kbBase;

  /** The answer to an ordinary save that waits for others, to go with them. Undefined: it goes now. */
  function grouped(text: string): SendResult | undefined {
    const isFlying = state._kbEnVueloN > 0;
    if (text === state._kbUltimoEnviado && !isFlying) {
      timer.cancelTick();
      return { ok: true, sinCambios: true };
    }
    const isDue = state._kbDiscoT !== null;
    if (isFlying || isDue) {
      if (!isDue) _kbEsperaVuelo = true;
      timer.group(state._kbCacheRota ? waits.groupedUncached : waits.grouped);
      return { ok: true, pendiente: true };
    }
    const left = sizeGap(text.length) - msSince(clock, state._kbUltEnvioAt);
    if (left <= 0) return undefined;
    timer.group(left);
    return { ok: true, pendiente: true };
  }

  function sendNow(text: string, { intent = null, sync = false, retry = false, minGen = 0 }: SendOptions): SendResult {
    const send = { text, intent: overtaking(state._kbDiscoIntent, intent), sync, retry, baseGen: live.KB.rev ?? 0 };
    timer.cancelTick();
    const request = requestOf(send, minGen);
    state._kbEnviados = [...state._kbEnviados, text];
    if (sync && api.kbSaveSync) return settle(api.kbSaveSync(request), send);
    return { ok: true, pendiente: true, promesa: travel(request, send) };
  }

  function kbEnviaADisco(text: string, options: SendOptions = {}): SendResult {
    if (!api.kbSave) return { ok: true, sinApi: true };
    const { intent = null, sync = false, retry = false } = options;
    const held = retry ? undefined : heldBack(intent);
    if (held) {
      keepRefused(core, sync);
      return held;
    }
    if (isNothingNew(text)) return { ok: true, sinCambios: true };
    if (intent || sync) return sendNow(text, options);
    return grouped(text) ?? sendNow(text, { intent: 'tick' });
  }

  function meetNews(news: BoardConflict): boolean {
    const { rev: baseGen = 0 } = live.KB;
    const { pendiente = false } = settle(news, {
      text: JSON.stringify(live.KB),
      intent: null,
      sync: false,
      retry: false,
      baseGen,
      isLook: true,
    });
    return pendiente;
  }

  return { kbEnviaADisco, meetNews };
}
