/*
 * Joins the pieces that a page posts into requests, has the storage or the receiver handle them,
 * and returns the outcome in the way that fits the kind. An `invoke` is answered through the
 * document's lane, a `send` not at all, and a blocking call by its worker or in pieces fetched
 * with a ticket. All of this hangs on one `peer`, the document that said hello last. Before a
 * first hello, pieces are ignored and events dropped.
 */
import { randomUUID } from 'node:crypto';
import { attempt, messageOf } from '../../base/answer.ts';
import { noteFault } from '../../base/faults.ts';
import type { FileSystem } from '../../base/main/services.ts';
import type { StorageChange } from '../../base/storage.ts';
import type { TextParts } from '../../base/text-changes.ts';
import type { PageStorage } from '../page-storage.ts';
import { encode } from '../values.ts';
import type { MessageReceiver, Sender } from '../window.ts';
import { type Delivery, Mark, type Outcome, type Request, type ShellChannel } from '../wire.ts';
import { answerByWorker, createCounter } from './answers.ts';
import { createInbox } from './inbox.ts';
import { createLane } from './lane.ts';
import { toLines } from './lines.ts';
import type { Session } from './pipe.ts';
import type { World } from './world.ts';

/** The main process's end of one window's messages, through all its documents. */
export interface Messages {
  /** The window's half of every document's secret. */
  key: string;
  /** A piece that the page posted, and the world that it came from. */
  take(piece: string, world: World | undefined): void;
  workerStarted(url: string, worker: Session): void;
  answer(ticket: string): Promise<string> | undefined;
  send(channel: string, value: unknown): void;
  /** Grows with every piece that the page posts, and with every piece of an answer that it takes. */
  heard(): number;
  /** Whether the page is blocked by a call that is still being worked on. */
  keepsPageWaiting(): boolean;
}

export interface MessagesOptions {
  fs: FileSystem;
  profile: string;
  storage: PageStorage;
  receiver: MessageReceiver | undefined;
  sender(): Sender;
}

/**
 * The state of one document. A request keeps the peer it came from, so a late reply goes to that
 * document's lane and a late call does not unblock the next document.
 */
interface Peer {
  secret: string;
  join: ReturnType<typeof createInbox>;
  deliver(delivery: Delivery): void;
  workerUrl: string;
  worker?: Session;
  blocked: boolean;
}

export function createMessages({ fs, profile, storage, receiver, sender }: MessagesOptions): Messages {
  const key = randomUUID();
  // The key has 36 characters and the secret 72, so the mark stands at index 72 and the data
  // begins at 73.
  const secretLength = 2 * key.length;
  const counter = createCounter();
  let peer: Peer | undefined;
  let heard = 0;
  const hear = () => void heard++;

  function meet(secret: string, workerUrl: string, world: World): Peer {
    return { secret, join: createInbox(), deliver: createLane(fs, profile, world), workerUrl, blocked: false };
  }

  function serveStorage(channel: ShellChannel, args: unknown[]): unknown {
    if (channel === 'storage:read') return storage.read();
    if (channel === 'storage:edit') return storage.edit?.(...(args as [string, TextParts]));
    return storage.change(args as StorageChange);
  }

  function handle([kind, to, , channel, args]: Request): unknown {
    if (to === 'shell') return serveStorage(channel as ShellChannel, args);
    return receiver?.[kind === 'invoke' || kind === 'send' ? kind : 'call']({ channel, args, sender: sender() });
  }

  /** Answers a request with the outcome of `pack`. A result that cannot be encoded is a failure, too. */
  async function settle<Packed>(request: Request, pack: (outcome: Outcome) => Packed): Promise<Packed> {
    try {
      // Only a promise is awaited. A plain result is packed in the same turn, so its reply enters
      // the lane before anything sent later.
      const result = handle(request);
      return pack([true, result instanceof Promise ? await result : result]);
    } catch (failure) {
      noteFault(failure);
      return pack([false, messageOf(failure)]);
    }
  }

  async function serve(from: Peer, request: Request): Promise<void> {
    const [kind, , id] = request;
    if (kind === 'send') return settle(request, () => {});
    if (kind === 'invoke') return settle(request, (outcome) => from.deliver(['reply', id, outcome]));
    from.blocked = true;
    const answer = await settle(request, (outcome) => toLines(encode(outcome)));
    from.blocked = false;
    // Read only after the call is settled, so a worker that started meanwhile can still take the
    // answer. Without one, or if it does not take it, the answer is left under the ticket.
    const worker = kind === 'call-by-worker' && from.worker;
    if (worker && (await answerByWorker(worker, id, answer, hear))) counter.withdraw(from.secret + id);
    else counter.leave(from.secret + id, answer);
  }

  return {
    key,
    take(piece, world) {
      if (!piece.startsWith(key)) return;
      hear();
      const [secret, mark, data] = [piece.slice(0, secretLength), piece[secretLength], piece.slice(secretLength + 1)];
      if (mark === Mark.hello) {
        // Without a world there is no peer, and what follows is ignored until another hello.
        peer = world && meet(secret, data, world);
      } else if (peer?.secret === secret && mark === Mark.forget) {
        peer.join = createInbox();
      } else if (peer?.secret === secret) {
        const request = attempt(() => peer?.join(mark, data));
        if (request) void serve(peer, request);
      }
    },
    workerStarted(url, worker) {
      // The first worker with the address that the hello named stays; later ones do not replace
      // it.
      if (peer?.workerUrl === url) peer.worker ??= worker;
    },
    // For a ticket with another key this is undefined, so that `serveRequests` can find the window
    // that has the answer.
    answer: (ticket) => (ticket.startsWith(key) ? counter.nextPiece(ticket).finally(hear) : undefined),
    send: (channel, value) => peer?.deliver(['event', channel, value]),
    heard: () => heard,
    keepsPageWaiting: () => peer?.blocked ?? false,
  };
}
