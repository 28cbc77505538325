/*
 * Runs the web shell over a fake shell and a desk of mocks. What an action brings about shows in
 * three places: the calls of the desk, the answer or rejection for the caller, and the sentences
 * for the user in `said`. Those sentences come through `setImmediate`, later than the answer, so
 * the tests poll for them.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { fakeShell } from '../../../test/fake-shell.ts';
import type { Shell } from '../../shell/index.ts';
import { webShell } from './shell.ts';

const desk = {
  root: '/data',
  pickFolder: vi.fn(async () => '/data/uno'),
  offer: vi.fn(),
  offerPath: vi.fn(),
  // Decides which refusal a path gets: `showInFolder('/home/y')` asks about its parent `/home`,
  // which is outside, while `/x` is merely not available.
  isOutside: (path: string) => path.startsWith('/home'),
};

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  return () => vi.restoreAllMocks();
});

/**
 * The tests share the desk's mocks, so the calls of earlier ones are forgotten here.
 */
function setUp(given: typeof desk | undefined = desk) {
  vi.clearAllMocks();
  const said: string[] = [];
  const shell = webShell(fakeShell(), { desk: () => given, show: (sentence) => void said.push(sentence) });
  return { shell, said };
}

test('what is copied and opened goes to the browser, and only a copied text can be read again', async () => {
  const { clipboard, opener, dialogs } = setUp().shell;
  expect(await clipboard.readText()).toBe('');
  await clipboard.writeText('ñ');
  await opener.openExternal('http://a.example');
  expect(desk.offer.mock.calls).toEqual([
    [{ kind: 'clipboard', text: 'ñ' }],
    [{ kind: 'link', url: 'http://a.example/' }],
  ]);
  expect([await clipboard.readText(), await dialogs.pickFolder({ title: '', buttonLabel: '' })]).toEqual([
    'ñ',
    '/data/uno',
  ]);
  // An empty string means success. For a file in a folder, its parent is offered: `/data/a/b`
  // gives `/data/a`.
  expect([await opener.openText('/data/a.sh'), await opener.showInFolder('/data/a/b')]).toEqual(['', '']);
  expect(desk.offerPath.mock.calls).toEqual([['/data/a.sh'], ['/data/a']]);
});

test.each<[string, (shell: Shell) => unknown, unknown, string]>([
  [
    'a question',
    ({ dialogs }) => dialogs.message({ title: '', message: '¿Sigo?', buttons: ['Sí'], cancelId: 0 }),
    'refused',
    '¿Sigo?',
  ],
  ['a picture to copy', ({ clipboard }) => clipboard.writePng(new Uint8Array()), 'refused', 'Ctrl+C'],
  ['a mail address', ({ opener }) => opener.openExternal('mailto:a@b.example'), 'refused', 'URL no permitida'],
  [
    'a sign-in in an address',
    ({ opener }) => opener.openExternal('https://me@a.example'),
    'refused',
    'URL no permitida',
  ],
  [
    'a private folder',
    ({ opener }) => opener.showInFolder('/x/y'),
    'Archivo no disponible para descargar',
    'no disponible',
  ],
  [
    'a folder elsewhere',
    ({ opener }) => opener.showInFolder('/home/y'),
    expect.stringContaining('fuera de la carpeta de datos del servidor, /data.'),
    'fuera de la carpeta de datos',
  ],
])(
  '%s never passes for done, and the user reads why after the page has had its say',
  async (_name, ask, answer, why) => {
    const { shell, said } = setUp();
    // Matters to the two folder rows only: the error's own text is dropped, and the caller gets a
    // sentence instead.
    desk.offerPath.mockImplementation(() => {
      throw new Error('private');
    });
    const asked = Promise.resolve(ask(shell));
    // Awaiting the answer takes microtasks only, so no `setImmediate` has run yet and `said` must
    // still be empty.
    expect([await asked.catch(() => 'refused'), said]).toEqual([answer, []]);
    await expect.poll(() => said).toEqual([expect.stringContaining(why)]);
  },
);

test('before any browser is served, nobody waits for an answer', async () => {
  // `undefined` would bring in the default desk, so `null` stands for the desk that is not there
  // yet.
  const { shell, said } = setUp(null as never);
  await expect(shell.dialogs.pickFolder({ title: '', buttonLabel: '' })).rejects.toThrow('arrancando');
  await expect.poll(() => said).toHaveLength(1);
});
