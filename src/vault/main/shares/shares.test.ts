/*
 * Disturbs two computers that share a project, by outages, lost files or restored backups, and
 * checks that both end with the same values. Each case runs between two syncs, after newer values
 * have reached the service, so what is restored is older than what the service has. At the end the
 * service itself goes back to its first state, and the computers must bring it up again.
 */
import { cpSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { type Computer, type People, sharing } from '../../../../test/vault-shares.ts';
import { DAY } from '../../../base/durations.ts';

const folderOf = ({ at }: Computer) => dirname(at.file);

/** Puts back what a backup had of these files, and takes away the others. */
function restore(one: Computer, backup: string, names: string[]): void {
  for (const name of names) {
    const file = join(folderOf(one), name);
    rmSync(file, { force: true });
    cpSync(join(backup, name), file, { force: true });
  }
  // A running program remembers the records and would join them with the restored file; only a
  // restart leaves it with the files alone.
  one.restart();
}

/**
 * The second copy goes along with the first, or the records could still be read from it.
 */
const RECORDS = ['vault-shares.json', 'vault-shares.json.bak'];

test.each<[string, (people: People, backups: string[]) => unknown]>([
  [
    'the service was silent for a day',
    async ({ service, sync, set, atAna, atEva, wait }) => {
      // Both write "during" while nothing gets through, Eva a day after Ana, so the two values
      // must be settled once the service answers.
      const end = service.fail('silent');
      await set(atAna, 'during');
      await sync();
      wait(DAY);
      await set(atEva, 'during', 'later');
      end();
    },
  ],
  ['each answer was lost', ({ service }) => void service.fail('lost', { times: 12 })],
  ['the service forgot the keys', ({ service }) => service.state.keys.clear()],
  ['the vault alone was restored', ({ atAna }, [backup = '']) => restore(atAna, backup, ['vault.enc'])],
  ['the records alone were restored', ({ atEva }, [, backup = '']) => restore(atEva, backup, RECORDS)],
  ['all was restored', ({ atEva }, [, backup = '']) => restore(atEva, backup, ['vault.enc', ...RECORDS])],
  [
    'the records were lost',
    ({ atEva }) => {
      for (const name of RECORDS) rmSync(join(folderOf(atEva), name));
      atEva.restart();
    },
  ],
])('%s: newer values come back, what was written meanwhile arrives, and nothing is deleted', async (_, disturb) => {
  const people = await sharing();
  const { atAna, atEva, set, sync, valuesAt, quiet, service } = people;
  // Ana's backup comes first and Eva's second, which is why the cases for Eva skip one element.
  const backups = [atAna, atEva].map((one) => {
    const backup = `${folderOf(one)}-backup`;
    cpSync(folderOf(one), backup, { recursive: true });
    return backup;
  });
  // Copied before "newer" and "mail" exist, so going back to it later takes both from the service.
  const then = service.copy();
  await set(atAna, 'db', 'newer');
  await set(atEva, 'mail');
  await sync();
  await disturb(people, backups);
  await sync();
  await set(atAna, 'last of ana');
  await set(atEva, 'last of eva');
  await sync();
  const values = await valuesAt(atAna);
  expect(values).toMatchObject({
    db: 'newer',
    mail: 'mail',
    'last of ana': 'last of ana',
    'last of eva': 'last of eva',
  });
  expect(await valuesAt(atEva)).toEqual(values);
  expect(await quiet()).toEqual([]);
  service.goBack(then);
  await sync();
  expect([await valuesAt(atAna), await valuesAt(atEva), await quiet()]).toEqual([values, values, []]);
});
