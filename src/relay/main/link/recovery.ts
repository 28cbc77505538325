// A Mac has no supervisor that starts a failed engine again, so the application does it itself, and not too often.
import { join } from 'node:path';
import { attempt, messageOf } from '../../../base/answer.ts';
import { MINUTE } from '../../../base/durations.ts';
import { parseJsonList } from '../../../base/json.ts';
import { readFileBounded } from '../../../base/main/read.ts';
import { PRIVATE } from '../../../base/main/write.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { waits } from '../../waits.ts';
import type { Quits } from './quits.ts';

const APART = 2 * MINUTE;
const PERIOD = 30 * MINUTE;
const PER_PERIOD = 3;

export interface Recovery {
  isUnderWay(): boolean;
  /**
   * Starts the application anew, as soon as it may. The page is lost for good, or `isStillSo` tells whether the trouble
   * has passed.
   */
  begin(isStillSo?: () => boolean): void;
}

export function createRecovery(context: MainContext, quits: Quits): Recovery {
  const { services, shell, profile, mainWin, logError } = context;
  const { fs, clock } = services;
  const file = join(profile, 'relay-relanzado');
  let isLost = false;
  let isStillSo: (() => boolean) | undefined;
  let isPlanned = false;
  let macRecupera = false;

  function plan(ms: number): void {
    if (isPlanned) return;
    isPlanned = true;
    clock.after(ms, () => {
      isPlanned = false;
      macIntenta();
    });
  }

  /** The wall times of the last recoveries, oldest first. Another process made them. */
  function relaunches(): number[] {
    const read = readFileBounded(fs, file, 64 * 1024);
    return (parseJsonList(read.ok ? read.text : '') ?? [])
      .filter((time): time is number => Number.isFinite(time) && Math.abs(clock.now() - Number(time)) < PERIOD)
      .sort((a, b) => a - b);
  }

  function waitAfter(earlier: number[]): number {
    const [newest, third] = [earlier.at(-1), earlier.at(-PER_PERIOD)];
    return Math.max(
      newest === undefined ? 0 : APART - (clock.now() - newest),
      third === undefined ? 0 : PERIOD - (clock.now() - third),
    );
  }

  /** Has the application started again at its end. Answers how long that has to wait, else 0. */
  function relaunch(): number {
    const earlier = relaunches();
    const wait = waitAfter(earlier);
    if (wait > 0) {
      if (earlier.length >= PER_PERIOD)
        logError(`[relay] 3 recoveries in 30 min: the next one waits ${Math.ceil(wait / 1000)}s`);
      return wait;
    }
    try {
      shell.lifecycle.relaunch();
    } catch (failure) {
      logError(`[relay] relaunch failed: ${messageOf(failure)}`);
      return APART;
    }
    attempt(() => fs.writeFileSync(file, JSON.stringify([...earlier, clock.now()]), { mode: PRIVATE }));
    return 0;
  }

  function macIntenta(): void {
    if (macRecupera || !mainWin()) return;
    const isFailing = isLost || isStillSo?.();
    const wait = quits.left() || (isFailing ? relaunch() : 0);
    if (wait > 0) {
      plan(wait);
    } else if (isFailing) {
      macRecupera = true;
      shell.lifecycle.quit();
      clock.after(waits.recoveryQuit, () => mainWin() && shell.lifecycle.exit(1));
    } else {
      isStillSo = undefined;
    }
  }

  return {
    isUnderWay: () => macRecupera,
    begin(given) {
      if (given) isStillSo = given;
      else isLost = true;
      if (!isPlanned) macIntenta();
    },
  };
}
