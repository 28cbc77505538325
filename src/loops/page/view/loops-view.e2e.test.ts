/*
 * Drives the loops section in a real page and compares what a user sees with the list that the
 * page holds. A test opens a page with its loops, acts by mouse and keys, and reads back texts,
 * loops or calls to the api. Changes from outside the form are written straight into the page's
 * list and then drawn. Steps build on each other, as undo, focus and open forms carry over.
 */
import { expect, test } from 'vitest';
import { chatPages } from '../../../../test/chat-page.ts';
import { storedLoop } from '../../../../test/loops.ts';
import type { TurnRequest } from '../../../turns/records.ts';
import type { Loop } from '../../records.ts';

const openChats = chatPages();

/** The section, with these loops in the page's list. */
async function open(...stored: Partial<Loop>[]) {
  return openWith({}, ...stored);
}

/**
 * Opens a page whose storage already holds these entries, so that a draft or findings are there
 * before the section draws. The loops go in first and the section is shown after, since pushing to
 * the list draws nothing.
 */
async function openWith(storage: Record<string, string>, ...stored: Partial<Loop>[]) {
  const opened = await openChats({ chats: [{ id: 'a', title: 'Tienda' }], stored: storage });
  const { page, inside, api } = opened;
  await api.always('attachDelete', { ok: true });
  // Ids count from lp0 in each call, unless a loop brings its own, so a second call without ids
  // would repeat them.
  const add = (...more: Partial<Loop>[]) => {
    const loops = more.map((loop, at) => storedLoop({ id: `lp${at}`, ...loop }));
    return inside.evaluate(({ app }, loops) => void (app.neighbours.loops.list() as Loop[]).push(...loops), loops);
  };
  await add(...stored);
  const show = (section: 'loops' | 'vault') =>
    inside.evaluate(({ app }, section) => app.neighbours.managerView.showList(section), section);
  await show('loops');
  return {
    ...opened,
    add,
    show,
    // A loop under edit is missing here, since its card is hidden while the form stands in for it.
    names: () => page.locator('.loop-card:visible .loop-name').allTextContents(),
    list: () => inside.evaluate(({ app }) => structuredClone(app.neighbours.loops.list()) as Loop[]),
    // Alters a loop as a pass or an agent would, and draws the section again. With no fields it is
    // a plain redraw.
    change: (at: number, fields: Partial<Loop>) =>
      inside.evaluate(
        ({ app }, { at, fields }) => {
          Object.assign(app.neighbours.loops.list()[at] as Loop, fields);
          app.neighbours.managerView.showList('loops');
        },
        { at, fields },
      ),
    unfold: (name: string) => page.click(`.loop-name >> text="${name}"`),
    focused: () => page.locator(':focus').innerText(),
    paste: (box: string) =>
      page.locator(box).evaluate((field) => {
        const clipboardData = new DataTransfer();
        clipboardData.items.add(new File(['x'], 'a.png', { type: 'image/png' }));
        field.focus();
        field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
      }),
  };
}

const TASK = '.loop-form-task';
const STOP = '.loop-form-stop';

test('a new loop is made in the form, which asks for what is missing and keeps its words meanwhile', async () => {
  // This loop takes place 0, so the one made in the form is found at place 1.
  const { page, api, show, change, list, toast, paste } = await open({ name: 'Otro' });
  await api.always('skillsList', [{ name: 'seo' }, { name: 'codex-review' }]);
  await api.always('clipFiles', []);
  await api.always('saveAttachment', { ok: true, name: 'a.png', path: '/att/a b.png' });
  await api.always('attachDataUrl', { ok: true, url: 'data:image/png;base64,AAAA' });
  await page.click('#zuvLoopNew');
  await page.keyboard.type('Enlaces');
  await page.click('.loop-save');
  expect(await toast()).toBe('Pon un nombre y el objetivo del bucle.');
  await page.click(TASK);
  await page.keyboard.type('Revisa');
  await page.keyboard.press('Enter');
  await page.keyboard.type('todo');
  await paste(TASK);
  await page.waitForSelector(`${TASK} img[data-zuv-src]`);
  await page.click('.loop-save');
  expect(await toast()).toBe('Falta indicar cuándo se detendrá el loop.');
  expect(await page.evaluate((stop) => document.activeElement?.matches(stop), STOP)).toBe(true);
  // The words are split around a redraw, and the second half goes to whatever has the focus then.
  // 'sin fallos' in one field shows that focus and caret stayed.
  await page.keyboard.type('sin ');

  // Neither a step of another loop's pass nor another section takes the form, its focus or its caret.
  await change(0, { _running: true });
  await page.keyboard.type('fallos');
  await show('vault');
  // The form is out of view in the other section, so this Escape must not cancel it.
  await page.keyboard.press('Escape');
  await show('loops');
  await page.click('.loop-link');
  // The filter ignores case: 'SE' leaves 'seo' to be picked. It joins behind 'codex-review', which
  // the form had from the start.
  await page.keyboard.type('SE');
  await page.click('.kb-ctx-item:visible');
  await page.click('.loop-context');
  await page.keyboard.press('Escape');
  await page.click('.loop-context');
  await page.click('text="Tienda · Uno"');
  await page.selectOption('.loop-mode', 'inf');
  await page.click('.loop-save');
  // The image has become a path at the end of the task. The interval was not touched and keeps its
  // 30, although the mode is now 'inf'.
  expect((await list())[1]).toMatchObject({
    name: 'Enlaces',
    task: 'Revisa\ntodo\n\n[Archivos adjuntos — ábrelos:\n/att/a b.png]',
    stopWhen: 'sin fallos',
    mode: 'inf',
    intervalMin: 30,
    type: 'stateless',
    skills: ['codex-review', 'seo'],
    ctxConv: 'a',
    enabled: true,
    folder: null,
  });
  // The file now belongs to the loop, so saving must not delete it.
  expect(await api.calls('attachDelete')).toEqual([]);
  expect(await page.locator('.loop-form').count()).toBe(0);
});

test('a form that was cancelled gives back its files, and its words with an undo', async () => {
  const { page, api, paste, names, unfold } = await open({ name: 'Uno' });
  await api.always('clipFiles', []);
  await api.always('saveAttachment', { ok: true, name: 'a.png', path: '/att/a.png' });
  await unfold('Uno');
  // Puts the deletion on the undo stack below the form that is cancelled later.
  await page.click('[data-act="delete"]');
  await page.click('#zuvLoopNew');
  await page.keyboard.type('Enlaces');
  await page.click(TASK);
  await page.keyboard.type('Revisa todo');
  await paste(TASK);
  await page.waitForSelector(`${TASK} img`);
  // An Escape in the chat beside it is not for the form.
  await page.locator('.zuv-view textarea:visible').press('Escape');
  await page.locator(TASK).press('Escape');
  expect(await page.locator('.loop-form').count()).toBe(0);
  // Cancelling deletes the pasted file, which is why the undo further down brings back the words
  // without the image.
  expect(await api.calls('attachDelete')).toEqual([['/att/a.png']]);

  // While another form is open, it waits, and what was done before it can be undone.
  await page.click('#zuvLoopNew');
  // The undo passes over the cancelled form, as another one is open, and brings back the deleted
  // loop. The open form stays empty.
  await page.locator('#zuvLoopNew').press('Control+z');
  expect([await names(), await page.inputValue('.loop-form-name')]).toEqual([['Uno'], '']);
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+z');
  expect(await page.inputValue('.loop-form-name')).toBe('Enlaces');
  expect(await page.locator(TASK).innerHTML()).toBe('Revisa todo');
});

test('what is typed comes back after a crash, for the same loop, and takes back no other change of it', async () => {
  const before = await open({ name: 'Uno', task: 'viejo' });
  await before.unfold('Uno');
  await before.page.click('[data-act="edit"]');
  await before.page.click(TASK);
  for (const key of ['Control+a', 'a', 'Enter', 'b']) await before.page.keyboard.press(key);
  await before.show('vault');
  // Stands for the end of the page: the draft must be in storage before that is copied.
  await before.page.evaluate(() => dispatchEvent(new Event('pagehide')));
  const stored = await before.page.evaluate(() => ({ ...localStorage }));
  // The section is in view before the loops have been read.
  const { page, list, add, show } = await openWith(stored);
  // The draft belongs to lp0, which now lies at place 1 under another name. It must be found by
  // its id, and the name, which the draft did not change, must stay 'Nuevo'.
  await add({ name: 'Cero', id: 'x' }, { name: 'Nuevo', id: 'lp0' });
  await show('loops');
  expect(await page.locator(TASK).innerText()).toBe('a\nb');
  await page.click(STOP);
  await page.keyboard.type('c');
  await page.click('.loop-save');
  expect((await list())[1]).toMatchObject({ name: 'Nuevo', task: 'a\nb', stopWhen: 'c' });
});

test('a draft that an earlier version kept comes back whole', async () => {
  // This shape holds an id and settings alone, and both settings must reach the form.
  const loopForm = JSON.stringify({ id: 'lp0', settings: { name: 'Nombre a medias', task: 'Texto a medias' } });
  const { page, add, show } = await openWith({ loopForm });
  await add({ name: 'Uno', id: 'lp0', task: 'viejo' });
  await show('loops');
  expect(await page.inputValue('.loop-form-name')).toBe('Nombre a medias');
  expect(await page.innerText(TASK)).toBe('Texto a medias');
});

test('an edit waits for the end of a pass, goes on from there, and closes with its loop', async () => {
  const { page, api, change, list, toast, inside, unfold } = await open(
    { name: 'Uno', task: 'a <b>\nb', stopWhen: 'x', ctxConv: 'gone', skills: [], intervalMin: 45, _running: true },
    { name: 'Dos' },
  );
  const edit = async (name: string) => {
    await unfold(name);
    await page.click('[data-act="edit"]:visible');
  };
  await edit('Uno');
  expect(await page.locator(TASK).innerText()).toBe('a <b>\nb');
  // Zero is not taken as an interval: the waiting edit gets 30, neither 0 nor the earlier 45.
  await page.fill('.loop-interval input', '0');
  await page.fill('.loop-form-name', 'Nuevo');
  await page.click('.loop-save');
  expect(await toast()).toBe('Hay una pasada en marcha: los cambios se aplicarán en cuanto termine.');
  // The loop keeps its name while the pass runs. The chat 'gone' is not among the page's chats,
  // and the edit clears it.
  expect((await list())[0]).toMatchObject({
    name: 'Uno',
    _pendingEdit: { name: 'Nuevo', intervalMin: 30, ctxConv: '' },
  });

  // A second edit starts from the one that waits, not from the loop's present name.
  await page.click('[data-act="edit"]:visible');
  expect(await page.inputValue('.loop-form-name')).toBe('Nuevo');
  // Neither another card nor the button takes the place of a form that is open.
  await edit('Dos');
  await page.click('#zuvLoopNew');
  expect(await page.inputValue('.loop-form-name')).toBe('Nuevo');
  // Takes out 'Uno' behind the form's back. The redraw that follows, with 'Dos' now at place 0,
  // has to close the form.
  await inside.evaluate(({ app }) => void (app.neighbours.loops.list() as Loop[]).shift());
  await change(0, {});
  expect(await page.locator('.loop-form').count()).toBe(0);
  expect(await api.calls('attachDelete')).toEqual([]);
});

test('whatever is open, focused and in view outlives a repaint, and what agents wrote is only text', async () => {
  // Parsed as markup, this would add an image and could set the title. It goes in as last result
  // and as last error.
  const hostile = '<img src=x onerror="document.title=1">';
  const many = Array.from({ length: 40 }, (_, at) => ({ name: `Bucle ${at}`, lastResult: hostile }));
  const { page, api, change, focused, unfold } = await open(...many);
  await unfold('Bucle 30');
  await page.click('.loop-backstage summary');
  await page.waitForSelector('pre >> text=MENSAJE DE TRABAJO');
  const place = () =>
    page.evaluate(() => [
      document.querySelector('#zuvLoopsList')?.scrollTop,
      document.querySelectorAll('.loop-detail:not(.hidden) details[open]').length,
    ]);
  await page.click('[data-act="run"]:visible');
  const asked = async () => (await api.calls('requestTurn'))[0]?.[0];
  await expect.poll(asked).toBeTruthy();
  const before = await place();
  await change(30, { lastError: hostile });
  expect(await place()).toEqual(before);
  expect(await page.locator('.loop-status').innerText()).toBe(`⚠ ${hostile} · en marcha…`);
  const state = () => page.locator('.loop-state:visible').innerText();
  // The progress must carry the id of the turn that the page asked for, or the reason would not
  // find its loop.
  const { reqId } = (await asked()) as TurnRequest;
  // A reason shows while the turn waits. An empty one takes it away, and the card says again that
  // the pass is going on.
  for (const [waits, shown] of [
    ['Queda poca memoria libre', 'espera su turno · Queda poca memoria libre'],
    ['', 'en marcha…'],
  ]) {
    await api.emit('onProgress', { tokens: 0, reqId, waits });
    await expect.poll(state).toBe(shown);
  }
  expect(await page.locator('#zuvLoopsList img').count()).toBe(0);

  // The text of the detail folds the card, as its title does by key. Arrows go from card to card.
  await page.click('.loop-status');
  expect(await page.isVisible('.loop-detail')).toBe(false);
  await page.focus('text="Bucle 30" >> xpath=..');
  for (const key of ['ArrowDown', 'Enter']) await page.keyboard.press(key);
  expect(await focused()).toBe('Bucle 31');
  // The one open detail is that of 31, since the click on the status folded 30.
  expect(await page.locator('.loop-detail:visible').count()).toBe(1);
});

test('what a loop has found unfolds whole, without marks, and stays open while newer findings come', async () => {
  // Heading, list, code block and link in one text, made long by 250 equal paragraphs so that a
  // cut would show in the count below.
  const text = `## Precios\n- **Nora**: \`99\` €\n\n\`\`\`\nif (a < 1) b();\n\`\`\`\n${'Sin cambios.\n\n'.repeat(250)}Fin <b>\n\n[notas](docs/notas.md)`;
  const found = (...times: number[]) => JSON.stringify({ findings: times.map((at) => ({ at, text })) });
  // Findings lie in storage by loop id. The second entry lets the same card come to newer findings
  // through a change of id.
  const { page, change, unfold } = await openWith(
    { 'loopMemory:lp0': found(3, 2, 1), 'loopMemory:later': found(6, 5, 4) },
    { name: 'Uno', lastResult: text.slice(0, 300), lastRunAt: Date.now() },
  );
  await unfold('Uno');
  const folds = page.locator('.loop-finding');
  expect(await folds.locator('.loop-gist').first().textContent()).toMatch(
    /^Precios • Nora: 99 € if \(a < 1\) b\(\); Sin/,
  );
  expect(await page.locator('.loop-status').innerText()).toMatch(/^Última pasada · hace \d s$/);
  await folds.first().locator('summary').click();
  const body = folds.locator('.md');
  const words = await body.innerText();
  // The 250 paragraphs and four single lines, which are heading, list item, code and end, make
  // 254.
  expect(words.match(/^(?:Precios|Nora: 99 €|if \(a < 1\) b\(\);|Sin cambios\.|Fin <b>)$/gm)).toHaveLength(254);
  expect(words).not.toMatch(/[#*`]/);
  // The loop belongs to no workspace, so its agents work in the home folder.
  expect(await body.locator('.file-link').getAttribute('data-path')).toBe('~/docs/notas.md');

  await body.locator('li').click();
  // The open finding, at 3, is not among 6, 5 and 4, yet it stays beside them, which makes four.
  // Once closed, it goes with the next redraw, and three are left.
  await change(0, { id: 'later' });
  expect([await folds.count(), await body.isVisible()]).toEqual([4, true]);
  await folds.last().locator('summary').click();
  await change(0, {});
  expect([await folds.count(), await body.count()]).toEqual([3, 0]);
});

test('time and switch change in place, and a deleted loop comes back to its place', async () => {
  const { page, names, list, change, toast, unfold } = await open(
    { name: 'Uno', stopWhen: 'x' },
    { name: 'Dos', enabled: false, lastResult: 'Hecho' },
    { name: 'Tres' },
  );
  const chip = page.locator('.loop-sched').first();
  // 'nada' is no number and leaves the schedule alone, 90 stays in minutes, and 120 reads as 2
  // hours.
  for (const [answer, text] of [
    ['nada', 'cada 30 min'],
    ['90', 'cada 90 min'],
    ['120', 'cada 2 h'],
  ] as const) {
    await chip.click();
    await page.click('text="Cada X minutos…"');
    await page.keyboard.type(answer);
    await page.keyboard.press('Enter');
    expect(await chip.textContent()).toBe(text);
  }
  await unfold('Dos');
  await page.locator('.switch').nth(1).press('Space');
  expect(await page.locator('.loop-state').textContent()).toBe('hace 0 s');
  expect((await list())[1]?.enabled).toBe(true);

  await unfold('Uno');
  await page.locator('[data-act="edit"]').first().click();
  await page.fill('.loop-form-name', 'Otro');
  // The card's switch lies there next.
  await page.locator('.loop-cancel').dblclick({ position: { x: 16, y: 4 } });
  expect((await list())[0]?.enabled).toBe(true);
  // Here the second click must not delete 'Dos', which moves up into the place.
  await page.locator('[data-act="delete"]').first().dblclick();
  expect(await names()).toEqual(['Dos', 'Tres']);
  await page.keyboard.press('Control+z');
  expect([await names(), await toast()]).toEqual([['Uno', 'Dos', 'Tres'], 'Loop restaurado']);

  // The edit that was cancelled before is one of this loop still. It leaves alone what an agent changes meanwhile.
  await page.keyboard.press('Control+z');
  await change(0, { task: 'del agente' });
  // Saving writes the changed name alone. A whole record would put the earlier task over the
  // agent's.
  await page.click('.loop-save');
  expect(await names()).toEqual(['Otro', 'Dos', 'Tres']);
  expect((await list())[0]?.task).toBe('del agente');
});
