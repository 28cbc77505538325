import { afterAll, beforeAll, expect, test } from 'vitest';
import { type PageBench, startPageBench } from '../../../test/page.ts';
import type * as ui from '../../ui/page/index.ts';
import type * as web from './index.ts';

let bench: PageBench<{ ui: typeof ui; web: typeof web }>;

beforeAll(async () => {
  bench = await startPageBench(['ui', 'web']);
});
afterAll(() => bench?.close());

test('what the server tells waits for a user who is away', async () => {
  const { page, api, inside } = await bench.open({ webMode: true });
  await inside.evaluate(({ ui, web, context }) => {
    ui.start(context);
    web.start(context);
  });
  await page.clock.install({ time: 0 });
  await page.clock.pauseAt(3_600_000);
  const toast = async () => ((await page.isVisible('#toast')) ? page.textContent('#toast') : null);
  await api.emit('onWebNotice', 'Preparando');
  await page.clock.runFor(60_000);
  await api.emit('onWebNotice', 'No cabe');
  await page.clock.runFor(3_600_000);
  expect(await toast()).toBe('No cabe');
  await page.mouse.click(5, 500);
  expect(await toast()).toBe(null);

  await api.emit('onWebNotice', 'Lista');
  await page.mouse.click(5, 500);
  expect(await toast()).toBe('Lista');
  await page.clock.runFor(60_000);
  expect(await toast()).toBe(null);
});
