import { afterAll, beforeAll, expect, test } from 'vitest';
import { type PageBench, startPageBench } from '../../../test/page.ts';
import type { ReplyTurn } from '../../outcome/reply-outcome.ts';
import type * as rules from '../../rules/page/index.ts';
import type * as ui from '../../ui/page/index.ts';
import type * as workspaces from '../../workspaces/page/index.ts';
import type { PromptEntry } from '../channels.ts';
import type * as prompts from './index.ts';

type Features = { prompts: typeof prompts; rules: typeof rules; ui: typeof ui; workspaces: typeof workspaces };

let bench: PageBench<Features>;

beforeAll(async () => {
  bench = await startPageBench(['prompts', 'rules', 'ui', 'workspaces']);
});
afterAll(() => bench?.close());

const ACTIVE: PromptEntry = { name: 'Global prompt', desc: 'Para todos', icon: '', file: 'PROMPT.md', kind: 'active' };
const saved = (name: string): PromptEntry => ({ name, desc: name, icon: '', file: `${name}.md`, kind: 'saved' });

const SHOP = { id: 'w1', name: 'Tienda', folder: '/data/tienda', panels: [] };

/** The section alone, with one workspace that has a folder and one that has none. */
async function openPrompts(entries: PromptEntry[] = [ACTIVE], workspaces = [SHOP]) {
  const { page, api, inside } = await bench.open();
  await api.always('promptsList', entries);
  const start = () =>
    inside.evaluate(({ ui, rules, prompts, workspaces, context }, listed) => {
      workspaces.workspaceState.WORKSPACES = [...listed, { id: 'w2', name: 'Suelto', panels: [] }];
      ui.start(context);
      rules.start(context);
      prompts.start(context);
      ui.applyLabels();
      const view = ui.$('zuvPrompts');
      ui.show(view);
      document.body.replaceChildren(view, ...document.querySelectorAll('#toast, #confirmClose'));
    }, workspaces);
  await start();
  const render = () => inside.evaluate(({ prompts }) => prompts.renderPromptsView());
  await render();
  const focused = () => page.evaluate(() => document.activeElement?.textContent);
  return { page, api, inside, render, focused, titles: () => page.locator('.word-title').allTextContents() };
}

const PROMPT = '#zuvPromptsList .word-card >> nth=0';
const TEXT = '.editor-card textarea';

test('every scope with a folder has its cards, and a list that comes late is dropped', async () => {
  const { page, api, render, titles } = await openPrompts([ACTIVE, saved('<b>deploy</b>')]);
  const now = ['Solo español', 'Menos de 50 palabras', 'Global', 'Global · <b>deploy</b>', 'Tienda'];
  await page.waitForSelector('text="Tienda · <b>deploy</b>"');
  expect(await titles()).toEqual([...now, 'Tienda · <b>deploy</b>']);

  await api.hold('promptsList');
  await render();
  await render();
  await api.answer('promptsList', [saved('tarde')]);
  await api.answer('promptsList', [saved('nuevo')]);
  await api.answer('promptsList', []);
  await page.waitForSelector('text="Global · nuevo"');
  expect((await titles()).slice(2)).toEqual(['Global · nuevo']);
});

test('two workspaces on one folder have their own cards, and a slow one keeps back none before it', async () => {
  const { page, api, render, titles } = await openPrompts([ACTIVE], [SHOP, { ...SHOP, id: 'w3', name: 'Taller' }]);
  const each = ['Global', 'Tienda', 'Taller'];
  await page.waitForSelector('text="Taller"');
  await render();
  expect((await titles()).slice(2)).toEqual(each);
  await api.hold('promptsList');
  await render();
  await api.answer('promptsList', [ACTIVE, saved('nuevo')]);
  await page.waitForSelector('text="Global · nuevo"');
  expect((await titles()).slice(2)).toEqual(['Global', 'Global · nuevo', 'Tienda', 'Taller']);
});

test('the draft of a rule that was never stored is found after a restart', async () => {
  const { page, inside, render, focused } = await openPrompts();
  await page.click('#nonNegList .word-open');
  await page.fill(TEXT, 'Habla');
  await page.waitForFunction(() => localStorage.getItem('editorDrafts'));
  await page.keyboard.press('Escape');
  expect(await focused()).toMatch(/borrador/);
  await inside.evaluate(({ rules, context }) => rules.start(context));
  await render();
  await page.click('#nonNegList .word-open');
  expect(await page.inputValue(TEXT)).toBe('Habla');
});

test('a rule that an agent adds shows at once, and takes away neither the focus nor an open menu', async () => {
  const { page, inside, focused, titles } = await openPrompts();
  await page.focus('#nonNegList .word-open');
  await page.keyboard.press('ArrowRight');
  expect(await focused()).toMatch(/^⛔Menos de 50/);
  await page.keyboard.press('Shift+F10');
  const order = `@@ZUV:rule_add:${Buffer.from('{"text":"Sin emojis"}').toString('base64')}@@`;
  await inside.evaluate(async ({ rules }, order) => {
    const turn = { actions: [], owns: () => true } as unknown as ReplyTurn;
    for (const { run } of rules.ruleDirectives) await run(order, turn);
  }, order);
  expect((await titles()).slice(0, 3)).toEqual(['Solo español', 'Menos de 50 palabras', 'Sin emojis']);
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  expect((await titles()).slice(0, 2)).toEqual(['Solo español', 'Sin emojis']);
  expect(await focused()).toMatch(/^⛔Sin emojis/);
  await page.click('[role="switch"] >> nth=0');
  expect(await page.locator('.is-off .word-title').allTextContents()).toEqual(['Solo español']);
  expect(await page.isVisible('.editor-card')).toBe(false);
});

test('an emptied field of a rule keeps its words, and what an agent changed meanwhile stays', async () => {
  const { page, inside, focused } = await openPrompts();
  await page.click('#nonNegList .word-open');
  await inside.evaluate(({ rules }) => void Object.assign(rules.NONNEG[0] ?? {}, { desc: 'Otra' }));
  await page.fill('.editor-card input >> nth=0', ' ');
  await page.fill(TEXT, ' Habla español ');
  await page.click('text="Guardar"');
  expect(await inside.evaluate(({ rules }) => rules.NONNEG[0])).toMatchObject({
    title: 'Solo español',
    desc: 'Otra',
    text: 'Habla español',
  });
  expect(await focused()).toMatch(/^⛔Solo español/);
});

test('words that were not saved wait as a draft, and are saved with the text that they began from', async () => {
  const { page, api } = await openPrompts();
  await api.always('promptRead', 'Uno\r\nDos');
  await page.click(PROMPT);
  await page.fill(TEXT, 'Uno\nTres');
  await page.keyboard.press('Escape');
  expect(await page.locator(PROMPT).textContent()).toContain('borrador');
  expect(await page.evaluate(() => localStorage.getItem('editorDrafts'))).toContain('Tres');

  await api.always('promptRead', 'De otro');
  await page.click(PROMPT);
  expect(await page.inputValue(TEXT)).toBe('Uno\nTres');
  await page.fill(TEXT, 'Uno\nCuatro');
  await page.click('text="Descartar borrador"');
  expect(await page.inputValue(TEXT)).toBe('De otro');
  await page.click('text="Recuperar borrador"');
  expect(await page.inputValue(TEXT)).toBe('Uno\nCuatro');
  await page.fill(TEXT, 'Uno\nTres');
  await page.click('text="Save"');
  await api.answer('promptSave', { ok: false, error: 'x' });
  await page.waitForSelector('text="Could not save prompt."');
  expect(await page.inputValue(TEXT)).toBe('Uno\nTres');
  await page.click('text="Save"');
  await api.answer('promptSave', { ok: true, file: 'PROMPT.md', kind: 'active' });
  await page.waitForSelector('.editor-card', { state: 'detached' });
  const sent = [null, 'Global prompt', 'Uno\r\nTres', 'active', 'PROMPT.md', 'Uno\r\nDos'];
  expect(await api.calls('promptSave')).toEqual([sent, sent]);
  expect(await page.evaluate(() => localStorage.getItem('editorDrafts'))).toBeNull();
});

test('a user whose team has changed the prompt meanwhile is told where his own text is', async () => {
  const { page, api } = await openPrompts();
  await api.always('promptRead', 'Uno');
  await page.click(PROMPT);
  await page.fill(TEXT, 'Dos');
  await page.click('text="Save"');
  await api.answer('promptSave', { ok: true, file: 'PROMPT.md', kind: 'active', keptOwn: 'PROMPT (otra versión).md' });
  await page.waitForSelector('text=/vale su texto. El tuyo está guardado en «PROMPT .otra versión..md»/');
});

test('a prompt that cannot be read does not open, and of two clicks the last one counts', async () => {
  const { page, api } = await openPrompts([ACTIVE, saved('deploy')]);
  await page.click(PROMPT);
  await api.answer('promptRead', null);
  await page.waitForSelector('text=/no se puede leer/');
  expect(await page.isVisible('.editor-card')).toBe(false);
  await page.click(PROMPT);
  await page.click('text="Global · deploy"');
  await api.answer('promptRead', 'Uno');
  await api.answer('promptRead', 'Dos');
  expect(await page.inputValue(TEXT)).toBe('Dos');
});

/** The draft of a saved prompt whose file has gone meanwhile, opened again. */
async function openDraftLeft() {
  const opened = await openPrompts([ACTIVE, saved('deploy')]);
  const { page, api, render, titles } = opened;
  await api.always('promptRead', '');
  await page.click('text="Global · deploy"');
  await page.fill(TEXT, 'Uno');
  await page.keyboard.press('Escape');
  await api.always('promptsList', [ACTIVE]);
  await render();
  await expect.poll(async () => (await titles()).slice(2)).toEqual(['Global', 'Global · deploy', 'Tienda']);
  await page.click('text="Global · deploy"');
  expect(await page.inputValue(TEXT)).toBe('Uno');
  return opened;
}

test('a draft is found again when its prompt has gone, and one that is being saved is not called unsaved', async () => {
  const { page, api, titles } = await openDraftLeft();
  await page.evaluate(() => document.querySelector('#toast')?.replaceChildren());
  await page.click('text="Save"');
  await page.keyboard.press('Escape');
  await page.waitForSelector('.editor-card', { state: 'detached' });
  expect(await page.locator('#toast').textContent()).toBe('');
  await api.answer('promptSave', { ok: true, file: 'deploy.md', kind: 'saved' });
  await expect.poll(async () => (await titles()).slice(2)).toEqual(['Global', 'Tienda']);
});

test('the draft of a prompt that has gone leaves no card behind when it is given up', async () => {
  const { page, titles } = await openDraftLeft();
  await page.click('text="Descartar borrador"');
  await page.keyboard.press('Escape');
  await expect.poll(async () => (await titles()).slice(2)).toEqual(['Global', 'Tienda']);
});
