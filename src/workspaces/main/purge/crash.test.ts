/*
 * Hands `crashMatrix` a purge to interrupt and a check of what must hold afterwards. Each check
 * starts a new purge on the world that the fault left, lets it recover, and compares folders,
 * trash and journals with the expected end.
 */
import { existsSync } from 'node:fs';
import { setImmediate } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { crashMatrix } from '../../../../test/crash.ts';
import { put, treeOf } from '../../../../test/files.ts';
import { startPurge, workspacesOf } from '../../../../test/purge.ts';
import type { World } from '../../../../test/world.ts';

/**
 * In milliseconds: 15 minutes for a whole matrix.
 */
const LONG = { timeout: 900_000 };

const prepare = (world: World) => workspacesOf(world).create();

test('after any fault in the page’s purge, a new start finds the folder whole or finishes it', LONG, () =>
  crashMatrix({
    script: 'workspace-purge',
    act: 'purgeForPage',
    prepare,
    async check(world, { confirmed }) {
      const next = startPurge({ world });
      // A confirmed purge must have emptied folder and trash already, before the recovery below
      // runs.
      if (confirmed)
        expect([existsSync(next.folder), treeOf(next.trash), treeOf(next.claude)]).toEqual([false, {}, next.cliAfter]);
      await next.finishInterrupted();
      // Lets callbacks that are still queued run before the mocks are read.
      await setImmediate();
      expect(next.wsPurgadaContiene(next.folder)).toBe(false);
      // Layout and chats are cleared once if the folder is gone, and not at all if it still
      // stands.
      const listed = existsSync(next.folder) ? [] : [[next.folder]];
      expect([next.records.unlist.mock.calls, next.records.deleteChats.mock.calls]).toEqual([listed, listed]);
      // A folder that survived must be whole, and a second request must still be able to purge it.
      if (existsSync(next.folder)) {
        next.expectUntouched();
        expect(await next.ask()).toEqual({ ok: true, movida: true });
      }
      next.expectPurged();
    },
  }),
);

test('after any fault in a move, asking again ends clean and spares a new folder at that path', LONG, () =>
  crashMatrix({
    script: 'workspace-purge',
    act: 'moveForServer',
    prepare,
    async check(world) {
      const next = startPurge({ world });
      // A new folder is put there only where the old one is gone; otherwise its file would be
      // purged with the old ones.
      const newcomer: Record<string, string> = existsSync(next.folder) ? {} : { 'new.txt': 'mine' };
      put(next.folder, newcomer);
      await next.wsPapeleraBarre();
      expect(await next.ask({})).toEqual({ ok: true, movida: true });
      await next.ask({ vaciar: true });
      await next.ask({ liberar: true });
      // The newcomer's file outlives the sweep and all three requests. Where the old folder had
      // survived, nothing is left at the path.
      expect([treeOf(next.folder), treeOf(next.claude), treeOf(next.trash)]).toEqual([newcomer, next.cliAfter, {}]);
      expect(next.journals()).toBe('[]{}');
    },
  }),
);
