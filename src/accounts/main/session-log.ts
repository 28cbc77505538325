import { join } from 'node:path';
import { attempt } from '../../base/answer.ts';
import { readTailUtf8 } from '../../base/main/read.ts';
import { PRIVATE } from '../../base/main/write.ts';
import { KiB } from '../../base/sizes.ts';
import type { MainContext } from '../../bridge/main/context.ts';

const LOG_MAX = 256 * KiB;

/** Appends one JSON line to `sesion-diag.log`. The caller masks what it puts into the record. Never fails. */
export function anotaDiagSesion(
  { services, profile }: Pick<MainContext, 'services' | 'profile'>,
  record: object,
): void {
  const { fs, clock } = services;
  const file = join(profile, 'sesion-diag.log');
  attempt(() => {
    const size = fs.statSync(file, { throwIfNoEntry: false })?.size ?? 0;
    if (size > LOG_MAX) fs.writeFileSync(file, readTailUtf8(fs, file, Math.min(Math.floor(size / 2), LOG_MAX)));
    const line = JSON.stringify({ t: new Date(clock.now()).toISOString(), ...record });
    fs.appendFileSync(file, `${line}\n`, { mode: PRIVATE });
  });
}
