// Which requests were let in. Each stands on disk before it costs anything, so that none is paid twice, whatever the
// line or a restart does.

import { attempt } from '../../../../base/answer.ts';
import { HOUR, MINUTE } from '../../../../base/durations.ts';
import { flush } from '../../../../base/main/flush.ts';
import { readFileBufStrict } from '../../../../base/main/read.ts';
import type { Services } from '../../../../base/main/services.ts';
import { PRIVATE, writeFileWhole } from '../../../../base/main/write.ts';
import { MiB } from '../../../../base/sizes.ts';

const FILE_CAP = 16 * MiB;
const KEPT_MAX = 2000;
const KEPT_FOR = HOUR;

const VIDA_MS = 15 * MINUTE;
/** How far ahead the page's clock may be. */
const AHEAD_MAX = MINUTE;

/** The time of the click in base 36, and six random characters. */
const RQ = /^mac3flujo-([\da-z]{8})[\da-z]{6}$/;

const timeOf = (reqId: string) => Number.parseInt(RQ.exec(reqId)?.[1] ?? '', 36);

export const isRequestId = (reqId: string) => RQ.test(reqId);

export interface Admissions {
  /** Whether the request was let in before. Throws while the record cannot be read. */
  has(reqId: string): boolean;
  isRecent(reqId: string): boolean;
  /** Notes that the request is let in. Throws when it cannot be recorded. */
  apunta(reqId: string): void;
}

export function createAdmissions({ fs, clock }: Pick<Services, 'fs' | 'clock'>, file: string): Admissions {
  let usados: Set<string> | undefined;

  function admitted(): Set<string> {
    // A line that a crash has cut is no id, and the next one does not run into it.
    usados ??= new Set((readFileBufStrict(fs, file, FILE_CAP)?.toString() ?? '').split('\n').filter(isRequestId));
    return usados;
  }

  function compact(): void {
    const kept = [...admitted()].filter((reqId) => clock.now() - timeOf(reqId) <= KEPT_FOR);
    writeFileWhole(fs, file, `${kept.join('\n')}\n`, PRIVATE);
    usados = new Set(kept);
  }

  return {
    has: (reqId) => admitted().has(reqId),
    isRecent(reqId) {
      const age = clock.now() - timeOf(reqId);
      return age >= -AHEAD_MAX && age <= VIDA_MS;
    },
    apunta(reqId) {
      fs.appendFileSync(file, `\n${reqId}\n`, { mode: PRIVATE });
      flush(fs, file);
      admitted().add(reqId);
      if (admitted().size > KEPT_MAX) attempt(compact);
    },
  };
}
