/*
 * Exports into `out` under the home folder and answers its `ok`; the chats and the rebase always
 * report success, so neither can spoil it.
 */
import { join } from 'node:path';
import { registerExport } from '../../src/workspaces/main/export/index.ts';
import type { CrashAct } from './child.ts';

export const exportCopy: CrashAct = async (context, arm) => {
  const chats = { caughtUp: async () => true };
  registerExport(context, chats, { rebasa: () => ({ ok: true }) });
  arm();
  const answer = await context.invoke('zuv:export', {
    destDir: join(context.world.home, 'out'),
    state: { lang: 'es' },
  });
  return (answer as { ok: boolean }).ok;
};
