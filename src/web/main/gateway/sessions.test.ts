import { join } from 'node:path';
import { expect, test } from 'vitest';
import { manualClock } from '../../../../test/clock.ts';
import { systemError, watchedFs } from '../../../../test/faults.ts';
import { createWorld } from '../../../../test/world.ts';
import { createSessions } from './sessions.ts';

test('who leaves while the disk is full is out after a restart too', () => {
  const folder = join(createWorld().folder, 'sessions');
  let isFull = false;
  const fs = watchedFs(({ name }) => {
    if (isFull && name === 'writeFile') throw systemError('ENOSPC');
  });
  const open = () =>
    createSessions({ services: { fs, clock: manualClock() }, ownerUid: '1000', logError: () => {} }, folder);
  const sessions = open();
  const { token } = sessions.create();
  expect(open().get(token)).not.toBeNull();
  isFull = true;
  sessions.revoke(token);
  expect([sessions.get(token), open().get(token)]).toEqual([null, null]);
});
