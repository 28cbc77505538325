// The cancellations that the connector has not confirmed. The Mac may sleep for hours, and the server start anew.
import { join } from 'node:path';
import { attemptAsync, messageOf } from '../../../../base/answer.ts';
import type { Cancel } from '../../../../base/clock.ts';
import { DAY } from '../../../../base/durations.ts';
import { timedId } from '../../../../base/ids.ts';
import { numberOf, recordOf, recordsOf, textOf } from '../../../../base/json.ts';
import { readJsonBounded } from '../../../../base/main/read.ts';
import type { Services } from '../../../../base/main/services.ts';
import { MiB } from '../../../../base/sizes.ts';
import { conector } from '../connector.ts';
import { backgroundWriter } from './background-file.ts';
import { isOwner, type Owner, ownerFrom } from './owner.ts';

/**
 * One order to the connector, kept until it is confirmed. All its owners share a boot, which is
 * therefore stored once and left out of each.
 */
interface Cancellation {
  /**
   * Stays on this side: the question does not carry it. It tells which entry an answer confirms.
   */
  id: string;
  boot: string;
  duenos: Omit<Owner, 'boot'>[];
  at: number;
}

export interface Outbox {
  /** Has all that these have ordered ended. `owners` names each once. */
  cancel(owners: Owner[]): void;
  /** Sends again what is not confirmed, until all is confirmed or a day old. */
  macReenvia(): void;
}

const FILE_MAX = 16 * MiB;
const OWNERS_MAX = 200;
const RESEND_MS = 10_000;
const ANSWER_MS = 10_000;

export function createOutbox(services: Services, folder: string): Outbox {
  const { clock, fs, machine } = services;
  const file = join(folder, 'mac-cancela.json');
  const write = backgroundWriter(services, file, macVivas, (failure) =>
    console.error('[motor] no se pudo guardar una parada para el Mac:', messageOf(failure)),
  );
  // Undefined until `macVivas` first reads the file. From then on this list counts, so a failed
  // write loses no stop while the server runs.
  let loaded: Cancellation[] | undefined;
  let cancelResending: Cancel | undefined;

  // The boot is put back into each owner so that `isOwner` can check it. An entry left without
  // owners is dropped by `macVivas`.
  function load(): Cancellation[] {
    return recordsOf(readJsonBounded(fs, file, FILE_MAX)).map(({ id, boot, duenos, at }) => ({
      id: textOf(id),
      boot: textOf(boot),
      duenos: recordsOf(duenos)
        .map((owner) => ownerFrom({ ...owner, boot }))
        .filter(isOwner)
        .map(({ pid, start }) => ({ pid, start })),
      at: numberOf(at),
    }));
  }

  /** The cancellations that still have to be confirmed. */
  function macVivas(): Cancellation[] {
    loaded = (loaded ?? load()).filter(({ duenos, at }) => duenos.length > 0 && clock.now() - at < DAY);
    return loaded;
  }

  async function macManda({ id, boot, duenos }: Cancellation): Promise<void> {
    const question = { op: 'cancelaDuenos', boot, duenos };
    const answer = await conector(clock, machine.ownersMac.cancelSocket, question, ANSWER_MS);
    if (recordOf(answer).ok !== true) return;
    // The list is taken anew after the wait for the answer, since others may have been added or
    // confirmed meanwhile.
    loaded = macVivas().filter((waiting) => waiting.id !== id);
    write();
  }

  function send(cancellations: Cancellation[]): void {
    // Nothing is awaited, so a slow answer holds up no other order. One that fails stays in the
    // list for the next round.
    for (const cancellation of cancellations) void attemptAsync(() => macManda(cancellation));
  }

  function macReenvia(): void {
    // One timer serves all. While it runs, its next round picks up new entries by itself.
    if (cancelResending || macVivas().length === 0) return;
    cancelResending = clock.every(RESEND_MS, () => {
      const waiting = macVivas();
      send(waiting);
      if (waiting.length > 0) return;
      cancelResending?.();
      cancelResending = undefined;
      // Entries that were dropped for their age leave the file here, as no confirmation has
      // written it.
      write();
    });
  }

  return {
    cancel(owners) {
      const byBoot = new Map<string, Cancellation['duenos']>();
      for (const { boot, pid, start } of owners) byBoot.set(boot, [...(byBoot.get(boot) ?? []), { pid, start }]);
      const made: Cancellation[] = [];
      for (const [boot, duenos] of byBoot) {
        // 450 owners of one boot make parts of 200, 200 and 50, each confirmed on its own.
        for (let begin = 0; begin < duenos.length; begin += OWNERS_MAX) {
          const part = duenos.slice(begin, begin + OWNERS_MAX);
          made.push({ id: timedId(clock, '', 6), boot, duenos: part, at: clock.now() });
        }
      }
      if (made.length === 0) return;
      // `macVivas` loads what an earlier run left in the file. Setting only the new ones would
      // overwrite it.
      loaded = [...macVivas(), ...made];
      write();
      send(made);
      macReenvia();
    },
    macReenvia,
  };
}
