import { expect, test } from 'vitest';
import { chatPages, FOLDER } from '../../../../test/chat-page.ts';
import { renderMarkdown } from '../../markdown/index.ts';

const open = chatPages();

const LINKS = '[**nota**](a%20b.txt:3) [web](HTTPS://a.es/?q=1&r=2)';

/** The reply stands in a shared chat, which runs in a folder of its own. */
async function withReply(text: string) {
  const opened = await open();
  await opened.inside.evaluate(({ app, conversations, ui }, innerHTML) => {
    app.neighbours.share.shareOf = () => ({ owner: true, srcFolder: '/source' }) as never;
    conversations.chatState.panels[0]?.messages.append(ui.create('div', { className: 'md', innerHTML }));
  }, renderMarkdown(text));
  return opened;
}

test('pointer and keys open a file, reveal it and open the web, and the page stays where it is', async () => {
  const { page, api } = await withReply(LINKS);
  const address = page.url();
  for (const target of ['.file-link strong', '.file-reveal', 'a[target]']) await page.click(target);
  for (const target of ['.file-link', '.file-reveal', 'a[target]']) await page.press(target, 'Enter');
  await page.press('.file-reveal', 'Space');

  expect(await api.calls('openPath')).toEqual(Array(2).fill(['a%20b.txt', '/source']));
  expect(await api.calls('revealInFinder')).toEqual(Array(3).fill(['a%20b.txt', '/source']));
  expect(await api.calls('openExternal')).toEqual(Array(2).fill(['HTTPS://a.es/?q=1&r=2']));
  expect(
    page
      .context()
      .pages()
      .map((one) => one.url()),
  ).toEqual([address]);
});

test('outside a panel a file address is decoded, and each kind of failure is told', async () => {
  const { page, api } = await open();
  await page.evaluate(() => {
    const links = '<a id="x" href="FILE://a%20b">x</a><a id="y" href="#" class="file-link">y</a>';
    document.body.insertAdjacentHTML('beforeend', links);
  });
  await page.dispatchEvent('#y', 'click');
  const outcomes: [() => Promise<void>, string][] = [
    [() => api.answer('openPath', { ok: false, error: 'sin programa', path: '/b' }), 'sin programa'],
    [() => api.answer('openPath', { ok: false, error: '', path: '/b' }), '/b'],
    [() => api.answer('openPath', { ok: false }), 'a b'],
    [() => api.fail('openPath', 'roto'), 'roto'],
  ];
  for (const [settle, reason] of outcomes) {
    await page.dispatchEvent('#x', 'click');
    await settle();
    await expect.poll(() => page.textContent('#toast')).toBe(`No se pudo abrir el archivo: ${reason}`);
  }
  expect(await api.calls('openPath')).toEqual(Array(4).fill(['a b', FOLDER]));
  expect(page.url()).not.toContain('#');
});

test('only a file link has the menu, and it still knows its folder after the chat was drawn again', async () => {
  const { page, api, inside } = await withReply(LINKS);
  const items = () => page.locator('#kbCtxMenu button').allTextContents();
  const holdInput = (held: boolean) =>
    inside.evaluate(({ app }, held) => Object.assign(app.neighbours.updates, { holdsInput: () => held }), held);
  async function menuOf(target: string): Promise<string[]> {
    await page.keyboard.press('Escape');
    await page.click(target, { button: 'right' });
    return items();
  }
  await holdInput(true);
  expect(await menuOf('.file-link')).not.toContain('Abrir archivo');
  await holdInput(false);
  for (const target of ['.file-reveal', 'a[target]']) expect(await menuOf(target)).not.toContain('Abrir archivo');

  expect(await menuOf('.file-link')).toEqual(['Abrir archivo', 'Abrir en Finder']);
  await page.click('text=Abrir en Finder');
  await page.press('.file-link', 'ContextMenu');
  await expect.poll(items).toHaveLength(2);
  await page.evaluate(() => document.querySelector('.md')?.remove());
  await page.click('text=Abrir archivo');
  expect(await api.calls('revealInFinder')).toEqual([['a%20b.txt', '/source']]);
  expect(await api.calls('openPath')).toEqual([['a%20b.txt', '/source']]);
});

test('both buttons copy the code, and the tick goes away also after two clicks', async () => {
  const code = '  a < b\n\n\t"c" &amp;\nd';
  const { page, api } = await withReply(`\`\`\`js\n${code}\n\`\`\``);
  const texts = () => page.locator('.code-copy').allTextContents();
  await api.always('clipWrite');
  await page.clock.install();
  await page.clock.pauseAt(Date.now() + 60_000);
  await page.dblclick('.code-copy-top');
  await page.press('.code-copy-bot', 'Enter');
  expect(await texts()).toEqual(['✓', '✓']);
  expect(await api.calls('clipWrite')).toEqual(Array(3).fill([code]));
  await page.clock.runFor(1_200);
  expect(await texts()).toEqual(['📋', '📋']);
});

test('long words, wide code and deep lists do not widen the chat', async () => {
  const word = 'w'.repeat(900);
  const deep = Array.from({ length: 12 }, (_, level) => `${'  '.repeat(level)}- a`).join('\n');
  const { inside, page } = await withReply(
    `# ${word}\n- \`${word}\`\n> /tmp/${word}\n\`\`\`\n${word}\n\`\`\`\n${deep}`,
  );
  await page.setViewportSize({ width: 340, height: 700 });
  const widths = await inside.evaluate(({ conversations }) => {
    const area = conversations.chatState.panels[0]?.messages;
    return area && [area.scrollWidth - area.clientWidth, area.clientWidth <= innerWidth];
  });
  expect(widths).toEqual([0, true]);
});
