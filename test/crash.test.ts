/*
 * Runs the crash matrix over three ways to replace the text of one file: one must survive every
 * fault, and the other two must be caught leaving a torn text.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { crashMatrix } from './crash.ts';

const matrixOver = (act: string) =>
  crashMatrix({
    script: 'whole-file',
    act,
    prepare: (world) => writeFileSync(join(world.home, 'note'), 'the old text'),
    check(world, { confirmed }) {
      // An unconfirmed act may leave either text, since the process can die after the change and
      // before the report.
      const whole = confirmed ? ['the new text'] : ['the old text', 'the new text'];
      expect(whole).toContain(readFileSync(join(world.home, 'note'), 'utf8'));
    },
  });

test('a file written whole is old or new, wherever the write fails or the process dies', { timeout: 120_000 }, () =>
  matrixOver('replaceFile'),
);

test.each([
  ['replaceInPlace', /fail at operation 1 \(writev ~\/note\).*'the ne'/],
  ['replaceOrTakeBack', /kill at operation 1 \(writeFile ~\/note\).*'the ne'/],
])('the matrix finds a write that can be torn, and says where: %s', { timeout: 120_000 }, async (act, finding) => {
  await expect(matrixOver(act)).rejects.toThrow(finding);
});
