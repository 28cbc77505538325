/*
 * Takes one owner file through its life, with one authenticator over it throughout: missing,
 * saved, saved again with another password, and at last cut short. The order counts, as each check
 * rests on the file that the step before it has left.
 */
import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { manualClock } from '../../../test/clock.ts';
import { createWorld } from '../../../test/world.ts';
import { createAuthenticator, saveOwner } from './owner.ts';

test('only the owner gets in, with the password of now, and the log says how to make one', async () => {
  const file = join(createWorld().folder, 'owner.json');
  const said: string[] = [];
  const enter = createAuthenticator(
    { fs, clock: manualClock() },
    { file, uid: '1000', logError: (line) => said.push(line) },
  );
  // Making the authenticator has already read the missing file, so this complaint precedes any
  // sign-in.
  expect(said.join()).toContain('npm run web-owner');
  expect(await enter('', '')).toBeNull();
  await saveOwner({ fs }, file, 'Ana', 'una clave larga');
  expect(await enter(' ana ', 'una clave larga')).toMatchObject({ uid: '1000' });
  expect([await enter('eva', 'una clave larga'), await enter('ana', 'una clave')]).toEqual([null, null]);
  await saveOwner({ fs }, file, 'Ana', 'otra');
  expect([await enter('ana', 'una clave larga'), (await enter('ana', 'otra'))?.uid]).toEqual([null, '1000']);
  // Half a JSON text holds no owner, so even the password that has just worked is refused.
  fs.writeFileSync(file, '{"login":"ana","sa');
  expect(await enter('ana', 'otra')).toBeNull();
});
