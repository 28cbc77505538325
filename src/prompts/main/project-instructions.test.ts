import { execFileSync } from 'node:child_process';
import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { watchedFs } from '../../../test/faults.ts';
import { put } from '../../../test/files.ts';
import { createWorld } from '../../../test/world.ts';
import { MiB } from '../../base/sizes.ts';
import { instruccionesDelProyecto } from './index.ts';

const SECRET = 'PRIVATE KEY';

/** A project beside the user's keys, reached through a link as many data roots are. */
function setUp() {
  const { home } = createWorld();
  put(home, { 'keys/id': SECRET, 'shop 2/note.md': SECRET, 'shop/docs/rules.md': 'Use tabs.', way: '-> shop' });
  const project = join(home, 'way');
  return { home, project, prompt: join(project, 'PROMPT.md') };
}

test.each([
  ['a link to another file of the project', 'docs/rules.md'],
  ['a link that goes out and comes back', '../way/docs/rules.md'],
])('%s is followed', (_, target) => {
  const { project, prompt } = setUp();
  fs.symlinkSync(target, prompt);
  expect(instruccionesDelProyecto(fs, project)).toBe(
    "\n\n# Project instructions (this workspace's PROMPT.md)\nUse tabs.",
  );
});

test('a text in UTF-16 can be read', () => {
  const { project, prompt } = setUp();
  fs.writeFileSync(prompt, 'Use tabs.', 'utf16le');
  expect(instruccionesDelProyecto(fs, project)).toMatch(/\nUse tabs\.$/);
});

test.each<[string, (place: ReturnType<typeof setUp>) => void]>([
  ['a link to a key', ({ home, prompt }) => fs.symlinkSync(join(home, 'keys/id'), prompt)],
  ['a link to a folder whose name only begins alike', ({ prompt }) => fs.symlinkSync('../shop 2/note.md', prompt)],
  [
    'a link through a folder that leads out',
    ({ home, project, prompt }) => {
      fs.symlinkSync(join(home, 'keys'), join(project, 'inner'));
      fs.symlinkSync('inner/id', prompt);
    },
  ],
  ['a link to what this process was started with', ({ prompt }) => fs.symlinkSync('/proc/self/environ', prompt)],
  ['a pipe', ({ prompt }) => void execFileSync('mkfifo', [prompt])],
  ['a folder', ({ prompt }) => fs.mkdirSync(prompt)],
  ['a file over the cap', ({ prompt }) => fs.writeFileSync(prompt, 'x'.repeat(8 * MiB + 1))],
  ['white space', ({ prompt }) => fs.writeFileSync(prompt, ' \n')],
  ['nothing', () => {}],
])('%s gives no instructions', (_, make) => {
  const place = setUp();
  make(place);
  expect(instruccionesDelProyecto(fs, place.project)).toBe('');
});

test('a file that becomes a link out, and back, at any moment of the reading never gives away the key', () => {
  const seen = new Set<string>();
  for (let at = 0; ; at++) {
    const { home, project, prompt } = setUp();
    const swap = (make: () => void) => {
      fs.rmSync(prompt);
      make();
    };
    const toKey = () => swap(() => fs.symlinkSync(join(home, 'keys/id'), prompt));
    const toText = () => swap(() => fs.writeFileSync(prompt, 'Use tabs.'));
    fs.writeFileSync(prompt, 'Use tabs.');
    let count = 0;
    const disk = watchedFs(() => {
      if (count === at) toKey();
      if (count === at + 1) toText();
      count++;
    });
    const text = instruccionesDelProyecto(disk, project);
    expect(text).not.toContain(SECRET);
    seen.add(text.slice(-9));
    if (count <= at) break;
  }
  // Nor does an editor that replaces the file lose a turn its instructions.
  expect([...seen]).toEqual(['Use tabs.']);
});
