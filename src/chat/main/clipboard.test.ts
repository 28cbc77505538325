import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import type { Clipboard } from '../../shell/index.ts';
import { registerClipboard } from './clipboard.ts';

const plist = (...names: string[]) =>
  `<plist><array>${names.map((name) => `<string>${name}</string>`).join('\n')}</array></plist>`;

test.each<[NodeJS.Platform, Record<string, string>, string[]]>([
  [
    'linux',
    { 'text/uri-list': '# a\r\nfile://@/a%20b\r\nfile://@/gone\r\nfile://@/c\r\nfile://@/a%20b' },
    ['a b', 'c'],
  ],
  ['linux', { 'text/uri-list': 'https://a.es@/c\n.\nfile://@/%zz' }, []],
  [
    'darwin',
    { 'public.file-url': 'file://localhost@/c\n@/a%20b/', NSFilenamesPboardType: plist('@/&amp;ñ') },
    ['c', 'a b'],
  ],
  ['darwin', { NSFilenamesPboardType: plist(' @/&amp;&#xF1; ', '.', '@/&#99;', '@/&#9999999;') }, ['&ñ', 'c']],
  ['darwin', { 'text/uri-list': 'file://@/c' }, ['c']],
])('copied files on %s: %j', async (platform, flavours, names) => {
  const context = testContext({ services: { platform } });
  const { home } = context.world;
  for (const name of ['a b', 'c', '&ñ', '%zz']) writeFileSync(join(home, name), '');
  const clipboard: Clipboard = context.shell.clipboard;
  clipboard.readFlavour = async (name) => flavours[name]?.replaceAll('@', home) ?? '';
  registerClipboard(context);
  expect(await context.invoke('clip:files')).toEqual(names.map((name) => join(home, name)));
});

test('a clipboard that fails has no files and no image, and says why it takes none', async () => {
  const context = testContext();
  const { invoke, world, shell } = context;
  for (const member of Object.values(shell.clipboard)) member.mockRejectedValue(new Error('no window'));
  writeFileSync(join(world.home, 'a.png'), 'x');
  registerClipboard(context);
  expect(await invoke('clip:files')).toEqual([]);
  expect(await invoke('clip:image')).toEqual({ ok: false });
  expect(await invoke('clip:write-image', join(world.home, 'a.png'))).toEqual({ ok: false, error: 'no window' });
  await expect(invoke('clip:read')).rejects.toThrow('no window');
});
