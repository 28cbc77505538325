import { expect, test } from 'vitest';
import { type ChatPage, chatPages } from '../../../../test/chat-page.ts';

const open = chatPages();

const switches = ({ page }: ChatPage) =>
  page.$$eval('#subtaskList .subtask-row', (rows) => rows.map((row) => row.ariaChecked === 'true'));
const lastPush = async ({ api }: ChatPage) => (await api.calls('subtaskConfig')).at(-1)?.[0];

test('the stored choice reaches the main process, and every change is stored and pushed', async () => {
  const t = await open({ stored: { subtaskTasks: '{"critic":true}' } });
  const { page, api } = t;
  await expect
    .poll(() => lastPush(t))
    .toEqual({ model: 'claude-haiku-4-5', tasks: { compact: true, nncheck: false, critic: true } });

  await api.emit('onOpenSettings', 'subtasks');
  expect(await page.textContent('#subtaskModelSel :checked')).toBe('Haiku 4.5 — recommended (cheapest)');
  await page.selectOption('#subtaskModelSel', 'claude-sonnet-4-6');
  await page.getByRole('button', { name: 'Seleccionar todo', exact: true }).click();
  expect(await switches(t)).toEqual([true, true, true]);
  await page.getByRole('button', { name: 'Deseleccionar todo' }).click();
  for (const key of ['Tab', 'Tab', 'Space', 'Tab', 'Enter']) await page.keyboard.press(key);
  expect(await switches(t)).toEqual([false, true, true]);

  const chosen = { model: 'claude-sonnet-4-6', tasks: { compact: false, nncheck: true, critic: true } };
  expect(await lastPush(t)).toEqual(chosen);
  expect(
    await page.evaluate(() => ({ model: localStorage.subtaskModel, tasks: JSON.parse(localStorage.subtaskTasks) })),
  ).toEqual(chosen);

  for (const close of [
    () => page.keyboard.press('Escape'),
    () => page.click('#subtClose'),
    () => page.mouse.click(5, 300),
  ]) {
    await api.emit('onOpenSettings', 'subtasks');
    await close();
    expect(await page.isVisible('#subtasksModal')).toBe(false);
    expect(await page.locator('.panel textarea:focus').count()).toBe(1);
  }
});

test('Escape closes the list of models, and only then the window', async () => {
  const { page, api } = await open();
  await api.emit('onOpenSettings', 'subtasks');
  await page.keyboard.press('Space');
  await page.waitForSelector('#subtaskModelSel option:focus');
  await page.keyboard.press('Escape');
  await page.waitForSelector('#subtaskModelSel:focus:not(:open)');
  await page.keyboard.press('Escape');
  expect(await page.isVisible('#subtasksModal')).toBe(false);
});

test("without the Claude sign-in none of its models is offered, and the choice that stands isn't misreported", async () => {
  const { page, inside } = await open();
  await inside.evaluate(({ accounts, settings }) => {
    Object.assign(accounts.modelState.zuvAuth, { claude: { loggedIn: false } });
    settings.openSubtasksModal();
  });
  expect(await page.locator('#subtaskModelSel option:enabled').allTextContents()).toEqual([
    'System — time-based (0 tokens)',
  ]);
  expect(await page.textContent('#subtaskModelSel :checked')).toBe('Haiku 4.5');
});

test.each([
  ['compact', 'system'],
  ['compact', 'gpt-5.5'],
  ['critic', 'claude-haiku-4-5'],
] as const)('the job %s with the model %s asks nobody', async (job, subtaskModel) => {
  const { inside, api } = await open({ stored: { subtaskModel } });
  expect(await inside.evaluate(({ settings }, job) => settings.runSubtask(job, '¿Bien?'), job)).toBeNull();
  expect(await api.calls('subtaskEstimate')).toEqual([]);
});

test('a job gives the trimmed answer, and null for every other outcome', async () => {
  const { inside, api } = await open();
  const run = (limit?: number) =>
    inside.evaluate(({ settings }, limit) => settings.runSubtask('compact', '¿Bien?', limit), limit);
  const outcomes: [() => Promise<void>, string | null][] = [
    [() => api.answer('subtaskEstimate', { ok: true, text: ' sí\n' }), 'sí'],
    [() => api.answer('subtaskEstimate', { ok: true, text: ' ' }), null],
    [() => api.answer('subtaskEstimate', { ok: false, text: 'half' }), null],
    [() => api.fail('subtaskEstimate', 'gone'), null],
  ];
  for (const [before, [settle, expected]] of outcomes.entries()) {
    const verdict = run(60_000);
    await expect.poll(() => api.calls('subtaskEstimate')).toHaveLength(before + 1);
    await settle();
    expect(await verdict).toBe(expected);
  }
  expect(await run(1)).toBeNull();
  expect((await api.calls('subtaskEstimate')).at(-1)).toEqual(['¿Bien?', 'claude-haiku-4-5', 1]);
});
