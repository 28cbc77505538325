// A run that hits a limit leaves no snapshot in its log, so the error itself is remembered, for its account alone.
import { join } from 'node:path';
import { attempt } from '../../../base/answer.ts';
import { HOUR } from '../../../base/durations.ts';
import { numberOf, recordOf } from '../../../base/json.ts';
import { readJsonBounded } from '../../../base/main/read.ts';
import type { FileSystem, Services } from '../../../base/main/services.ts';
import { writeCache } from '../../../base/main/write.ts';
import { KiB } from '../../../base/sizes.ts';
import { liftTimeIn } from '../../failures/lift-time.ts';
import { isThrottling } from '../../failures/quota.ts';
import { credencialDeProveedor } from '../turn-scope.ts';
import { codexAccountId } from './account.ts';

const LIFE_WITHOUT_TIME = 6 * HOUR;

export interface LimitMarker {
  at: number;
  /** When the limit lifts; 0 when unknown. */
  until: number;
  acc: string;
}

const markerFile = (home: string) => join(home, 'zuv-limit.json');

/** Whether a leased credential of another account is at work: what that meets says nothing about the signed-in one. */
function runsOnOtherAccount(fs: FileSystem, home: string): boolean {
  const lease = credencialDeProveedor('codex');
  return lease !== null && lease.headers?.['chatgpt-account-id'] !== codexAccountId(fs, home);
}

export function noteCodexLimit({ fs, clock }: Services, home: string, errorText: string): void {
  const acc = codexAccountId(fs, home);
  if (!acc || isThrottling(errorText) || runsOnOtherAccount(fs, home)) return;
  const at = clock.now();
  writeCache(fs, markerFile(home), { at, until: liftTimeIn(errorText, at), acc } satisfies LimitMarker);
}

/** The marker, while it applies. */
export function codexLimitActive({ fs, clock }: Services, home: string): LimitMarker | null {
  const stored = recordOf(readJsonBounded(fs, markerFile(home), 64 * KiB));
  const at = numberOf(stored.at);
  const until = numberOf(stored.until);
  const acc = at ? codexAccountId(fs, home) : '';
  if (!acc || stored.acc !== acc || clock.now() > (until || at + LIFE_WITHOUT_TIME)) return null;
  return { at, until, acc };
}

export function clearCodexLimit({ fs }: Services, home: string): void {
  if (!runsOnOtherAccount(fs, home)) attempt(() => fs.rmSync(markerFile(home), { force: true }));
}
