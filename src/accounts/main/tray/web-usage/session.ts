// The user's session at the accounts web service, which another program writes.
import { join } from 'node:path';
import { attempt } from '../../../../base/answer.ts';
import { isRecord, parseJson } from '../../../../base/json.ts';
import { readFileBounded } from '../../../../base/main/read.ts';
import { KiB } from '../../../../base/sizes.ts';
import type { MainContext } from '../../../../bridge/main/context.ts';

export interface WebSession {
  sid: string;
  /** Names this revision of the file. */
  mtime: number;
  /** The file is being rewritten: its numbers may be shown, but nothing is asked with this id. */
  showOnly: boolean;
}

const SID = /^[0-9a-f]{64}$/;
const BROKEN_FOR = 10_000;

/** Makes the reader of the session. `onSettled` is called when a file that was caught half written has had its time. */
export function createWebSession({ services, profile }: MainContext, onSettled: () => void): () => WebSession | null {
  const { fs, clock } = services;
  const file = join(profile, 'root', 'secrets', 'vps-session.json');
  let known: { sid: string | null; mtime: number } | undefined;
  let broken: { since: number; mtime: number } | undefined;

  function forget(): null {
    known = undefined;
    broken = undefined;
    return null;
  }

  function current(): WebSession | null {
    return known?.sid ? { sid: known.sid, mtime: known.mtime, showOnly: false } : null;
  }

  function stillShown(): WebSession | null {
    if (!known?.sid || !broken || clock.now() - broken.since > BROKEN_FOR) return null;
    return { sid: known.sid, mtime: known.mtime, showOnly: true };
  }

  return () => {
    const mtime = attempt(() => fs.statSync(file).mtimeMs);
    if (mtime === undefined) return forget();
    if (known?.mtime === mtime && !broken) return current();
    if (broken?.mtime === mtime) return stillShown();
    const read = readFileBounded(fs, file, 64 * KiB);
    const stored = read.ok ? parseJson(read.text) : undefined;
    if (isRecord(stored)) {
      const { sid } = stored;
      known = { sid: typeof sid === 'string' && SID.test(sid) ? sid : null, mtime };
      broken = undefined;
      return current();
    }
    if (!known?.sid) return null;
    const since = broken?.since ?? clock.now();
    if (!broken) clock.after(BROKEN_FOR + 100, () => broken?.since === since && onSettled());
    broken = { since, mtime };
    return stillShown();
  };
}
