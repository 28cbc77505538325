/*
 * Runs decideRunMode and browserSwitches against temporary worlds and compares the outcome as one
 * short string: the modes that are on, joined by "+", then the profile relative to the world's
 * folder. The table covers how platform, packaging and environment combine. The later tests cover
 * refused starts, links between profile folders and the keychain switch.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { expect, test } from 'vitest';
import { testServices } from '../../../test/context.ts';
import { createWorld } from '../../../test/world.ts';
import { browserSwitches, decideRunMode } from './run-mode.ts';

/** In the environment and in the outcome, "~" stands for the world's folder. */
function decide(
  platform: NodeJS.Platform,
  packaged: boolean,
  variables: Record<string, string>,
  world = createWorld(),
) {
  // Replaces the first "~" of a value only, which is enough because no value here holds two.
  const env = Object.fromEntries(
    Object.entries(variables).map(([name, value]) => [name, value.replace('~', world.folder)]),
  );
  const { modes, profile } = decideRunMode(testServices(world, { platform, packaged, env }));
  const flags = Object.entries(modes).flatMap(([flag, on]) => (on ? flag : []));
  return `${flags.join('+') || 'desktop'} ~/${relative(world.folder, profile)}`;
}

const DESKTOP = 'desktop ~/home/.config/ZUV';
/**
 * The local platform switches the engine relay on by itself, hence two flags without any
 * ZUV_ENGINE variable.
 */
const LOCAL = 'ZUV_LOCAL+ZUV_ENGINE_RELAY ~/home/.config/Telvano 2';
const WEB = { ZUV_WEB_MODE: '1', ZUV_WEB_USER_DATA: '~/web' };
const ENGINE = { ZUV_ENGINE: 'relay', ZUV_ENGINE_SOCKET: '~/engine.sock', ZUV_ENGINE_TOKEN_FILE: '~/token' };
const SELFTEST = {
  ZUV_PACKAGED_MAIN_SELFTEST: '1',
  ZUV_PACKAGED_MAIN_SELFTEST_USER_DATA: '~/tmp/x/../zuv-packaged-main-a',
  ZUV_PACKAGED_MAIN_SELFTEST_ROOT: '~/tmp/zuv-packaged-main-b',
  ZUV_PACKAGED_MAIN_SELFTEST_RESULT: '~/tmp/zuv-packaged-main-c',
};

// Web mode wins over the relay, and a packaged macOS application ignores both ZUV_LOCAL=0 and a
// developer's profile. The path with "zuv/inner" expects the desktop folder to be recognised in
// another letter case. A self-test path counts after its ".." is resolved:
// "~/tmp/x/../zuv-packaged-main-a" stays in the temporary folder, "~/tmp/../zuv-packaged-main-b"
// leaves it and so cancels the whole self-test.
test.each<[NodeJS.Platform, boolean, Record<string, string>, string]>([
  ['linux', false, {}, DESKTOP],
  ['linux', false, { ...WEB, ZUV_WEB_MODE: 'yes' }, DESKTOP],
  ['linux', false, { ...WEB, ZUV_ENGINE: 'relay' }, 'ZUV_WEB_MODE ~/web'],
  ['linux', false, ENGINE, 'ZUV_ENGINE_RELAY ~/home/.config/ZUV'],
  ['freebsd', false, { ...WEB, ZUV_ENGINE: 'relay' }, DESKTOP],
  ['darwin', false, WEB, LOCAL],
  ['darwin', false, { ZUV_LOCAL: '0' }, DESKTOP],
  ['darwin', true, { ZUV_LOCAL: '0', ZUV_LOCAL_PROFILE: '~/dev' }, LOCAL],
  ['darwin', false, { ZUV_LOCAL_PROFILE: '~/dev' }, 'ZUV_LOCAL+ZUV_ENGINE_RELAY ~/dev'],
  ['darwin', false, { ZUV_LOCAL_PROFILE: '~/home/.config/zuv/inner' }, LOCAL],
  ['linux', true, { ...WEB, ...SELFTEST }, 'ZUV_WEB_MODE+PACKAGED_MAIN_SELFTEST ~/tmp/zuv-packaged-main-a'],
  ['linux', false, SELFTEST, DESKTOP],
  ['linux', true, { ...SELFTEST, ZUV_PACKAGED_MAIN_SELFTEST_RESULT: '~/tmp/result' }, DESKTOP],
  ['linux', true, { ...SELFTEST, ZUV_PACKAGED_MAIN_SELFTEST_ROOT: '~/tmp/../zuv-packaged-main-b' }, DESKTOP],
])('%s, packaged %s, %j', (platform, packaged, env, outcome) => {
  expect(decide(platform, packaged, env)).toBe(outcome);
});

// The profile of the mode is worked out before the self-test replaces it, so a relative one still
// refuses the start.
test('web mode needs an absolute profile, also in a self-test', () => {
  expect(() => decide('linux', true, { ...SELFTEST, ...WEB, ZUV_WEB_USER_DATA: 'web' })).toThrow(
    'Absolute private web profile required',
  );
});

test.each(['ZUV_ENGINE_SOCKET', 'ZUV_ENGINE_TOKEN_FILE'])('an engine needs an absolute %s', (name) => {
  for (const value of ['', 'engine'])
    expect(() => decide('linux', false, { ...ENGINE, [name]: value })).toThrow('Engine mode needs two absolute paths');
});

test('no link leads the local platform into the desktop profile', () => {
  const world = createWorld();
  const local = join(world.profile, '..', 'Telvano 2');
  mkdirSync(world.profile);
  symlinkSync(world.profile, join(world.folder, 'link'));
  // The end of this path does not exist yet, so the link must be found in the part that does.
  expect(decide('darwin', false, { ZUV_LOCAL_PROFILE: '~/link/not/there/yet' }, world)).toBe(LOCAL);
  // Comes after the check above, which needs the default folder to be free of links.
  symlinkSync(world.home, local);
  expect(() => decide('darwin', false, {}, world)).toThrow(
    `Telvano: ${local} is not a real folder — refusing to start`,
  );

  const other = createWorld();
  mkdirSync(join(other.profile, '..', 'Telvano 2'));
  // The reverse case: the local folder is real and passes the first check, but the desktop profile
  // is a link to it, so both are one place.
  symlinkSync('Telvano 2', other.profile);
  expect(() => decide('darwin', false, {}, other)).toThrow('the profile resolves to the 1.5.x folder');
});

test('the keychain is left alone once the crypto marker exists', () => {
  const world = createWorld();
  const switches = () => browserSwitches(testServices(world), world.home);
  expect(switches()).toEqual([]);
  writeFileSync(join(world.home, '.zuv-crypto-v1'), '1');
  expect(switches()).toEqual(['use-mock-keychain']);
});
