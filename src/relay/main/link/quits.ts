// On a Mac nobody but the user ends the engine, so the web server is told of a quit: its turns were not stopped by him.
import { join } from 'node:path';
import { attempt } from '../../../base/answer.ts';
import { DAY, MINUTE } from '../../../base/durations.ts';
import { isRecord } from '../../../base/json.ts';
import { readFileBounded } from '../../../base/main/read.ts';
import { PRIVATE } from '../../../base/main/write.ts';
import type { MainContext } from '../../../bridge/main/context.ts';

export interface Quits {
  /** Whether the engine before this one was quit by its user. */
  readonly wasClean: boolean;
  /** Notes that a quit begins. `turns` are the calls that it cuts; a recovery is no quit of the user. */
  begin(turns: string[], isRecovery: boolean): void;
  /** How long a quit that has begun may still take: after that it did not happen. */
  left(): number;
  /** Counts a turn that comes in during a quit among those that it cuts. */
  join(turn: string): void;
  /** The answer of a call, which then tells whether a quit has cut its turn. */
  mark(turn: string, value: unknown): unknown;
}

export function followQuits({ services: { fs, clock }, profile }: MainContext): Quits {
  const marker = join(profile, 'relay-salida');
  const macSaliendo = new Set<string>();
  let macSaleAt: number | undefined;

  const erase = () => attempt(() => fs.rmSync(marker, { force: true }));
  const read = readFileBounded(fs, marker, 64);
  const wasClean = read.ok && Math.abs(clock.now() - Number.parseInt(read.text, 10)) < DAY;
  erase();

  const left = () => (macSaleAt === undefined ? 0 : Math.max(0, macSaleAt + MINUTE - clock.monotonic()));

  return {
    wasClean,
    left,
    begin(turns, isRecovery) {
      macSaleAt = clock.monotonic();
      for (const turn of turns) macSaliendo.add(turn);
      if (isRecovery) return;
      attempt(() => fs.writeFileSync(marker, String(clock.now()), { mode: PRIVATE }));
      clock.after(MINUTE, erase);
    },
    join(turn) {
      if (left() > 0) macSaliendo.add(turn);
    },
    mark(turn, value) {
      const isCut = macSaliendo.has(turn) && isRecord(value) && value.aborted === true;
      return isCut ? { ...value, externalKill: true } : value;
    },
  };
}
