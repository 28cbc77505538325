import type { Deletion, SessionCore } from '../ports.ts';

export function createDeletion({ clock, live, parts }: SessionCore): Deletion {
  return {
    kbEntierra({ ids, alConfirmar }) {
      const tombstones = Object.fromEntries(ids.map((id) => [id, clock.now()]));
      live.KB.tombstones = { ...live.KB.tombstones, ...tombstones };
      const { ok } = parts.kbWriteNow('delete', true);
      if (ok) alConfirmar?.();
      return ok;
    },
  };
}
