import { expect, test } from 'vitest';
import { manualClock } from '../../../test/clock.ts';
import { type BootPorts, boot } from './boot.ts';

type BootApi = Parameters<typeof boot>[0]['api'];

const HOUR = 3_600_000;
const NOW = manualClock().now();
const OUT = { loggedIn: false, email: '' };
const SERVICE = { name: 'service.example', missing: '', email: 'me@example.org', home: '/home/me' };
const failing = () => Promise.reject(new Error('failed'));

/** `steps` lists the ports that were called, with their arguments. */
async function booted(changes: Partial<BootApi> = {}, board: ReturnType<BootPorts['board']> = {}) {
  const clock = manualClock();
  const steps: string[] = [];
  const step =
    (name: string) =>
    (...args: unknown[]) =>
      void steps.push([name, ...args.map((arg) => JSON.stringify(arg))].join(' '));
  const ports = new Proxy({}, { get: (_, name: string) => (name === 'board' ? () => board : step(name)) }) as BootPorts;
  const state = { conversations: [], _convsLoaded: false, _convStorePartial: false };
  const api: BootApi = {
    convLoad: async () => [{ id: 'c1', titleCustom: false, updatedAt: 1 }],
    convStoreState: async () => ({ partial: false }),
    kbPurge: async () => ({ ids: [], pending: true }),
    isLoggedIn: async () => true,
    authInfo: failing,
    shareService: async () => SERVICE,
    ...changes,
  };
  await boot({ api, clock }, state, ports);
  return { steps, state, clock };
}

test('the chats come first, then the view, and the inboxes after 4 s and every 45 s', async () => {
  const { steps, state, clock } = await booted();
  expect(state).toMatchObject({ conversations: [{ id: 'c1' }], _convsLoaded: true, _convStorePartial: false });
  expect(steps.splice(0)).toEqual([
    'applyDeferredPurges',
    'restableceModelosDeAgentes',
    'religaLineasDelVigilante',
    'loadLeftTurns',
    'showChat',
    'applyI18n',
  ]);
  await clock.advance(44_999);
  expect(steps).toEqual(['shareInboxCheck', 'shareSyncNow', 'skillInboxCheck']);
  await clock.advance(1);
  expect(steps).toHaveLength(6);
});

test('without a service for sharing no inbox is looked into', async () => {
  const { steps, clock } = await booted({ shareService: async () => ({ ...SERVICE, missing: 'A setting.' }) });
  await clock.advance(HOUR);
  expect(steps).not.toContain('shareInboxCheck');
});

test.each<[string, Partial<BootApi>, boolean, boolean]>([
  ['the index', { convLoad: failing }, false, true],
  ['a list', { convLoad: async () => null as never }, false, true],
  ['the store state', { convStoreState: failing, kbPurge: failing }, true, false],
])('when %s does not come, no model is reset and the view still opens', async (_name, changes, loaded, partial) => {
  const { steps, state } = await booted(changes);
  expect(state).toMatchObject({ _convsLoaded: loaded, _convStorePartial: partial });
  expect(steps).not.toContain('restableceModelosDeAgentes');
  expect(steps).toContain('showChat');
});

test.each<[Partial<BootApi>, string]>([
  [
    { isLoggedIn: async () => false, authInfo: async () => ({ claude: OUT, codex: { ...OUT, loggedIn: true } }) },
    'showChat',
  ],
  [{ isLoggedIn: async () => false, authInfo: async () => ({ claude: OUT, codex: OUT }) }, 'renderLoginForm'],
  [{ isLoggedIn: failing }, 'renderLoginForm'],
])('sign-in case %#', async (changes, view) => {
  expect((await booted(changes)).steps.slice(-2)).toEqual([view, 'applyI18n']);
});

test('the purge pass is applied, but a purged card that is in the trash again keeps its two days', async () => {
  const report = { ids: ['a'], marcas: { a: 1 }, registro: ['b'], bloqueada: true, incoherentes: ['c'], nuevos: 1 };
  const board = {
    purgadas: { recent: 1, old: 1, gone: 1 },
    tombstones: { recent: NOW - 10 * HOUR, old: NOW - 50 * HOUR },
  };
  const { steps } = await booted({ kbPurge: async () => report }, board);
  expect(steps.filter((step) => step.includes('Purg'))).toEqual([
    'applyDeferredPurges',
    `applyPurgeReport ${JSON.stringify(report)}`,
    'kbAplicaPurga ["old","gone"]',
  ]);
});
