import { expect, test } from 'vitest';
import { directive } from '../../../../test/agent-world.ts';
import { startApp } from '../../../../test/app.ts';
import { chatPages } from '../../../../test/chat-page.ts';
import { setDesk } from '../../../../test/desk.ts';
import { storedLoop } from '../../../../test/loops.ts';
import { createWorld } from '../../../../test/world.ts';

const open = chatPages();

test('a report comes while the agent works, above the request that it works on', async () => {
  const { page, inside, api } = await open({ resumes: true });
  await api.always('loopsLoad', [storedLoop({ gate: 'test -f aviso' })]);
  await api.always('loopsSave', { ok: true });
  await inside.evaluate(({ loops, manager }) => {
    void loops.loadLoops();
    manager.managerView.showList('loops');
  });
  await page.keyboard.type('Vigila la web');
  await page.keyboard.press('Enter');
  await expect.poll(async () => (await api.calls('requestTurn'))[0]?.[0]).toMatchObject({ convId: '__zuv_loops__' });
  await expect.poll(async () => (await api.calls('loopGate')).length).toBe(1);
  await api.answer('loopGate', { fired: false, output: '' });
  const said = () => page.locator('#loopChatMsgs > *').allInnerTexts();
  await expect
    .poll(said)
    .toEqual([
      expect.stringContaining('Soy el agente de bucles.'),
      expect.stringMatching(/^Docs — sin hallazgos/),
      expect.stringContaining('Vigila la web'),
      expect.stringContaining('Opus'),
    ]);
});

test('what the user reads further up stays while reports come, and what is forgotten leaves no gap', async () => {
  const old = Array.from({ length: 200 }, (_, at) => ({ role: 'assistant', content: `Pasada ${at}.`, _aviso: true }));
  const { page, inside, api } = await open({ stored: { loopChatHistory: JSON.stringify(old) } });
  await api.always(
    'loopsLoad',
    ['lp1', 'lp2'].map((id) => storedLoop({ id, gate: 'true' })),
  );
  await api.always('loopsSave', { ok: true });
  await inside.evaluate(({ loops, manager }) => {
    void loops.loadLoops();
    manager.managerView.showList('loops');
  });
  const messages = page.locator('#loopChatMsgs');
  const reports = () => messages.getByText('sin hallazgos').count();
  const firstOnes = async () => {
    await messages.focus();
    await page.keyboard.press('Home');
    return (await messages.locator('.msg').allInnerTexts()).slice(1, 3);
  };
  await expect.poll(async () => (await api.calls('loopGate')).length).toBe(2);
  const before = await firstOnes();
  await api.answer('loopGate', { fired: false, output: '' });
  await expect.poll(reports).toBe(1);
  expect(await messages.locator('.msg').nth(1).innerText()).toBe('Pasada 0.');
  await page.keyboard.press('End');
  await api.answer('loopGate', { fired: false, output: '' });
  await expect.poll(reports).toBe(2);
  expect([before, await firstOnes()]).toEqual([
    ['Pasada 0.', 'Pasada 1.'],
    ['Pasada 2.', 'Pasada 3.'],
  ]);
});

test('a right click offers the model of the loop agent alone', async () => {
  const { page, inside, toast } = await open({ stored: { loopChatModel: 'claude-opus-5' } });
  await inside.evaluate(({ manager }) => manager.managerView.showList('loops'));
  await page.locator('#loopChatMsgs').click({ button: 'right' });
  await page.click('#kbCtxMenu >> text=Elegir modelo del agente de bucles');
  await page.click('text=Modelo de la app');
  const model = await page.evaluate(() => localStorage.getItem('loopChatModel'));
  expect([await toast(), model]).toEqual(['Agente de bucles: modelo de la app', '']);
});

test('it works while the user looks elsewhere, and each chat keeps its own words', async () => {
  const world = setDesk(createWorld(), { uno: [] });
  const { page } = await startApp({ world });
  const wish = directive('loop_create', { name: 'Web', task: 'Mira la web', stopWhen: 'Nunca' });
  world.claude.script([
    { do: 'gate', name: 'first' },
    { do: 'say', text: `La miro cada media hora.\n${wish}` },
  ]);

  await page.keyboard.press('Control+1');
  await page.keyboard.type('para el gestor');
  await page.click('#tbLoops');
  await page.fill('#loopAsk', 'Vigila la web');
  await page.keyboard.press('Enter');
  await page.keyboard.type('para los bucles');
  await expect.poll(() => world.claude.runs('turn')[0]?.waitingAt).toBe('first');

  await page.click('#zuvLoopsBack');
  expect(await page.inputValue('#zuvAsk')).toBe('para el gestor');
  const card = page.locator('.zuv-card', { hasText: 'Agente de bucles' });
  await expect.poll(() => card.locator('.working').count()).toBe(1);
  world.claude.open('first');
  await expect.poll(() => card.locator('.app-action').textContent()).toBe('Bucles: Vigila la web');

  await card.locator('.zuv-name').click();
  const reply = page.locator('#loopChatMsgs > .msg').last();
  await expect.poll(() => reply.innerText()).toMatch(/^La miro cada media hora\.\s[^@]*created loop “Web”/);
  expect(await page.inputValue('#loopAsk')).toBe('para los bucles');

  await page.click('#zuvLoopsBack');
  await card.locator('.app-action').click();
  await expect.poll(() => card.count()).toBe(0);
}, 120_000);
