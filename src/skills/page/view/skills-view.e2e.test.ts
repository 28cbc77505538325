/*
 * Drives the skills view in a browser page with a faked api. Each test sets what the api answers,
 * acts by mouse or keyboard, and checks the screen and the calls made. Some answers are held back,
 * to see what the view does while a reading is slow or comes too late.
 */
import { expect, test } from 'vitest';
import { chatPages } from '../../../../test/chat-page.ts';
import type { SkillEntry } from '../../channels.ts';

const openPage = chatPages();

const skill = (name: string, rest: Partial<SkillEntry> = {}): SkillEntry => ({
  name,
  dir: name,
  desc: `Sobre ${name}`,
  icon: '',
  category: 'Docs',
  origin: 'propia',
  ...rest,
});

const MANY = Array.from({ length: 60 }, (_, at) => skill(`skill-${at}`));

async function openSkills(skills: SkillEntry[]) {
  const opened = await openPage();
  const { page, api } = opened;
  // Set before the view is opened, because opening it reads the list.
  await api.always('skillsList', skills);
  await page.click('#tbSkills');
  const list = page.locator('#zuvSkillsList');
  return { ...opened, list, groups: () => list.locator('h2').allTextContents() };
}

test('what changes on disk comes in, and leaves alone what the user does', async () => {
  const { page, api, list, groups } = await openSkills(MANY);
  // If the name went in as markup, an image would appear in the list. The count of images below
  // must stay 0.
  const hostile = skill('<img src=x onerror="document.title=1">', { category: '<b>A</b>' });
  // Fits each description made by `skill`, so a filter is active during the whole test.
  await page.fill('#skillsSearch', 'sobre');
  await page.locator('.skill-open', { hasText: 'skill-40' }).focus();
  // Where the user is: the focused skill, its height on screen, and how many elements in the list
  // Tab can reach.
  const place = () =>
    page.evaluate(() => [
      document.activeElement?.querySelector('.skill-name')?.textContent,
      Math.round(document.activeElement?.getBoundingClientRect().top ?? 0),
      document.querySelectorAll('#zuvSkillsList [tabindex="0"]').length,
    ]);
  const before = await place();
  // Two, because a row has two buttons: one opens the skill, the other is the origin pill.
  expect(before).toEqual(['skill-40', expect.any(Number), 2]);

  // Losing its category moves `skill-50` out of `Docs`, which leaves 59 there. `callada` has no
  // description and so does not fit the filter, which is why it appears in no group.
  const changed = MANY.map((one) => (one.name === 'skill-50' ? { ...one, category: '' } : one));
  await api.always('skillsList', [...changed, skill('callada', { desc: '' }), { ...hostile, category: 'Z' }]);
  await api.emit('onDashChanged');
  await expect.poll(groups).toEqual(['Docs · 59', 'Z · 1', 'Uncategorized · 1']);
  expect([await place(), await list.locator('img').count()]).toEqual([before, 0]);

  await api.always(
    'skillsList',
    MANY.filter(({ name }) => name !== 'skill-40'),
  );
  await api.emit('onDashChanged');
  await expect.poll(groups).toEqual(['Docs · 59']);
  // The focused row is gone, so the focus passes to the next one, which has moved up to the same
  // height.
  expect(await place()).toEqual(['skill-41', ...before.slice(1)]);

  // The one that is being read when the user asks again comes last, and is old by then.
  await api.hold('skillsList');
  // This reading stays unanswered while the second click starts a newer one.
  await page.click('#tbSkills');
  await api.always('skillsList', [skill('nueva')]);
  await page.click('#tbSkills');
  await expect.poll(groups).toEqual(['Docs · 1']);
  // The older reading ends last. Its 60 skills must not replace the newer list.
  await api.answer('skillsList', MANY);
  expect(await groups()).toEqual(['Docs · 1']);
});

test('many changes do not pile up on a slow disk', async () => {
  const { page, api, list } = await openSkills([]);
  // With a clock of its own, the test passes the 500 ms delay without really waiting.
  await page.clock.install();
  await api.hold('skillsList');
  // The context of the requests asks for the skills too, and for their folder each time.
  const readings = async () => (await api.calls('skillsList')).length - (await api.calls('zuvRoot')).length;
  await page.click('#tbSkills');
  const before = await readings();
  // Each second is longer than the delay, so the timer runs out each time, finds the first reading
  // still open, and waits again instead of asking.
  for (let second = 0; second < 5; second++) {
    await api.emit('onDashChanged');
    await page.clock.runFor(1000);
  }
  expect(await readings()).toBe(before);
  await api.always('skillsList', [skill('nueva')]);
  // The view, and perhaps the context.
  await Promise.allSettled([1, 2].map(() => api.answer('skillsList', [])));
  // The changes told meanwhile are not lost: the waiting timer now finds no open reading and reads
  // the list once more.
  await page.clock.runFor(1000);
  await expect.poll(() => list.locator('.skill-name').allTextContents()).toEqual(['nueva']);
});

test('filters that hide everything are taken away with one press', async () => {
  const { page, groups } = await openSkills([skill('a'), skill('b', { origin: 'importada' })]);
  await page.click('.skill-origin >> text="importada"');
  expect(await groups()).toEqual(['Docs · 1']);
  // Fits `a` alone, which the origin filter hides, so the two filters together leave nothing.
  await page.fill('#skillsSearch', 'sobre a');
  expect(await groups()).toEqual([]);
  await page.click('text="Ninguna skill coincide con el filtro. Pulsa aquí para quitarlo."');
  // One press has to clear both: the list is whole again and the search box is empty.
  expect([await groups(), await page.inputValue('#skillsSearch')]).toEqual([['Docs · 2'], '']);
});

test('a skill is read and marked by keyboard', async () => {
  const { page, api, toast } = await openSkills([skill('a'), skill('b')]);
  await api.always('skillRead', '');
  await page.focus('#skillsSearch');
  // The first arrow leads from the search box to `a`, the second to `b`. The hidden notice between
  // box and rows is no stop.
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
  await page.waitForSelector('#codeModalText >> text="(empty)"');
  expect([await page.textContent('#codeModalTitle'), await api.calls('skillRead')]).toEqual(['b', [[null, 'b']]]);
  // Closing gives the focus back to the row of `b`, on which the next keys rely.
  await page.keyboard.press('Escape');

  await api.always('skillSetOrigin', { ok: false, error: 'siempre es propia' });
  // The second entry of the menu is the one that changes the origin.
  for (const key of ['Shift+F10', 'ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
  await expect.poll(toast).toBe('siempre es propia');
  expect(await api.calls('skillSetOrigin')).toEqual([['b', 'importada']]);
});

test('a skill of the catalog is asked for once, and says when it is there', async () => {
  const { page, api, toast } = await openSkills([]);
  expect(await page.innerText('#skillsCurrent')).toBe('Aún no hay skills.');
  await page.click('#skillsNewTab');
  // Typed without a click into the box, since opening the tab focuses it. The capitals test that
  // the search ignores case.
  await page.keyboard.type('TESTS');
  await page.keyboard.press('ArrowDown');
  const button = page.locator('.skill-install:visible');
  // The first round fails with this message; the empty one stands for success.
  for (const failure of ['sin espacio', '']) {
    // The second Enter meets a button that is already marked as disabled. Four presses in two
    // rounds thus make two calls.
    for (const key of ['Enter', 'Enter']) await page.keyboard.press(key);
    expect(await button.getAttribute('aria-disabled')).toBe('true');
    // Set before the installation is answered, because success makes the view read the list at
    // once.
    await api.always('skillsList', failure ? [] : [skill('test-writer')]);
    await api.answer('skillCreate', failure ? { ok: false, error: failure } : { ok: true, folder: 'test-writer' });
    await expect.poll(toast).toMatch(failure || 'Skill instalada');
    await expect.poll(() => button.textContent()).toBe(failure ? 'Instalar' : 'Instalada');
  }
  expect(await api.calls('skillCreate')).toEqual([['test-writer'], ['test-writer']]);
  // The button kept the focus throughout, which a truly disabled one would have lost.
  expect(await button.evaluate((element) => [element === document.activeElement, element.ariaLabel])).toEqual([
    true,
    'Instalada: test-writer',
  ]);
});
