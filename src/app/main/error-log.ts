/*
 * Appends timed lines to the profile's error log and turns any thrown value into text for it.
 */
import { join } from 'node:path';
import { attempt } from '../../base/answer.ts';
import type { Services } from '../../base/main/services.ts';
import { MiB } from '../../base/sizes.ts';

const LOG_MAX = MiB;

export function appendToErrorLog({ fs, clock }: Services, profile: string, line: string): void {
  const file = join(profile, 'main-errors.log');
  attempt(() => {
    // The size is checked before the append, so the file may pass 1 MiB by one line until the next
    // call deletes it.
    if ((fs.statSync(file, { throwIfNoEntry: false })?.size ?? 0) > LOG_MAX) fs.unlinkSync(file);
    fs.appendFileSync(file, `${new Date(clock.now()).toISOString()} ${line}\n`, { mode: 0o600 });
  });
}

export function traceOf(failure: unknown): string {
  return attempt(() => String((failure as Error | undefined)?.stack || failure)) ?? 'an unprintable failure';
}
