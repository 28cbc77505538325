/*
 * Connects the page to the shell: requests leave through an outbox, and answers and events come
 * back through functions placed on the slot. An `invoke` leaves its resolver in `waiting` under an
 * id, while a `call` blocks the page until its own answer is there. The same requests carry a
 * replacement for `localStorage`, which sends short values on their way and waits for long ones
 * where it must. Taking the slot off the global object makes a second connection fail.
 */
import { changesIn, type TextParts } from '../../base/text-changes.ts';
import { type PageTransport, SAVE_EVENT } from '../window.ts';
import { type Delivery, Mark, type Outcome, type Request, type ShellChannel, SLOT, type Slot } from '../wire.ts';
import { createBlocking } from './blocking.ts';
import { table } from './intrinsics.ts';
import { createLane } from './lane.ts';
import { fromLines, toLines } from './lines.ts';
import { createOutbox } from './outbox.ts';
import { createStorage, type StorageKeeper } from './storage.ts';

/** In characters. A longer value needs more than a moment to reach the disk, so the page waits until it is there. */
const LONGEST_UNAWAITED_VALUE = 256 * 1024;
/** In characters: less than most cards of a board, of which many change at once. */
const COMPARED_AT_ONCE = 1024;

/** What has changed in a long value, unless that is long itself. */
function editOf(value: string, known: string): TextParts | undefined {
  const parts = changesIn(value, known, COMPARED_AT_ONCE);
  // Only string parts count. Above 262,144 characters the edit is dropped, and the caller falls
  // back to the whole value.
  const length = parts.reduce((sum, part) => sum + (typeof part === 'string' ? part.length : 0), 0);
  return length > LONGEST_UNAWAITED_VALUE ? undefined : parts;
}

/**
 * A chain with the newest listener first. `tell` goes to the earlier ones before it calls its own,
 * so they run in the order they were added.
 */
type Listeners = { listener: (value: unknown) => void; earlier: Listeners | undefined };

/** Opens the page's end of the messages. For the bridge script, once, before the page's first script. */
export function connect(): PageTransport {
  const slot: Slot | undefined = Reflect.get(globalThis, SLOT);
  if (!slot) throw new Error('Only the bridge script can connect, and only once');
  Reflect.deleteProperty(globalThis, SLOT);

  const { awaitsStorage } = slot;
  // Taken before the page's scripts run, so a page that later replaces these globals does not
  // change what is used here.
  const [Pledge, Notice, report, dispatch] = [Promise, Event, reportError, dispatchEvent];
  const secret = slot.key + crypto.randomUUID();
  const request = createOutbox(slot.post, secret);
  const blocking = createBlocking(secret, (worker) => slot.post(secret + Mark.hello + worker));
  const lane = createLane();
  const waiting = table<(outcome: Outcome) => void>();
  const listeners = table<Listeners>();
  let lastId = 0;

  function call(to: Request[1], channel: string, args: unknown[]): unknown {
    // `invoke` counts with the same number, so ids never clash. Messages without an answer carry
    // 0, which is never given out.
    const id = ++lastId;
    const outcome = fromLines(blocking.wait(id, (kind) => request([kind, to, id, channel, args]))) as Outcome;
    if (!outcome[0]) throw new Error(outcome[1]);
    return outcome[1];
  }

  function tell(list: Listeners | undefined, value: unknown): void {
    if (!list) return;
    tell(list.earlier, value);
    const { listener } = list;
    try {
      listener(value);
    } catch (failure) {
      report(failure);
    }
  }

  function deliver(value: unknown): void {
    const delivery = value as Delivery;
    // An answer whose id is no longer waiting is ignored.
    if (delivery[0] === 'event') tell(listeners[delivery[1]], delivery[2]);
    else waiting[delivery[1]]?.(delivery[2]);
  }

  Object.assign(slot, {
    toLines,
    laneInput: lane.input,
    receive: (lines: string) => deliver(fromLines(lines)),
    receiveFile: (textSize: number, blobSizes: number[]) => lane.read(textSize, blobSizes, deliver),
    save() {
      // Comes before the event, whose listeners run to their end inside `dispatch`.
      blocking.stay();
      dispatch(new Notice(SAVE_EVENT));
    },
  });

  const storage = createStorage({
    read: () => call('shell', 'storage:read' satisfies ShellChannel, []) as ReturnType<StorageKeeper['read']>,
    change(change, known) {
      const send = (channel: ShellChannel, args: unknown[]) => request(['send', 'shell', 0, channel, args]);
      const [key, value = ''] = change;
      const isLong = value.length > LONGEST_UNAWAITED_VALUE;
      // A value of 300,000 characters goes as an edit if the old one is known and little has
      // changed; otherwise the page waits for the whole value. One of 1,000 is just sent, unless
      // `awaitsStorage` is set. A change without a value counts as length 0.
      const edit = isLong && !awaitsStorage && known !== undefined && editOf(value, known);
      if (edit) send('storage:edit', [key, edit]);
      else if (isLong || awaitsStorage) call('shell', 'storage:change' satisfies ShellChannel, change);
      else send('storage:change', change);
    },
  });
  Object.defineProperty(globalThis, 'localStorage', { get: () => storage, enumerable: true, configurable: true });

  return {
    arguments: Object.freeze(slot.arguments),
    invoke: (channel, args) =>
      new Pledge((resolve, reject) => {
        const id = ++lastId;
        // If this throws, the promise rejects and nothing is left in `waiting`.
        request(['invoke', 'application', id, channel, args]);
        waiting[id] = (outcome) => {
          delete waiting[id];
          if (outcome[0]) resolve(outcome[1]);
          else reject(new Error(outcome[1]));
        };
      }),
    send: (channel, args) => request(['send', 'application', 0, channel, args]),
    call: (channel, args) => call('application', channel, args),
    listen(channel, listener) {
      listeners[channel] = { listener, earlier: listeners[channel] };
    },
  };
}
