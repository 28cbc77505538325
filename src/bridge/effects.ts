import { type Clock, within } from '../base/clock.ts';
import { type Fields, recordOf } from '../base/json.ts';
import type { PageTransport } from '../shell/index.ts';
import { TRACKED_READS, TRACKED_WRITES } from './tracked.ts';
import { waits } from './waits.ts';

/** Whether a write that answers `ok` false has failed for good. The page goes on by itself after the others. */
function isFailure(channel: string, answer: Fields): boolean {
  // The main process lacks the earlier messages, and the call is made again with all of them.
  if (answer.error === 'unknown_history') return false;
  // What is no copy in the attachments folder stays.
  if (channel === 'attach:delete') return answer.skipped !== true;
  // Another program has written these scopes, so they are merged and saved again.
  return !(channel === 'loops:save' && Array.isArray(answer.unread) && answer.unread.length > 0);
}

/** How the web gateway learns whether everything that one browser gesture started has succeeded. */
export interface Effects {
  webBeginEffects(): void;
  webSettleEffects(): Promise<void>;
  webEndEffects(): void;
}

interface Batch {
  /** When it began, on the monotonic clock. */
  began: number;
  pending: Set<Promise<void>>;
  failed: boolean;
}

/** Whether a call saves a chat after an input. Whoever does that looks at the answer himself, and may save it again. */
const isCheckpoint = (channel: string, args: unknown[]) =>
  channel === 'conv:upsert-sync' && recordOf(args[1]).webCheckpoint === true;

function observe(batch: Batch, channel: string, call: Promise<unknown>): void {
  const isWrite = TRACKED_WRITES.has(channel);
  if (!isWrite && !TRACKED_READS.has(channel)) return;
  const refused = (answer: unknown) => {
    const fields = recordOf(answer);
    return isWrite && fields.ok === false && isFailure(channel, fields);
  };
  const observer = call
    .then(refused, () => true)
    .then((failed) => {
      batch.failed ||= failed;
      batch.pending.delete(observer);
    });
  batch.pending.add(observer);
}

async function drain(batch: Batch, clock: Clock): Promise<true> {
  do {
    await Promise.all(batch.pending);
    // An answer's handler may start the next call.
    await new Promise<void>((resolve) => clock.after(0, resolve));
  } while (batch.pending.size > 0);
  return true;
}

/** Follows the page's calls for the gateway. Outside the web worker no batch ever opens, so nothing is tracked. */
export function trackEffects(line: PageTransport, clock: Clock, webMode: boolean) {
  let open: Batch | undefined;
  const transport: PageTransport = {
    ...line,
    invoke(channel, args) {
      const call = line.invoke(channel, args);
      if (open && !isCheckpoint(channel, args)) observe(open, channel, call);
      return call;
    },
  };
  const effects: Effects = {
    webBeginEffects() {
      if (open) throw new Error('Otro efecto todavía está pendiente');
      if (webMode) open = { began: clock.monotonic(), pending: new Set(), failed: false };
    },
    async webSettleEffects() {
      const batch = open;
      if (!batch) return;
      const left = Math.max(0, batch.began + waits.effects - clock.monotonic());
      const settled = await within(clock, left, drain(batch, clock), false);
      if (!settled) throw new Error('El efecto todavía no tiene un resultado confirmado');
      if (batch.failed) throw new Error('El efecto no tiene un resultado confirmado');
    },
    webEndEffects() {
      open = undefined;
    },
  };
  return { transport, effects };
}
