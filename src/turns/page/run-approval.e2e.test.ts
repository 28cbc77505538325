import { afterAll, beforeAll, expect, test } from 'vitest';
import { type PageBench, startPageBench } from '../../../test/page.ts';
import type * as ui from '../../ui/page/index.ts';
import type * as turns from './index.ts';

let bench: PageBench<{ ui: typeof ui; turns: typeof turns }>;

beforeAll(async () => {
  bench = await startPageBench(['ui', 'turns']);
});
afterAll(() => bench?.close());

/** A page in which the user is typing when these commands come, each its own id. Time passes only by `read`. */
async function open(...commands: string[]) {
  const { page, api, inside } = await bench.open();
  const timers = await inside.evaluateHandle(({ ui, turns, context }) => {
    const timers = new Set<() => void>();
    const after = (_ms: number, run: () => void) => {
      timers.add(run);
      return () => void timers.delete(run);
    };
    ui.start(context);
    ui.applyLabels();
    turns.start({ ...context, clock: { ...context.clock, after } }, {
      share: {},
      telegram: {},
      loops: {},
      managerView: {},
    } as never);
    document.body.append(ui.create('input', { id: 'draft' }));
    ui.$('draft').focus();
    return timers;
  });
  for (const command of commands) await api.emit('onRunAsk', { id: command, command });
  const read = () =>
    timers.evaluate((timers) => {
      for (const run of timers) run();
    });
  return {
    page,
    api,
    read,
    shown: () => page.textContent('#runCommand'),
    focused: () => page.evaluate(() => document.activeElement?.id),
    decisions: async () => (await api.calls('runDecision')).map((call) => call.join(' ')),
  };
}

test('questions take turns, each starts on "deny" and gets one answer', async () => {
  const { page, read, shown, focused, decisions } = await open('a', 'b', 'c', 'd', 'e', 'f');
  const acts = {
    a: () => page.getByRole('button', { name: 'Permitir una vez' }).click(),
    b: () => page.getByRole('button', { name: 'Permitir esta sesión' }).click(),
    c: () => page.getByRole('button', { name: 'Denegar' }).click(),
    d: () => page.keyboard.press('Escape'),
    e: () => page.mouse.click(5, 300),
    f: () => page.keyboard.press('Enter'),
  };
  for (const [command, act] of Object.entries(acts)) {
    expect([await shown(), await focused()]).toEqual([command, 'runDeny']);
    await read();
    await act();
  }
  expect(await decisions()).toEqual(['a once', 'b session', 'c deny', 'd deny', 'e deny', 'f deny']);
  expect([await page.isVisible('#runApprove'), await focused()]).toEqual([false, 'draft']);
});

test('what the user was typing or clicking does not answer a question that has just appeared', async () => {
  const { page, read, decisions } = await open('a');
  for (const key of ['Space', 'Enter', 'Escape']) await page.keyboard.press(key);
  await page.mouse.click(5, 300);
  await page.click('#runOnce', { force: true });
  await page.mouse.down();
  await read();
  await page.mouse.up();
  expect(await decisions()).toEqual([]);
});

test('a slow double click and a held key answer one question each', async () => {
  const { page, read, shown, decisions } = await open('a', 'b', 'c');
  await read();
  await page.click('#runOnce');
  await read();
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  expect(await decisions()).toEqual(['a once']);
  await page.focus('#runOnce');
  for (let repeats = 0; repeats < 3; repeats++) {
    await page.keyboard.down('Enter');
    await read();
  }
  expect([await decisions(), await shown()]).toEqual([['a once', 'b once'], 'c']);
});

test('a withdrawn question goes unanswered, and the click that was meant for it goes to no other', async () => {
  const { page, api, read, shown, decisions } = await open('a', 'b', 'c');
  await read();
  await page.hover('#runOnce');
  await page.mouse.down();
  for (const id of ['b', 'unknown', 'a']) await api.emit('onRunWithdrawn', { id });
  await read();
  await page.mouse.up();
  expect(await shown()).toBe('c');
  await api.emit('onRunWithdrawn', { id: 'c' });
  expect([await decisions(), await page.isVisible('#runApprove')]).toEqual([[], false]);
});

test('a command is text, all of it can be reached, and the dialog says while some is out of sight', async () => {
  const { page, api, shown } = await open();
  await page.setViewportSize({ width: 520, height: 340 });
  const command = `<img src=x> ${'w'.repeat(400)}${'\n:'.repeat(200)}\nrm x`;
  await api.emit('onRunAsk', { id: 'a', command: command + '\u202e'.repeat(1500), cwd: '/<b>\u200b' });
  expect(await shown()).toBe(`${command}${'‹U+202E›'.repeat(1500)}\n# in /<b>‹U+200B›`);
  const buttons = await page.locator('#runOnce').boundingBox();
  expect(buttons && buttons.y + buttons.height).toBeLessThan(340);
  expect(await page.isVisible('#runMore')).toBe(true);
  const sideways = await page.locator('#runCommand').evaluate((box) => {
    box.scrollTop = box.scrollHeight;
    return box.scrollWidth - box.clientWidth;
  });
  expect(sideways).toBe(0);
  await expect.poll(() => page.isVisible('#runMore')).toBe(false);
});
