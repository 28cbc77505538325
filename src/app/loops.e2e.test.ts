// Loops, skills, prompts and rules in the whole application: what the user sees, what agents are told, and the disk.
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { directive } from '../../test/agent-world.ts';
import { startApp } from '../../test/app.ts';
import { answered, goTo, write, written } from '../../test/at-desk.ts';
import { places } from '../../test/board-file.ts';
import { setDesk } from '../../test/desk.ts';
import { put } from '../../test/files.ts';
import { isRunning } from '../../test/processes.ts';
import type { Step } from '../../test/standins/index.ts';
import { playAgent } from '../../test/standins/mind.ts';
import { createWorld } from '../../test/world.ts';
import { MINUTE } from '../base/durations.ts';
import { zuvPaths } from '../workspaces/main/index.ts';

const says = (text: string): Step => ({ do: 'say', text });

async function ask(page: Page, box: '#loopAsk' | '#zuvAsk', text: string): Promise<void> {
  await page.fill(box, text);
  await page.keyboard.press('Enter');
}

const loopsOn = (page: Page) =>
  page.$$eval('.loop-card', (cards) =>
    cards.map((card) => [
      card.querySelector('.loop-name')?.textContent,
      card.querySelector<HTMLInputElement>('.switch')?.checked,
    ]),
  );

const saidTo = (page: Page) => page.locator('#loopChatMsgs > .msg > :is(.md, .msg-text)').allInnerTexts();

/** What an agent of a loop answers that goes on after a kill. Nothing for one of a chat. */
function ofPass(stdin: string): string | undefined {
  if (stdin.startsWith('User: Vas a montar el equipo')) return '{"workers":1,"reviewers":1}';
  if (stdin.startsWith('User: Eres el REVISOR')) return 'VEREDICTO: BIEN';
  return stdin.startsWith('User: Revisa los enlaces') ? 'Enlaces sanos.' : undefined;
}

const passes = (page: Page) => page.locator('.loop-runs:visible');

test('a loop watches, reaches its goal and stops, and a kill takes nothing of it and leaves no agent', async () => {
  const world = setDesk(createWorld(), { tienda: [] });
  const { claude } = world;
  const turns = () => claude.runs('turn');
  const atGate = (name: string) => expect.poll(() => turns().at(-1)?.waitingAt).toBe(name);
  const app = await startApp({ world });
  await app.page.clock.install();
  await app.page.reload();
  await app.page.click('#tbLoops');
  await app.page.click('#zuvLoopNew');
  await app.page.keyboard.type('Enlaces');
  await app.page.fill('.loop-interval input', '600');
  await app.page.fill('.loop-form-task', 'Revisa los enlaces');
  await app.page.fill('.loop-form-stop', 'Ninguno roto');
  await app.page.click('.loop-save');

  const flag = join(world.folder, 'flag');
  const wish = { name: 'Web', task: 'Mira la web', stopWhen: 'Responde', intervalMin: 1, gate: `test -f '${flag}'` };
  const card = { title: 'Mira la web', workspaceName: 'tienda' };
  claude.script([says(`La vigilo.${directive('loop_create', wish)}${directive('kanban_add', card)}`)]);
  await ask(app.page, '#loopAsk', 'Vigila la web');
  await app.page.click('.loop-name >> text="Web"');
  await app.page.clock.fastForward(2 * MINUTE);
  await passes(app.page).getByText('sin disparo (0 tokens)').first().waitFor();
  expect(turns()).toHaveLength(1);

  claude.script(
    [says('{"workers":1,"reviewers":1,"why":"poca cosa"}')],
    [says('OBJETIVO CUMPLIDO. La web responde.')],
    [says('VEREDICTO: BIEN')],
  );
  writeFileSync(flag, '');
  await app.page.clock.fastForward(2 * MINUTE);
  await passes(app.page).getByText('OBJETIVO CUMPLIDO — bucle detenido').waitFor();
  const loops = [
    ['Enlaces', true],
    ['Web', false],
  ];
  expect(await loopsOn(app.page)).toEqual(loops);
  const before = await saidTo(app.page);
  expect(before.slice(1)).toEqual([
    'Vigila la web',
    'La vigilo.',
    ...Array(before.length - 4).fill(expect.stringMatching(/^Web — sin hallazgos/)),
    expect.stringMatching(/^Web — OBJETIVO CUMPLIDO/),
  ]);

  await app.page.click('.loop-name >> text="Enlaces"');
  claude.script([{ do: 'gate', name: 'links' }]);
  await app.page.locator('[data-act="run"]').first().dblclick();
  await atGate('links');
  claude.script([{ do: 'gate', name: 'one' }, says('Primera.')], [{ do: 'gate', name: 'two' }]);
  for (const text of ['uno', 'dos', 'tres', 'cuatro']) await ask(app.page, '#loopAsk', text);
  await atGate('one');
  claude.open('one');
  await atGate('two');
  await written(app.page);
  await app.kill();

  const next = ['Segunda.', 'Tercera.', 'Cuarta.'];
  playAgent(claude, ({ stdin }) => [says(ofPass(stdin) ?? next.shift() ?? '')]);
  const { page } = await startApp({ world });
  await page.click('#tbLoops');
  const answers = ['uno', 'Primera.', 'dos', 'Segunda.', 'tres', 'Tercera.', 'cuatro', 'Cuarta.'];
  const said = async () => (await saidTo(page)).filter((text) => !text.startsWith('Enlaces — '));
  await expect.poll(said, { timeout: 60_000 }).toEqual([...before, ...answers]);
  await page.click('.loop-name >> text="Enlaces"');
  await passes(page).getByText('Enlaces sanos').first().waitFor();
  await expect.poll(() => turns().filter(({ pid }) => isRunning(pid))).toEqual([]);
  expect(turns()).toHaveLength(13);

  await page.click('.loop-name >> text="Web"');
  await passes(page).getByText('OBJETIVO CUMPLIDO — bucle detenido').waitFor();
  await page.locator('[data-act="delete"]').first().click();
  await expect.poll(() => loopsOn(page)).toEqual(loops.slice(1));
  await page.keyboard.press('Control+z');
  await expect.poll(() => loopsOn(page)).toEqual(loops);
  await page.click('#tbKanban');
  expect(await places(page)).not.toContain('Mira la web');
}, 180_000);

test('agents get every rule and the prompt of their own workspace, and skills show what becomes of them', async () => {
  const chats = [answered('a'), { ...answered('b'), model: 'gpt-5.5' }, answered('c')];
  const world = setDesk(createWorld(), { tienda: ['a', 'b'], blog: ['c'] }, chats);
  world.codex.signIn();
  put(world.root, { 'tienda/PROMPT.md': 'Usa espacios.' });
  const { page } = await startApp({ world });
  await page.click('#tbPrompts');
  await page.locator('#zuvPromptsList .word-open', { hasText: 'tienda' }).click();
  await page.fill('.editor-card textarea', 'Usa tabuladores.');
  await page.click('.editor-card >> text="Save"');
  await page.locator('.editor-card').waitFor({ state: 'detached' });
  world.claude.script([says(`Anotada.${directive('rule_add', { text: 'Sin emojis' })}`)]);
  await ask(page, '#zuvAsk', 'Nada de emojis');
  await page.locator('#nonNegList .word-title', { hasText: 'Sin emojis' }).waitFor();

  async function told(house: 'claude' | 'codex', workspace: string, panel: number): Promise<string> {
    const run = () => world[house].runs('turn').at(-1);
    const last = run()?.pid;
    await goTo(page, workspace);
    await write(page, panel, 'Hola');
    await expect.poll(() => run()?.pid !== last && run()?.stdin).toContain('Hola');
    return [run()?.rules, run()?.stdin].join('\n');
  }
  const rule = /\n2\. Sin emojis\nHOW TO OBEY/;
  for (const text of [await told('claude', 'tienda', 0), await told('codex', 'tienda', 1)]) {
    expect(text).toContain('PROMPT.md)\nUsa tabuladores.');
    expect(text).toMatch(rule);
  }
  const elsewhere = await told('claude', 'blog', 0);
  expect(elsewhere).toMatch(rule);
  expect(elsewhere).not.toContain('Usa ');

  await page.click('#tbSkills');
  await page.click('#skillsNewTab');
  await page.fill('#skillMarketSearch', 'test-writer');
  await page.locator('.skill-install:visible').dblclick();
  await page.locator('.skill-install:visible', { hasText: 'Instalada' }).waitFor();
  await page.click('#skillsCurrentTab');
  const group = () => page.locator('.skill-group', { hasText: 'test-writer' }).locator('h2').allTextContents();
  await expect.poll(group).toEqual([expect.stringMatching(/^Quality · /)]);
  world.claude.script([says(`Hecho.${directive('skill_category', { name: 'test-writer', category: 'Pruebas' })}`)]);
  await ask(page, '#zuvAsk', 'Ponla en Pruebas');
  await expect.poll(group).toEqual(['Pruebas · 1']);
  rmSync(join(zuvPaths(world.root).skills, 'test-writer'), { recursive: true });
  await expect.poll(group).toEqual([]);
}, 120_000);
