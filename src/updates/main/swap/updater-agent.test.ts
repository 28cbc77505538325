/*
 * Checks how the updater is put outside the application and registered with launchd, through the
 * files it leaves and the recorded calls of launchctl. Each test runs `ensureUpdaterAgent` against
 * an installation of its own, and repeats it where the second run has to behave differently.
 */
import { existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { openInstalled } from '../../../../test/bundle.ts';
import { put } from '../../../../test/files.ts';
import { shellWord } from '../../../base/paths.ts';
import { createUpdaterAgent, updaterPaths } from './updater-agent.ts';

/**
 * The launchd domain of the logged-in user, for example gui/501.
 */
const DOMAIN = `gui/${process.getuid?.()}`;

function openAgent(changes = {}) {
  const opened = openInstalled({ services: changes });
  const paths = updaterPaths(opened.context.services, opened.context.profile);
  const { ensureUpdaterAgent } = createUpdaterAgent(opened.base);
  return { ...opened, paths, ensureUpdaterAgent };
}

it('installs the shipped updater outside the application, and again only what has changed', async () => {
  const { ensureUpdaterAgent, paths, tools, world } = openAgent();
  const bootstrap = `launchctl bootstrap ${DOMAIN} ${paths.definition}`;
  const bootout = `launchctl bootout ${DOMAIN}/example.telvano.updater`;
  expect(await ensureUpdaterAgent()).toBe(true);
  expect(tools.calls()).toEqual([bootout, bootstrap]);
  const { ino, mode } = statSync(paths.script);
  expect(mode & 0o777).toBe(0o700);
  expect(readFileSync(paths.definition, 'utf8')).toContain(`<string>/bin/sh</string><string>${paths.script}</string>`);

  // Nothing has changed, so only the bootstrap is repeated. The same inode shows that the script
  // was not written anew.
  expect(await ensureUpdaterAgent()).toBe(true);
  expect(tools.calls()).toEqual([bootout, bootstrap, bootstrap]);
  expect(statSync(paths.script).ino).toBe(ino);

  // The shipped script lies beside the application folder; changing it there is what an update of
  // the application does.
  put(join(world.folder, 'updater'), { 'zuv-updater.sh': 'of the next version' });
  await ensureUpdaterAgent();
  expect(readFileSync(paths.script, 'utf8')).toBe('of the next version');
});

it('keeps the place of the installed copy when one is opened from a disk image', async () => {
  const { ensureUpdaterAgent, paths, cur, context } = openAgent();
  await ensureUpdaterAgent();
  // The second run comes from a mounted volume and must leave the recorded place as the first run
  // wrote it.
  context.services.executable = '/Volumes/Telvano/Telvano.app/Contents/MacOS/Telvano';
  await ensureUpdaterAgent();
  expect(readFileSync(paths.application, 'utf8')).toContain(`CUR=${shellWord(cur)}\n`);
});

it('installs nothing for a copy that is not packaged', async () => {
  const { ensureUpdaterAgent, paths } = openAgent({ packaged: false });
  expect(await ensureUpdaterAgent()).toBe(false);
  expect(existsSync(paths.folder)).toBe(false);
});
