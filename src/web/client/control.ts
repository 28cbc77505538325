// One tab may act. Control goes to the one that the user is in; there is no button for it.
import type { PageSnapshot } from '../records.ts';
import type { ReceiptAnswer } from './delivery.ts';
import type { Parts } from './parts.ts';
import { checkGeneration, failure, marksOf, type Session, textOfFailure } from './state.ts';

const RENEWAL = 5000;
/** How long a lease is good without a renewal, and an answer to one worth waiting for. */
const FRESH = 10_000;
/**
 * How often a renewal on its way is followed by something else: a browser looks after a silent line only when it has
 * something new to send.
 */
const REMINDER = 2000;
/** After so long without a tick of the timer, the computer has slept. */
const SLEEP = 3 * RENEWAL;

const CHANGED = 'El control cambió durante la conexión';
const UNSURE = 'Tu última acción quedó sin confirmación. Mira si se ha hecho antes de repetirla.';

interface Lease {
  epoch: string;
  fence: string;
  controlVersion: number;
  next: number;
}

/** The time by two clocks: one may be set, and the other stands still while the computer sleeps. */
const now = () => [Date.now(), performance.now()] as const;

export function createControl(parts: Parts) {
  const { state, host } = parts;
  let lastLease = now();
  let lastTick = Date.now();
  let acquiring: Promise<void> | undefined;
  let isForcing = false;
  let isRenewing = false;
  /** True while the tab has control only for something that the user has decided. */
  let isDeciding = false;
  /** What became of the last input, until the tab has learnt of it: the line may go again before that. */
  let receipt: ReceiptAnswer['receipt'] = null;

  const isYoung = (age: number) => age >= 0 && age < FRESH;

  function isFresh(): boolean {
    const [date, steady] = now();
    return state.isController && isYoung(date - lastLease[0]) && isYoung(steady - lastLease[1]);
  }

  /** `isTold`: the user learns otherwise what has become of his last action. */
  function lose(isTold = false): void {
    if (!isTold && (parts.queue.isActing() || parts.native.isActing())) parts.tools.notice(UNSURE);
    state.generation++;
    state.isController = false;
    acquiring = undefined;
    host.setAttribute('aria-busy', 'true');
    parts.gestures.forget();
    parts.edits.pause();
    parts.native.pause();
  }

  async function claim(activate: boolean): Promise<Lease> {
    const { generation } = state;
    // Somebody may have signed in anew in another tab.
    const session = await parts.request<Session>('/session');
    checkGeneration(state, generation, CHANGED);
    state.session = session;
    state.fence = session.fence;
    const lease = await parts.request<Lease>('/control', { client: state.client, activate });
    checkGeneration(state, generation, CHANGED);
    const { next: seq, fence, controlVersion } = lease;
    Object.assign(state, { seq, fence, controlVersion });
    return lease;
  }

  /** Learns what became of the last input, and, if something may have changed there, what the server's fields hold. */
  async function lookBack(isNewStart: boolean): Promise<void> {
    const { generation } = state;
    const check = () => checkGeneration(state, generation, CHANGED);
    const settled = await parts.delivery.recover().finally(check);
    if (settled) receipt = settled.receipt;
    if (settled?.client === state.client) state.seq = settled.next;
    // Somebody else may have written where words wait here.
    if (!isNewStart && parts.edits.all().size === 0 && parts.ahead.isEmpty()) return;
    const snapshot = await parts.request<PageSnapshot>('/snapshot');
    check();
    parts.connection.apply(snapshot);
  }

  async function take(activate: boolean): Promise<void> {
    if (!state.session) throw failure(CHANGED, { isStale: true });
    lose();
    let isNewStart = false;
    try {
      const { epoch } = await claim(activate);
      isNewStart = epoch !== state.epoch;
    } catch (error) {
      const { status, isStale } = marksOf(error);
      // Another tab acts, maybe for long. Until then a message that has not left would stand nowhere.
      if (status === 409 && !isStale && parts.edits.messages.all().length > 0) {
        await lookBack(false);
        parts.edits.messages.learn(receipt !== null);
      }
      throw error;
    }
    // No field is what it was, so nothing may act on what the view still shows.
    if (isNewStart) parts.connection.doubt();
    await lookBack(isNewStart);
    parts.queue.learn(receipt);
    state.isController = true;
    lastLease = now();
    host.setAttribute('aria-busy', 'false');
    parts.tools.notice('Conectado · ejecución en el servidor');
    parts.connection.revive();
    parts.connection.tellSize();
    parts.edits.resume();
    parts.native.resume();
    parts.ahead.resume(receipt !== null);
    receipt = null;
    parts.connection.settled();
  }

  /** Sees to it that this tab has control. All that wait for it go on in the order in which they have asked. */
  async function ensure(activate = false): Promise<void> {
    await parts.connection.connecting();
    while (acquiring && activate && !isForcing) {
      // The attempt under way asks politely, and may be refused.
      await acquiring.catch(() => {});
      await parts.connection.connecting();
    }
    if (isFresh()) return;
    if (!acquiring) {
      isForcing = activate;
      const taking = take(activate).finally(() => {
        if (acquiring === taking) acquiring = undefined;
      });
      acquiring = taking;
    }
    await acquiring;
  }

  async function renew(): Promise<void> {
    const { generation, client } = state;
    isRenewing = true;
    const reminder = setInterval(() => parts.request('/session').catch(() => {}), REMINDER);
    try {
      await parts.request('/control', { client, renew: true }, { limit: FRESH });
      if (state.generation === generation) lastLease = now();
    } catch (error) {
      if (marksOf(error).status === undefined) parts.connection.doubt(true);
      if (state.generation !== generation) return;
      lose();
      askAgain();
    } finally {
      clearInterval(reminder);
      isRenewing = false;
    }
  }

  /** Asks for control politely: another tab may have it. */
  function askAgain(): void {
    if (document.visibilityState === 'visible' && document.hasFocus()) ensure().catch(() => {});
  }

  function tick(): void {
    const isVisible = document.visibilityState === 'visible';
    // Timers of a hidden tab are slow in any case.
    if (isVisible && Date.now() - lastTick > SLEEP) parts.connection.doubt();
    lastTick = Date.now();
    if (!state.session) return;
    parts.connection.revive();
    if (isRenewing || isDeciding) return;
    if (state.isController) void renew();
    else askAgain();
  }

  function comeBack(): void {
    const isInUse = parts.connection.isOpen() && document.visibilityState === 'visible';
    if (state.session && isInUse && !isDeciding) ensure(true).catch(() => {});
  }

  /**
   * Takes control for one decision, also from another tab: whoever presses something is in this one. `changed` is the
   * sentence for a user who waits.
   */
  async function decide(path: string, decision: object, changed: string): Promise<void> {
    lose();
    isDeciding = true;
    try {
      await claim(true);
      await parts.request(path, { client: state.client, ...decision });
    } catch (error) {
      throw marksOf(error).isStale ? failure(changed) : error;
    } finally {
      isDeciding = false;
    }
  }

  return {
    isFresh,
    lose,
    take,

    /**
     * Sees to it that this tab has control. Tries once more where a new start of the server has overtaken it: whoever
     * has pressed something waits for it.
     */
    async ensure(activate = false): Promise<void> {
      try {
        await ensure(activate);
      } catch (error) {
        if (!marksOf(error).isStale || !state.session || isDeciding) throw error;
        await ensure(activate);
      }
    },

    start(): void {
      setInterval(tick, RENEWAL);
      window.addEventListener('focus', comeBack);
      document.addEventListener('visibilitychange', comeBack);
      // A reload makes another tab of this one, which would wait for the lease to run out. What is on its way needs it.
      window.addEventListener('pagehide', () => {
        if (!state.isController || !parts.queue.isIdle()) return;
        parts.request('/control', { client: state.client, release: true }, { keepalive: true }).catch(() => {});
        lose();
      });
    },

    /** Ends an input of which nobody knew what became of it: the user has looked, and it is not done again. */
    async review(key: string): Promise<void> {
      await decide('/reconcile', { key, reviewed: true }, 'El control cambió durante la revisión');
      await ensure();
    },

    /** Has tasks done again that were cut off. The server begins anew for it, so the tab leaves control alone. */
    async retry(ids: string[]): Promise<void> {
      // What cannot be sent any more becomes a draft after the new start.
      await parts.edits.flushAll().catch(() => {});
      await decide('/execution-recovery', { ids, decision: 'retry' }, 'El control cambió durante la recuperación');
      parts.tools.notice('Reintento autorizado. El trabajador se reinicia para recuperar las tareas.');
    },

    /** Stops all agents. Says how it has ended also when control is back by then: agents take their time. */
    async stopAll(): Promise<void> {
      lose();
      const { generation, client } = state;
      parts.tools.notice('Deteniendo agentes…');
      try {
        const { fence } = await parts.request<{ fence: string }>('/stop', { client });
        if (state.generation === generation) state.fence = fence;
        parts.tools.notice('Agentes detenidos.');
      } catch (error) {
        parts.tools.notice(textOfFailure(error));
      }
    },
  };
}

export type Control = ReturnType<typeof createControl>;
