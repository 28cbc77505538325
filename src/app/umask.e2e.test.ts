import { existsSync, lstatSync, readdirSync, readFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startApp } from '../../test/app.ts';
import { write } from '../../test/at-desk.ts';
import { pointAtRoot } from '../../test/profile.ts';
import { createWorld } from '../../test/world.ts';

const OTHERS_WRITE = 0o022;
const OTHERS_ENTER = 0o011;

/** What somebody else on the computer can reach and change. */
function openToOthers(folder: string): string[] {
  return readdirSync(folder).flatMap((name) => {
    const path = join(folder, name);
    const status = lstatSync(path);
    if (status.isSymbolicLink()) return [];
    const found = status.mode & OTHERS_WRITE ? [path] : [];
    return status.isDirectory() && status.mode & OTHERS_ENTER ? [...found, ...openToOthers(path)] : found;
  });
}

test('whatever umask its session has, only the user can change what Telvano makes', async () => {
  const world = createWorld();
  pointAtRoot(world);
  const before = process.umask(0);
  onTestFinished(() => void process.umask(before));
  const { page } = await startApp({ world, signedIn: true });
  await page.evaluate(async () => {
    await window.api.promptSave('', '', 'En verso.', 'active');
    await window.api.promptSave('', 'otro', 'En prosa.', 'saved');
  });
  // Its agents and their teams go on sharing files as they did.
  world.claude.script([{ do: 'shell', command: 'umask > ~/umask' }]);
  await write(page, 0, 'Hola');
  const ofAgent = join(world.home, 'umask');
  await expect.poll(() => existsSync(ofAgent) && readFileSync(ofAgent, 'utf8')).toBe('0000\n');
  expect(readFileSync(join(world.root, 'PROMPT.md'), 'utf8')).toBe('En verso.');
  const open = openToOthers(world.home).map((path) => relative(world.home, path));
  expect(open.filter((path) => !path.startsWith('.claude/projects/'))).toEqual(['umask']);
});
