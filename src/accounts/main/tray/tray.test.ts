/*
 * Drives the tray icon over a test context with a hand-moved clock and reads what the fake tray
 * was last told. `open` attaches an icon to accounts that hold just a model choice and a usage
 * snapshot. The icon's tests then push events through `showBusy` and the usage calls, and `told`
 * lets the pending draw finish before it reads. The last table feeds the burn monitor directly,
 * without an icon.
 */
import { expect, test, vi } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { MINUTE } from '../../../base/durations.ts';
import type { UsageSnapshot } from '../../records.ts';
import type { Accounts } from '../index.ts';
import { createBurnMonitor } from './burn.ts';
import { createTrayIcon } from './index.ts';

const NOTHING: UsageSnapshot = {
  claude: null,
  openai: null,
  grok: { available: false },
  burn: false,
  savings: { pct: 0 },
};
const windows = (session: number | null, weekly: number | null) => ({
  session,
  weekly,
  sessionReset: null,
  weeklyReset: null,
});

function open(model: string | null, usage: Partial<UsageSnapshot> = {}, pageLoaded = Promise.resolve()) {
  const context = Object.assign(testContext(), { pageLoaded });
  const { tray } = context.shell;
  const getUsageNow = vi.fn(async () => ({ ...NOTHING, ...usage }));
  const accounts = {
    models: { selection: { selectedModelMain: model }, mejorOpusDeLaApp: () => 'claude-opus-5' },
    usage: { getUsageNow },
  } as unknown as Accounts;
  const icon = createTrayIcon(context, () => accounts);
  icon.attach(tray);
  // Drawing is asynchronous, so expectations on title or tooltip must await this first. The title
  // comes back with all its arguments, so the hot flag is compared too.
  const told = async () => {
    await context.clock.advance(0);
    return [tray.setTitle.mock.lastCall, tray.setTooltip.mock.lastCall?.[0]];
  };
  return { ...context, tray, icon, told, getUsageNow };
}

// The title takes the fuller window, the tooltip what is left of each: 40 and 73 used give 73%
// above, 60% and 27% below. A null model falls back to `mejorOpusDeLaApp`. Grok's 30 stays out of
// the title but still reaches the tooltip.
test.each<[string, string | null, Partial<UsageSnapshot>, string, string]>([
  [
    'Claude',
    null,
    { claude: { ...windows(40, 73), capped: [] } },
    ' 73%',
    'Telvano — 60% restante esta sesión · 27% restante esta semana',
  ],
  ['Claude unknown', 'claude-opus-5', {}, '', 'Telvano — listo'],
  [
    'ChatGPT',
    'gpt-5.5',
    { openai: windows(null, 92) },
    ' 92%',
    'Telvano — actualizando uso de sesión… · 8% restante esta semana',
  ],
  [
    'Grok',
    'grok:4',
    { grok: { available: true, usedPercent: 30, remainingPercent: 70, tier: '', periodEnd: '' } },
    '',
    'Telvano — 70% restante esta sesión',
  ],
  ['a house without figures', 'glm:glm-4.7', { openai: windows(5, 5) }, '', 'Telvano — ChatGPT'],
])('%s', async (_name, model, usage, title, tooltip) => {
  const { icon, told } = open(model, usage);
  icon.usage.updateTrayUsage();
  expect(await told()).toEqual([[title, false], tooltip]);
});

test('the icon moves while agents work, and turns red when tokens go too fast', async () => {
  const { icon, tray, told, clock, shell } = open(null, { claude: { ...windows(40, 10), capped: [] } });
  icon.showBusy(true);
  expect((await told())[1]).toBe('Telvano — pensando…');
  // A second busy call must not restart the movement, hence one `animate` call below.
  icon.showBusy(true);
  const [images = []] = tray.animate.mock.lastCall ?? [];
  const drawn = images.map((png) => Buffer.from(png).toString('base64'));
  expect([tray.animate.mock.calls.length, drawn.length, new Set(drawn).size]).toEqual([1, 9, 9]);
  icon.showBusy(false);
  expect((await told())[1]).toBe('Telvano — 60% restante esta sesión · 90% restante esta semana');
  icon.showBusy(true);
  expect(tray.animate.mock.lastCall?.[0]).toBe(images);
  tray.setImage.mockClear();

  // The samples feed only the burn monitor; the title stays at the snapshot's 40%. At the last one
  // the short pace is (26 - 16) / 2 = 5 points a minute and the long one 16 / 8 = 2, so 5 just
  // reaches 2.5 times 2.
  for (const pct of [10, 12, 14, 16, 26]) {
    icon.usage.recordUsageSample(pct);
    if (pct < 26) await clock.advance(2 * MINUTE);
  }
  expect([await told(), shell.notifications.show.mock.calls.length]).toEqual([
    [[' 40%', true], 'Telvano — 60% restante esta sesión · 90% restante esta semana · ⚠ tokens gastándose rápido'],
    1,
  ]);
  expect(tray.setImage).toHaveBeenCalledTimes(1);
});

test('a page that begins has the usage read once, when it is there', async () => {
  let tellLoaded = () => {};
  const pageLoaded = new Promise<void>((resolve) => {
    tellLoaded = resolve;
  });
  const { icon, told, getUsageNow } = open('claude-opus-5', {}, pageLoaded);
  // Both calls wait for the page; the second takes a newer turn number, so the first gives up
  // before it reads.
  icon.showBusy(false);
  icon.usage.updateTrayUsage();
  await told();
  expect(getUsageNow).not.toHaveBeenCalled();
  tellLoaded();
  expect(await told()).toEqual([['', false], 'Telvano — listo']);
  expect(getUsageNow).toHaveBeenCalledOnce();
});

test('what moves has been drawn before the first turn', async () => {
  const { icon, tray, clock } = open(null);
  await clock.advance(MINUTE);
  icon.showBusy(true);
  expect(tray.prepare.mock.calls).toEqual([[tray.animate.mock.lastCall?.[0]]]);
});

// In the first row 27 ends the episode and 40 opens another: 6.5 a minute against 2.5 times 2.5.
// The second row's last step is 4 a minute, but its long pace is already 2.5. In the third, the
// fall to 2 starts a new session.
test.each<[number[], boolean[]]>([
  [
    [10, 12, 14, 16, 26, 27, 40],
    [false, false, false, false, true, false, true],
  ],
  [
    [0, 4, 8, 12, 20],
    [false, false, false, false, false],
  ],
  [
    [10, 12, 14, 16, 26, 2],
    [false, false, false, false, true, false],
  ],
])('%j percent, two minutes apart', (percents, alerts) => {
  const onAlert = vi.fn();
  const monitor = createBurnMonitor(onAlert);
  const seen = percents.map((pct, at) => {
    monitor.record(pct, at * 2 * MINUTE);
    return monitor.burning();
  });
  expect(seen).toEqual(alerts);
  // Counts the changes from calm to alert, one call for each episode.
  expect(onAlert).toHaveBeenCalledTimes(alerts.filter((alert, at) => alert && !alerts[at - 1]).length);
});
