// The one timer of a send to the disk. It is brought forward, and never put off.
import { attempt } from '../../../base/answer.ts';
import { cuentaTarjetas } from '../../document.ts';
import type { WriteIntent } from '../answer.ts';
import type { SessionCore } from '../ports.ts';
import { inherited } from './intents.ts';
import { isTextOf, restamp } from './stamp.ts';
import { msSince, sizeGap, waits } from './waits.ts';

export function createTimer(core: SessionCore) {
  const { api, clock, live, parts, state } = core;
  /** When the timer is due. */
  let _kbDiscoTAt = 0;
  /** Whether the board that is due is the one last written, whose text is there. */
  let isWritten = false;

  function stop(): void {
    state._kbDiscoT?.();
    state._kbDiscoT = null;
  }

  function arm(ms: number): void {
    const due = clock.monotonic() + ms;
    if (state._kbDiscoT && _kbDiscoTAt <= due) return;
    stop();
    _kbDiscoTAt = due;
    state._kbDiscoT = clock.after(ms, fire);
  }

  /** Whether there is nothing to write: the disk can be read again, or has come only now, and holds this very board. */
  function isThereAlready(text: string): boolean {
    const answer = state._kbDisco?.ok ? undefined : attempt(() => api.kbLoadSync?.());
    if (!answer?.ok || !answer.value || !isTextOf(text, answer.value)) return false;
    const { gen, hash } = answer;
    const same = restamp(text, gen);
    live.KB.rev = gen;
    Object.assign(state, { _kbDisco: { ok: true, gen }, _kbLastSaved: same, _kbUltimoEnviado: same, _kbBase: same });
    parts.cacheBoard(same, { gen, hash });
    return true;
  }

  function fire(): void {
    const intent = state._kbDiscoIntent;
    cancelTick();
    const text = (isWritten && state._kbLastSaved) || JSON.stringify(live.KB);
    if (intent === 'migrate' && isThereAlready(text)) return;
    if (text === state._kbUltimoEnviado && state._kbEnVueloN === 0) return;
    parts.kbEnviaADisco(text, { intent: intent ?? 'tick' });
  }

  function cancelTick(): void {
    stop();
    state._kbDiscoIntent = null;
  }

  function kbProgramaTick(ms: number = waits.grouped, intent: WriteIntent | null = null): void {
    isWritten = false;
    state._kbDiscoIntent = intent ?? inherited(state._kbDiscoIntent, cuentaTarjetas(live.KB) > 0);
    arm(ms);
  }

  return {
    cancelTick,
    kbProgramaTick,
    /** Plans the send of an ordinary save, whose text is the one last written. */
    group(ms: number): void {
      kbProgramaTick(ms);
      isWritten = true;
    },
    /** Hears that a send has landed that an ordinary save was waiting for. */
    hurry(): void {
      if (!state._kbDiscoT || !state._kbLastSaved) return;
      const left = sizeGap(state._kbLastSaved.length) - msSince(clock, state._kbUltEnvioAt);
      arm(Math.max(1, left));
    },
  };
}
