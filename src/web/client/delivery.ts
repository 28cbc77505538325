// One input at a time, with a receipt in the tab: whatever gets lost on the way, the server says what became of it, and
// it never acts twice.
import { UNSAVED } from '../protocol/commands.ts';
import { failure, marksOf, textOfFailure } from './state.ts';

export interface Receipt {
  client: string;
  id: string;
  seq: number;
  epoch: string;
}

export interface ReceiptStore {
  get(): Receipt | undefined;
  set(receipt: Receipt | undefined): void;
}

/** What the server knows of an input. */
export interface ReceiptAnswer {
  receipt: { status: 'pending' | 'committed' | 'reviewed'; result: unknown; seq: number } | null;
  next: number;
  fence: string;
  controlVersion: number;
}

/** The refusals that come before anything is written down, so that the input has not begun. */
const NOT_BEGUN = [
  'Invalid command',
  'stale context',
  'stale node',
  'stale action',
  'drag session missing',
  'invalid drag source',
  'editor changed; reload its current version before editing',
  'Nombre inválido',
  'La carpeta ya existe',
  'Código inválido',
];

/** The status of an input that is too large: neither the server nor a proxy before it has read it. */
const TOO_LARGE = 413;

const PENDING = 'La última acción sigue sin confirmación. Revisa su resultado antes de continuar.';

export function createDelivery(store: ReceiptStore, read: (receipt: Receipt) => Promise<ReceiptAnswer>) {
  function isKept({ client, id, seq, epoch }: Receipt): boolean {
    const kept = store.get();
    return kept?.client === client && kept.id === id && kept.seq === seq && kept.epoch === epoch;
  }

  function clear(receipt: Receipt): void {
    if (isKept(receipt)) store.set(undefined);
  }

  async function recover(): Promise<(ReceiptAnswer & { client: string }) | undefined> {
    const kept = store.get();
    if (!kept) return undefined;
    const answer = await read(kept);
    if (answer.receipt?.status === 'pending') throw failure(PENDING);
    clear(kept);
    return { ...answer, client: kept.client };
  }

  return {
    recover,
    /** What the server knows of an input. */
    ask: read,
    /** The input of which this tab knows no outcome yet. */
    underWay: () => store.get(),

    async perform<Answer extends { next?: unknown }>(receipt: Receipt, send: () => Promise<Answer>): Promise<Answer> {
      if (store.get()) throw failure('Hay una acción sin confirmación; recupera su recibo antes de continuar.');
      store.set(receipt);
      try {
        const answer = await send();
        if (!Number.isSafeInteger(answer.next)) throw failure('Recibo incompleto');
        clear(receipt);
        return answer;
      } catch (error) {
        // Control was taken anew meanwhile, which has settled it.
        if (!isKept(receipt)) throw error;
        const known = await recover().catch((doubt) => {
          // The server's reason says more than the doubt that it has left.
          throw marksOf(error).status === UNSAVED ? error : doubt;
        });
        if (known?.receipt?.status === 'committed') {
          const { result } = known.receipt;
          return { ...(result as object), result, next: known.next, recovered: true } as unknown as Answer;
        }
        // The input was reviewed already, in another tab. Whoever takes control next has to learn of it, too.
        if (known?.receipt) store.set(receipt);
        const { status } = marksOf(error);
        const isRefused = status !== undefined && NOT_BEGUN.includes(textOfFailure(error));
        const isNotDispatched = !known?.receipt && (isRefused || status === TOO_LARGE);
        throw Object.assign(error as Error, { isNotDispatched, wasLost: !known?.receipt });
      }
    },
  };
}

export type Delivery = ReturnType<typeof createDelivery>;

const KEY = 'zuv-web-inflight';

/** The tab's own receipt. It outlives a reload, and goes with the tab. */
export const tabReceipts: ReceiptStore = {
  get() {
    const text = sessionStorage.getItem(KEY);
    return text ? (JSON.parse(text) as Receipt) : undefined;
  },
  set(receipt) {
    if (receipt) sessionStorage.setItem(KEY, JSON.stringify(receipt));
    else sessionStorage.removeItem(KEY);
  },
};
