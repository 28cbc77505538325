// When each house's CLI was last updated. A stamp says "failed" from an update's start until its success, so the start
// after a crash does not launch another update on top.
import { join } from 'node:path';
import type { CliHouse } from '../../../accounts/records.ts';
import { isRecord, numberOf, textOf } from '../../../base/json.ts';
import { readJsonBounded } from '../../../base/main/read.ts';
import { writeCache } from '../../../base/main/write.ts';
import { KiB } from '../../../base/sizes.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { waits } from '../../waits.ts';

export interface UpdateStamp {
  at: number;
  ok: boolean;
  /** Claude: the version after the update, and the published one that the update was started for. */
  after?: string;
  publicada?: string;
}

export interface Stamps {
  read(house: CliHouse): UpdateStamp | undefined;
  anotaSelloCli(house: CliHouse, ok: boolean, after?: string, publicada?: string): void;
  /** Whether the house's last stamp is of this kind and younger than `ms`. */
  isWithin(house: CliHouse, ok: boolean, ms: number): boolean;
  /** Whether an update that nobody asked for may run. */
  tocaActualizarCli(house: CliHouse): boolean;
}

export function createStamps({ services: { fs, clock }, profile }: MainContext): Stamps {
  const selloCli = (house: CliHouse) => join(profile, `cli-update-${house}.json`);

  function read(house: CliHouse): UpdateStamp | undefined {
    const stored = readJsonBounded(fs, selloCli(house), 64 * KiB);
    if (!isRecord(stored) || numberOf(stored.at) <= 0) return undefined;
    const { at, ok, after, publicada } = stored;
    return { at: numberOf(at), ok: ok === true, after: textOf(after), publicada: textOf(publicada) };
  }

  function isWithin(house: CliHouse, ok: boolean, ms: number): boolean {
    const stamp = read(house);
    // A stamp from the future, written while the clock was wrong, must not rule until then.
    return stamp?.ok === ok && Math.abs(clock.now() - stamp.at) <= ms;
  }

  return {
    read,
    anotaSelloCli(house, ok, after, publicada) {
      writeCache(fs, selloCli(house), { at: clock.now(), ok, after: after || undefined, publicada });
    },
    isWithin,
    tocaActualizarCli: (house) =>
      !isWithin(house, true, waits.updateAfterSuccess) && !isWithin(house, false, waits.updateAfterFailure),
  };
}
