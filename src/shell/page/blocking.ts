import { ANSWER_ADDRESS, ANSWER_PIECE, Mark, type Request } from '../wire.ts';
import { getter, method } from './intrinsics.ts';
import { answerWorker, Cell, type FetchOrder, type WorkerSetup } from './worker.ts';

const PATIENCE_WHILE_LEAVING = 20_000;
/**
 * How long the page waits for the worker's answer before it fetches, too. A reload can cut the main process off from
 * the worker unannounced, even in the middle of an answer.
 */
const BEFORE_FETCHING_TOO = 250;

export interface Blocking {
  /** Sends a request with `ask` and holds the page until the whole answer is there. */
  wait(call: number, ask: (kind: Request[0]) => void): string;
  /** The document is not being dismissed after all. */
  stay(): void;
}

/**
 * Makes the calls that hold the page until their answer is there. It comes in one of three ways. Until the worker runs,
 * the page fetches it. Then the main process puts it into shared memory through the worker, which is fastest. While the
 * document is dismissed, the page may not fetch and the main process cannot reach the worker, so the worker fetches.
 */
export function createBlocking(secret: string, announce: (workerAddress: string) => void): Blocking {
  const { load, store, notify } = Atomics;
  const [Bytes, Fetcher] = [Uint8Array, XMLHttpRequest];
  const open = method<XMLHttpRequest, [string, string, boolean], void>(Fetcher.prototype.open);
  const send = method(Fetcher.prototype.send);
  const responseText = getter(Fetcher.prototype, 'responseText');
  const slice = method(String.prototype.slice);
  const now = performance.now.bind(performance);
  const decoder = new TextDecoder();
  const toText = decoder.decode.bind(decoder);

  const cells = new Int32Array(new SharedArrayBuffer(16));
  const shared = new SharedArrayBuffer(3 * ANSWER_PIECE + 1);
  const source = URL.createObjectURL(new Blob([`(${answerWorker})()`], { type: 'text/javascript' }));
  announce(source);
  const worker = new Worker(source);
  URL.revokeObjectURL(source);
  const tellWorker: (message: WorkerSetup | FetchOrder) => void = worker.postMessage.bind(worker);
  tellWorker({ cells, bytes: new Bytes(shared), cell: Cell, address: ANSWER_ADDRESS, more: Mark.more });

  let leaving = false;
  function leave(event: Event): void {
    leaving ||= event.isTrusted;
  }
  addEventListener('beforeunload', leave, true);
  addEventListener('pagehide', leave, true);

  function fetchAnswer(ticket: string): string {
    for (let text = ''; ; ) {
      const request = new Fetcher();
      open(request, 'POST', ANSWER_ADDRESS, false);
      send(request, ticket);
      const piece = responseText(request);
      text += slice(piece, 1);
      if (piece[0] !== Mark.more) return text;
    }
  }

  function awaitWorker(call: number, ticket: string): string {
    const began = now();
    let ordered = false;
    let handed = '';
    let fetched = '';
    for (;;) {
      // A window's thread may not sleep on shared memory.
      while (load(cells, Cell.full) === 0) {
        if (leaving && now() - began > PATIENCE_WHILE_LEAVING) throw new Error('The main process did not answer');
        if (ordered || !(leaving || now() - began > BEFORE_FETCHING_TOO)) continue;
        ordered = true;
        tellWorker({ call, ticket });
      }
      const owner = load(cells, Cell.call);
      const piece = toText(new Bytes(new Bytes(shared, 0, load(cells, Cell.size))));
      store(cells, Cell.full, 0);
      notify(cells, Cell.full);
      if (owner === call) handed += slice(piece, 1);
      else if (owner === -call) fetched += slice(piece, 1);
      else continue;
      if (piece[0] !== Mark.more) return owner === call ? handed : fetched;
    }
  }

  return {
    wait(call, ask) {
      const ticket = `${secret}${call}`;
      const hasWorker = load(cells, Cell.ready) === 1;
      ask(hasWorker && !leaving ? 'call-by-worker' : 'call-by-address');
      return hasWorker ? awaitWorker(call, ticket) : fetchAnswer(ticket);
    },
    stay() {
      leaving = false;
    },
  };
}
