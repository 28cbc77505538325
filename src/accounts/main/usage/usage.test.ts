/*
 * Exercises the usage store from end to end. A reading comes from a mocked HTTPS client, is merged
 * into what the cache file holds, and is read back through `loadUsageCache` or the `usage:get`
 * call. `setUp` builds the store on a test context with mocked ports, so a test changes just the
 * answers it cares about. The tests of rate-limit events move the context's clock to step through
 * the wait before a refresh. One table calls the Grok normalizer directly, without a store.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import type { World } from '../../../../test/world.ts';
import type { HttpsClient, HttpsResponse } from '../../../base/main/https.ts';
import type { GrokUsage } from '../../records.ts';
import { createTurnScope, inTurnScope, sesionSuscripcion } from '../turn-scope.ts';
import { normalizeGrokUsage } from './grok.ts';
import { createUsage, type UsagePorts } from './index.ts';

const KNOWN = {
  session: 40,
  sessionReset: '2026-01-01T05:00:00Z',
  weekly: 75,
  weeklyReset: '2026-01-07T00:00:00Z',
  capped: [{ name: 'Opus', resets: null }],
};
const GROK = {
  available: true,
  usedPercent: 30,
  remainingPercent: 70,
  tier: 'Super',
  periodEnd: '2026-02-01',
} as const;

const answer = (body: unknown, status = 200): HttpsResponse => ({
  status,
  headers: {},
  body: Buffer.from(typeof body === 'string' ? body : JSON.stringify(body)),
});

/**
 * The HTTPS mock answers 429 unless a test says otherwise, so a refresh brings no figures by
 * default. Passing the `world` of an earlier set-up gives a second store on the same files, which
 * stands for a new start of the application.
 */
function setUp({ known, world }: { known?: unknown; world?: World } = {}) {
  const https = vi.fn<HttpsClient>(async () => answer({}, 429));
  const context = testContext({ world, services: { https } });
  const file = join(context.profile, 'usage-cache.json');
  // Written before the store is created, as a file left by an earlier run would be. The time 5 is
  // a mark: reading it back later shows that no new reading was stored.
  if (known) writeFileSync(file, JSON.stringify({ claude: known, at: 5 }));
  const ports = {
    claudeOAuthToken: vi.fn(async () => 'token'),
    codexUsage: { codexUsage: vi.fn<UsagePorts['codexUsage']['codexUsage']>(async () => null) },
    grok: { usage: vi.fn(async (): Promise<GrokUsage> => GROK) },
    tray: { updateTrayUsage: vi.fn(), recordUsageSample: vi.fn(), burning: vi.fn(() => false) },
  };
  const usage = createUsage(context, ports);
  usage.register();
  return { ...context, ...ports, https, usage, file };
}

test('a reading is rounded and bounded, reaches the burn monitor, and outlives a start', async () => {
  const { usage, https, tray, world, clock } = setUp();
  const model = (display_name: string) => ({ model: { display_name } });
  // 37.5 rounds to 38 and 101.2 is bounded to 100. Of the limits, Opus at 100 and Haiku at 120
  // count as capped. Sonnet at 99 is below the bound, the fourth entry names no model, and the
  // null must be skipped without an error.
  https.mockResolvedValue(
    answer({
      five_hour: { utilization: 37.5, resets_at: 'soon' },
      seven_day: { utilization: 101.2 },
      limits: [
        { scope: model('Sonnet'), percent: 99 },
        { scope: model('Opus'), percent: 100 },
        { scope: model('Haiku'), percent: 120, resets_at: 'later' },
        { percent: 100 },
        null,
      ],
    }),
  );
  await usage.refreshUsage();
  expect(https.mock.calls[0]?.[0]).toMatchObject({
    url: 'https://anthropic.invalid/api/oauth/usage',
    headers: {
      Authorization: 'Bearer token',
      'anthropic-beta': 'oauth-2025-04-20',
      'anthropic-client-platform': 'cli',
    },
  });
  expect(tray.recordUsageSample.mock.calls).toEqual([[38]]);
  const capped = [
    { name: 'Opus', resets: null },
    { name: 'Haiku', resets: 'later' },
  ];
  // The second store has nothing in memory, so these figures can come only from the file. The
  // weekly part gave no `resets_at`, hence the null.
  expect(setUp({ world }).usage.loadUsageCache()).toEqual({
    claude: { session: 38, sessionReset: 'soon', weekly: 100, weeklyReset: null, capped },
    at: clock.now(),
  });
});

test('what a reading does not say stays as it was known', async () => {
  const { usage, https, invoke } = setUp({ known: KNOWN });
  // -2 is bounded to 0. The answer has no `five_hour`, so session 40 and both reset times stay,
  // but the capped models are not carried over: without a list of limits they become empty.
  https.mockResolvedValue(answer({ seven_day: { utilization: -2 } }));
  await usage.refreshUsage();
  expect(await invoke('usage:get')).toMatchObject({ claude: { ...KNOWN, weekly: 0, capped: [] } });

  // The second reading builds on the first and not on the seed: weekly stays 0 and does not return
  // to 75.
  https.mockResolvedValue(answer({ five_hour: { utilization: 41 } }));
  await usage.refreshUsage();
  expect(usage.loadUsageCache().claude).toEqual({ ...KNOWN, session: 41, weekly: 0, capped: [] });
});

// The 429 row carries a usable figure, so the status must count before the body does. In the third
// row '3' is text and no number; its empty list of limits alone makes no reading, or the known
// Opus cap would be lost.
test.each<[string, HttpsClient]>([
  ['a rate limit', async () => answer({ five_hour: { utilization: 0 } }, 429)],
  ['no JSON', async () => answer('<html>')],
  ['no figures', async () => answer({ five_hour: { utilization: '3' }, limits: [] })],
  ['a timeout', () => Promise.reject(new Error('timed out'))],
])('%s keeps the last good figures, and the page is told all the same', async (_case, client) => {
  const { usage, https, window, tray } = setUp({ known: KNOWN });
  https.mockImplementation(client);
  await usage.refreshUsage();
  expect(usage.loadUsageCache()).toEqual({ claude: KNOWN, at: 5 });
  expect(window.send).toHaveBeenCalledWith('usage:updated');
  expect(tray.recordUsageSample).not.toHaveBeenCalled();
});

test('without a token nothing is sent, and a broken part does not break the snapshot', async () => {
  const { usage, https, claudeOAuthToken, codexUsage, grok, tray, file, invoke } = setUp();
  // JSON cut off in the middle must read as no record instead of stopping the store.
  writeFileSync(file, '{"claude":');
  claudeOAuthToken.mockResolvedValue('');
  codexUsage.codexUsage.mockRejectedValueOnce(new Error('broken'));
  grok.usage.mockRejectedValue(new Error('broken'));
  // This one throws at once instead of rejecting. `refreshUsage` is awaited bare below, so an
  // error that got through would fail the test.
  tray.updateTrayUsage.mockImplementation(() => {
    throw new Error('broken');
  });
  await usage.refreshUsage();
  expect(https).not.toHaveBeenCalled();
  expect(await invoke('usage:get')).toMatchObject({ claude: null, openai: null, grok: { available: false } });

  // No refresh happens between the two calls of `usage:get`, so the snapshot has to ask for the
  // Codex figures and the burn state afresh.
  const openai = { session: 1, sessionReset: null, weekly: 2, weeklyReset: null };
  codexUsage.codexUsage.mockResolvedValue(openai);
  tray.burning.mockReturnValue(true);
  expect(await invoke('usage:get')).toMatchObject({ openai, burn: true });
});

test('a slow Grok holds no Claude refresh, is asked once, and is announced when it answers', async () => {
  const { usage, https, grok, window, tray, buildAppMenu, clock } = setUp();
  // The promise runs its executor at once, so `finish` is already the real resolver when the
  // refreshes begin.
  let finish = (_usage: GrokUsage) => {};
  grok.usage.mockReturnValue(new Promise((resolve) => (finish = resolve)));
  // Three calls make two requests: the two begun together share one, and the later one sends its
  // own. That these awaits end at all shows that a refresh does not wait for Grok, whose question
  // is still open.
  await Promise.all([usage.refreshUsage(), usage.refreshUsage()]);
  await usage.refreshUsage();
  expect(https).toHaveBeenCalledTimes(2);
  expect(grok.usage).toHaveBeenCalledOnce();

  finish(GROK);
  // Advancing by 0 moves no time; it lets the handlers of the settled promise run.
  await clock.advance(0);
  expect(usage.grokUsage()).toEqual(GROK);
  // Two Claude refreshes and Grok's own answer make three announcements.
  for (const told of [window.send, tray.updateTrayUsage, buildAppMenu]) expect(told).toHaveBeenCalledTimes(3);

  // Unlike the Claude figures, the last good Grok figures do not outlive a failure.
  grok.usage.mockRejectedValue(new Error('broken'));
  await usage.refreshUsage();
  await clock.advance(0);
  expect(usage.grokUsage()).toEqual({ available: false });
});

// Each row spoils one thing in valid figures. 30 used and 60 remaining do not add up to 100; -10
// and 110 do, but lie out of range. Text in place of a number, an end that is no date, a missing
// tier and a truthy 1 are refused as well.
test.each([
  { remainingPercent: 60 },
  { usedPercent: -10, remainingPercent: 110 },
  { usedPercent: '30' },
  { periodEnd: '' },
  { periodEnd: 'soon' },
  { tier: null },
  { available: 1 },
])('Grok figures with %j are not shown', (change) => {
  expect(normalizeGrokUsage({ ...GROK, ...change })).toEqual({ available: false });
});

test('rate-limit events close together cause one refresh, outside the turn that saw them', async () => {
  const { usage, https, clock, profile, grok } = setUp();
  const scopes: unknown[] = [];
  // Notes the turn scope as it is while the refresh runs. The single null expected below means
  // that Grok was asked once, and outside the turn of the first event.
  grok.usage.mockImplementation(async () => {
    scopes.push(sesionSuscripcion());
    return GROK;
  });
  inTurnScope(createTurnScope(profile, 'claude'), () => usage.noteRateLimit({}));
  await clock.advance(1_000);
  usage.noteRateLimit({});
  // The wait starts again with each event. The second comes at 1,000 ms, so the refresh is due at
  // 2,500 ms: nothing at 2,499, one request a millisecond later.
  await clock.advance(1_499);
  expect(https).not.toHaveBeenCalled();
  await clock.advance(1);
  expect(https).toHaveBeenCalledOnce();
  await clock.advance(60_000);
  expect(scopes).toEqual([null]);

  usage.noteRateLimit({});
  await clock.advance(2_500);
  expect(https).toHaveBeenCalledTimes(2);
});

test('an event during a refresh gets a refresh of its own afterwards', async () => {
  const { usage, https, clock } = setUp();
  let finish = (_response: HttpsResponse) => {};
  // Holds the first request open for longer than the wait of an event. The event must neither
  // start a second request beside it nor be forgotten once it ends.
  https.mockReturnValueOnce(new Promise((resolve) => (finish = resolve)));
  void usage.refreshUsage();
  usage.noteRateLimit({});
  await clock.advance(5_000);
  expect(https).toHaveBeenCalledOnce();
  finish(answer({}));
  await clock.advance(1_500);
  expect(https).toHaveBeenCalledTimes(2);
});

/**
 * The moment 2e9 seconds after the epoch, so `resetsAt` is read as seconds and stored as ISO text.
 */
const TIME = '2033-05-18T03:33:20.000Z';

// The type is matched whatever its case, and `SEVEN_DAY_opus` counts as weekly. The utilization of
// 1 in the first row must not replace session 40. 1e300 is beyond what a Date can hold, and an
// event without a type changes nothing while no session figure is known.
test.each<[object, object, object]>([
  [{ resetsAt: 2e9, rateLimitType: 'five_hour', utilization: 1 }, KNOWN, { sessionReset: TIME }],
  [{ resetsAt: 2e9, rateLimitType: 'SEVEN_DAY_opus' }, KNOWN, { weeklyReset: TIME }],
  [{ resetsAt: 2e9, rateLimitType: 'Weekly' }, KNOWN, { weeklyReset: TIME }],
  [{ resetsAt: 1e300 }, KNOWN, {}],
  [{ resetsAt: null }, KNOWN, {}],
  [{ resetsAt: 2e9 }, { ...KNOWN, session: null }, {}],
])('the event %j changes at most a reset time', (info, known, change) => {
  const { usage, file } = setUp({ known });
  usage.noteRateLimit(info);
  // The time stays 5 because an event is no reading. Memory and file are compared together, so
  // that neither can run ahead of the other.
  const cache = { claude: { ...known, ...change }, at: 5 };
  expect([usage.loadUsageCache(), JSON.parse(readFileSync(file, 'utf8'))]).toEqual([cache, cache]);
});

test('an event makes no record where there was none', () => {
  const { usage, file } = setUp();
  usage.noteRateLimit({ resetsAt: 2e9 });
  expect([usage.loadUsageCache().claude, existsSync(file)]).toEqual([null, false]);
});
