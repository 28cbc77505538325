import { type Clock, within } from '../base/clock.ts';
import { recordOf } from '../base/json.ts';
import type { PageTransport } from '../shell/index.ts';
import { TRACKED_READS, TRACKED_WRITES } from './tracked.ts';
import { waits } from './waits.ts';

/** For want of an earlier list of messages. The page makes such a call again, with all of them. */
const MADE_AGAIN = 'unknown_history';

/** How the web gateway learns whether everything that one browser gesture started has succeeded. */
export interface Effects {
  webBeginEffects(): void;
  webSettleEffects(): Promise<void>;
  webEndEffects(): void;
}

interface Batch {
  pending: Set<Promise<void>>;
  failed: boolean;
}

function observe(batch: Batch, channel: string, call: Promise<unknown>): void {
  const isWrite = TRACKED_WRITES.has(channel);
  if (!isWrite && !TRACKED_READS.has(channel)) return;
  const refused = (answer: unknown) => {
    const { ok, error } = recordOf(answer);
    return isWrite && ok === false && error !== MADE_AGAIN;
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

/** Outside the web worker no batch ever opens, so nothing is tracked. */
export function trackEffects(line: PageTransport, clock: Clock, webMode: boolean) {
  let open: Batch | undefined;
  const transport: PageTransport = {
    ...line,
    invoke(channel, args) {
      const call = line.invoke(channel, args);
      if (open) observe(open, channel, call);
      return call;
    },
  };
  const effects: Effects = {
    webBeginEffects() {
      if (open) throw new Error('Otro efecto todavía está pendiente');
      if (webMode) open = { pending: new Set(), failed: false };
    },
    async webSettleEffects() {
      const batch = open;
      if (!batch) return;
      const settled = await within(clock, waits.effects, drain(batch, clock), false);
      if (!settled) throw new Error('El efecto todavía no tiene un resultado confirmado');
      if (batch.failed) throw new Error('El efecto no tiene un resultado confirmado');
    },
    webEndEffects() {
      open = undefined;
    },
  };
  return { transport, effects };
}
